// Joins in memory, through the cursor that joined tables use.
#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include <vorn/collection_classes.h>
#include <vorn/rasters.h>

#include "core/sql/time_limit.h"
#include "joined_tables/joins.h"
#include "platform/values/variant.h"
#include "schema/samples.h"
#include "support/failing_memory.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

using JoinInMemory = Forest;

// Tree 3 has a null species and tree 5 has the code z, which no species has. An outer join keeps
// both, with null in each of the four species fields.
TEST_F(JoinInMemory, HasTheFieldsAndValuesOfBothTables) {
  const auto cursor = search(speciesOfTrees(true));
  EXPECT_EQ(fieldNamesOf(ask(*cursor, &ICursor::get_Fields)),
            "Trees.OBJECTID,Trees.Height,Trees.Species,Trees.Note,Trees.Shape,"
            "Species.OBJECTID,Species.Code,Species.Family,Species.Note");
  EXPECT_EQ(
      rowsOf(cursor),
      "1,10,q,old,shape,1,q,Beech,x;2,20,b,null,shape,2,b,null,y;3,30,null,Species.Note,shape,null,null,null,null;"
      "4,40,q,b,shape,1,q,Beech,x;5,50,z,null,null,null,null,null,null");
  EXPECT_EQ(cursor->Flush(), error::CursorOperationNotSupported);
  // The joined rows are features only if the source has shapes. Trees do and species do not, so
  // swapping the two tables loses the interface.
  EXPECT_TRUE(query<IFeatureCursor>(cursor));
  EXPECT_FALSE(query<IFeatureCursor>(search(treesOfSpecies())));
}

TEST_F(JoinInMemory, ChoosesFieldsByTheSourceFilterAndTheTargetColumns) {
  Join join = speciesOfTrees(true);
  // The fields come out in the order of this list, not of the table, and the unknown name is
  // skipped without an error. Heights 10 and 20 pass the clause, which leaves trees 1 and 2.
  join.sourceFilter = where(u"Height < 25", u"Height, OBJECTID, Missing");
  join.targetColumns = u"Note, OBJECTID, Shape";
  EXPECT_EQ(fieldNamesOf(ask(*search(join), &ICursor::get_Fields)),
            "Trees.Height,Trees.OBJECTID,Species.Note,Species.OBJECTID");
  EXPECT_EQ(rowsOf(search(join)), "10,1,x,1;20,2,y,2");

  // With the source filter's two tree fields in front, the species fields start at index 2, so
  // Species.OBJECTID is at 3. Behind all five fields of the trees it would be at 5.
  const auto destinationId = [&] {
    Ref<IField> field;
    check(ask(*search(join), &ICursor::get_Fields)->get_Field(join.sourceFilter ? 3 : 5, field.out()));
    return field;
  };
  // The ObjectID of the destination becomes a plain number that can be null, since a tree may have
  // no species. The largest 64-bit integer has 19 digits, hence the precision.
  EXPECT_EQ(ask(*destinationId(), &IField::get_Type), vornFieldTypeBigInteger);
  EXPECT_EQ(ask(*destinationId(), &IField::get_Precision), 19);
  EXPECT_FALSE(ask(*destinationId(), &IField::get_Required));
  EXPECT_TRUE(ask(*destinationId(), &IField::get_IsNullable));
}

// Species have no shapes, but the trees that are joined to them do.
TEST_F(JoinInMemory, NeverHasTheDestinationShape) {
  EXPECT_EQ(fieldNamesOf(ask(*search(treesOfSpecies()), &ICursor::get_Fields)),
            "Species.OBJECTID,Species.Code,Species.Family,Species.Note,"
            "Trees.OBJECTID,Trees.Height,Trees.Species,Trees.Note");
}

TEST_F(JoinInMemory, JoinsEveryRelatedRow) {
  // Species q has trees 1 and 4 and species b has tree 2, so q comes twice. Fields that were not
  // asked for keep their positions and are shown as a dash.
  EXPECT_EQ(rowsOf(search(treesOfSpecies(), where(u"", u"Species.Code, Height"))),
            "-,q,-,-,-,10,-,-;-,q,-,-,-,40,-,-;-,b,-,-,-,20,-,-");
  // The species appears once for each of its trees even though no tree field is fetched. The outer
  // join adds t, which has no trees.
  EXPECT_EQ(rowsOf(search(treesOfSpecies(true), where(u"", u"Species.Code"))),
            "-,q,-,-,-,-,-,-;-,q,-,-,-,-,-,-;-,b,-,-,-,-,-,-;-,t,-,-,-,-,-,-");
}

