// Trees and their species, in two workspaces, and helpers that join them in memory.
#pragma once

#include <random>

#include "joins/memory/set_up.h"
#include "memory_relationships/parks.h"
#include "queries/towns.h"

namespace vorn::stored {

// Returns one of ten beginnings, some of which need care in SQL, and a number below `numbers`.
inline std::u16string randomTextOf(int numbers, std::mt19937& random) {
  // The empty part gives plain digits such as "7", and "a" and "A" give texts that differ only in
  // case. "Parks.Note" looks like a column but has to stay text.
  static const char16_t* const kParts[] = {u"a", u"A", u"b'c", u"", u"z", u"%", u"Parks.Note", u"é", u"\"", u"m"};
  return kParts[random() % std::size(kParts)] + toUtf16(std::to_string(random() % numbers));
}

// Holds what newJoinCursor passes to Init. Rows are read from the source and matched with the
// destination. Tests fill it by position, so the order of the members matters.
struct Join {
  Ref<IRelationshipClass> relationshipClass;
  Ref<ITable> source, destination;
  bool isLeftOuter = false;
  Ref<IQueryFilter> sourceFilter{};
  const char16_t* targetColumns = u"*";
  int32_t batchSize = 500;
};

// The source stands in for the joined table.
inline Ref<IRelQueryCursorImpl> newJoinCursor(const Join& join, bool recycling = false) {
  const auto cursor = create<IRelQueryCursorImpl>(CLSID_RelQueryCursor);
  // A failed Init is reported as a test failure, but the cursor is still returned and the test
  // runs on.
  EXPECT_EQ(cursor->Init(join.relationshipClass.get(), nullptr, join.source.get(), join.destination.get(),
                         flag(recycling), join.sourceFilter.get(), nullptr, BString(join.targetColumns), VARIANT_TRUE,
                         join.source.get(), flag(join.isLeftOuter), join.batchSize),
            S_OK)
      << lastError();
  return cursor;
}
// PrepareFilter has to follow Init and come before the first row is read. Without a filter it gets
// a null pointer.
inline Ref<ICursor> search(const Join& join, const Ref<IQueryFilter>& filter = {}, bool recycling = false) {
  const auto cursor = newJoinCursor(join, recycling);
  EXPECT_EQ(cursor->PrepareFilter(filter.get()), S_OK) << lastError();
  return query<ICursor>(cursor);
}
// Hands back the result of PrepareFilter instead of expecting success, for tests of filters that
// are refused. Init must still succeed.
inline HRESULT resultOf(const Join& join, const Ref<IQueryFilter>& filter) {
  return newJoinCursor(join)->PrepareFilter(filter.get());
}

// Tree 1 and 4 are oaks, tree 2 is a birch. Tree 3 has no species, and that of tree 5 is not listed.
struct Forest : testing::Test {
  explicit Forest(bool isOneFile = false) : isOneFile(isOneFile) {
    execute(speciesFile,
            u"INSERT INTO Species (Code, Family, Note) VALUES ('q', 'Beech', 'x'), ('b', NULL, 'y'), "
            "('t', 'Yew', NULL)");
    const auto at = [](double x) { return pointAt(x, x); };
    // The empty first value leaves the OBJECTID to the table, so the trees are numbered 1 to 5 in
    // the order of these calls. Tests rely on those numbers.
    insert(trees, {{}, Variant(10.0), Variant(u"q"), Variant(u"old"), at(1)});
    insert(trees, {{}, Variant(20.0), Variant(u"b"), Variant::null(), at(2)});
    // The note reads like a column of the other table, so a clause that mistakes text for a name
    // gives a wrong result.
    insert(trees, {{}, Variant(30.0), Variant::null(), Variant(u"Species.Note"), at(3)});
    insert(trees, {{}, Variant(40.0), Variant(u"q"), Variant(u"b"), at(4)});
    insert(trees, {{}, Variant(50.0), Variant(u"z"), Variant::null(), Variant::null()});
  }
  static void execute(const Ref<IWorkspace>& workspace, const char16_t* sql) {
    EXPECT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError();
  }

  // Adds oaks.
  void addTrees(int count) {
    const auto cursor = openInsert(trees);
    // Heights run from 1 to 100 and start again: row 0 and row 100 both get 1.
    for (int i = 0; i < count; ++i)
      check(cursor->InsertRow(newBuffer(trees, {{}, Variant(i % 100 + 1.0), Variant(u"q")}).get(), nullptr));
    // Rows may wait in the cursor until it is flushed, and a failure to write them would show up
    // here.
    check(cursor->Flush());
  }

  // Each tree with its species, and each species with its trees.
  Join speciesOfTrees(bool isLeftOuter = false) { return {relationship, trees, species, isLeftOuter}; }
  // The same relationship serves both directions; which table is the source decides how it is
  // followed.
  Join treesOfSpecies(bool isLeftOuter = false) { return {relationship, species, trees, isLeftOuter}; }

  // Must stay ahead of speciesFile, whose initializer reads it, as members are initialized in the
  // order of their declaration.
  const bool isOneFile;
  // Declared before the workspaces and tables, so it is destroyed after they have been released.
  Folder folder;
  Ref<IWorkspace> treeFile = newWorkspace(folder.file("trees.db")),
                  speciesFile = isOneFile ? treeFile : newWorkspace(folder.file("species.db"));
  Ref<ITable> trees = query<ITable>(newFeatureClass(
      treeFile, u"Trees",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Height", vornFieldTypeDouble),
                 newField(u"Species", vornFieldTypeString, 10), newField(u"Note", vornFieldTypeString, 20),
                 newShapeField(u"Shape", vornGeometryPoint)})));
  Ref<ITable> species =
      newTable(speciesFile, u"Species",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 10),
                          newField(u"Family", vornFieldTypeString, 20), newField(u"Note", vornFieldTypeString, 20)}));
  Ref<IRelationshipClass> relationship = relate(species, trees, u"Code", u"Species");
};

// Trees and their species, behind classes that record searches and can fail.
struct WatchedJoin {
  explicit WatchedJoin(const Forest& forest, bool isLeftOuter = false)
      : trees(observe(forest.trees)), species(observe(forest.species)) {
    // The relationship is made between the observed classes and not the plain tables, so that
    // whatever the join reads through it is recorded too.
    join = {relate(species->objectClass(), trees->objectClass(), u"Code", u"Species"),
            query<ITable>(trees->objectClass()), query<ITable>(species->objectClass()), isLeftOuter};
  }
  WrappedTable& source() const { return trees->table(); }
  WrappedTable& destination() const { return species->table(); }

  const Ref<ObservedClass> trees, species;
  Join join;
};

// Trees stand at (x, x), so square(1.5, 3.5) holds trees 2 and 3.
inline Ref<IGeometry> square(double from, double to) { return envelope(from, from, to, to); }

}  // namespace vorn::stored
