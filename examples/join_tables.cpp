// Joins each tree to its species, and searches the joined table. Then joins them again with a query.
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/query_definitions.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::valueOf;

int main() {
  const auto workspace = town::build("build/join_tables.db");
  const auto species = as<IObjectClass>(town::openTable(workspace, u"Species"));
  const auto trees = as<IObjectClass>(town::openTable(workspace, u"Trees"));

  // A relationship says which fields must be equal: one species has many trees. This one is not stored.
  Ref<IRelationshipClass> relationship;
  check(make<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
            ->Open(BString(u"SpeciesTrees"), species.get(), BString(u"Code"), trees.get(), BString(u"Species"),
                   BString(u"trees"), BString(u"species"), vornRelCardinalityOneToMany, relationship.out()));

  // Joining backwards, from the trees to their species, gives one row for each tree.
  Ref<IRelQueryTable> opened;
  check(make<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, /*doNotPushJoinToDB*/ VARIANT_FALSE,
                   /*leftOuterJoin*/ VARIANT_TRUE, opened.out()));
  const auto joined = as<ITable>(opened);

  // Its fields are named after their tables. The tallest trees come first.
  const auto oaks = make<IQueryFilter>(CLSID_QueryFilter);
  check(oaks->put_WhereClause(BString(u"Species.Name LIKE '%oak' AND Trees.Height > 10")));
  check(as<IQueryFilterDefinition>(oaks)->put_PostfixClause(BString(u"ORDER BY Trees.Height DESC")));
  Ref<ICursor> cursor;
  int count = 0;
  check(joined->Search(oaks.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count)
    std::printf("Tree %s: %s, %s metres\n", textOf(valueOf(row, u"Trees.OBJECTID")).c_str(),
                textOf(valueOf(row, u"Species.Name")).c_str(), textOf(valueOf(row, u"Trees.Height")).c_str());
  host::expect(count == 2, "There should be two oaks.");

  // Tables of one database can also be joined by a query, without a relationship.
  Ref<IQueryDefinition> definition;
  check(as<IWorkspaceOpen>(workspace)->CreateQueryDefinition(definition.out()));
  check(definition->put_Tables(BString(u"Trees JOIN Species ON Trees.Species = Species.Code")));
  check(definition->put_SubFields(BString(u"Species.Name, count(*) AS Total")));
  check(as<IQueryDefinition2>(definition)->put_PostfixClause(BString(u"GROUP BY Species.Name")));
  check(definition->Evaluate(cursor.out()));
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));)
    std::printf("%s: %s\n", textOf(valueOf(row, u"Species.Name")).c_str(), textOf(valueOf(row, u"Total")).c_str());
}
