/*
 * Copies record sets by assignment, clone, SaveAsTable() and CopyToTable() and compares rows,
 * object ids, field names, domains and subtypes with the source. The sources are tables, filtered
 * tables, joins, a cursor and sets with rows of their own; the targets are memory, the scratch
 * workspace and workspaces from the local, server and folder factories. A test usually takes a
 * snapshot, makes the copy and compares the two, in places after dropping the source, so that a
 * copy which still leans on it fails. The last test injects a failure at each read of the source
 * and checks that nothing is left behind.
 */
#include <numeric>

#include <vorn/joined_tables.h>
#include <vorn/query_definitions.h>
#include <vorn/selections.h>
#include <vorn/validation.h>

#include "core/tables/row_pump.h"
#include "record_sets/record_set_fixture.h"
#include "relationships/relations.h"
#include "selections/wrapped_table.h"

namespace vorn::stored {
namespace {

class RecordSetCopyTest : public RecordSetFixture {
 protected:
  // Uses EXPECT because ASSERT needs a function that returns void. After a failed save the result
  // can therefore be null, and callers that go on to use the table check it first where that
  // matters.
  static Ref<ITable> save(const Ref<IRecordSet2>& set, const Ref<IWorkspace>& target, const char16_t* name = u"Saved") {
    Ref<ITable> table;
    EXPECT_EQ(set->SaveAsTable(target.get(), BString(name), table.out()), S_OK) << lastError();
    return table;
  }
  // Frees the table's name for the next round of a loop, or takes the source away from a copy that
  // must not need it.
  static void drop(const Ref<ITable>& table) { check(query<IDataset>(table)->Delete()); }
};

// The counts 0, 11, 12 and 13 surround the limit of 12, and each is tried with four kinds of seed.
// Up to 12 rows the assigned set is in memory, and with 13 it is not.
TEST_F(RecordSetCopyTest, SeededRowsSurviveAssignCloneAndSaveAroundTheLimit) {
  constexpr int kLimit = 12;
  for (Seed seed : {Seed{}, Seed{.hasShape = false}, Seed{.hasObjectId = false}, Seed{.hasJoinedNames = true}})
    for (const int rows : {0, kLimit - 1, kLimit, kLimit + 1}) {
      SCOPED_TRACE(testing::Message() << rows << " rows, " << seed.hasShape << seed.hasObjectId << seed.hasJoinedNames);
      seed.rows = seed.number = rows;
      const auto table = seededTable(scratch, u"Things", seed);
      const Snapshot expected = snapshotOf(table);
      const auto set = emptyRecordSet(kLimit);
      ASSERT_EQ(assign(set, recordSetOf(table)), S_OK) << lastError();
      // The source goes before the set is read, so the assignment must have copied the rows and
      // not just a reference to the table.
      drop(table);
      EXPECT_EQ(isInMemory(set), rows <= kLimit);
      EXPECT_TRUE(sameRows(snapshotOf(set), expected));

      // The clone, its table and the saved table are held against what the set itself now returns,
      // not against the dropped source.
      const Snapshot withMeasures = snapshotOf(set);
      const auto copy = cloneOf(set);
      EXPECT_TRUE(sameRows(snapshotOf(copy), withMeasures));
      EXPECT_TRUE(sameRows(snapshotOf(ask(*copy, &IRecordSet2::get_Table)), withMeasures));
      // Rows without an ObjectID and rows with joined names are saved into the scratch workspace.
      // In other workspaces such tables gain an ObjectID field, as tests below expect.
      const auto saved = save(set, seed.hasObjectId && !seed.hasJoinedNames ? workspace : scratch);
      EXPECT_TRUE(sameRows(snapshotOf(saved), withMeasures));
      drop(saved);
    }
}

// The four things have the ids 3, 5, 7 and 9. Two visits each to 3 and 9 and one to 5 make five
// joined rows, in which the ObjectIDs 3 and 9 occur twice. The copies must not merge or drop these
// rows.
TEST_F(RecordSetCopyTest, TheRowsOfAOneToManyJoinSurviveTheMove) {
  seededTable(workspace, u"Things", {.rows = 4});
  const auto visits = newTable(workspace, u"Visits", visitFields());
  for (const int32_t thing : {3, 3, 5, 9, 9}) insert(visits, {{}, thing});
  const auto join = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(join->put_Tables(BString(u"Things, Visits")));
  check(join->put_SubFields(BString(u"Things.OBJECTID, Things.Shape, Things.Name, Things.GlobalID, Visits.ID")));
  check(join->put_WhereClause(BString(u"Things.OBJECTID = Visits.N")));
  const auto source = emptyRecordSet();
  check(init(source)->SetCursorSource(join.get()));
  const Snapshot expected = snapshotOf(source);
  ASSERT_EQ(expected.size(), 5u);
  EXPECT_TRUE(sameRows(snapshotOf(cloneOf(source)), expected));
  // Five rows exceed the limit of 2, so the repeated ids also have to pass through the move out of
  // memory.
  const auto set = emptyRecordSet(2);
  ASSERT_EQ(assign(set, source), S_OK) << lastError();
  EXPECT_TRUE(sameRows(snapshotOf(set), expected));
}

TEST_F(RecordSetCopyTest, TheId0IsKept) {
  const auto source = newTable(workspace, u"Visits", visitFields());
  for (int32_t i = 0; i < 3; ++i) insert(source, {{}, i});
  // Shifts the ids 1, 2 and 3 to 0, 1 and 2. A copy that took 0 for a missing id would number that
  // row anew.
  check(workspace->ExecuteSQL(BString(u"UPDATE Visits SET ID = ID - 1")));
  for (const auto& target : {workspace, newWorkspace(folder.file("server.db"), CLSID_ServerWorkspaceFactory)})
    EXPECT_TRUE(sameRows(snapshotOf(save(recordSetOf(source), target)), snapshotOf(source)));
}

// An ObjectID can occur only once in a saved table. The first row with id 5 keeps it, the second
// gets RowPump::kFirstSubstituteId, and 6 stays as it is.
TEST_F(RecordSetCopyTest, RepeatedIdsCanBeSavedInAnyDatabase) {
  const auto set = visitSet(0);
  for (const int64_t id : {5, 5, 6}) check(Visits(set).addWithId(id));
  for (const auto& target : {workspace, newWorkspace(folder.file("server.db"), CLSID_ServerWorkspaceFactory)})
    EXPECT_EQ(oidsOf(search(save(set, target))), (Oids{5, 6, RowPump::kFirstSubstituteId}));
}

TEST_F(RecordSetCopyTest, ShapesWithoutObjectIdsGetThoseThatATableNeeds) {
  const auto source = seededTable(scratch, u"Things", {.hasObjectId = false});
  // The clone has its own rows, so the source can be dropped and the saves below depend on the set
  // alone.
  const auto set = cloneOf(recordSetOf(source));
  drop(source);
  const Snapshot rows = snapshotOf(set);
  const auto expectRows = [&](const Ref<ITable>& copy) {
    ASSERT_TRUE(copy);
    const BString id = ask(*copy, &ITable::get_OIDFieldName);
    Snapshot copied = snapshotOf(copy);
    // erase() returns 1 only if the copy has the added id field. Taking it out leaves the columns
    // that the source had, ready for the comparison.
    for (auto& row : copied) EXPECT_EQ(row.erase(id.str()), 1u);
    EXPECT_TRUE(sameRows(copied, rows));
    Oids ids(rows.size());
    // The added ids must run from 1 without gaps, in the order of the rows.
    std::iota(ids.begin(), ids.end(), 1);
    EXPECT_EQ(oidsOf(search(copy)), ids);
  };
  int number = 0;
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory})
    for (const bool isSaved : {true, false}) {
      // The increment is needed for more than the trace: the number also names the database file,
      // so each of the four rounds gets a new workspace.
      SCOPED_TRACE(++number);
      const auto target = newWorkspace(folder.file((std::to_string(number) + ".db").c_str()), kind);
      Ref<ITable> copy;
      if (isSaved)
        copy = save(set, target);
      else
        EXPECT_EQ(settings(set)->CopyToTable(VARIANT_FALSE, 0, target.get(), BString(u"Copied"), nullptr, copy.out(),
                                             nullptr),
                  S_OK)
            << lastError();
      expectRows(copy);
    }
  // For a folder workspace only the number of rows is checked.
  EXPECT_EQ(count(save(set, newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory))), Seed{}.rows);
}

