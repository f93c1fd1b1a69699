// Helpers that create and follow relationship classes in tests.
#pragma once

#include <algorithm>

#include <vorn/relationship_descriptions.h>
#include <vorn/relationship_internals.h>

#include "core/relationships/relationship_description.h"
#include "datasets/listed.h"

namespace vorn::stored {

using IdPairs = std::vector<std::pair<int64_t, int64_t>>;
using Rows = std::vector<Ref<IRow>>;

inline HRESULT createFromDescription(const Ref<IWorkspace>& workspace, const RelationshipClassArguments& arguments,
                                     Ref<IRelationshipClass>& created) {
  Ref<IDataElement> description;
  RETURN_IF_FAILED(MerivalUtil::DERelationshipClassFromArgumentList(u"\\", arguments, description.out()));
  return query<IWorkspaceDescribedDatasets>(workspace)->CreateDescribedRelationshipClass(description.get(), nullptr, -1,
                                                                                         Guid{}, created.out());
}
inline Ref<IRelationshipClass> newRelation(const Ref<IWorkspace>& workspace,
                                           const RelationshipClassArguments& arguments) {
  Ref<IRelationshipClass> created;
  EXPECT_EQ(createFromDescription(workspace, arguments, created), S_OK) << lastError();
  return created;
}
// Creates the class between two open tables, whose names it fills in.
inline Ref<IRelationshipClass> newRelation(const Ref<ITable>& origin, const Ref<ITable>& destination,
                                           RelationshipClassArguments arguments) {
  arguments.originClass = ask(*query<IDataset>(origin), &IDataset::get_Name).str();
  arguments.destinationClass = ask(*query<IDataset>(destination), &IDataset::get_Name).str();
  return newRelation(ask(*query<IDataset>(origin), &IDataset::get_Workspace), arguments);
}
// Relates the ObjectIDs of two tables, many to many. The keys are the fields of the class's own table.
inline Ref<IRelationshipClass> newManyToMany(const Ref<ITable>& origin, const Ref<ITable>& destination,
                                             const char16_t* name, const char16_t* originKey,
                                             const char16_t* destinationKey) {
  return newRelation(origin, destination,
                     {.name = name,
                      .cardinality = vornRelCardinalityManyToMany,
                      .originPrimaryKey = u"OBJECTID",
                      .destinationPrimaryKey = u"OBJECTID",
                      .originForeignKey = originKey,
                      .destinationForeignKey = destinationKey});
}
// Returns null if there is no such class.
inline Ref<IRelationshipClass> openRelation(const Ref<IWorkspace>& workspace, const char16_t* name) {
  Ref<IUnknown> opened;
  const HRESULT result = query<IWorkspaceOpen>(workspace)->OpenRelationshipClass(BString(name), opened.out());
  EXPECT_EQ(result, opened ? S_OK : error::DatasetNotFound) << lastError();
  return query<IRelationshipClass>(opened);
}

inline Ref<IObject> objectAt(const Ref<ITable>& table, int64_t oid) { return query<IObject>(getRow(table, oid)); }
inline Rows rowsOf(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  Rows rows;
  const auto cursor = search(table, filter, false);
  while (const auto row = next(cursor)) rows.push_back(row);
  return rows;
}

template <class I, class Elements>
Ref<I> collectionOf(const Guid& clsid, const Elements& elements) {
  const auto collection = create<I>(clsid);
  for (const auto& element : elements) {
    if constexpr (requires { collection->Add(element); })
      check(collection->Add(element));
    else
      check(collection->Add(element.get()));
  }
  return collection;
}
template <class Objects = Rows>
Ref<ISet> setOf(const Objects& objects) {
  return collectionOf<ISet>(CLSID_Set, objects);
}
inline Ref<IArray> arrayOf(const Rows& rows) { return collectionOf<IArray>(CLSID_Array, rows); }
inline Ref<IFIDSet> idSetOf(const Oids& oids) { return collectionOf<IFIDSet>(CLSID_FIDSet, oids); }
inline Ref<ISet> objectsAt(const Ref<ITable>& table, const Oids& oids) { return setOf(rowsOf(table, among(oids))); }

// Does not reset the set, because relationship classes must return it reset.
inline Oids sortedIds(const Ref<ISet>& set) {
  Oids ids;
  for (const auto& row : itemsOf(set)) ids.push_back(oidOf(query<IRow>(row)));
  return sorted(ids);
}
inline Oids relatedIds(const Ref<IRelationshipClass>& relation, const Ref<IRow>& row) {
  Ref<ISet> related;
  EXPECT_EQ(relation->GetObjectsRelatedToObject(query<IObject>(row).get(), related.out()), S_OK) << lastError();
  return sortedIds(related);
}
inline Oids relatedIds(const Ref<IRelationshipClass>& relation, const Rows& rows) {
  Ref<ISet> related;
  EXPECT_EQ(relation->GetObjectsRelatedToObjectSet(setOf(rows).get(), related.out()), S_OK) << lastError();
  return sortedIds(related);
}

inline Ref<IRelClassEnumRowPairs> enumerate(const Ref<IRelationshipClass>& relation, const Rows& sources,
                                            const Ref<IQueryFilter>& filter = {}, bool allRelated = true) {
  Ref<IRelClassEnumRowPairs> pairs;
  EXPECT_EQ(query<IRelationshipClass2>(relation)->EnumRelatedPairsEx2(arrayOf(sources).get(), filter.get(),
                                                                      flag(allRelated), pairs.out()),
            S_OK)
      << lastError();
  return pairs;
}
// The source and the related row of each pair, in the order of the enumeration.
template <class Enumerator>
IdPairs idPairsOf(const Ref<Enumerator>& pairs) {
  IdPairs ids;
  for (Ref<IRow> source, related; pairs && fetched(pairs->Next(source.out(), related.out()));)
    ids.emplace_back(oidOf(source), oidOf(related));
  return ids;
}
// The origin and the destination of each relationship, sorted. An end that does not exist is -1.
inline IdPairs endIdsOf(const Ref<IEnumRelationship>& relationships) {
  const auto idOf = [](const Ref<IObject>& end) { return end ? oidOf(end) : -1; };
  EXPECT_TRUE(relationships);
  IdPairs ids;
  for (const auto& each : itemsOf(relationships))
    ids.emplace_back(idOf(ask(*each, &IRelationship::get_OriginObject)),
                     idOf(ask(*each, &IRelationship::get_DestinationObject)));
  return sorted(ids);
}

}  // namespace vorn::stored
