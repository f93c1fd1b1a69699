// The bytes of the AMF writer and serializer.
#include <gmock/gmock.h>

#include "serializers/documents.h"

namespace vorn::stored {
namespace {

using namespace std::string_literals;

// The exact bytes of AMF output are compared with literals, from single values through shared
// strings and the framing of a packet to a whole record set. Each test writes through the writer
// or the serializer of an AmfOutput and reads the result with text(). Literals that contain zero
// bytes carry the s suffix, since they would otherwise end at the first one.
TEST(AmfTest, EncodesEachKindOfValue) {
  // The integers sit on both sides of each limit. 127 fits one byte and 128 takes two, 81 00. From
  // 0x10000000 on, the number becomes a double, and 2^53 + 1, which a double cannot hold, becomes
  // a string.
  const std::pair<Variant, std::string> cases[] = {
      {Variant::null(), "\x01"},
      {true, "\x03"},
      {0, "\x04\x00"s},
      {127, "\x04\x7F"},
      {128, "\x04\x81\x00"s},
      {0x1FFFFF, "\x04\xFF\xFF\x7F"},
      {0x200000, "\x04\x80\xC0\x80\x00"s},
      {0xFFFFFFF, "\x04\xBF\xFF\xFF\xFF"},
      {-1, "\x04\xFF\xFF\xFF\xFF"},
      {-0x10000000, "\x04\xC0\x80\x80\x00"s},
      {0x10000000, "\x05\x41\xB0\0\0\0\0\0\0"s},
      {(int64_t{1} << 53) + 1, "\x06\x21"s + "9007199254740993"},
      {-1.5f, "\x05\xBF\xF8\0\0\0\0\0\0"s},
      {u"é", "\x06\x05\xC3\xA9"},
      {Variant::ofDate(0.9999999999), "\x08\x01\xC2\x80\x12\xB9\x24\0\x08\0"s},  // the time 23:59:59.999
      {Variant::ofDate(25570), "\x08\x01\x41\x94\x99\x70\0\0\0\0"s},
      {makeArray(VT_UI1, 2), "\x0C\x05\0\0"s},
  };
  for (const auto& [value, bytes] : cases) {
    // A new output for each value keeps strings of an earlier case from turning later ones into
    // references.
    const AmfOutput out;
    EXPECT_EQ(out.writer->WriteVariant(nullptr, &value), S_OK);
    EXPECT_EQ(out.text(), bytes);
  }
}

TEST(AmfTest, RefersToRepeatedNamesAndUndoesAFailedValue) {
  const auto json = create<IJSONObject>(CLSID_JSONObject);
  const Variant tree(json);
  const AmfOutput out;
  check(out.writer->StartArray(nullptr));
  check(json->Parse(BString(uR"({"b":"x","":1})")));
  // "b" and "x" come before the empty name that fails. Their bytes must go, and so must their
  // places in the string table, or "a" would not become string 0 below.
  EXPECT_EQ(out.writer->WriteVariant(nullptr, &tree), E_INVALIDARG);
  // The empty string takes no place in the table, which is why "x" is string 1.
  check(json->Parse(BString(uR"({"a":["","x"],"b":{"b":null,"a":null}})")));
  EXPECT_EQ(out.writer->WriteVariant(nullptr, &tree), S_OK);
  EXPECT_EQ(out.writer->EndObject(), E_UNEXPECTED);
  check(out.writer->EndArray());
  // "a" is string 0, "x" string 1 and "b" string 2.
  EXPECT_EQ(out.text(),
            "\x09\x03\x01\x0A\x0B\x01\3a\x09\x05\x01\x06\x01\x06\3x\3b\x0A\x0B\x01\x04\x01\x00\x01\x01\x01"s);
}

TEST(AmfTest, APacketMustMatchItsCounts) {
  const AmfOutput out;
  const auto packet = query<IAMFSerializer>(out.front);
  const Variant one(1);
  const BString name(u"n");
  SAFEARRAY* bytes = nullptr;
  EXPECT_EQ(packet->WriteAMF0HeaderCount(1), E_UNEXPECTED);
  check(packet->WriteAMF0MessageVersion(3));
  check(packet->WriteAMF0HeaderCount(1));
  // The one announced header is still due.
  EXPECT_EQ(packet->WriteAMF0MessageCount(2), E_UNEXPECTED);
  check(packet->WriteAMF0Header(name, VARIANT_TRUE, &one));
  check(packet->WriteAMF0MessageCount(2));
  for (int i = 0; i < 2; ++i) {
    // Output is refused while an announced message is missing, and a value is refused until its
    // message header is written.
    EXPECT_EQ(out.writer->GetOutput(&bytes), E_UNEXPECTED);
    EXPECT_EQ(out.writer->StartObject(nullptr), E_UNEXPECTED);
    check(packet->WriteAMF0MessageHeader(name, nullptr, -1));
    EXPECT_EQ(packet->WriteAMF0MessageHeader(name, nullptr, -1), E_UNEXPECTED);
    check(out.writer->StartObject(nullptr));
    check(out.writer->WriteVariant(name, &one));
    check(out.writer->EndObject());
  }
  // Both messages spell out "n" in the body, so string references do not reach from one message
  // into the next.
  const std::string message = "\0\1n\0\0\xFF\xFF\xFF\xFF\x11\x0A\x0B\x01\3n\x04\x01\x01"s;
  EXPECT_EQ(out.text(), "\0\3\0\1\0\1n\1\0\0\0\3\x11\x04\x01\0\2"s + message + message);
}

TEST(AmfTest, ARecordSetHasNativeDatesAndBytes) {
  // "YWI=" is base64 for the two bytes "ab", which arrive as raw bytes and not as text.
  const JsonInput read(R"({"fields":[{"name":"D","type":"vornFieldTypeDate"},{"name":"B","type":"vornFieldTypeBlob"}],)"
                       R"("rows":[[0,"YWI="],[null,null]]})");
  const AmfOutput out;
  ASSERT_EQ(out.front->WriteObject(read.set.get(), nullptr), S_OK);
  EXPECT_THAT(out.text(), testing::StartsWith("\x0A\x0B\x01\15fields\x09\x05\x01\x0A\x0B\x01\11name\x06\3D"));
  EXPECT_THAT(
      out.text(),
      testing::EndsWith("\11rows\x09\x05\x01\x09\x05\x01\x08\x01\0\0\0\0\0\0\0\0\x0C\5ab\x09\x05\x01\x01\x01\x01"s));
}

}  // namespace
}  // namespace vorn::stored