// The join has qualified names such as Things.Name and a computed column, which cannot simply be
// used as field names. The names of the detached set serve as the standard, and each copy must
// have the same ones in the same order, followed by an added OBJECTID.
TEST_F(RecordSetCopyTest, TheFieldsOfAJoinGetNamesThatTheWorkspaceAccepts) {
  seededTable(workspace, u"Things", {.rows = 4});
  const auto visits = newTable(workspace, u"Visits", visitFields());
  // The things have the ids 3, 5, 7 and 9, so each of these visits finds one partner and the join
  // has three rows.
  for (const int32_t thing : {3, 7, 9}) insert(visits, {{}, thing, Variant::ofDate(45000)});
  const auto join = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(join->put_Tables(BString(u"Things, Visits")));
  check(join->put_SubFields(BString(u"Things.OBJECTID, Things.Name, Visits.N, max(Visits.N, 5)")));
  check(join->put_WhereClause(BString(u"Things.OBJECTID = Visits.N")));
  const auto set = emptyRecordSet();
  check(init(set)->SetCursorSource(join.get()));
  const auto detached = emptyRecordSet();
  check(init(detached)->SetCursorSource(join.get()));
  check(detached->Detach());
  Names names = namesOf(ask(*detached, &IRecordSet::get_Fields));
  names.push_back(u"OBJECTID");  // of the copies
  const Snapshot rows = snapshotOf(detached);
  ASSERT_EQ(rows.size(), 3u);

  // Starts with one empty element, which CopyToTable() fills through its out pointer; the saves
  // append theirs.
  std::vector<Ref<ITable>> copies(1);
  check(settings(set)->CopyToTable(VARIANT_FALSE, 0, workspace.get(), BString(u"Copied"), nullptr, copies[0].out(),
                                   nullptr));
  copies.push_back(save(set, workspace));
  copies.push_back(save(set, newWorkspace(folder.file("server.db"), CLSID_ServerWorkspaceFactory)));
  copies.push_back(save(detached, newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory)));
  for (const auto& copy : copies) {
    EXPECT_EQ(namesOf(ask(*copy, &ITable::get_Fields)), names) << &copy - copies.data();
    EXPECT_TRUE(sameRows(snapshotOf(copy), rows)) << &copy - copies.data();
  }
}

