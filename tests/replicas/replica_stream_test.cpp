// The stream of a replica description. tests/module checks damaged streams of every class.
#include <vorn/geometry_editing.h>
#include <vorn/id_sets.h>

#include "core/persistence/stream_form.h"
#include "framework/classes/uid_of.h"
#include "replicas/described_town.h"
#include "support/persisted.h"

namespace vorn::replicas {
namespace {

// Saves replica descriptions to a stream, loads them again and compares what came through for
// several document versions. Note is a minimal extension with one number, and SavedTown lists it
// in an object map so that a loaded description can create it again. The fixture fills three
// datasets with ids, filters and options that the tests look for in the copy. Two tests also write
// raw values into a stream, to reach a version number and a count of names that a plain save of
// the fixture does not give.
class Note final : public Implements<Note, IReplicaDescriptionExtension, Streamed, Also<IPersist, IPersistStream>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid("8C2C5F5C-43B4-4F4F-9BB0-3B1B44E86DF1"), .name = u"Note"};
  static const StreamForm<Note> streamForm;
  HRESULT get_ClassID(IUID** clsid) noexcept override {
    return produce(clsid, [] { return uidOf(about.clsid); });
  }
  int32_t number = 0;
};
// Names the values that are written. A further field of Note has to be added here too, or it is
// lost on loading.
const StreamForm<Note> Note::streamForm(1, {&Note::number});

struct SavedTown : DescribedTown {
  static constexpr ClassRow kRows[] = {{u"Note", Note::about.clsid, classMaker<Note>}};
  // Kept as a member so that Note stays known as long as the fixture lives; the tests load copies
  // during that time.
  const ObjectMap noteClass{kRows};
  int32_t owners = add(CLSID_TableName, u"Owners"), streets = add(CLSID_FeatureClassName, u"Streets"),
          parks = add(CLSID_FeatureClassName, u"Parks");
  Ref<IReplicaDescriptionExtensionManager> extensions = query<IReplicaDescriptionExtensionManager>(description);

  SavedTown() {
    const auto ids = made<IFIDSet>(CLSID_FIDSet);
    // The second id is 8589934592, more than 32 bits can hold, so an id cut short in the stream
    // would show up in the comparison.
    for (const int64_t id : {int64_t{5}, int64_t{1} << 33}) check(ids->Add(id));
    const BString clause(u"Height > 5");
    check(details->put_DatasetID(parks, 42));
    check(details->putref_DatasetSelectionIDs(parks, ids.get()));
    check(filterEdit->put_DatasetUseSelection(parks, VARIANT_TRUE));
    // Streets gets the flag but no clause. The copy is expected to come back with the flag off for
    // it.
    for (const int32_t index : {streets, parks}) check(filterEdit->put_DatasetUseWhereClause(index, VARIANT_TRUE));
    check(filterEdit->put_DatasetWhereClause(parks, clause));
    check(filterEdit->put_SpatialRelation(7));
    check(filterEdit->putref_QueryGeometry(made<IGeometry>(CLSID_Point).get()));
    check(extensions->AddExtension(make<Note, IReplicaDescriptionExtension>().get()));
    check(details->putref_ObjectOption3(town.workspaceName.get()));
  }
};