// The rows of a cursor that does not recycle keep their values.
TEST_F(JoinInMemory, SearchesOnceForTheRelatedRowsOfManySources) {
  // The recursive query yields the numbers 0 to 399. The species take the first 200 of them. The
  // trees take all, so each new species gets two trees whose heights differ by 200.
  const std::u16string numbers =
      u"WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 399) SELECT ";
  execute(speciesFile, (u"INSERT INTO Species (Code) " + numbers + u"'s' || i FROM n WHERE i < 200").c_str());
  execute(treeFile, (u"INSERT INTO Trees (Height, Species) " + numbers + u"100 + i, 's' || (i % 200) FROM n").c_str());
  check(trees->AddIndex(sample::index(u"BySpecies", {u"Species"}, false).get()));
  // The relationship must be made with the observed class. Otherwise the join would read the trees
  // past the observer and no search would be counted.
  const auto observed = observe(trees);
  const auto cursor = search(
      {relate(species, observed->objectClass(), u"Code", u"Species"), species, query<ITable>(observed->objectClass())});
  std::vector<Ref<IRow>> rows;
  while (auto row = next(cursor)) rows.push_back(std::move(row));
  // More than 200 species are joined in fewer than ten searches, so the keys of many sources have
  // to share one search.
  EXPECT_LT(observed->table().searches.size(), 10u);
  ASSERT_EQ(rows.size(), 403u);
  for (int32_t i = 3; i < 403; ++i) {  // after those of the forest
    // Take i = 6: (6 - 3) / 2 is 1 and the remainder is 1, so the row is the second tree of s1,
    // with the height 100 + 1 + 200 = 301.
    EXPECT_EQ(textOf(valueOf(rows[i], 1)), "s" + std::to_string((i - 3) / 2));
    EXPECT_EQ(valueOf(rows[i], 5).dblVal, 100 + (i - 3) / 2 + (i - 3) % 2 * 200);
  }
}

// --- Where each condition is applied -----------------------------------------------------------------

struct ClauseCase {
  const char16_t* clause;
  std::vector<int64_t> inner, outer;                     // the ObjectIDs of the joined trees
  const char16_t *ofSource = u"", *ofDestination = u"";  // what the inner join passes on to the two tables
};
// In an outer join a condition on the species has to wait until the rows are joined. If "Family IS
// NULL" were applied to the species beforehand, trees 1 and 4 would find no species, get nulls and
// wrongly pass. A condition that mixes both tables with OR also waits, so the source is then
// searched without a clause. The quoted text 'Species.Note' looks like a field name but must stay
// a literal, which only tree 3 has.
const ClauseCase kClauseCases[] = {
    {u"", {1, 2, 4}, {1, 2, 3, 4, 5}},
    {u"Trees.Height > 15", {2, 4}, {2, 3, 4, 5}, u"Height > 15"},
    {u"Height > 15 AND \"Trees\".[Species] = 'q'", {4}, {4}, u"Height > 15 AND Species = 'q'"},
    {u"1 = 0", {}, {}, u"1 = 0"},
    {u"Trees.Note = 'Species.Note'", {}, {3}, u"Note = 'Species.Note'"},
    {u"Species.Family = 'Beech'", {1, 4}, {1, 4}, u"", u"Family = 'Beech'"},
    {u"Species.Family IS NULL", {2}, {2, 3, 5}, u"", u"Family IS NULL"},
    {u"COALESCE(Species.Family, 'None') = 'None'", {2}, {2, 3, 5}, u"", u"COALESCE(Family, 'None') = 'None'"},
    {u"Species.Note = 'x' OR Trees.Height > 25", {1, 4}, {1, 3, 4, 5}},
    {u"Trees.Note = Species.Code", {}, {}},
};