// The domain allows 1 to 50, so of the values 18 and 240 only the second is invalid. The count of
// 1 shows that the domain came along with the saved table.
TEST_F(RecordSetCopyTest, SavedTablesHaveObjectsThatCanBeValidated) {
  const auto height = newField(u"Height", vornFieldTypeInteger);
  check(height->putref_Domain(newRange(u"Heights", 1, 50).get()));
  const auto source = newTable(workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), height}));
  for (const int32_t value : {18, 240}) insert(source, {{}, value});
  const auto saved = save(recordSetOf(source), workspace);
  Ref<ISelectionSet> invalid;
  ASSERT_EQ(query<IValidation>(saved)->Validate(nullptr, nullptr, invalid.out()), S_OK) << lastError();
  EXPECT_EQ(ask(*invalid, &ISelectionSet::get_Count), 1);
  EXPECT_TRUE(query<IObject>(getRow(saved, 1)));  // relationship classes take nothing else
}

// A back end may leave the indexes to its database.
class UnindexedTable final : public Implements<UnindexedTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"UnindexedTable"};
  explicit UnindexedTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  // Clears the way for one case only: the table answers as the wrapped one does, except that
  // asking for its indexes fails.
  HRESULT get_Indexes(IIndexes** indexes) noexcept override { return refuse<ITable>(indexes, error::NotSupported); }
};

// The save must treat the NotSupported from get_Indexes() as a table without known indexes;
// passing the error on would fail the copy.
TEST_F(RecordSetCopyTest, ATableThatReportsNoIndexesIsCopied) {
  const auto source = seededTable(workspace, u"Things", {.rows = 2});
  const auto saved = save(recordSetOf(make<UnindexedTable, UnindexedTable>(source)->table()), workspace);
  ASSERT_TRUE(saved);
  EXPECT_TRUE(sameRows(snapshotOf(saved), snapshotOf(source)));
}

// High is stored after Low in the source workspace, so it may well get another id in a target.
// Storing the domain there must not write that new id into the domain object which the source's
// field still uses.
TEST_F(RecordSetCopyTest, CopiesLeaveTheIdOfTheSourcesDomainAlone) {
  const auto first = newField(u"Kind", vornFieldTypeInteger), second = newField(u"Second", vornFieldTypeInteger);
  check(first->putref_Domain(newRange(u"Low", 1, 5).get()));
  check(second->putref_Domain(newRange(u"High", 6, 9).get()));
  newTable(workspace, u"Other", newFields({first}));
  const auto table = newTable(workspace, u"Things", newFields({second}));
  const auto domain = ask(*fieldOf(table, u"Second"), &IField::get_Domain);
  const int32_t id = ask(*domain, &IDomain::get_DomainID);
  const auto set = cloneOf(recordSetOf(table));
  // Makes the clone put its rows and domain into a table, the first step at which the source's
  // domain could be touched.
  check(settings(set)->MaterializeTable());
  EXPECT_EQ(ask(*domain, &IDomain::get_DomainID), id);
  save(recordSetOf(table), newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory));
  EXPECT_EQ(ask(*domain, &IDomain::get_DomainID), id);
}

