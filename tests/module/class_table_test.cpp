/*
 * Checks the library's class table against a fixed list, then uses that list to create each class
 * through its exported entry points. The list comes from class_rows.inc, and its order counts,
 * because the first test compares row by row. The kind of a row decides how its factory has to
 * answer a request for aggregation. The last test creates the classes again while memory runs out
 * and checks that no object stays alive.
 */
#include "platform/class_table.h"

#include <gtest/gtest.h>

#include <vorn/class_ids.h>
#include <vorn/exports.h>
#include <vorn/ref.h>

#include "support/failing_memory.h"

namespace vorn {

struct ExpectedRow {
  std::u16string_view name;
  Guid clsid;
  FactoryKind kind;
};
static const ExpectedRow kExpected[] = {
#define ROW(name, clsid, kind) {name, Guid{clsid}, FactoryKind::kind},
#include "class_rows.inc"
#undef ROW
};

TEST(ClassTableTest, ListsEveryClassInOrder) {
  std::vector<ExpectedRow> rows;
  forEachClass([&](const ClassRow& row) {
    // Rows ahead of the first expected class are skipped. From there on each row is taken, and the
    // callback returns true only while more rows are wanted.
    if (row.clsid == kExpected[0].clsid || !rows.empty()) rows.push_back({row.name, row.clsid, row.kind});
    return rows.size() < std::size(kExpected);
  });
  ASSERT_EQ(rows.size(), std::size(kExpected));
  for (size_t i = 0; i < rows.size(); ++i) {
    EXPECT_EQ(rows[i].name, kExpected[i].name) << i;
    EXPECT_EQ(rows[i].clsid, kExpected[i].clsid) << i;
    EXPECT_EQ(rows[i].kind, kExpected[i].kind) << i;
  }
}

// Creates each class standalone and aggregated.
TEST(ClassTableTest, EveryClassIsCreatedByItsFactory) {
  // Any object can play the outer one, since the inner objects are released again at once.
  const auto outer = create<IUnknown>(CLSID_Fields);
  for (const auto& [name, clsid, kind] : kExpected) {
    SCOPED_TRACE(std::string(name.begin(), name.end()));
    void* out = nullptr;
    ASSERT_EQ(DllGetClassObject(clsid, IClassFactory::iid, &out), S_OK);
    const auto factory = Ref<IClassFactory>::adopt(static_cast<IClassFactory*>(out));

    ASSERT_EQ(factory->CreateInstance(nullptr, IClassID::iid, &out), S_OK);
    const auto object = Ref<IClassID>::adopt(static_cast<IClassID*>(out));
    Guid reported;
    EXPECT_EQ(object->GetCLSID(&reported), S_OK);
    // Two classes do not report their own id: this one reports an empty id, and ObjectClassName
    // reports that of TableName.
    if (clsid == CLSID_EnumDatasetType)
      EXPECT_EQ(reported, Guid{});  // its objects report no class id
    else
      EXPECT_EQ(reported, clsid == CLSID_ObjectClassName ? CLSID_TableName : clsid);

    // COM lets an aggregated object be requested only as IUnknown, so asking for IClassID has to
    // fail for each kind. Classes with one object per thread or process cannot belong to an outer
    // object, so they refuse IUnknown too.
    const bool alone = kind == FactoryKind::PerThread || kind == FactoryKind::PerProcess;
    const HRESULT refusal = kind == FactoryKind::Row ? E_INVALIDARG : CLASS_E_NOAGGREGATION;
    EXPECT_EQ(factory->CreateInstance(outer.get(), IClassID::iid, &out), refusal);
    ASSERT_EQ(factory->CreateInstance(outer.get(), IUnknown::iid, &out), alone ? refusal : S_OK);
    if (!alone) {
      // The pointer is the inner object's own IUnknown and holds the only reference, so the count
      // drops to 0.
      EXPECT_EQ(static_cast<IUnknown*>(out)->Release(), 0u);
    }
  }
}

TEST(ClassTableTest, CreationReportsOutOfMemoryAndLeaksNothing) {
  for (const auto& [name, clsid, kind] : kExpected) {
    SCOPED_TRACE(std::string(name.begin(), name.end()));
    const Guid& id = clsid;
    ASSERT_TRUE(create<IClassID>(id));  // the first object of some classes also writes settings
    EXPECT_EQ(withFailingMemory([&] {
                // The object is local to the lambda, so it is gone before the check for leaks.
                Ref<IClassID> object;
                return create(id, object);
              }),
              S_OK);
    ASSERT_EQ(DllCanUnloadNow(), S_OK);
  }
}

}  // namespace vorn
