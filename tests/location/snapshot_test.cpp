// The byte form of a snapshot, and the slots that compiled hosts call.
#include "location/fixture.h"
#include "support/slots.h"

namespace vorn::gps {
namespace {

// Each value becomes a space, the marker of a present value, and then its raw bytes in the host's
// byte order. The deduced type sets the width, so a double takes 9 bytes with its marker and an
// int 5. Writing 2.0 as 2 would therefore shift all that follows.
template <class... T>
std::string present(T... values) {
  return ((' ' + std::string(reinterpret_cast<const char*>(&values), sizeof values)) + ...);
}

// 13 doubles and 4 four-byte integers give 13 * 9 + 4 * 5 = 137 bytes.
const std::string kFullForm =
    present(123519.0, 1.0, 2.0, 3.0, 18.52, 5.0, 6.0, 7.0, 8.0, 5.0, 10.0, 48.5, -11.5, 2, 12, 13, 230394u);

// The stream's fail state and the result must agree, whether the read succeeds or not.
HRESULT readForm(const Ref<INMEASnapshot>& snapshot, const std::string& form) {
  std::istringstream stream(form);
  const HRESULT result = query<INMEASnapshotNative>(snapshot)->Read(&stream);
  EXPECT_EQ(stream.fail(), failed(result));
  return result;
}

TEST(NMEASnapshotTest, WritesItsValuesInAFixedOrder) {
  const auto processor = create<IStreamingConnectionClient>(CLSID_NMEAProcessor);
  // A value that is absent takes a single '-' without bytes, so an empty snapshot is 17 of them.
  EXPECT_EQ(formOf(currentSnapshot(*processor).get()), std::string(17, '-'));
  // Some values are converted: 4830.0 N is 48 + 30 / 60 = 48.5 degrees, west is negative, 10 knots
  // are 18.52 km/h, and the errors 3 and 4 combine to sqrt(9 + 16) = 5. GPGGA comes last because
  // its time has to replace the 1 of the others.
  for (const char* body : {"GPGST,1,,,,,3,4,10", "GPGSA,A,3,,,,,,,,,,,,,3,1,2", "GPRMC,1,A,,,,,10,5,230394",
                           "GPGGA,123519,4830.0,N,01130.0,W,2,12,1,6,M,7,M,8,13"})
    ASSERT_EQ(feed(*processor, sentence(body)), S_OK);
  EXPECT_EQ(formOf(currentSnapshot(*processor).get()), kFullForm);
  EXPECT_EQ(kFullForm.size(), 137u);

  // A stream without a buffer is bad from the start, so every write to it fails.
  std::ostream broken(nullptr);
  EXPECT_EQ(query<INMEASnapshotNative>(currentSnapshot(*processor))->Write(&broken), STG_E_WRITEFAULT);
}

TEST(NMEASnapshotTest, ReadingReplacesEveryValue) {
  const auto snapshot = create<INMEASnapshot>(CLSID_NMEASnapshot);
  ASSERT_EQ(readForm(snapshot, kFullForm), S_OK);
  EXPECT_TRUE(isAt(snapshot, -11.5, 48.5));
  EXPECT_EQ(timeOf(snapshot), "2094-03-23 12:35:19");
  EXPECT_EQ(formOf(snapshot.get()), kFullForm);

  // 11 absent values, 2 present ones and 4 absent ones make up the 17. Each '-' has to clear what
  // the full form set before.
  const std::string onlyPosition = std::string(11, '-') + present(48.1173, 11.5) + "----";
  ASSERT_EQ(readForm(snapshot, onlyPosition), S_OK);
  EXPECT_EQ(formOf(snapshot.get()), onlyPosition);
}

TEST(NMEASnapshotTest, ADamagedValueAndThoseAfterItStayUnchanged) {
  // In turn: an unknown marker, the end of the stream, a value one byte short, a NaN and an
  // infinity. The 9.0 after the last two must not be read.
  for (const std::string& damage : {std::string("A---"), std::string(), present(9.0).substr(0, 8),
                                    present(std::nan(""), 9.0), present(HUGE_VAL, 9.0)}) {
    const auto snapshot = create<INMEASnapshot>(CLSID_NMEASnapshot);
    ASSERT_EQ(readForm(snapshot, kFullForm), S_OK);
    EXPECT_EQ(readForm(snapshot, present(10203.0) + damage), STG_E_READFAULT);
    // The first 9 bytes are the time, which was read before the damage and is kept.
    EXPECT_EQ(formOf(snapshot.get()), present(10203.0) + kFullForm.substr(9));
    EXPECT_EQ(timeOf(snapshot), "2094-03-23 01:02:03");
  }
}

TEST(NMEASnapshotTest, AGetterNeedsItsValuePointer) {
  // It starts as true, so that false proves the getter wrote it despite the error.
  VARIANT_BOOL has = VARIANT_TRUE;
  EXPECT_EQ(create<INMEASnapshot>(CLSID_NMEASnapshot)->get_Time(nullptr, &has), E_POINTER);
  EXPECT_EQ(has, VARIANT_FALSE);
}

TEST(LocationSlotsTest, MethodsAreInTheirSlots) {
  // Compiled hosts call by position, so a virtual method inserted before one of these breaks them.
  const std::pair<size_t, size_t> slots[] = {
      {slotOf(&IStreamingData::GetBytes), 4},
      {slotOf(&IStreamingConnectionSettings::put_ConnectionString), 4},
      {slotOf(&IStreamingConnection::Start), 4},
      {slotOf(&IStreamingConnection::Stop), 6},
      {slotOf(&IStreamingConnection::get_Status), 8},
      {slotOf(&INMEASnapshot::get_HDOP), 8},
      {slotOf(&INMEASnapshot::get_IsWithinAccuracyThreshold), 21},
      {slotOf(&ILocationProvider::put_AccuracyThreshold), 10},
      {slotOf(&ILocationService::get_AccuracyThreshold), 10},
  };
  for (size_t i = 0; i < std::size(slots); ++i) EXPECT_EQ(slots[i].first, slots[i].second) << "row " << i;
}

}  // namespace
}  // namespace vorn::gps