// A workspace whose domain "Kind" has other codes than that of the source.
void addOtherKinds(const Ref<IWorkspace>& workspace) {
  // newCodes() names the codes A, B and so on by position. Here 7 is A and 1 is B, while the
  // sources below use {1, 7}, where 1 is A. A copy that picked up the target's domain by its name
  // would thus give 1 the meaning B.
  addDomain(workspace, newCodes(u"Kind", {7, 1}, vornFieldTypeInteger));
}
// Returns the name of a code, or an empty string if the domain is null, has no coded values or
// lacks the code. The tests use the empty result to show that a code is absent.
std::u16string meaningOf(const Ref<IDomain>& domain, int32_t code) {
  const auto codes = query<ICodedValueDomain>(domain);
  for (int32_t i = 0; codes && i < ask(*codes, &ICodedValueDomain::get_CodeCount); ++i)
    if (Variant value; hasValue(codes->get_Value(i, value.out())) && value.lVal == code) {
      BString name;
      check(codes->get_Name(i, name.out()));
      return name.str();
    }
  return {};
}

// Five copies are made in different ways, and their domains are collected before anything changes.
// Then the source's domain is altered and one copy gets a new code; neither change may show up in
// another holder of the domain.
TEST_F(RecordSetCopyTest, EachCopyHasItsOwnDomains) {
  const auto kind = newField(u"Kind", vornFieldTypeInteger);
  check(kind->putref_Domain(newCodes(u"Kind", {1, 7}, vornFieldTypeInteger).get()));
  const auto source = newTable(workspace, u"Sites", newFields({newField(u"ID", vornFieldTypeOID), kind}));
  for (const int32_t code : {1, 7}) insert(source, {{}, code});
  const auto domainIn = [](const Ref<IFields>& fields) { return ask(*fieldIn(fields, 1), &IField::get_Domain); };

  // A detached set and one created from the source's fields: the second has no rows, but its
  // fields bring the domain.
  const auto detached = recordSetOf(source), created = emptyRecordSet();
  ASSERT_EQ(detached->Detach(), S_OK) << lastError();
  ASSERT_EQ(init(created)->CreateTable(ask(*source, &ITable::get_Fields).get()), S_OK) << lastError();
  Ref<ITable> table;
  ASSERT_EQ(settings(recordSetOf(source))
                ->CopyToTable(VARIANT_TRUE, 10, workspace.get(), BString(u"Copy"), nullptr, table.out(), nullptr),
            S_OK)
      << lastError();
  // The source has two rows, so both sets exceed their limit of 1 and leave memory.
  const auto first = emptyRecordSet(1), second = emptyRecordSet(1);  // their rows move to the same scratch workspace
  for (const auto& set : {first, second}) ASSERT_EQ(assign(set, recordSetOf(source)), S_OK) << lastError();
  EXPECT_FALSE(isInMemory(first));
  const Ref<IDomain> copies[] = {
      domainIn(ask(*first, &IRecordSet2::get_Fields)), domainIn(ask(*second, &IRecordSet2::get_Fields)),
      domainIn(ask(*detached, &IRecordSet2::get_Fields)), domainIn(ask(*created, &IRecordSet2::get_Fields)),
      domainIn(ask(*table, &ITable::get_Fields))};

  // Swaps the names in the workspace, so that 1 becomes B there. The copies must still say A.
  check(query<IWorkspaceDomains>(workspace)->AlterDomain(newCodes(u"Kind", {7, 1}, vornFieldTypeInteger).get()));
  for (const auto& copy : copies) EXPECT_EQ(meaningOf(copy, 1), u"A") << &copy - copies;
  // Code 9 goes into the first copy only. The second copy, whose table is in the same scratch
  // workspace, and the source must not know it.
  const Variant code(9);
  check(query<ICodedValueDomain>(copies[0])->AddCode(&code, BString(u"Mine")));
  EXPECT_EQ(meaningOf(copies[1], 9), u"");
  EXPECT_EQ(meaningOf(domainIn(ask(*source, &ITable::get_Fields)), 9), u"");
}

