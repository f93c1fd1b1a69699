// What the tests of record sets share.
#pragma once

#include <gmock/gmock.h>

#include "datasets/listed.h"
#include "record_sets/seeded_tables.h"

namespace vorn::stored {

using Names = std::vector<std::u16string>;

inline Names tablesOf(const Ref<IWorkspace>& workspace) {
  Names names;
  for (const auto& each : datasetsOf(workspace)) names.push_back(ask(*each, &IDataset::get_Name).str());
  return sorted(names);
}

inline Ref<IField> fieldIn(const Ref<IFields>& fields, int32_t index) {
  Ref<IField> field;
  check(fields->get_Field(index, field.out()));
  return field;
}

inline Ref<IRecordSetInit> init(const Ref<IRecordSet2>& set) { return query<IRecordSetInit>(set); }
inline Ref<IRecordSetInitImpl> settings(const Ref<IRecordSet2>& set) { return query<IRecordSetInitImpl>(set); }
inline Ref<IRecordsetImpl2> transfer(const Ref<IRecordSet2>& set) { return query<IRecordsetImpl2>(set); }

inline Ref<ICursor> search(const Ref<IRecordSet2>& set) {
  Ref<ICursor> cursor;
  EXPECT_EQ(set->Search(VARIANT_FALSE, cursor.out()), S_OK) << lastError();
  return cursor;
}

inline HRESULT assign(const Ref<IRecordSet2>& target, const Ref<IRecordSet2>& source) {
  return query<IClone>(target)->Assign(query<IClone>(source).get());
}

inline Ref<IFields> visitFields() {
  return newFields(
      {newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger), newField(u"Seen", vornFieldTypeDate)});
}

// Inserts rows of visitFields through one cursor.
class Visits {
 public:
  static constexpr double kMidnight = 45000;

  explicit Visits(const Ref<IRecordSet2>& set)
      : cursor(ask(*init(set), &IRecordSetInit::Insert)), buffer(ask(*init(set), &IRecordSetInit::CreateRowBuffer)) {
    setValue(buffer, 2, Variant::ofDate(kMidnight));
  }
  HRESULT add(int32_t n) {
    setValue(buffer, 1, n);
    return cursor->InsertRow(buffer.get(), oid.out());
  }
  HRESULT addWithId(int64_t id) {
    check(query<IRowBufferImpl>(buffer)->PutOID64(id));
    return query<ICursorImpl>(cursor)->InsertRowWithIDs(buffer.get());
  }

  const Ref<ICursor> cursor;
  const Ref<IRowBuffer> buffer;
  Variant oid;  // of the row that `add` inserted last
};

// A record set that owns the rows 1 to `rows`.
inline Ref<IRecordSet2> visitSet(int rows, int32_t limit = 2000) {
  const auto set = emptyRecordSet(limit);
  check(init(set)->CreateTable(visitFields().get()));
  Visits visits(set);
  for (int n = 1; n <= rows; ++n) check(visits.add(n));
  check(visits.cursor->Flush());
  return set;
}

class RecordSetFixture : public testing::Test {
 protected:
  void TearDown() override { EXPECT_EQ(tablesOf(scratch), Names{}) << "scratch tables were left behind"; }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<IWorkspace> scratch = scratchWorkspace();
};

}  // namespace vorn::stored