TEST_F(JoinInMemory, AppliesEachClauseWhereItsColumnsAre) {
  const WatchedJoin inner(*this);
  for (const ClauseCase& each : kClauseCases) {
    SCOPED_TRACE(toUtf8(each.clause));
    // One watched join serves all cases, so the searches of the case before have to go first.
    inner.source().searches.clear();
    inner.destination().searches.clear();
    EXPECT_EQ(oidsOf(search(inner.join, where(each.clause))), each.inner);
    // This also requires that the source is searched exactly once, with the qualifiers removed
    // from its field names.
    EXPECT_EQ(inner.source().searches, std::vector<std::u16string>{each.ofSource});
    // An empty text is found in any clause, so cases that expect nothing of the destination pass
    // here whatever it was asked.
    for (const std::u16string& clause : inner.destination().searches)
      EXPECT_NE(clause.find(each.ofDestination), clause.npos) << toUtf8(clause);

    EXPECT_EQ(oidsOf(search(speciesOfTrees(true), where(each.clause))), each.outer);
    // The condition may need fields that are not fetched, so the rows must be the same when only
    // the ObjectID is asked for.
    EXPECT_EQ(oidsOf(search(speciesOfTrees(true), where(each.clause, u"Trees.OBJECTID"))), each.outer);
  }
}

// Otherwise a condition on the species would read all trees.
TEST_F(JoinInMemory, FindsTheSourcesOfFewMatchingRowsByTheirKeys) {
  addTrees(1000);
  // The forest has trees 1 to 5 and the thousand new ones follow, so these two become 1006 and
  // 1007. Together with tree 2, which has the code b, they are the whole result.
  for (const char16_t* code : {u"t", u"b"}) insert(trees, {{}, Variant(60.0), Variant(code)});
  check(trees->AddIndex(sample::index(u"BySpecies", {u"Species"}, false).get()));
  const WatchedJoin watched(*this);
  for (const Join& join : {speciesOfTrees(), watched.join})
    EXPECT_EQ(oidsOf(search(join, where(u"Species.Code IN ('b', 't')"))), (Oids{2, 1006, 1007}));
  // An empty clause would mean that the source was read from end to end.
  EXPECT_EQ(std::ranges::count(watched.source().searches, u""), 0);
}

TEST_F(JoinInMemory, RefusesWhatItCannotApply) {
  // The fourth clause is well formed once it stands in parentheses, where it would let every row
  // pass. It therefore has to be parsed by itself before it is combined with another condition.
  struct {
    const char16_t* clause;
    HRESULT result;
  } const cases[] = {{u"Species.Missing = 1", error::FieldNotFound},
                     {u"Note = 'x'", error::FieldNotFound},  // both tables have it
                     {u"Height >", error::InvalidSql},
                     {u"Height > 1) OR (1 = 1", error::InvalidSql},
                     {u"Height > 1; DROP TABLE Trees", error::InvalidSql},
                     {u"Height > (SELECT 1)", error::InvalidSql}};
  for (const auto& [clause, result] : cases)
    EXPECT_EQ(resultOf(speciesOfTrees(), where(clause)), result) << toUtf8(clause);

  // Sorting by a destination field or by a column number is refused, as are grouping and DISTINCT.
  // Fields of the source can be sorted by, as a later test shows.
  EXPECT_EQ(resultOf(speciesOfTrees(), ordered(u"", u"ORDER BY Species.Code")), error::NotSupported);
  EXPECT_EQ(resultOf(speciesOfTrees(), ordered(u"", u"ORDER BY 2")), error::NotSupported);
  EXPECT_EQ(resultOf(speciesOfTrees(), ordered(u"", u"GROUP BY Trees.Height")), error::NotSupported);
  const auto distinct = where(u"");
  check(query<IQueryFilterDefinition2>(distinct)->put_PrefixClause(BString(u"DISTINCT")));
  EXPECT_EQ(resultOf(speciesOfTrees(), distinct), error::NotSupported);
}

