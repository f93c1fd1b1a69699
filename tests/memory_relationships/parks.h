// Parks and their trees, related by a key field in memory.
#pragma once

#include <optional>

#include <vorn/memory_relationships.h>
#include <vorn/row_pairs.h>
#include <vorn/versions.h>

#include "relationships/maps/relationship_maps.h"
#include "relationships/relations.h"
#include "selections/wrapped_table.h"
#include "support/class_stubs.h"

namespace vorn::stored {

// Both tables have the fields OBJECTID, Note and Code, in this order.
inline constexpr int32_t kNote = 1, kCode = 2;
// Only text keys get a length. For other types the length is 0, while Note stays text, so kNote
// and kCode hold for every key type.
inline Ref<ITable> newKeyedTable(const Ref<IWorkspace>& workspace, const char16_t* name,
                                 vornFieldType type = vornFieldTypeString) {
  return newTable(workspace, name,
                  newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Note", vornFieldTypeString, 40),
                             newField(u"Code", type, type == vornFieldTypeString ? 200 : 0)}));
}
// Sets only Code, one row for each entry, and leaves OBJECTID and Note empty. In a new table the
// rows get the ids 1, 2 and so on, which the expected results rely on.
inline void addRows(const Ref<ITable>& table, const std::vector<Variant>& codes) {
  const auto cursor = openInsert(table);
  for (const Variant& code : codes) {
    Variant id;
    EXPECT_EQ(cursor->InsertRow(newBuffer(table, {{}, {}, code}).get(), id.out()), S_OK) << lastError();
  }
  EXPECT_TRUE(succeeded(cursor->Flush()));
}

// Takes IUnknown so that tables and observed classes can both be passed. A refusal is recorded as
// a test failure and gives an empty reference.
inline Ref<IRelationshipClass> relate(const Ref<IUnknown>& origin, const Ref<IUnknown>& destination,
                                      const char16_t* originKey = u"Code", const char16_t* destinationKey = u"Code",
                                      vornRelCardinality cardinality = vornRelCardinalityOneToMany) {
  Ref<IRelationshipClass> related;
  EXPECT_EQ(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
                ->Open(BString(u"ParkTrees"), query<IObjectClass>(origin).get(), BString(originKey),
                       query<IObjectClass>(destination).get(), BString(destinationKey), BString(u"has"),
                       BString(u"stands in"), cardinality, related.out()),
            S_OK);
  return related;
}

// Creates a stored one-to-many class whose foreign key is the field Code.
inline Ref<IRelationshipClass> relateInWorkspace(const Ref<ITable>& origin, const char16_t* originKey,
                                                 const Ref<ITable>& destination) {
  return newRelation(origin, destination,
                     {.name = u"ParkTrees", .originPrimaryKey = originKey, .originForeignKey = u"Code"});
}

// Passes field positions instead of names. Only the origin's position can be chosen, so the
// related table needs its key at index 2, as newKeyedTable lays it out.
inline Ref<IRelClassEnumRowPairs> enumerateInBatches(const Ref<IRelationshipClass>& relationship, const Rows& sources,
                                                     int32_t originKey = kCode) {
  const auto batched = create<IBatchedSimpleRelClassEnumRowPairsImpl>(CLSID_BatchedSimpleRelClassEnumRowPairsImpl);
  EXPECT_EQ(
      batched->InitFromSet(relationship.get(), setOf(sources).get(), originKey, -1, kCode, -1, VARIANT_TRUE, nullptr),
      S_OK);
  return query<IRelClassEnumRowPairs>(batched);
}

// An object class around a WrappedTable, which records searches and can fail. It adds what no stored table has: a
// version and ITableUseHint. Its rows name the inner table.
class ObservedClass final : public Implements<ObservedClass, ClassStubs<IObjectClass>, When<IVersionedObject>, IVersion,
                                              ITableUseHint, Extends<Forwarding<Unknown>>> {
 public:
  static constexpr ClassInfo about{.name = u"ObservedClass"};

  // Aggregation makes the wrapped table part of this object, so both share one identity. real_
  // refers to the table itself, so calls through it do not pass the wrapper and are not among
  // those that failCall counts.
  explicit ObservedClass(const Ref<ITable>& real) : Implements(wrap(real)), real_(query<IObjectClass>(real)) {
    inner_->aggregateInto(controlling());
  }
  // The constructor always stores a wrapped table in inner_, which the cast depends on.
  WrappedTable& table() const { return static_cast<WrappedTable&>(*inner_); }
  Ref<IObjectClass> objectClass() { return this; }

  // While this has no value, the class does not offer IVersionedObject. Tests set it at any time
  // to change the version of a class that is already in use.
  std::optional<std::u16string> version;
  std::vector<int32_t> uses;  // the argument of each BeginUse, and -1 for each EndUse

  bool offers(const IVersionedObject*) const noexcept { return version.has_value(); }
  HRESULT get_Version(IVersion** out) noexcept override { return answer(out, this); }
  HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* is) noexcept override { return answer(is, true); }
  // Reads version without a check, so it must have a value before the name is asked for.
  HRESULT get_VersionName(BSTR* out) noexcept override { return answer(out, *version); }
  HRESULT BeginUse(int32_t use) noexcept override { return uses.push_back(use), S_OK; }
  HRESULT EndUse() noexcept override { return uses.push_back(-1), S_OK; }

  // Schema questions go straight to the inner table, so its field positions apply here as well.
  HRESULT FindField(BSTR name, int32_t* out) noexcept override { return real_->FindField(name, out); }
  HRESULT get_Fields(IFields** out) noexcept override { return real_->get_Fields(out); }
  HRESULT get_ObjectClassID(int32_t* out) noexcept override { return real_->get_ObjectClassID(out); }
  HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass**) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IObjectClass> real_;
};
// Returns the concrete type so that tests can reach table(), version and uses.
inline Ref<ObservedClass> observe(const Ref<ITable>& table) { return make<ObservedClass, ObservedClass>(table); }

// Park 1 has the trees 1 and 3, park 2 has tree 2, and park 5 shares the key of park 1. Parks 3 and 4 have no trees.
class Parks : public testing::Test {
 protected:
  // The members below are initialized before this body runs, so the relationship is made while
  // both tables are still empty.
  explicit Parks(const Guid& kind = CLSID_LocalWorkspaceFactory) : workspace(newWorkspace(folder.file(), kind)) {
    addRows(parks, {u"a", u"b", Variant::null(), u"c", u"a"});
    // Tree 5 differs from trees 1 and 3 only in the case of its key, so it belongs to no park
    // until a test adds one with the key A.
    addRows(trees, {u"a", u"b", u"a", Variant::null(), u"A"});
  }

  // The order of these members matters: the workspace needs the folder, the tables need the
  // workspace, and the relationship needs both tables. They are destroyed in reverse, so the
  // folder goes last.
  Folder folder;
  const Ref<IWorkspace> workspace;
  const Ref<ITable> parks = newKeyedTable(workspace, u"Parks"), trees = newKeyedTable(workspace, u"Trees");
  const Ref<IRelationshipClass> relationship = relate(parks, trees);
};

}  // namespace vorn::stored