// The filter selects two fields and projects the shapes. Each target already has a domain named
// Kind with other meanings, and the copies must neither use it nor change it.
TEST_F(RecordSetCopyTest, ACopyHasTheSelectedFieldsAndTheOutputSystemAndKeepsTheMeaningOfCodes) {
  const auto kind = newField(u"Kind", vornFieldTypeInteger);
  check(kind->putref_Domain(newCodes(u"Kind", {1, 7}, vornFieldTypeInteger).get()));
  const auto shape = newShapeField(u"Shape", vornGeometryPoint, reference(kWgs84));
  const auto source =
      newTable(workspace, u"Sites",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Unused", vornFieldTypeDouble), kind, shape}));
  const auto subtypes = query<IClassSubtypes>(source);
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(7, BString(u"Wells")));
  for (int row = 0; row < 3; ++row) insert(source, {{}, 0.5, 1, point(9, 50)});
  // Leaves the ids 2 and 3, which tells copies that keep the ids from the folder, which numbers
  // its rows 1 and 2.
  check(getRow(source, 1)->Delete());

  const auto filter = where(u"", u"Kind,Shape");
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kUtm32).get()));
  const auto files = newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory);
  const auto other = newWorkspace(folder.file("other.db"));
  // Has to come before the copies are made, so that each of them meets the conflicting domain.
  for (const auto& target : {files, other, scratch}) addOtherKinds(target);
  Ref<IRecordSet2> clone;  // owns its table
  // The functions run only in the loop below, under the trace of their own case. The defaults of
  // the last two members stand for a copy that has subtypes and keeps the ids 2 and 3.
  const struct {
    const char* way;
    std::function<Ref<ITable>()> make;
    bool hasSubtypes = true;
    Oids oids{2, 3};
  } copies[] = {
      {"saved", [&] { return save(recordSetOf(source, filter), other); }},
      {"saved in a folder", [&] { return save(recordSetOf(source, filter), files); }, true, {1, 2}},
      {"copied",
       [&] {
         Ref<ITable> copy;
         EXPECT_EQ(settings(recordSetOf(source, filter))
                       ->CopyToTable(VARIANT_FALSE, 0, other.get(), BString(u"Copied"), nullptr, copy.out(), nullptr),
                   S_OK)
             << lastError();
         return copy;
       },
       false},
      {"cloned",
       [&] {
         clone = cloneOf(recordSetOf(source, filter));
         EXPECT_TRUE(equalObjects(clone.get(), recordSetOf(source, filter).get()));
         return ask(*clone, &IRecordSet2::get_Table);
       },
       false}};
  for (const auto& each : copies) {
    SCOPED_TRACE(each.way);
    const auto copy = each.make();
    ASSERT_TRUE(copy);
    EXPECT_EQ(indexOf(copy, u"Unused"), -1);
    EXPECT_EQ(oidsOf(search(copy)), each.oids);
    EXPECT_EQ(meaningOf(ask(*fieldOf(copy, u"Kind"), &IField::get_Domain), 1), u"A");
    // Id 2 occurs in both lists of expected ids, so the same call works for each copy.
    const auto stored = query<IGeometry>(valueOf(getRow(copy, 2), indexOf(copy, u"Shape")).punkVal);
    // The points lie at 9 degrees east, the central meridian of UTM zone 32, where the easting is
    // 500,000. The value shows that the shapes were projected and not just relabelled.
    EXPECT_NEAR(ask(*query<IPoint>(stored), &IPoint::get_X), 500'000, 0.01);
    EXPECT_EQ(ask(*query<IClassSubtypes>(copy), &IClassSubtypes::get_HasSubtype), flag(each.hasSubtypes));
  }
  Ref<IDomain> untouched;
  check(query<IWorkspaceDomains>(other)->get_DomainByName(BString(u"Kind"), untouched.out()));
  // The target's own domain still says B for code 1, so the copies did not overwrite it.
  EXPECT_EQ(meaningOf(untouched, 1), u"B");
}