TEST_F(JoinInMemory, LimitsTheSearchesOfBothTables) {
  const WatchedJoin inner(*this);
  // Each half of the condition belongs to one table, so both tables are searched with a clause and
  // both must get the limit. Trees 2 to 5 are high enough and trees 1 and 4 are beeches, which
  // leaves tree 4.
  const auto filter = where(u"Trees.Height > 15 AND Species.Family = 'Beech'");
  limitTime(filter.get(), 60'000);
  EXPECT_EQ(oidsOf(search(inner.join, filter)), Oids{4});
  EXPECT_EQ(inner.source().timeLimit, 60'000);
  EXPECT_EQ(inner.destination().timeLimit, 60'000);
}

TEST_F(JoinInMemory, OrdersBySourceFieldsAndLimitsTheJoinedRows) {
  // By falling height the trees are 5, 4, 3, 2, 1. One is skipped and three are returned.
  EXPECT_EQ(oidsOf(search(speciesOfTrees(true), ordered(u"", u"ORDER BY Trees.Height DESC", 1, 3))), (Oids{4, 3, 2}));
  // The limit counts joined rows, not source rows. Trees 5 and 3 have no species and drop out, so
  // the first two are 4 and 2. A limit of two on the source would have read 5 and 4 and returned
  // only tree 4.
  EXPECT_EQ(oidsOf(search(speciesOfTrees(), ordered(u"", u"ORDER BY Trees.Height DESC", -1, 2))), (Oids{4, 2}));
}

// Otherwise each page would take longer than the one before.
TEST_F(JoinInMemory, JoinsNoRowsBeforeAPage) {
  addTrees(2000);
  const auto observed = observe(species);
  const Join join{relate(observed->objectClass(), trees, u"Code", u"Species"), trees,
                  query<ITable>(observed->objectClass()), true};
  // Each tree gives one row of this outer join, so the first 1900 trees can be skipped without a
  // look at their species.
  EXPECT_EQ(oidsOf(search(join, ordered(u"Trees.Height > 0", u"", 1900, 3))), (Oids{1901, 1902, 1903}));
  // The single search names just the code of the three returned trees, so nothing was looked up
  // for the skipped ones.
  EXPECT_EQ(observed->table().searches, std::vector<std::u16string>{u"Code = 'q'"});
}

// The geometry is passed on to the source in every case, also if the fetched fields exclude the shape.
TEST_F(JoinInMemory, AppliesTheSpatialConditionWithEachKindOfClause) {
  // Trees 2, 3 and 4 lie in this area. Tree 5 has no shape and so is never found, although its
  // missing species would satisfy the condition on a null family.
  const Ref<IGeometry> area = square(1.5, 4.5);
  struct {
    const char16_t* clause;
    Oids outer;
  } const cases[] = {{u"", {2, 3, 4}},
                     {u"Trees.Height > 25", {3, 4}},
                     {u"Species.Family = 'Beech'", {4}},
                     {u"Species.Family IS NULL", {2, 3}},
                     {u"Species.Code = 'q' OR Trees.Height = 20", {2, 4}}};
  for (const auto& [clause, outer] : cases) {
    const auto filter = lying(vornSpatialRelIntersects, area, clause);
    EXPECT_EQ(oidsOf(search(speciesOfTrees(true), filter)), outer) << toUtf8(clause);
    // The same filter object is changed and searched again, this time without the shape among its
    // fields.
    check(filter->put_SubFields(BString(u"Trees.OBJECTID, Species.Note")));
    EXPECT_EQ(oidsOf(search(speciesOfTrees(true), filter)), outer) << toUtf8(clause);
  }
}

TEST_F(JoinInMemory, PassesADefinitionOnToTheTableOfItsField) {
  const auto leaflets =
      newTable(speciesFile, u"Leaflets",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 10),
                          newField(u"Text", vornFieldTypeXML)}));
  execute(speciesFile, u"INSERT INTO Leaflets (Code, Text) VALUES ('q', '<a><b/></a>'), ('b', '<a/>')");
  // The XML field is not among the fetched ones, and still the definition has to be applied to it.
  const auto filter = where(u"", u"Trees.OBJECTID");
  const auto definition = create<IXMLFilterDef>(CLSID_XMLFilterDef);
  check(definition->put_FieldName(BString(u"Leaflets.Text")));
  check(definition->put_Expression(BString(u"/a/b")));
  check(ask(*query<IQueryFilterDefinition>(filter), &IQueryFilterDefinition::get_FilterDefs)
            ->Add(query<IFilterDef>(definition).get()));
  const Join join{relate(leaflets, trees, u"Code", u"Species"), trees, leaflets, true};
  // Only the leaflet of q contains a "b" element, so trees 1 and 4 remain. The others are dropped
  // although the join is an outer one, because the definition is a condition on the joined rows.
  EXPECT_EQ(oidsOf(search(join, filter)), (Oids{1, 4}));
  // The caller's definition keeps its qualified name, even though Leaflets itself knows the field
  // as Text.
  EXPECT_EQ(ask(*definition, &IXMLFilterDef::get_FieldName).view(), u"Leaflets.Text");
}

