#include "storage/workspace/workspace.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <tuple>

#include <vorn/names.h>

#include "framework/collections/enumerators.h"
#include "framework/text/utf8.h"
#include "storage/schema/fields.h"
#include "storage/table/table.h"

namespace vorn::storage {

// --- Opening -------------------------------------------------------------------------------------

namespace {

// What this process has open, uncounted. Each thread has its own: a connection serves one at a time.
// A file that stands in the place of another one has another number.
using Key = std::tuple<Guid, std::thread::id, std::string, ino_t>;
struct OpenWorkspaces {
  std::mutex mutex;
  std::map<Key, Workspace*> byKey;
};
OpenWorkspaces& openWorkspaces() {
  static OpenWorkspaces workspaces;
  return workspaces;
}

std::string canonical(const std::string& path) {
  const std::unique_ptr<char, decltype(&std::free)> real(realpath(path.c_str(), nullptr), &std::free);
  return real ? real.get() : path;
}

}  // namespace

Ref<Workspace> Workspace::open(const Persona& persona, const std::string& path) {
  struct stat file {};
  stat(path.c_str(), &file);  // opening says what is wrong
  const Key key{persona.factory, std::this_thread::get_id(), canonical(path), file.st_ino};
  OpenWorkspaces& open = openWorkspaces();
  {
    const std::scoped_lock lock(open.mutex);
    if (const auto known = open.byKey.find(key); known != open.byKey.end()) return Ref<Workspace>(known->second);
  }
  const auto workspace = Ref<Workspace>::adopt(new Workspace(persona, std::get<std::string>(key)));
  const std::scoped_lock lock(open.mutex);
  open.byKey.emplace(key, workspace.get());
  return workspace;
}

void Workspace::FinalRelease() noexcept {
  if (isBeingEdited_) static_cast<void>(StopEditing(VARIANT_FALSE));
  static_cast<void>(guard([&] { connection_.flush(); }));
  OpenWorkspaces& open = openWorkspaces();
  const std::scoped_lock lock(open.mutex);
  std::erase_if(open.byKey, [&](const auto& entry) { return entry.second == this; });
}

HRESULT Workspace::get_ConnectionProperties(IPropertySet** properties) noexcept {
  if (!properties) return E_POINTER;
  *properties = nullptr;
  Ref<IWorkspaceFactory> factory;
  RETURN_IF_FAILED(get_WorkspaceFactory(factory.out()));
  BString path;
  RETURN_IF_FAILED(get_PathName(path.out()));
  return factory->ReadConnectionPropertiesFromFile(path, properties);
}

HRESULT Workspace::get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept {
  if (!factory) return E_POINTER;
  *factory = nullptr;
  Ref<IWorkspaceFactory> made;
  RETURN_IF_FAILED(create(persona_.factory, made));
  return answer(factory, made);
}

HRESULT Workspace::get_PathName(BSTR* path) noexcept { return answer(path, connection_.path()); }

namespace {

struct Property {
  int32_t group, id;
  bool isSupported;
  Variant value;
};
// Some callers read the value without asking whether it is supported.
const Property* findProperty(const Persona& persona, int32_t group, int32_t id) {
  static const Property kProperties[] = {
      {1, 2, false, false},      // refuses tables for selections
      {1, 7, true, true},        // attachments, and rows that keep their ids
      {1, 8, false, INT32_MAX},  // the longest list of ids
      {1, 11, true, true},       // network datasets stand with the extension datasets
      {2, 1, false, 0},          // -1: counting rows takes long
  };
  static const Property kRelationshipMaps[] = {{2, 6, false, false}, {2, 6, false, true}};
  if (group == 2 && id == 6) return &kRelationshipMaps[persona.type == vornFileSystemWorkspace];
  const auto* found = std::ranges::find_if(
      kProperties, [&](const Property& property) { return property.group == group && property.id == id; });
  return found == std::end(kProperties) ? nullptr : found;
}

}  // namespace

HRESULT Workspace::GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept {
  if (!property) return E_POINTER;
  *property = nullptr;
  Ref<IWorkspaceProperty> made;
  RETURN_IF_FAILED(create(CLSID_WorkspaceProperty, made));
  const Property* known = findProperty(persona_, group, id);
  if (known) RETURN_IF_FAILED(made->put_PropertyValue(&known->value));
  RETURN_IF_FAILED(made->put_IsSupported(flag(known && known->isSupported)));
  return answer(property, made);
}

// --- The workspace as a dataset --------------------------------------------------------------------

HRESULT Workspace::get_Name(BSTR* name) noexcept {
  const std::string_view path = connection_.path();
  return answer(name, path.substr(path.rfind('/') + 1));
}

HRESULT Workspace::get_FullName(IName** name) noexcept {
  if (!name) return E_POINTER;
  *name = nullptr;
  Ref<IWorkspaceNameImpl> made;
  RETURN_IF_FAILED(create(CLSID_WorkspaceName, made));
  Ref<IWorkspaceFactory> factory;
  RETURN_IF_FAILED(get_WorkspaceFactory(factory.out()));
  BString path;
  RETURN_IF_FAILED(get_PathName(path.out()));
  RETURN_IF_FAILED(made->Init(path, nullptr, factory.get()));
  return answer(name, query<IName>(made));
}

namespace {

// Opens each table when its turn comes.
class StoredDatasetEnum final : public Implements<StoredDatasetEnum, IEnumDataset> {
 public:
  static constexpr ClassInfo about{.name = u"StoredDatasetEnum"};
  StoredDatasetEnum(Workspace& workspace, std::vector<TableEntry> tables)
      : workspace_(&workspace), tables_(std::move(tables)) {}

