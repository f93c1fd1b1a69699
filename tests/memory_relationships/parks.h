// Parks and their trees, related by a key field, and helpers that read what a relationship class returns.
#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include <vorn/dataset_creation.h>
#include <vorn/memory_relationships.h>
#include <vorn/row_pairs.h>
#include <vorn/versions.h>
#include <vorn/write_counts.h>

#include "relationships/maps/relationship_maps.h"
#include "selections/wrapped_table.h"
#include "storage/rows.h"

namespace vorn::stored {

using Ids = std::vector<int64_t>;
using Pairs = std::vector<std::pair<int64_t, int64_t>>;  // the ObjectIDs of a source and a related row
using Rows = std::vector<Ref<IRow>>;

// Both tables have the fields OBJECTID, Note and Code, in this order.
inline constexpr int32_t kNote = 1, kCode = 2;
inline Ref<ITable> newKeyedTable(const Ref<IWorkspace>& workspace, const char16_t* name,
                                 vornFieldType type = vornFieldTypeString) {
  return newTable(workspace, name,
                  newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Note", vornFieldTypeString, 40),
                             newField(u"Code", type, type == vornFieldTypeString ? 200 : 0)}));
}
inline void addRows(const Ref<ITable>& table, const std::vector<Variant>& codes) {
  const auto cursor = openInsert(table);
  for (const Variant& code : codes) {
    Variant id;
    EXPECT_EQ(cursor->InsertRow(newBuffer(table, {{}, {}, code}).get(), id.out()), S_OK) << lastError();
  }
  EXPECT_TRUE(succeeded(cursor->Flush()));
}

inline Ref<IRelationshipClass> relate(const Ref<IUnknown>& origin, const Ref<IUnknown>& destination,
                                      const char16_t* originKey = u"Code", const char16_t* destinationKey = u"Code") {
  Ref<IRelationshipClass> related;
  EXPECT_EQ(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
                ->Open(BString(u"ParkTrees"), query<IObjectClass>(origin).get(), BString(originKey),
                       query<IObjectClass>(destination).get(), BString(destinationKey), BString(u"has"),
                       BString(u"stands in"), vornRelCardinalityOneToMany, related.out()),
            S_OK);
  return related;
}

// Creates a stored one-to-many class whose foreign key is the field Code.
inline Ref<IRelationshipClass> relateInWorkspace(const Ref<ITable>& origin, const char16_t* originKey,
                                                 const Ref<ITable>& destination) {
  const BString name(u"ParkTrees"), primaryKey(originKey), foreignKey(u"Code");
  const auto from = query<IObjectClass>(origin), to = query<IObjectClass>(destination);
  const RelationshipClassDefinition definition{.name = name,
                                               .origin = from.get(),
                                               .destination = to.get(),
                                               .originPrimaryKey = primaryKey,
                                               .originForeignKey = foreignKey};
  Ref<IRelationshipClass> related;
  EXPECT_EQ(query<IWorkspaceDatasetCreation>(ask(*query<IDataset>(origin), &IDataset::get_Workspace))
                ->CreateRelationshipClass(nullptr, &definition, related.out()),
            S_OK)
      << lastError();
  return related;
}

inline Rows rowsOf(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  Rows rows;
  const auto cursor = search(table, filter, false);
  while (const auto row = next(cursor)) rows.push_back(row);
  return rows;
}
template <class Collection>
Ref<Collection> filledWith(const Guid& clsid, const Rows& rows) {
  const auto collection = create<Collection>(clsid);
  for (const auto& row : rows) EXPECT_EQ(collection->Add(row.get()), S_OK);
  return collection;
}
inline Ref<ISet> setOf(const Rows& rows) { return filledWith<ISet>(CLSID_Set, rows); }
inline Ref<IArray> arrayOf(const Rows& rows) { return filledWith<IArray>(CLSID_Array, rows); }

template <class List>
List sorted(List list) {
  std::ranges::sort(list);
  return list;
}
// Does not reset the set, because relationship classes must return it reset.
inline Ids idsIn(const Ref<ISet>& set) {
  Ids ids;
  for (Ref<IUnknown> row; set && fetched(set->Next(row.out()));) ids.push_back(oidOf(query<IRow>(row)));
  return sorted(ids);
}
template <class Enumerator>
Pairs pairsIn(const Ref<Enumerator>& enumerator) {
  Pairs pairs;
  for (Ref<IRow> source, related; enumerator && fetched(enumerator->Next(source.out(), related.out()));)
    pairs.emplace_back(oidOf(source), oidOf(related));
  return pairs;
}