TEST_F(JoinInMemory, AppliesTheSourceFilterWhole) {
  const auto inArea = lying(vornSpatialRelIntersects, square(0, 3.5));
  const auto inFartherArea = lying(vornSpatialRelIntersects, square(1.5, 9));
  // The clauses must be put in parentheses before they are combined. AND binds more tightly than
  // OR, so tree 1 would otherwise pass by its note alone, in spite of its height of 10. The limit
  // must be applied before the other filter: the three highest trees are 5, 4 and 3, of which 4
  // and 3 are below 45. In the reverse order tree 2 would come in as well. The expected ids also
  // show that the order of the source filter chooses rows but does not sort the result.
  struct {
    const char* name;
    Ref<IQueryFilter> sourceFilter, filter;
    Oids found;
  } const cases[] = {
      {"clauses", where(u"Note = 'old' OR Note = 'b'"), where(u"Species.Note = 'x' AND Trees.Height > 15"), {4}},
      {"id sets", among({1, 2, 3}), among({2, 3, 4}), {2, 3}},
      {"areas", inArea, inFartherArea, {2, 3}},
      {"an area and a clause", inArea, where(u"Trees.Height > 15"), {2, 3}},
      {"an area alone", inArea, {}, {1, 2, 3}},
      {"a limit", ordered(u"", u"ORDER BY Height DESC", -1, 3), where(u"Trees.Height < 45"), {3, 4}},
  };
  for (const auto& each : cases) {
    Join join = speciesOfTrees(true);
    join.sourceFilter = each.sourceFilter;
    EXPECT_EQ(oidsOf(search(join, each.filter)), each.found) << each.name;
  }
}

// Pictures may be of any size, so they are not copied into memory all at once.
TEST_F(JoinInMemory, CopiesTheDestinationOnlyIfItIsSmall) {
  const auto cursor = openInsert(trees);
  for (int i = 0; i < 1000; ++i) check(cursor->InsertRow(newBuffer(trees, {{}, {}, Variant(u"q")}).get(), nullptr));
  check(cursor->Flush());
  const auto field = newField(u"Picture", vornFieldTypeRaster);
  check(field->putref_RasterDef(create<IRasterDef>(CLSID_RasterDef).get()));
  const auto picture = create<IRasterValue>(CLSID_RasterValue);
  check(picture->SetBytes("pixels", 6));
  const auto pictures =
      newTable(speciesFile, u"Pictures",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 10), field}));
  insert(pictures, {{}, Variant(u"q"), picture});

  const auto observed = observe(pictures);
  Join join{relate(observed->objectClass(), trees, u"Code", u"Species"), trees, query<ITable>(observed->objectClass())};
  const auto searchesFor = [&](const char16_t* fields) {
    observed->table().searches.clear();
    // The thousand new trees and trees 1 and 4 have the code q, so each list of fields must yield
    // 1002 rows.
    EXPECT_EQ(oidsOf(search(join, where(u"", fields))).size(), 1002u);
    return observed->table().searches.size();
  };
  EXPECT_EQ(searchesFor(u"Trees.OBJECTID, Pictures.Code"), 2u);  // one for the first batch, one for all rows
  EXPECT_EQ(searchesFor(u"*"), 3u);                              // one for an attempt to copy, and one for all keys
  // The pictures are now the side that may have many rows for one tree, so a key no longer stands
  // for a single picture.
  join.relationshipClass = relate(trees, observed->objectClass(), u"Species", u"Code");
  // While this object lives, the pictures do not offer row lookups, and the join must manage with
  // searches. Fewer than 20 of them for 1002 rows means that trees share a search.
  const Without<IRowLookupFactory> limited(pictures);
  EXPECT_LT(searchesFor(u"*"), 20u) << "each search reads all pictures";
}