// A subtype has its own names for the codes of a field. Where the subtypes are missing, the codes have none.
TEST_F(RecordSetCopyTest, CodesNeverGetTheNamesOfAnotherSubtype) {
  // Without subtypes, Species has the domain Any, in which 1 is A. For subtype 2 it has Needles,
  // in which 1 is B.
  const auto species = newField(u"Species", vornFieldTypeInteger);
  check(species->putref_Domain(newCodes(u"Any", {1, 2}, vornFieldTypeInteger).get()));
  const auto trees = newTable(workspace, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                                         species, newField(u"Code", vornFieldTypeInteger)}));
  const auto needles = newCodes(u"Needles", {2, 1}, vornFieldTypeInteger);
  addDomain(workspace, needles);
  const auto subtypes = query<IClassSubtypes>(trees);
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  for (const int32_t code : {1, 2}) check(subtypes->AddSubtype(code, BString(u"S")));
  check(subtypes->putref_Domain(2, BString(u"Species"), needles.get()));
  // This row has subtype 2 and species 1, which means B. A copy that kept the field's domain but
  // lost the subtypes would call it A, so such a copy must have no domain on Species at all.
  insert(trees, {{}, 2, 1, 5});

  const auto domainOf = [](const Ref<ITable>& table, const char16_t* field = u"Species") {
    return ask(*fieldOf(table, field), &IField::get_Domain);
  };
  const auto parks =
      newTable(workspace, u"Parks",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeInteger)}));
  Ref<IRelQueryTable> joined;
  check(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->OpenEx(newRelation(parks, trees,
                                 {.name = u"ParkTrees", .originPrimaryKey = u"Code", .originForeignKey = u"Code"})
                         .get(),
                     VARIANT_FALSE, nullptr, nullptr, BString(), VARIANT_FALSE, VARIANT_FALSE, VARIANT_FALSE,
                     joined.out()));
  // The join and the query table below do not offer the subtypes, so their Species fields have no
  // domain either.
  EXPECT_FALSE(domainOf(query<ITable>(joined), u"Trees.Species"));
  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(u"Trees")));
  Ref<ITable> found;
  check(query<IWorkspaceQueryTable>(workspace)->OpenQueryTable(BString(u"Found"), definition.get(), found.out()));
  EXPECT_FALSE(domainOf(found));
  const auto detached = recordSetOf(trees);
  check(detached->Detach());
  const auto files = newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory);
  // A detached set, a clone and a selection without Kind have lost what is needed to tell the
  // subtypes apart. Saved as tables, they must have no domain on Species.
  for (const auto& target : {workspace, files}) {
    EXPECT_FALSE(domainOf(save(detached, target, u"Detached")));
    EXPECT_FALSE(domainOf(save(cloneOf(recordSetOf(trees)), target, u"Cloned")));
    EXPECT_FALSE(domainOf(save(recordSetOf(trees, where(u"", u"Species")), target, u"Part")));
    // The whole table and a selection that includes Kind keep the subtypes. There the field keeps
    // its own domain, with A for code 1, and subtype 2 keeps Needles, with B.
    for (const auto& filter : {Ref<IQueryFilter>(), where(u"", u"Kind,Species")}) {
      const auto copy = save(recordSetOf(trees, filter), target, filter ? u"Selected" : u"Whole");
      EXPECT_EQ(meaningOf(domainOf(copy), 1), u"A");
      Ref<IDomain> ofSubtype;
      check(query<IClassSubtypes>(copy)->get_Domain(2, BString(u"Species"), ofSubtype.out()));
      EXPECT_EQ(meaningOf(ofSubtype, 1), u"B");
    }
  }
}

// The rows pass through a table in the scratch workspace.
TEST_F(RecordSetCopyTest, AFolderGetsDomainsUnderTheirOwnNamesWhateverTheScratchWorkspaceHolds) {
  const auto depth = newField(u"Depth", vornFieldTypeInteger);
  check(depth->putref_Domain(newRange(u"Depths", 0, 10).get()));
  const auto source = newTable(workspace, u"Wells", newFields({newField(u"ID", vornFieldTypeOID), depth}));
  insert(source, {{}, 5});
  // Scratch holds another range named Depths. If the name given to the source's domain there had
  // to differ, it must not reach the folder.
  addDomain(scratch, newRange(u"Depths", 1, 2));
  const auto files = newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory);
  const auto domainOf = [](const Ref<ITable>& table) {
    return ask(*ask(*fieldOf(table, u"Depth"), &IField::get_Domain), &IDomain::get_Name).str();
  };
  // One save starts from a filtered table and the other from a clone with rows of its own; both
  // must end with the name Depths.
  EXPECT_EQ(domainOf(save(recordSetOf(source, where(u"Depth = 5")), files, u"Part")), u"Depths");
  EXPECT_EQ(domainOf(save(cloneOf(recordSetOf(source)), files, u"Own")), u"Depths");
}

TEST_F(RecordSetCopyTest, NullInANonNullableFieldSurvivesTheMove) {
  const auto required = newField(u"N", vornFieldTypeInteger);
  check(required->put_IsNullable(VARIANT_FALSE));
  const auto table = newTable(workspace, u"Sparse", newFields({newField(u"ID", vornFieldTypeOID), required}));
  // Another program can store such rows.
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Sparse (N) VALUES (NULL), (NULL)")));
  // Two rows exceed the limit of 1, so the nulls have to be inserted into the table that the set
  // moves to, although the field says that it takes none.
  const auto set = emptyRecordSet(1);
  ASSERT_EQ(assign(set, recordSetOf(table)), S_OK) << lastError();
  EXPECT_TRUE(sameRows(snapshotOf(set), snapshotOf(table)));
}