inline Ref<IRelClassEnumRowPairs> enumerate(const Ref<IRelationshipClass>& relationship, const Rows& sources,
                                            const Ref<IQueryFilter>& filter = {}, bool allRelated = true) {
  Ref<IRelClassEnumRowPairs> pairs;
  EXPECT_EQ(query<IRelationshipClass2>(relationship)
                ->EnumRelatedPairsEx2(arrayOf(sources).get(), filter.get(), flag(allRelated), pairs.out()),
            S_OK)
      << lastError();
  return pairs;
}
inline Ref<IRelClassEnumRowPairs> enumerateInBatches(const Ref<IRelationshipClass>& relationship, const Rows& sources,
                                                     int32_t originKey = kCode) {
  const auto batched = create<IBatchedSimpleRelClassEnumRowPairsImpl>(CLSID_BatchedSimpleRelClassEnumRowPairsImpl);
  EXPECT_EQ(
      batched->InitFromSet(relationship.get(), setOf(sources).get(), originKey, -1, kCode, -1, VARIANT_TRUE, nullptr),
      S_OK);
  return query<IRelClassEnumRowPairs>(batched);
}
inline Ids relatedTo(const Ref<IRelationshipClass>& relationship, const Ref<IRow>& row) {
  Ref<ISet> related;
  EXPECT_EQ(relationship->GetObjectsRelatedToObject(query<IObject>(row).get(), related.out()), S_OK) << lastError();
  return idsIn(related);
}
inline Ids relatedTo(const Ref<IRelationshipClass>& relationship, const Rows& rows) {
  Ref<ISet> related;
  EXPECT_EQ(relationship->GetObjectsRelatedToObjectSet(setOf(rows).get(), related.out()), S_OK) << lastError();
  return idsIn(related);
}

// An object class around a WrappedTable, which records searches and can fail. It adds what no stored table has: a
// version and ITableUseHint. It has no write counts, and its rows name the inner table.
class ObservedClass final : public Implements<ObservedClass, IObjectClass, When<IVersionedObject>, IVersion,
                                              ITableUseHint, Refuse<ITableWriteCounts>, Extends<Forwarding<Unknown>>> {
 public:
  static constexpr ClassInfo about{.name = u"ObservedClass"};

  explicit ObservedClass(const Ref<ITable>& real) : Implements(wrap(real)), real_(query<IObjectClass>(real)) {
    inner_->aggregateInto(controlling());
  }
  WrappedTable& table() const { return static_cast<WrappedTable&>(*inner_); }
  Ref<IObjectClass> objectClass() { return this; }

  std::optional<std::u16string> version;
  std::vector<int32_t> uses;  // the argument of each BeginUse, and -1 for each EndUse

  bool offers(const IVersionedObject*) const noexcept { return version.has_value(); }
  HRESULT get_Version(IVersion** out) noexcept override { return answer(out, this); }
  HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* is) noexcept override { return answer(is, true); }
  HRESULT get_VersionName(BSTR* out) noexcept override { return answer(out, *version); }
  HRESULT BeginUse(int32_t use) noexcept override { return uses.push_back(use), S_OK; }
  HRESULT EndUse() noexcept override { return uses.push_back(-1), S_OK; }

  HRESULT FindField(BSTR name, int32_t* out) noexcept override { return real_->FindField(name, out); }
  HRESULT get_Fields(IFields** out) noexcept override { return real_->get_Fields(out); }
  HRESULT get_ObjectClassID(int32_t* out) noexcept override { return real_->get_ObjectClassID(out); }
  HRESULT get_Indexes(IIndexes**) noexcept override { return E_NOTIMPL; }
  HRESULT AddField(IField*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteField(IField*) noexcept override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteIndex(IIndex*) noexcept override { return E_NOTIMPL; }
  HRESULT get_HasOID(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_OIDFieldName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_CLSID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT get_EXTCLSID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Extension(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT get_ExtensionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass**) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IObjectClass> real_;
};
inline Ref<ObservedClass> observe(const Ref<ITable>& table) { return make<ObservedClass, ObservedClass>(table); }

// Park 1 has the trees 1 and 3, park 2 has tree 2, and park 5 shares the key of park 1. Parks 3 and 4 have no trees.
class Parks : public testing::Test {
 protected:
  explicit Parks(const Guid& kind = CLSID_LocalWorkspaceFactory) : workspace(newWorkspace(folder.file(), kind)) {
    addRows(parks, {u"a", u"b", Variant::null(), u"c", u"a"});
    addRows(trees, {u"a", u"b", u"a", Variant::null(), u"A"});
  }

  Folder folder;
  const Ref<IWorkspace> workspace;
  const Ref<ITable> parks = newKeyedTable(workspace, u"Parks"), trees = newKeyedTable(workspace, u"Trees");
  const Ref<IRelationshipClass> relationship = relate(parks, trees);
};

}  // namespace vorn::stored