  HRESULT Next(IDataset** dataset) noexcept override {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    return attempt<IEnumDataset>([&]() -> HRESULT {
      while (position_ < tables_.size()) {
        try {
          return answer(dataset, workspace_->openTable(tables_[position_++].name));
        } catch (const Failure& failure) {
          if (failure.result != error::TableNotFound) throw;  // dropped since the list was made
        }
      }
      return S_FALSE;
    });
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  const Ref<Workspace> workspace_;
  const std::vector<TableEntry> tables_;
  size_t position_ = 0;
};

}  // namespace

HRESULT Workspace::get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept {
  if (!datasets) return E_POINTER;
  *datasets = nullptr;
  return attempt<IWorkspace>([&] {
    std::vector<TableEntry> tables = listTables(connection_);
    std::erase_if(tables, [&](const TableEntry& table) {
      return type != vornDTAny && type != (table.isFeatureClass ? vornDTFeatureClass : vornDTTable);
    });
    return answer(datasets, make<StoredDatasetEnum, IEnumDataset>(*this, std::move(tables)));
  });
}
HRESULT Workspace::get_DatasetNames(vornDatasetType, IEnumDatasetName** names) noexcept {
  if (!names) return E_POINTER;
  *names = nullptr;
  return refuse<IWorkspace>(E_NOTIMPL);
}

// A workspace is copied, renamed and deleted as a file, by whoever knows that nobody has it open.
HRESULT Workspace::put_BrowseName(BSTR) noexcept { return refuse<IDataset>(error::NotSupported); }
HRESULT Workspace::Copy(BSTR, IWorkspace*, IDataset** copy) noexcept {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  return refuse<IDataset>(error::NotSupported);
}
HRESULT Workspace::Delete() noexcept { return refuse<IDataset>(error::NotSupported); }
HRESULT Workspace::Rename(BSTR) noexcept { return refuse<IDataset>(error::NotSupported); }

// --- Tables ----------------------------------------------------------------------------------------

namespace {

constexpr int32_t kSimpleFeatures = 1;

Guid idOf(IUID* uid, const Guid& otherwise = {}) {
  if (!uid) return otherwise;
  Guid id;
  const auto guid = query<IUIDGuid>(uid);
  if (!guid) throw Failure(E_INVALIDARG);
  check(guid->GetGuid(&id, nullptr));
  return id;
}

// Asks for another interface of a table that is there.
template <class I>
HRESULT answerAs(I** out, const Ref<Table>& table, std::u16string_view name) {
  const auto found = query<I>(static_cast<ITable*>(table.get()));
  return found ? answer(out, found) : refuse<IWorkspaceOpen>(error::DatasetNotFound, name);
}

}  // namespace

// The object of a dropped table is remembered as long as it lives: a rollback may bring the table back.
Ref<Table> Workspace::openTable(std::u16string_view name) {
  const auto isNamed = [&](const Table& table) { return FoldCaseEqual()(table.schema()->name, name); };
  for (const auto& table : heldTables())
    if (isNamed(*table) && table->update() && isNamed(*table)) return table;
  auto schema = loadSchema(name);
  if (const Ref<Table> renamed = findOpen(schema->id)) {
    renamed->refresh();
    return renamed;
  }
  const auto table = Ref<Table>::adopt(new Table(*this, schema));
  tables_.push_back(table.get());
  return table;
}

std::vector<Ref<Table>> Workspace::heldTables() const { return {tables_.begin(), tables_.end()}; }

Table* Workspace::findOpen(int32_t classId) const noexcept {
  const auto found = std::ranges::find(tables_, classId, [](const Table* table) { return table->schema()->id; });
  return classId < 0 || found == tables_.end() ? nullptr : *found;
}

void Workspace::requireUnlocked(int32_t classId, std::u16string_view name) const {
  const Table* table = findOpen(classId);
  const SchemaLock none;
  if ((table ? table->schemaLock() : none).isWithOthers(connection_.path(), classId))
    throw Failure(error::LockRefused, u"Somebody else has locked the schema of " + std::u16string(name) + u".");
}

std::shared_ptr<const TableSchema> Workspace::loadSchema(std::u16string_view name) {
  const Statement still = connection_.holdStill();
  TableSchema schema = loadTable(connection_, name);
  schema.fieldObjects = makeFields(schema, domains_);
  return std::make_shared<const TableSchema>(std::move(schema));
}

void Workspace::forget(Table& table) noexcept { std::erase(tables_, &table); }

void Workspace::updateTables() {
  for (const auto& table : heldTables()) table->update();
}

HRESULT Workspace::OpenTable(BSTR name, ITable** table) noexcept {
  if (!table) return E_POINTER;
  *table = nullptr;
  return attempt<IWorkspaceOpen>([&] { return answer(table, openTable(view(name))); });
}

void Workspace::addTable(const TableSchema& schema, IFields& fields) {
  Connection::Change change(connection_);
  domains_.addFrom(fields);
  createTable(connection_, schema);
  change.commit();
}

HRESULT Workspace::CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, BSTR,
                               ITable** table) noexcept {
  if (!table || !fields) return E_POINTER;
  *table = nullptr;
  return attempt<IWorkspaceOpen>([&] {
    TableSchema schema;
    schema.name = view(name);
    describeFields(*fields, schema);
    schema.locateFields();
    schema.rowClass = idOf(clsid, schema.shape >= 0 ? CLSID_Feature : schema.key >= 0 ? CLSID_Object : CLSID_Row);
    if (schema.shape >= 0) schema.featureType = kSimpleFeatures;
    schema.extension = idOf(extensionClsid);
    addTable(schema, *fields);
    return answer(table, openTable(schema.name));
  });
}

HRESULT Workspace::OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept {
  if (!featureClass) return E_POINTER;
  *featureClass = nullptr;
  return attempt<IWorkspaceOpen>([&] { return answerAs(featureClass, openTable(view(name)), view(name)); });
}

HRESULT Workspace::CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid,
                                      int32_t featureType, BSTR shapeFieldName, BSTR,
                                      IFeatureClass** featureClass) noexcept {
  if (!featureClass || !fields) return E_POINTER;
  *featureClass = nullptr;
  return attempt<IWorkspaceOpen>([&] {
    TableSchema schema;
    schema.name = view(name);
    schema.featureType = featureType;
    describeFields(*fields, schema);
    const int shape = schema.findType(vornFieldTypeGeometry);
    if (shape < 0 || (!view(shapeFieldName).empty() && schema.find(view(shapeFieldName)) != shape))
      throw Failure(error::FieldNotFound, u"The shape field " + std::u16string(view(shapeFieldName)));
    schema.rowClass = idOf(clsid, CLSID_Feature);
    schema.extension = idOf(extensionClsid);
    addTable(schema, *fields);
    return answerAs(featureClass, openTable(schema.name), schema.name);
  });
}