TEST(ReplicaStreamTest, KeepsWhatEachDocumentVersionCanHold) {
  const SavedTown it;
  EXPECT_EQ(it.extensions->AddExtension(make<Note, IReplicaDescriptionExtension>().get()), S_FALSE) << "one per class";
  // The document versions for which the stream versions 3 to 6 are written.
  const struct {
    int32_t documentVersion;
    // The dataset id and the extension are kept from document version 2 on, the object option from
    // 10 on. Older versions lose them without failing.
    bool hasIds, hasObject;
  } cases[] = {{0, false, false}, {1, false, false}, {2, true, false}, {9, true, false}, {10, true, true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.documentVersion);
    const auto copy = query<IReplicaDescription4>(throughStream(it.description.get(), each.documentVersion));
    ASSERT_TRUE(copy);
    const auto details = query<IReplicaDescriptionImpl>(copy);
    const auto filters = query<IReplicaFilterDescription2>(copy);
    EXPECT_EQ(it.namesIn(copy), it.datasets());
    EXPECT_EQ(ask(*filters, &IReplicaFilterDescription::get_SpatialRelation), 7);
    EXPECT_TRUE(ask(*filters, &IReplicaFilterDescription::get_QueryGeometry));

    Ref<IFIDSet> ids, savedIds;
    BString clause;
    VARIANT_BOOL usesClause;
    int32_t datasetId;
    check(filters->get_DatasetSelectionIDs(it.parks, ids.out()));
    check(it.filters->get_DatasetSelectionIDs(it.parks, savedIds.out()));
    EXPECT_TRUE(equal(ids.get(), savedIds.get()));
    check(filters->get_DatasetWhereClause(it.parks, clause.out()));
    EXPECT_EQ(clause.view(), u"Height > 5");
    check(filters->get_DatasetUseWhereClause(it.streets, &usesClause));
    EXPECT_FALSE(usesClause) << "without a clause";

    check(details->get_DatasetID(it.parks, &datasetId));
    // An id that the stream could not hold reads as -1 instead of the 42 that was set.
    EXPECT_EQ(datasetId, each.hasIds ? 42 : -1);
    EXPECT_EQ(ask(*details, &IReplicaDescriptionImpl::get_BooleanOption1), flag(each.hasIds));
    // The flag doubles as the expected count: true compares equal to 1, the single Note, and false
    // to 0.
    EXPECT_EQ(ask(*query<IReplicaDescriptionExtensionManager>(copy),
                  &IReplicaDescriptionExtensionManager::get_ExtensionCount),
              each.hasIds);
    EXPECT_EQ(ask(*details, &IReplicaDescriptionImpl::get_ObjectOption3) != nullptr, each.hasObject);
  }
}

TEST(ReplicaStreamTest, OmitsExcludedDatasets) {
  const SavedTown it;
  // Streets lies between the other two, so Parks moves up by one index in the copy.
  check(it.description->put_DatasetExcluded(it.streets, VARIANT_TRUE));
  EXPECT_EQ(it.namesIn(query<IReplicaDescription4>(throughStream(it.description.get()))), (Strings{"Owners", "Parks"}));
}

TEST(ReplicaStreamTest, ReadsANewerVersion) {
  const SavedTown it;
  const auto stream = saved(it.description.get());
  // The version is the first value of the stream. Overwriting it alone gives a stream that claims
  // version 9 but has the content of a lower one.
  check(write(stream.get(), int16_t{9}));
  // Load reads from the current position, so the stream goes back to the version number.
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  const auto copy = made<IReplicaDescription4>(CLSID_ReplicaDescription);
  EXPECT_EQ(query<IPersistStream>(copy)->Load(stream.get()), S_OK);
  EXPECT_EQ(it.namesIn(copy), it.datasets());
}

// Only an initialization sets source names, so this test writes the stream of a description that has some.
TEST(ReplicaStreamTest, RefusesMoreSourceNamesThanItCanCount) {
  const auto table = query<IName>(named::newName(CLSID_TableName, u"Owners"));
  Ref<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  const auto put = [&](const auto& value) { check(write(stream.get(), value)); };
  // The order and the width of these values must match what Load reads, beginning with the stream
  // version 6.
  put(int16_t{6}), put(int32_t{1}), put(int32_t{2}), put(VARIANT_TRUE), put(Ref<IGeometry>());
  // The source names follow a 16-bit count, here one name.
  put(uint16_t{1}), put(table), put(int32_t{0});
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  const auto description = made<IReplicaDescription>(CLSID_ReplicaDescription);
  check(query<IPersistStream>(description)->Load(stream.get()));

  const auto sources = ask(*description, &IReplicaDescription::get_SourceNames);
  // Starts at 1 because one name was loaded: 1 + 65534 gives 65535, the largest count that fits in
  // 16 bits.
  for (int i = 1; i < UINT16_MAX; ++i) check(query<IEnumNameEdit>(sources)->Add(table.get()));
  const auto copy = query<IReplicaDescription>(throughStream(description.get()));
  EXPECT_EQ(itemsOf(ask(*copy, &IReplicaDescription::get_SourceNames)).size(), UINT16_MAX);
  // With 65536 names the count would wrap to 0, so Save has to refuse instead of writing a stream
  // that loses them.
  check(query<IEnumNameEdit>(sources)->Add(table.get()));
  EXPECT_EQ(query<IPersistStream>(description)->Save(stream.get(), true), E_INVALIDARG);
}

}  // namespace
}  // namespace vorn::replicas
