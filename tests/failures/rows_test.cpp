// Writing rows, one by one and in sets.
#include <vorn/bulk_load.h>

#include "edit_sessions/sessions.h"
#include "failures/changes.h"
#include "splits/assets.h"
#include "storage/listeners.h"

namespace vorn::failures {
namespace {

using namespace stored;

// The values follow the order of the table's fields: the point is second, the height fourth and
// the species fifth. The ID and the third value are left empty.
std::vector<Variant> newTree() { return {{}, point(7, 7), {}, 7, u"elm"}; }
void plantNone(const Site& site) { plantTrees(site.workspace, 0); }
// Inserts enough rows for an index of several nodes, and does not commit them.
Ref<ICursor> load(const Site& site) {
  // Row i has the point (i, i) and the height i, which lets `searching` know its result
  // beforehand. The cursor is returned unflushed, so the caller decides whether the flush, a
  // search or a commit is the call that gets disturbed.
  const auto trees = treesOf(site);
  const auto cursor = openInsert(trees);
  for (int i = 0; i < 60; ++i) check(cursor->InsertRow(newBuffer(trees, {{}, point(i, i), {}, i}).get(), nullptr));
  return cursor;
}
// Searches the loaded rows by area.
std::function<HRESULT()> searching(const Site& site) {
  // The area from 2.5 to 4.5 holds the points (3, 3) and (4, 4) of `load`, hence the expected
  // count of 2.
  return [trees = treesOf(site), filter = lying(vornSpatialRelIntersects, envelope(2.5, 2.5, 4.5, 4.5))] {
    int64_t found = 0;
    const HRESULT result = trees->RowCount(filter.get(), &found);
    // A search that succeeds with another count becomes E_FAIL. After a failed allocation, Trial
    // expects E_OUTOFMEMORY here, so a search that quietly missed rows is noticed. A failure of
    // the search itself is passed on unchanged.
    return succeeded(result) && found != 2 ? E_FAIL : result;
  };
}
Ref<IRowBuffer> onlyHeight(const Ref<ITable>& trees) { return newBuffer(trees, {{}, {}, {}, 70}); }
// The gap at 4 keeps the set from being one unbroken range of IDs.
Ref<ISet> someOf(const Ref<ITable>& trees) { return objectsAt(trees, {2, 3, 5}); }

// Assets has a polygon with the cost 100, and Visits two rows that are related to it.
void addAsset(const Site& site, vornGeometryType type, const Ref<IGeometry>& shape) {
  // The two policies treat a split differently: Cost is divided by the size of the parts, and Name
  // is copied to them. A line of length 10 that is cut at 4 has its cost of 100 divided into 40
  // and 60.
  const auto assets = newTable(site.workspace, u"Assets",
                               newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", type),
                                          newPolicyField(u"Cost", vornFieldTypeDouble, vornSPTGeometryRatio),
                                          newPolicyField(u"Name", vornFieldTypeString, vornSPTDuplicate)}));
  const auto visits =
      newTable(site.workspace, u"Visits",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"AssetID", vornFieldTypeInteger)}));
  newRelation(assets, visits,
              {.name = u"AssetVisits", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"AssetID"});
  insert(assets, {{}, shape, 100.0, u"Main"});
  // Both visits refer to asset 1, the first row of the new table and the one that splitAsset
  // splits.
  for (int i = 0; i < 2; ++i) insert(visits, {{}, 1});
}
Call splitAsset(const Site& site, SplitKind kind, const Ref<IGeometry>& splitter) {
  const auto feature = query<IFeature>(getRow(openTable(site.workspace, u"Assets"), 1));
  // The call writes the set of new features and the finishing function counts it, so the two
  // lambdas share one reference. It stays null if the call is never made, and the count is then 0.
  const auto created = std::make_shared<Ref<ISet>>();
  return {[=] {
            // The interface is queried inside the call, so a failure there counts as a failure of
            // the split.
            const auto edit = query<IFeatureEdit3>(feature);
            return kind == SplitKind::Replacing ? edit->Split(splitter.get(), created->out())
                                                : edit->SplitWithAttributes(splitter.get(), created->out());
          },
          [=] { return std::to_string(*created ? sortedIds(*created).size() : 0); }};
}