TEST_F(RecordSetCopyTest, EqualityComparesFieldsAndAssigningItselfChangesNothing) {
  const auto set = visitSet(2);
  const auto self = query<IClone>(set);
  const auto compare = [&](auto method, const Ref<IRecordSet2>& other) {
    // 7 is neither VARIANT_TRUE, which is -1, nor VARIANT_FALSE, which is 0, so a method that
    // returns S_OK without setting its result is noticed.
    VARIANT_BOOL result = 7;
    EXPECT_EQ((self.get()->*method)(query<IClone>(other).get(), &result), S_OK);
    return result;
  };
  // The sets have 2 and 5 rows but the same fields, and that makes them equal. Identity asks for
  // the same object, so even a clone is not identical.
  EXPECT_EQ(compare(&IClone::IsEqual, visitSet(5)), VARIANT_TRUE);
  EXPECT_EQ(compare(&IClone::IsEqual, recordSetOf(seededTable(workspace, u"Things"))), VARIANT_FALSE);
  EXPECT_EQ(compare(&IClone::IsIdentical, cloneOf(set)), VARIANT_FALSE);
  EXPECT_EQ(compare(&IClone::IsIdentical, set), VARIANT_TRUE);
  // The limit is now below the two rows in the set. Assigning the set to itself must not empty it
  // before reading, nor lose a row to the limit.
  check(init(set)->put_MaxRecordCount(1));
  EXPECT_EQ(assign(set, set), S_OK);
  check(init(set)->put_MaxRecordCount(-1));
  EXPECT_EQ(oidsOf(search(set)), (Oids{1, 2}));
}

TEST_F(RecordSetCopyTest, ACloneOfAFeatureSetWithMeasuresIsEqual) {
  const auto set = cloneOf(recordSetOf(seededTable(workspace, u"Things")));
  const auto copy = cloneOf(set);
  EXPECT_TRUE(equalObjects(set.get(), copy.get()));
  // The comparison is repeated once the first set has its rows in a table, against the earlier
  // clone and against a new one, so that the change of storage does not count as a difference.
  check(settings(set)->MaterializeTable());
  EXPECT_TRUE(equalObjects(set.get(), copy.get()));
  EXPECT_TRUE(equalObjects(set.get(), cloneOf(set).get()));
}

// Covers three refusals: a name in use, no name, and a set that was never given fields. None may
// leave a table behind or replace the one that has the name.
TEST_F(RecordSetCopyTest, ATakenNameFailsTheSaveAndKeepsThatTable) {
  const auto taken = seededTable(workspace, u"Things", {.rows = 2});
  Ref<ITable> table;
  EXPECT_EQ(visitSet(1)->SaveAsTable(workspace.get(), BString(u"Things"), table.out()), error::TableExists);
  EXPECT_EQ(visitSet(1)->SaveAsTable(workspace.get(), nullptr, table.out()), E_INVALIDARG);
  EXPECT_EQ(emptyRecordSet()->SaveAsTable(workspace.get(), BString(u"None"), table.out()), E_FAIL);
  EXPECT_EQ(tablesOf(workspace), Names{u"Things"});
  EXPECT_EQ(count(taken), 2);
}

TEST_F(RecordSetCopyTest, AServerKeepsBothKindsOfIdAndThenGeneratesThemAgain) {
  const auto source = seededTable(workspace, u"Things", {.rows = 3});
  const auto saved = save(recordSetOf(source), newWorkspace(folder.file("server.db"), CLSID_ServerWorkspaceFactory));
  EXPECT_TRUE(sameRows(snapshotOf(saved), snapshotOf(source)));
  Variant oid;
  // The source ids are 3, 5 and 7. Inserting a copy of row 3 must not reuse its id; the server
  // goes on after the highest one and gives 8.
  ASSERT_EQ(openInsert(saved, false)->InsertRow(getRow(saved, 3).get(), oid.out()), S_OK) << lastError();
  EXPECT_EQ(oid.lVal, 8);
}

TEST_F(RecordSetCopyTest, AFolderGetsTheSetsOwnRowsWithNewIds) {
  const auto files = newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory);
  const auto source = seededTable(workspace, u"Things", {.rows = 4});
  // The folder does not keep the ids 3, 5, 7 and 9 but numbers the rows from 1.
  const auto whole = save(recordSetOf(source), files, u"Whole");
  EXPECT_EQ(oidsOf(search(whole)), (Oids{1, 2, 3, 4}));
  EXPECT_TRUE(query<IFeatureClass>(whole));
  // Only the rows with the source ids 7 and 9 match. The condition is thus applied to the old ids,
  // before the folder assigns new ones.
  EXPECT_EQ(count(save(recordSetOf(source, where(u"OBJECTID > 6")), files, u"Some")), 2);
  EXPECT_EQ(count(save(visitSet(3), files, u"Own")), 3);
  // On the way back the condition selects the folder's rows 3 and 4, which the workspace numbers 1
  // and 2.
  EXPECT_EQ(oidsOf(search(save(recordSetOf(whole, where(u"OBJECTID > 2")), workspace))), (Oids{1, 2}));

  const auto ofCursor = emptyRecordSet();
  check(settings(ofCursor)->SetSourceCursor(search(source).get(), fieldsOf(source).get()));
  Ref<ITable> table;
  EXPECT_EQ(ofCursor->SaveAsTable(files.get(), BString(u"None"), table.out()), E_FAIL);
  // The refused save must not have read from the cursor: all four rows are still there for this
  // one, and they keep their ids.
  EXPECT_EQ(oidsOf(search(save(ofCursor, workspace, u"OfCursor"))), (Oids{3, 5, 7, 9}));
}