// What this engine has none of.
HRESULT Workspace::OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept {
  if (!dataset) return E_POINTER;
  *dataset = nullptr;
  return refuse<IWorkspaceOpen>(error::DatasetNotFound, view(name));
}
HRESULT Workspace::CreateFeatureDataset(BSTR, ISpatialReference*, IFeatureDataset** dataset) noexcept {
  if (!dataset) return E_POINTER;
  *dataset = nullptr;
  return refuse<IWorkspaceOpen>(error::NotSupported);
}
HRESULT Workspace::CreateQueryDefinition(IQueryDefinition** definition) noexcept {
  if (!definition) return E_POINTER;
  *definition = nullptr;
  return refuse<IWorkspaceOpen>(E_NOTIMPL);
}
HRESULT Workspace::OpenQuery(BSTR, IQueryDefinition*, IUnknown** container) noexcept {
  if (!container) return E_POINTER;
  *container = nullptr;
  return refuse<IWorkspaceOpen>(E_NOTIMPL);
}
HRESULT Workspace::OpenRelationshipClass(BSTR, IUnknown** relationshipClass) noexcept {
  if (!relationshipClass) return E_POINTER;
  *relationshipClass = nullptr;
  return refuse<IWorkspaceOpen>(E_NOTIMPL);
}

// --- Domains -----------------------------------------------------------------------------------------

HRESULT Workspace::AddDomain(IDomain* domain, int32_t* id) noexcept {
  if (!domain || !id) return E_POINTER;
  return attempt<IWorkspaceDomains>([&] { *id = domains_.add(*domain); });
}
HRESULT Workspace::AlterDomain(IDomain* domain) noexcept {
  if (!domain) return E_POINTER;
  return attempt<IWorkspaceDomains>([&] { domains_.alter(*domain); });
}
HRESULT Workspace::DeleteDomain(BSTR name) noexcept {
  return attempt<IWorkspaceDomains>([&] { domains_.remove(view(name)); });
}
HRESULT Workspace::get_Domains(IEnumDomain** domains) noexcept {
  if (!domains) return E_POINTER;
  *domains = nullptr;
  return attempt<IWorkspaceDomains>(
      [&] { return answer(domains, make<SimpleEnumerator2<IEnumDomain>, IEnumDomain>(domains_.all())); });
}
HRESULT Workspace::get_DomainByName(BSTR name, IDomain** domain) noexcept {
  if (!domain) return E_POINTER;
  *domain = nullptr;
  return attempt<IWorkspaceDomains>([&] {
    const auto found = domains_.find(view(name));
    return found ? answer(domain, found) : S_FALSE;
  });
}

}  // namespace vorn::storage