// What stands before a returned Call runs undisturbed on the copy. Failures strike just in its
// first function, which can run a second time and so must not use up what it captured. The second
// function, where there is one, runs after the failures have ended, and its text becomes part of
// the compared result.
const Change kRowChanges[] = {
    {"StoreNewRow", plant,
     [](const Site& site) {
       // The row object exists, but nothing is in the table until Store. After a failed Store, the
       // same object is stored again, so it must still have its values.
       const auto row = createRow(treesOf(site), newTree());
       return Call{[=] { return row->Store(); }};
     }},
    {"StoreRow", plant,
     [](const Site& site) {
       const auto row = getRow(treesOf(site), 2);
       // Two fields change together, so a row with the new height and the old species would match
       // neither accepted state.
       setValue(row, kHeight, 20);
       setValue(row, kSpecies, u"a longer name");
       return Call{[=] { return row->Store(); }};
     }},
    {"DeleteRow", plant,
     [](const Site& site) {
       const auto row = getRow(treesOf(site), 2);
       return Call{[=] { return row->Delete(); }};
     }},
    // ICU cannot convert the text without an allocation.
    {"DeleteByUpperCase",
     [](const Site& site) { addTree(plantTrees(site.workspace, 3), 4, u"Pappel am großen Weiher, Süd"); },
     [](const Site& site) {
       // The stored text begins with a capital P and the text of the filter with a small one, so
       // they are equal only after the conversion. The added tree must then be the one that stays;
       // if the text were compared unconverted, it would be deleted with the others.
       const auto others = where(u"UPPER(Species) <> UPPER('pappel am großen weiher, süd')");
       return Call{[=, trees = treesOf(site)] { return trees->DeleteSearchedRows(others.get()); }};
     }},
    {"InsertRow", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       // No flush follows, because the insertion itself is the call to disturb. The entries that
       // end with a Flush open their cursor without the `false`.
       return Call{[=, cursor = openInsert(trees, false), buffer = newBuffer(trees, newTree())] {
         return cursor->InsertRow(buffer.get(), nullptr);
       }};
     }},
    {"Flush", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       const auto cursor = openInsert(trees);
       // Three rows wait for one Flush, so a flush that wrote one or two of them would show as a
       // part left behind.
       for (int i = 0; i < 3; ++i) check(cursor->InsertRow(newBuffer(trees, newTree()).get(), nullptr));
       return committing([=] { return cursor->Flush(); });
     }},
    // The spatial index of a class that was empty is written at the end, or when it is searched.
    {"FlushALoad", plantNone,
     [](const Site& site) { return committing([=, cursor = load(site)] { return cursor->Flush(); }); }},
    {"SearchALoad", plantNone,
     [](const Site& site) {
       // The search is disturbed while the loaded rows still wait for their flush. That flush
       // comes in the finishing function, where nothing fails on purpose, and shows whether the
       // load survived the failed search.
       const auto cursor = load(site);
       return Call{searching(site), [=] { return cursor->Flush() == S_OK ? "" : kLost; }};
     }},
    {"CommitALoad", plantNone,
     [](const Site& site) {
       const auto transactions = query<ITransactions>(site.workspace);
       // The transaction must begin before the load, so that the rows belong to it and
       // CommitTransaction is what makes them permanent.
       check(transactions->StartTransaction());
       // The returned cursor is dropped at once, so it is gone before the commit.
       load(site);
       return committing([=] { return transactions->CommitTransaction(); });
     }},
    {"SearchALoadOfATransaction", plantNone,
     [](const Site& site) {
       const auto transactions = query<ITransactions>(site.workspace);
       check(transactions->StartTransaction());
       load(site);
       // The transaction is still open during the search and is committed afterwards. If the
       // commit does not give S_OK, the result is kLost, and the file must then be as it was
       // before the load.
       return Call{searching(site), [=] { return transactions->CommitTransaction() == S_OK ? "" : kLost; }};
     }},
    {"UpdateRow", plant,
     [](const Site& site) {
       const auto cursor = update(treesOf(site), where(u"Height > 2"));
       // Just the first row that matches is fetched and changed, even if the filter finds more.
       const auto row = next(cursor);
       setValue(row, kHeight, 30);
       return Call{[=] { return cursor->UpdateRow(row.get()); }};
     }},
    {"DeleteRowOfCursor", plant,
     [](const Site& site) {
       const auto cursor = update(treesOf(site), where(u"Height > 2"));
       const auto row = next(cursor);
       // DeleteRow takes no row and relies on the position that `next` gave the cursor. If the
       // filter found nothing, `row` is null, and E_FAIL reports that instead of calling DeleteRow
       // without a current row.
       return Call{[=] { return row ? cursor->DeleteRow() : E_FAIL; }};
     }},
    {"UpdateSearchedRows", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       return Call{[=, filter = where(u"OBJECTID = 4"), buffer = onlyHeight(trees)] {
         return trees->UpdateSearchedRows(filter.get(), buffer.get());
       }};
     }},
    {"UpdateSearchedRowsInAnArea", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       // A row must lie in the area and also be an oak, so the update combines a search by
       // location with a condition on a field.
       const auto filter = lying(vornSpatialRelIntersects, envelope(2.5, 2.5, 4.5, 4.5), u"Species = 'oak'");
       return Call{[=, buffer = onlyHeight(trees)] { return trees->UpdateSearchedRows(filter.get(), buffer.get()); }};
     }},
    // The row objects of so many events are made after the commit.
    {"DeleteManyHeardRows", [](const Site& site) { plantTrees(site.workspace, 30); },
     [](const Site& site) {
       const auto trees = treesOf(site);
       // The listener does nothing, but there must be one for the events to have a receiver. The
       // capture keeps it alive during the call. The null filter selects all 30 rows.
       return Call{[=, listener = std::make_shared<RowListener>(trees, [](char, IObject&) {})] {
         return trees->DeleteSearchedRows(nullptr);
       }};
     }},
    {"DeleteSearchedRows", plant,
     [](const Site& site) {
       return Call{[trees = treesOf(site), filter = where(u"OBJECTID = 4")] {
         return trees->DeleteSearchedRows(filter.get());
       }};
     }},
    {"ExecuteSQL", plant,
     [](const Site& site) {
       // The added letter changes even a species that is already in upper case. It also reveals an
       // update that was left behind by a failed call, because repeating the statement would then
       // add the letter twice.
       const BString sql(u"UPDATE Trees SET Species = upper(Species) || 'Ö' WHERE Height > 2");
       return Call{[=, workspace = site.workspace] { return workspace->ExecuteSQL(sql); }};
     }},
    {"DeleteSearchedRowsOfASet", plant,
     [](const Site& site) {
       return Call{[trees = treesOf(site), filter = among({2, 4}, u"Height > 3")] {
         return trees->DeleteSearchedRows(filter.get());
       }};
     }},
    {"WriteSet", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       const auto rows = rowsOf(trees, among({2, 3}));
       // The heights are changed in the row objects alone; WriteSet must bring both rows into the
       // table or neither.
       for (const auto& row : rows) setValue(row, kHeight, 80);
       return Call{[=, set = setOf(rows)] { return query<ITableWrite>(trees)->WriteSet(set.get()); }};
     }},
    {"DeleteSet", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       return Call{[=, set = someOf(trees)] { return query<ITableWrite>(trees)->DeleteSet(set.get()); }};
     }},
    {"DeleteAllRows", plant,
     [](const Site& site) {
       return Call{[trees = query<ITableWrite2>(treesOf(site))] { return trees->DeleteAllRows(); }};
     }},
    {"MoveSet", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       // A move depends on the old place, so rows that a failed call has already moved no longer
       // match the state without the call.
       return Call{[=, set = someOf(trees), vector = vectorOf(10, 20)] {
         return query<ITableWrite>(trees)->MoveSet(set.get(), vector.get());
       }};
     }},
    {"RotateSet", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       return Call{[=, set = someOf(trees), origin = point(0, 0)] {
         return query<ITableWrite>(trees)->RotateSet(set.get(), origin.get(), 1);
       }};
     }},
    {"Transaction", plant,
     [](const Site& site) {
       const auto trees = treesOf(site);
       const auto transactions = query<ITransactions>(site.workspace);
       check(transactions->StartTransaction());
       // The transaction holds an insertion and a deletion, and the commit must keep both or
       // neither.
       addTree(trees, 9);
       check(getRow(trees, 1)->Delete());
       return committing([=] { return transactions->CommitTransaction(); });
     }},
    // A failure to update the extent in the catalog is not reported: the next search by location does that, too.
    {"PutLoadMode",
     [](const Site& site) {
       // This table replaces the usual trees and has no shape field, so there is no extent whose
       // update could fail unreported.
       newTable(site.workspace, u"Trees",
                newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger)}));
     },
     [](const Site& site) {
       const auto trees = treesOf(site);
       // The mode is switched on and the row inserted while preparing. Switching the mode off,
       // which ends the load, is the call to disturb.
       check(query<ITableLoadMode>(trees)->put_LoadMode(VARIANT_TRUE));
       insert(trees, {{}, 9});
       return committing([=] { return query<ITableLoadMode>(trees)->put_LoadMode(VARIANT_FALSE); });
     }},
    {"SplitPolygon", [](const Site& site) { addAsset(site, vornGeometryPolygon, polygon(square(0, 0, 10))); },
     [](const Site& site) {
       // The line reaches beyond the square at both ends, so it cuts right through and leaves two
       // equal halves.
       return splitAsset(site, SplitKind::Keeping, line({{5, -1}, {5, 11}}));
     }},
    {"ReplaceSplitLine",
     [](const Site& site) {
       addAsset(site, vornGeometryPolyline, line({{0, 0}, {10, 0}}));
     },
     [](const Site& site) { return splitAsset(site, SplitKind::Replacing, point(4, 0)); }},
};
TEST_CHANGES(Rows, kRowChanges);

}  // namespace
}  // namespace vorn::failures