// They are found by their keys, and read one by one.
TEST_F(JoinInMemory, JoinsTheSameRowsIfTheDestinationIsTooLargeToCopy) {
  const auto field = newField(u"Picture", vornFieldTypeRaster);
  check(field->putref_RasterDef(create<IRasterDef>(CLSID_RasterDef).get()));
  const auto pictures =
      newTable(speciesFile, u"Pictures",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 10), field}));
  const auto picture = create<IRasterValue>(CLSID_RasterValue);
  check(picture->SetBytes("pixels", 6));
  // The keys cover a code that two pictures have, one that no tree has and, with the next line,
  // null. The new trees add null keys and the code z, which no picture has.
  for (const char16_t* code : {u"q", u"b", u"q", u"x"}) insert(pictures, {{}, Variant(code), picture});
  insert(pictures, {{}, Variant::null(), picture});
  const auto cursor = openInsert(trees);
  for (int i = 0; i < 600; ++i)
    check(cursor->InsertRow(newBuffer(trees, {{}, {}, i % 3 ? Variant(i % 2 ? u"q" : u"z") : Variant::null()}).get(),
                            nullptr));
  check(cursor->Flush());

  for (const bool hasMany : {false, true}) {
    const auto relation =
        hasMany ? relate(trees, pictures, u"Species", u"Code") : relate(pictures, trees, u"Code", u"Species");
    for (const bool isLeftOuter : {false, true}) {
      const Join join{relation, trees, pictures, isLeftOuter};
      const auto joined = [&](const char16_t* fields) {
        std::string pairs;
        // The cursor recycles its row, so each pair is turned into text before the next row is
        // read.
        const auto rows = search(join, where(u"", fields), true);
        int32_t destinationId = -1;
        // The position is looked up by name rather than assumed, as the two lists of fields
        // differ.
        check(rows->FindField(BString(u"Pictures.OBJECTID"), &destinationId));
        while (const auto row = next(rows))
          pairs += fmt::format("{}-{} ", oidOf(row), textOf(valueOf(row, destinationId)));
        return pairs;
      };
      // Asking for all fields includes the pictures, which are too large to copy, while the ids
      // alone can be copied. Only the agreement of the two ways is checked, including the order of
      // the rows.
      EXPECT_EQ(joined(u"*"), joined(u"Trees.OBJECTID, Pictures.OBJECTID")) << hasMany << isLeftOuter;
    }
  }
}

// --- The two rows ------------------------------------------------------------------------------------

TEST_F(JoinInMemory, ReturnsReadOnlyRowsThatKnowTheirParts) {
  const auto cursor = search(speciesOfTrees(true), {}, false);
  const auto first = next(cursor);
  const auto parts = query<IRelQueryRow>(first);
  EXPECT_EQ(oidOf(ask(*parts, &IRelQueryRow::get_SourceRow)), 1);
  EXPECT_EQ(oidOf(ask(*parts, &IRelQueryRow::get_DestinationRow)), 1);
  EXPECT_TRUE(ask(*query<IFeature>(first), &IFeature::get_Shape));
  EXPECT_EQ(first->Store(), E_NOTIMPL);
  const Variant height(1.0);
  EXPECT_EQ(first->put_Value(1, &height), E_NOTIMPL);
  Variant value;
  // The joined row has nine fields, so 8 is the last valid index.
  EXPECT_EQ(first->get_Value(9, value.out()), E_FAIL);
  EXPECT_EQ(first->get_Value(-1, value.out()), E_FAIL);

  next(cursor);
  EXPECT_EQ(oidOf(first), 1);  // a row of its own
  // This is tree 3, which has no species. The row reports that by a null destination row, not by
  // an error.
  EXPECT_EQ(ask(*query<IRelQueryRow>(next(cursor)), &IRelQueryRow::get_DestinationRow), nullptr);

  const auto recycling = search(speciesOfTrees(), {}, true);
  const auto reused = next(recycling);
  // A recycling cursor returns the same object again, so the row that was read first now shows
  // tree 2.
  EXPECT_EQ(next(recycling), reused);
  EXPECT_EQ(oidOf(reused), 2);
}

// A tree without a species has null there, unless no field of the species is asked for.
TEST_F(JoinInMemory, DistinguishesMissingRowsFromRowsThatWereNotSought) {
  const auto valueAt = [&](const char16_t* fields, int32_t index) {
    // The fields of this filter do not shorten the row, so index 5 is Species.OBJECTID in all
    // three cases. Tree 3 is used because it has no species.
    const auto cursor = search(speciesOfTrees(true), where(u"Trees.OBJECTID = 3", fields));
    return valueOf(next(cursor), index).vt;
  };
  EXPECT_EQ(valueAt(u"*", 5), VT_NULL);
  EXPECT_EQ(valueAt(u"Trees.Height, Species.OBJECTID", 5), VT_NULL);
  EXPECT_EQ(valueAt(u"Trees.Height", 5), VT_EMPTY);
}

