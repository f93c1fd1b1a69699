#include <functional>

#include <vorn/collections.h>
#include <vorn/id_sets.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "editing/session/difference_cursor.h"
#include "framework/collections/enumerators.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

using EditedTableVisit = std::function<void(IDataset&)>;

// Visits the tables that are being edited, also those inside the dataset.
void visitEditedTables(IDataset& dataset, const EditedTableVisit& visit) {
  const auto edit = query<IDatasetEdit>(&dataset);
  if (!edit || !ask(*edit, &IDatasetEdit::IsBeingEdited)) return;
  if (query<IEditSessionChanges>(&dataset)) return visit(dataset);
  // Without this, the workspace would seem to have no edits.
  if (query<ITable>(&dataset))
    throw Failure(error::NotSupported, u"The workspace does not record the edits of its tables.");
  const Ref<IEnumDataset> members = ask(dataset, &IDataset::get_Subsets);
  for (Ref<IDataset> member; members && fetched(members->Next(member.out()));) visitEditedTables(*member, visit);
}

void visitEditedTables(IWorkspace& workspace, const EditedTableVisit& visit) {
  for (const vornDatasetType type : {vornDTFeatureClass, vornDTFeatureDataset, vornDTTable, vornDTRelationshipClass}) {
    Ref<IEnumDataset> datasets;
    check(workspace.get_Datasets(type, datasets.out()));
    for (Ref<IDataset> dataset; fetched(datasets->Next(dataset.out()));) visitEditedTables(*dataset, visit);
  }
}

}  // namespace

class EditSessionDataChanges final : public Implements<EditSessionDataChanges, IDataChangesEx, IEditDataChangesImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EditSessionDataChanges, .name = u"EditSessionDataChanges"};

  HRESULT Init(IWorkspace* workspace, vornEditDataChangesType type) noexcept override {
    if (!workspace) return E_POINTER;
    return attempt<IEditDataChangesImpl>([&] {
      workspace_ = workspace;
      type_ = type;
      visitEditedTables(*workspace, [](IDataset& table) {
        if (const auto edits = query<IDatasetEditImpl>(&table)) check(edits->Reserved6());
      });
    });
  }

  HRESULT get_ModifiedClasses(IEnumBSTR** names) noexcept override {
    return produce<IDataChangesEx>(names, [&] {
      requireChanges();
      std::vector<std::u16string> modified;
      visitEditedTables(*workspace_, [&](IDataset& table) {
        VARIANT_BOOL has = VARIANT_FALSE;
        check(query<IEditSessionChanges>(&table)->HasChanges(type_, &has));
        if (has) modified.push_back(ask(table, &IDataset::get_Name).str());
      });
      return make<EnumBSTR, IEnumBSTR>(std::move(modified));
    });
  }

  HRESULT GetChangedIDs(BSTR table, int32_t kind, IFIDSet** ids) noexcept override {
    return produce<IDataChangesEx>(ids, [&] { return changedIds(*openTable(table), kind); });
  }
  HRESULT CreateDifferenceCursor(BSTR table, int32_t kind, IDifferenceCursor** cursor) noexcept override {
    return produce<IDataChangesEx>(cursor, [&] { return openCursor<IDifferenceCursor>(table, kind); });
  }
  HRESULT CreateDifferenceCursorEx(BSTR table, int32_t kind, IDifferenceCursorEx** cursor) noexcept override {
    return produce<IDataChangesEx>(cursor, [&] { return openCursor<IDifferenceCursorEx>(table, kind); });
  }

 private:
  void requireChanges() const { check(MerivalUtil::CanUseEditDataChanges(workspace_.get(), type_)); }

  Ref<ITable> openTable(BSTR name) const {
    requireChanges();
    return openTableIn(workspace_.get(), name);
  }

  Ref<IFIDSet> changedIds(ITable& table, int32_t kind) const {
    if (kind < vornDifferenceInsert || kind > vornDifferenceUpdate)
      throw Failure(E_FAIL, u"There is no such kind of change.");
    const auto changes = queryOrThrow<IEditSessionChanges>(&table, E_FAIL);
    Ref<IPropertySet> properties;
    check(changes->GetChanges(type_, flag(kind == vornDifferenceInsert), flag(kind == vornDifferenceDelete),
                              flag(kind == vornDifferenceUpdate), properties.out()));
    const int32_t count = ask(*properties, &IPropertySet::get_Count);
    if (count == 0) return createOrThrow<IFIDSet>(CLSID_FIDSet);
    constexpr const char16_t* kNames[] = {u"INSERT", u"DELETE", u"UPDATE"};
    Variant ids;
    check(properties->GetProperty(BString(kNames[kind]), ids.out()));
    return queryOrThrow<IFIDSet>(ids.vt == VT_UNKNOWN ? ids.punkVal : nullptr, E_FAIL);
  }

  template <class I>
  Ref<I> openCursor(BSTR name, int32_t kind) const {
    const Ref<ITable> table = openTable(name);
    const Ref<IFIDSet> found = changedIds(*table, kind);
    IdSet ids;
    for (const int64_t id : selections::readIds(*found)) ids.add(id);
    return make<EditSessionDifferenceCursor, I>(*table, vornDifferenceKind{kind}, std::move(ids));
  }

  Ref<IWorkspace> workspace_;
  vornEditDataChangesType type_ = vornEditDataChangesSession;
};

}  // namespace vorn