// The copies get a field SEQ that counts the rows from 1. Three rows fit a maximum of 3 and stay
// in memory, exceed a maximum of 2 and go to the workspace, or go there at once if memory is not
// asked for.
TEST_F(RecordSetCopyTest, CopyToTableNumbersTheRowsInMemoryOrInTheWorkspace) {
  const auto source = seededTable(workspace, u"Things", {.rows = 3});
  const struct {
    bool keepInMemory;
    int32_t maxRows;
    bool isInMemory;
  } cases[] = {{true, 3, true}, {true, 2, false}, {false, 0, false}};
  for (const auto& each : cases) {
    Ref<ITable> copy;
    int32_t copied = 0;
    ASSERT_EQ(settings(recordSetOf(source))
                  ->CopyToTable(flag(each.keepInMemory), each.maxRows, workspace.get(), BString(u"Copied"),
                                BString(u"SEQ"), copy.out(), &copied),
              S_OK)
        << lastError();
    EXPECT_EQ(copied, 3);
    const auto memory = query<IMemTableImpl>(copy);
    ASSERT_EQ(memory != nullptr, each.isInMemory);
    Ref<ICursor> rows;
    // The memory table has a search of its own that takes no filter, so the two kinds of copy are
    // read by different calls.
    check(memory ? memory->Search(VARIANT_FALSE, rows.out()) : copy->Search(nullptr, VARIANT_FALSE, rows.out()));
    Snapshot expected = snapshotOf(source);
    for (int32_t i = 0; i < 3; ++i) expected[i][u"SEQ"] = i + 1;
    EXPECT_TRUE(sameRows(snapshotOf(rows), expected));
  }
  // Two of the three cases made a table. The second found the name Copied in use and got Copied1
  // instead of an error.
  EXPECT_EQ(tablesOf(workspace), (Names{u"Copied", u"Copied1", u"Things"}));

  Ref<ITable> copy;
  const auto set = settings(recordSetOf(source));
  // The scratch workspace is refused as a target, and so is keeping rows in memory with a maximum
  // of 0.
  EXPECT_EQ(set->CopyToTable(VARIANT_FALSE, 0, scratch.get(), BString(u"C"), nullptr, copy.out(), nullptr),
            E_INVALIDARG);
  EXPECT_EQ(set->CopyToTable(VARIANT_TRUE, 0, workspace.get(), BString(u"C"), nullptr, copy.out(), nullptr),
            E_INVALIDARG);
}

// Makes each of four ways to copy fail at each possible point. Afterwards there may be no
// half-filled table, the assigned set must still have its former rows, and the source must be
// readable again.
TEST_F(RecordSetCopyTest, AFailureAtAnyRowLeavesNoTableAndTheOldRows) {
  constexpr int kRows = 5;
  const auto source = wrap(seededTable(workspace, u"Things", {.rows = kRows}));
  const auto set = recordSetOf(source->table());
  const auto server = newWorkspace(folder.file("server.db"), CLSID_ServerWorkspaceFactory);
  const auto target = visitSet(2, 2);
  // If the assignment left a table behind, it would be in this workspace, where the check of
  // tablesOf() finds it.
  check(settings(target)->putref_ScratchWorkspace(workspace.get()));
  Ref<ITable> table;
  const BString name(u"Copied");
  const std::function<HRESULT()> copies[] = {[&] { return set->SaveAsTable(workspace.get(), name, table.out()); },
                                             [&] { return set->SaveAsTable(server.get(), name, table.out()); },
                                             [&] {
                                               return settings(set)->CopyToTable(VARIANT_FALSE, 2, workspace.get(),
                                                                                 name, nullptr, table.out(), nullptr);
                                             },
                                             [&] { return assign(target, set); }};
  for (const auto& copy : copies)
    for (int call = 1; call <= kRows + 2; ++call) {  // the search, each row, and the end
      source->failCall(call);
      EXPECT_EQ(copy(), WrappedTable::kFailure) << &copy - copies << ", call " << call;
      EXPECT_EQ(table, nullptr);
      EXPECT_EQ(tablesOf(workspace), Names{u"Things"});
      EXPECT_EQ(tablesOf(server), Names{});
      // The target keeps its ids 1 and 2 even if some of the new rows had been read before the
      // failure.
      EXPECT_EQ(oidsOf(search(target)), (Oids{1, 2}));
      EXPECT_EQ(snapshotOf(set).size(), size_t{kRows});
    }
}

}  // namespace
}  // namespace vorn::stored