TEST_F(JoinInMemory, RestrictsTheSourceToIdsOrToASelection) {
  const auto byIds = newJoinCursor(speciesOfTrees(true));
  Variant ids = makeArray(VT_I4, 2);
  elementsOf<int32_t>(ids)[0] = 2;
  elementsOf<int32_t>(ids)[1] = 5;
  // The ids narrow the source, and the outer join still applies to them: tree 5 is returned though
  // it has no species.
  EXPECT_EQ(byIds->put_SourceIDs(&ids), S_OK);
  EXPECT_EQ(oidsOf(query<ICursor>(byIds)), (Oids{2, 5}));
  // A single text is not an array of ids and is refused.
  const Variant text(u"2");
  EXPECT_EQ(byIds->put_SourceIDs(&text), E_INVALIDARG);

  const auto selection = select(trees, where(u"Height > 15"));
  const auto selected = newJoinCursor(speciesOfTrees());
  // The filter is prepared before the selection is set, and both must hold. The selection has
  // trees 2 to 5, the beeches are trees 1 and 4, and only tree 4 is in both.
  EXPECT_EQ(selected->PrepareFilter(where(u"Species.Family = 'Beech'").get()), S_OK);
  EXPECT_EQ(selected->putref_SourceSelectionSet(selection.get()), S_OK);
  EXPECT_EQ(oidsOf(query<ICursor>(selected)), (Oids{4}));
}

TEST_F(JoinInMemory, ARowOrCursorInUseRefusesABadSetUp) {
  const auto cursor = newJoinCursor(speciesOfTrees());
  const auto row = next(query<ICursor>(cursor));
  // A refused call must leave the row as it was, which its unchanged height shows.
  EXPECT_EQ(query<IRelQueryRowImpl>(row)->Init(nullptr, nullptr, VARIANT_TRUE, nullptr, nullptr, VARIANT_TRUE, nullptr,
                                               0, nullptr),
            E_FAIL);
  EXPECT_EQ(textOf(valueOf(row, 1)), "10");
  // The tables are swapped here, so if any of these arguments were kept, the next row would not be
  // tree 2 with its height of 20.
  EXPECT_EQ(cursor->Init(relationship.get(), nullptr, species.get(), trees.get(), VARIANT_FALSE, nullptr, nullptr,
                         nullptr, VARIANT_FALSE, species.get(), VARIANT_FALSE, 500),
            E_UNEXPECTED);
  EXPECT_EQ(textOf(valueOf(next(query<ICursor>(cursor)), 1)), "20");
}

TEST_F(JoinInMemory, ReturnsTheOriginOfEachFetchedField) {
  const auto cursor = newJoinCursor(speciesOfTrees());
  const auto mapFor = [&](const Ref<IQueryFilter>& filter) {
    // The map belongs to the caller, so its entries are copied and the memory is given back with
    // CoTaskMemFree.
    int32_t* map = nullptr;
    int32_t count = 0;
    EXPECT_EQ(cursor->GetFieldMap(filter.get(), &map, &count), S_OK);
    const std::vector<int32_t> entries(map, map + count);
    CoTaskMemFree(map);
    return entries;
  };
  EXPECT_EQ(mapFor({}), (std::vector<int32_t>{0, 1, 2, 3, 4, 5, 6, 7, 8}));
  // The map has an entry for each of the nine joined fields: the field's own index if it is
  // fetched, or -1 if it is not.
  EXPECT_EQ(mapFor(where(u"", u"Height, Species.Note")), (std::vector<int32_t>{-1, 1, -1, -1, -1, -1, -1, -1, 8}));
}

// --- Failures ----------------------------------------------------------------------------------------

TEST_F(JoinInMemory, ReturnsEveryFailureOfTheTables) {
  for (const bool failsInSource : {true, false})
    for (int call = 1;; ++call) {
      // A new watched join starts its count of calls afresh.
      const WatchedJoin watched(*this, true);
      const auto cursor = search(watched.join);
      WrappedTable& failing = failsInSource ? watched.source() : watched.destination();
      // The failure is set after the cursor is opened, so the calls counted are those of reading
      // the rows.
      failing.failCall(call);
      HRESULT result = S_OK;
      int count = 0;
      for (Ref<IRow> row; (result = cursor->NextRow(row.out())) == S_OK;) ++count;
      if (!failing.hasFailed()) {
        EXPECT_EQ(count, 5);
        // Guards against a test that ends at once because the table was hardly called.
        EXPECT_GT(call, 3);
        break;
      }
      EXPECT_EQ(result, WrappedTable::kFailure) << call;
      Ref<IRow> row;
      // The cursor must keep its failure. If it went on, a caller that tries again would miss rows
      // without noticing.
      EXPECT_EQ(cursor->NextRow(row.out()), WrappedTable::kFailure) << "a later call skipped rows";
    }
}

