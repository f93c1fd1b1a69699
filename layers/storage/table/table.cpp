#include "storage/table/table.h"

#include <vorn/collections.h>
#include <vorn/geometry.h>

#include "framework/collections/enumerators.h"
#include "storage/schema/fields.h"
#include "storage/schema/indexes.h"
#include "storage/schema/spatial_index.h"

namespace vorn::storage {
namespace {

HRESULT answerId(IUID** out, const Guid& id) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (id == Guid{}) return S_OK;
  Ref<IUID> uid;
  RETURN_IF_FAILED(create(CLSID_UID, uid));
  RETURN_IF_FAILED(query<IUIDGuid>(uid)->SetGuid(id, 0));
  return answer(out, uid);
}

}  // namespace

bool Table::update() {
  const std::u16string name = currentName(connection(), *schema_);
  if (name.empty()) {
    invalidateCursors();
    return false;
  }
  if (!isCurrent(connection(), *schema_)) load(name);
  return true;
}

void Table::load(std::u16string_view name) {
  invalidateCursors();  // their fields may have moved
  schema_ = workspace_->loadSchema(name);
}

// They may leave the list when they hear of it.
void Table::invalidateCursors() noexcept {
  for (size_t i = openCursors_.size(); i > 0; i = std::min(i - 1, openCursors_.size()))
    static_cast<void>(openCursors_[i - 1]->SetState(1));
}

// --- Schema ----------------------------------------------------------------------------------------

void Table::changeSchema(const std::function<void()>& action) {
  Connection::Change change(connection());  // until it ends nobody gets the lock
  refresh();
  workspace_->requireUnlocked(schema_->id, schema_->name);
  action();
  change.commit();
}

HRESULT Table::AddField(IField* field) noexcept {
  if (!field) return E_POINTER;
  return attempt<IClass>([&] {
    const FieldSchema added = describeField(*field);
    changeSchema([&] {
      workspace_->domains().addFrom(*field);
      addField(connection(), *schema_, added);
    });
    refresh();
    fire(&IObjectClassSchemaEvents::OnAddField, BString(added.name));
    fire(&IObjectClassSchemaEvents::OnSchemaChanged);
  });
}

HRESULT Table::DeleteField(IField* field) noexcept {
  if (!field) return E_POINTER;
  return attempt<IClass>([&] {
    const BString name = ask(*field, &IField::get_Name);
    changeSchema([&] { deleteField(connection(), *schema_, requireField(name.view())); });
    refresh();
    fire(&IObjectClassSchemaEvents::OnDeleteField, name);
    fire(&IObjectClassSchemaEvents::OnSchemaChanged);
  });
}

HRESULT Table::get_Indexes(IIndexes** indexes) noexcept {
  if (!indexes) return E_POINTER;
  *indexes = nullptr;
  return attempt<IClass>([&] { return answer(indexes, loadIndexes(connection(), *schema_)); });
}
HRESULT Table::AddIndex(IIndex* index) noexcept {
  if (!index) return E_POINTER;
  return attempt<IClass>([&] { changeSchema([&] { addIndex(connection(), *schema_, *index); }); });
}
HRESULT Table::DeleteIndex(IIndex* index) noexcept {
  if (!index) return E_POINTER;
  return attempt<IClass>([&] { changeSchema([&] { deleteIndex(connection(), *schema_, *index); }); });
}

HRESULT Table::ChangeSchemaLock(vornSchemaLock lock) noexcept {
  return attempt<ISchemaLock>([&] {
    if (lock != vornExclusiveSchemaLock) return schemaLock_.release();
    Connection::Change change(connection());  // nobody else is in the midst of one
    refresh();
    if (schema_->id < 0) throw Failure(error::ClassNotRegistered, schema_->name);
    if (!schemaLock_.acquire(connection().path(), schema_->id)) throw Failure(error::LockRefused, schema_->name);
    change.commit();
  });
}
HRESULT Table::GetCurrentSchemaLocks(IUnknown** locks) noexcept { return refuse<ISchemaLock>(locks, E_NOTIMPL); }

HRESULT Table::get_CLSID(IUID** clsid) noexcept { return answerId(clsid, schema_->rowClass); }
HRESULT Table::get_EXTCLSID(IUID** clsid) noexcept { return answerId(clsid, schema_->extension); }
HRESULT Table::get_Extension(IUnknown** extension) noexcept {
  return answer(extension, static_cast<IUnknown*>(nullptr));
}
HRESULT Table::get_ExtensionProperties(IPropertySet** properties) noexcept {
  return answer(properties, static_cast<IPropertySet*>(nullptr));
}

HRESULT Table::get_RelationshipClasses(int32_t, IEnumRelationshipClass** classes) noexcept {
  if (!classes) return E_POINTER;
  return guard([&] { *classes = make<EmptyEnum<IEnumRelationshipClass>, IEnumRelationshipClass>().detach(); });
}
HRESULT Table::get_FeatureDataset(IFeatureDataset** dataset) noexcept {
  if (!dataset) return E_POINTER;
  *dataset = nullptr;
  return S_OK;
}
HRESULT Table::get_Extent(IEnvelope** extent) noexcept {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  return attempt<IGeoDataset>([&] {
    const WKSEnvelope bounds = extentOf(connection(), *current());
    Ref<IEnvelope> made;
    check(create(CLSID_Envelope, made));
    check(made->putref_SpatialReference(schema_->reference.get()));
    if (!bounds.IsEmpty()) check(made->PutWKSCoords(&bounds));
    return answer(extent, made);
  });
}

// None is needed: projecting finds the way between the two systems itself.
HRESULT Table::FindTransformation(ISpatialReference*, ISpatialReference*, int32_t* direction, IUnknown** transformation,
                                  int32_t* kind) noexcept {
  if (!direction || !transformation || !kind) return E_POINTER;
  *direction = *kind = 0;
  *transformation = nullptr;
  return S_FALSE;
}

// --- The table as a dataset --------------------------------------------------------------------------

HRESULT Table::get_FullName(IName** name) noexcept { return refuse<IDataset>(name, E_NOTIMPL); }
HRESULT Table::put_BrowseName(BSTR) noexcept { return refuse<IDataset>(error::NotSupported); }
HRESULT Table::get_Category(BSTR* category) noexcept {
  return answer(category, schema_->shape >= 0 ? u"Feature Class" : u"Table");
}
HRESULT Table::get_Subsets(IEnumDataset** subsets) noexcept {
  if (!subsets) return E_POINTER;
  return guard([&] { *subsets = make<EmptyEnum<IEnumDataset>, IEnumDataset>().detach(); });
}
HRESULT Table::get_PropertySet(IPropertySet** properties) noexcept {
  return refuse<IDataset>(properties, error::NotSupported);
}
HRESULT Table::Copy(BSTR, IWorkspace*, IDataset** copy) noexcept { return refuse<IDataset>(copy, error::NotSupported); }
HRESULT Table::Delete() noexcept {
  return attempt<IDataset>([&] {
    changeSchema([&] { dropTable(connection(), *schema_); });
    invalidateCursors();
  });
}
HRESULT Table::Rename(BSTR name) noexcept {
  return attempt<IDataset>([&] {
    changeSchema([&] { renameTable(connection(), *schema_, view(name)); });
    load(view(name));
  });
}

}  // namespace vorn::storage