TEST_F(JoinInMemory, NeverLosesRowsWhenMemoryRunsOut) {
  // The height condition holds for all five trees. As it is joined by OR to one on the species, it
  // must be evaluated on the joined rows, so that work is covered too.
  const auto filter = where(u"Trees.Height > 5 OR Species.Note = 'x'", u"Trees.OBJECTID, Species.Note");
  // Returns each failure to its caller instead of recording it, because running out of memory is
  // expected here.
  const auto countRows = [&](int& count) {
    Ref<IRelQueryCursorImpl> setUp;
    RETURN_IF_FAILED(create(CLSID_RelQueryCursor, setUp));
    RETURN_IF_FAILED(setUp->Init(relationship.get(), nullptr, trees.get(), species.get(), VARIANT_TRUE, nullptr,
                                 nullptr, nullptr, VARIANT_TRUE, trees.get(), VARIANT_TRUE, 500));
    RETURN_IF_FAILED(setUp->PrepareFilter(filter.get()));
    const auto cursor = query<ICursor>(setUp);
    HRESULT result = S_OK;
    for (Ref<IRow> row; (result = cursor->NextRow(row.out())) == S_OK;) ++count;
    return result;
  };
  for (const Resource resource : {Resource::Memory, Resource::DatabaseMemory})
    EXPECT_EQ(withFailingMemory(
                  [&] {
                    int count = 0;
                    RETURN_IF_FAILED(countRows(count));
                    // Too few rows with a successful end would be the silent loss this test looks
                    // for, so that becomes a failure of its own.
                    return count == 5 ? S_OK : E_UNEXPECTED;
                  },
                  resource),
              S_OK)
        << lastError();
}

// The indexes of the fields would be wrong.
TEST_F(JoinInMemory, FailsAfterASchemaChange) {
  const Join join = speciesOfTrees();
  const auto cursor = newJoinCursor(join);
  // Preparing the filter settles the field indexes while Family still exists. Deleting it moves
  // Species.Note from index 8 to 7.
  EXPECT_EQ(cursor->PrepareFilter(nullptr), S_OK);
  EXPECT_EQ(species->DeleteField(fieldOf(species, u"Family").get()), S_OK) << lastError();
  Ref<IRow> row;
  EXPECT_EQ(query<ICursor>(cursor)->NextRow(row.out()), error::CursorInvalidated);
  // A new cursor on the same tables works, now with eight fields, of which Note is the last.
  EXPECT_EQ(rowsOf(search(join, where(u"", u"Species.Note"))), "-,-,-,-,-,-,-,x;-,-,-,-,-,-,-,y;-,-,-,-,-,-,-,x");
}

// The source refuses to hold a selection, so its rows are searched in slices of 500 ids.
TEST_F(JoinInMemory, SearchesForManyIdsInSlices) {
  const auto cursor = openInsert(trees);
  for (int i = 0; i < 1200; ++i) check(cursor->InsertRow(newBuffer(trees, {{}, {}, Variant(u"q")}).get(), nullptr));
  check(cursor->Flush());
  const WatchedJoin watched(*this);
  Ref<IRelQueryTable> opened;
  ASSERT_EQ(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                ->Open(watched.join.relationshipClass.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE,
                       VARIANT_FALSE, opened.out()),
            S_OK)
      << lastError();
  Variant ids = makeArray(VT_I8, 1100);
  const auto wanted = elementsOf<int64_t>(ids);
  // The ids run from 5 to 1104, which makes slices of 5 to 504, 505 to 1004 and 1005 to 1104.
  std::iota(wanted.begin(), wanted.end(), 5);
  // Only the searches of GetRows are to be counted, not those of opening the table.
  watched.source().searches.clear();
  Ref<ICursor> rows;
  ASSERT_EQ(query<ITable>(opened)->GetRows(ids, VARIANT_FALSE, rows.out()), S_OK) << lastError();
  EXPECT_EQ(oidsOf(rows).size(), 1099u);  // tree 5 has no species
  const auto& searches = watched.source().searches;
  // The second slice must begin at 505 and be searched once. Another slice size would start it
  // elsewhere, and a repeated search would raise the count.
  EXPECT_EQ(
      std::ranges::count_if(searches, [](const auto& clause) { return clause.starts_with(u"OBJECTID IN (505,"); }), 1);
}

}  // namespace
}  // namespace vorn::stored
