// Random schema changes, checked against a plain model after every step.
#include <map>
#include <random>
#include <set>

#include <vorn/dataset_enumerators.h>

#include "core/workspace/schema_caching.h"
#include "datasets/listed.h"

namespace vorn {
namespace {

using namespace stored;

// One dataset as the model sees it. Its keys point into Model::entries, and 0 can mean "none"
// because record() numbers datasets from 1.
struct Entry {
  vornDatasetType type;
  int container = 0;      // the key of the feature dataset; 0 at the top level
  std::vector<int> uses;  // the keys of the members, or of the two ends
  std::string name;
};

// What the workspace should contain, as plain values without references to library objects. A copy
// is therefore a complete snapshot, which startOrEndTransaction() uses to undo an aborted
// transaction.
class Model {
 public:
  // Names share one space across all types and containers, so a class in a feature dataset clashes
  // with a topology or a class at the top level.
  bool isTaken(const std::string& name) const {
    return std::ranges::any_of(entries, [&](const auto& each) { return each.second.name == name; });
  }
  // Tells whether a topology or network uses the class, which prevents its deletion and its use in
  // another group. Relationship classes don't count, since they go away together with their class.
  // If topology 4 uses class 3, isMember(3) is true; if only relationship class 5 uses it, the
  // answer is false.
  bool isMember(int key) const {
    return std::ranges::any_of(entries, [&](const auto& each) {
      return each.second.type != vornDTRelationshipClass && std::ranges::count(each.second.uses, key);
    });
  }
  // Also removes what the dataset contains, and the relationship classes that use it.
  void remove(int key) {
    entries.erase(key);
    // The loop runs over a copy because the recursion erases from the real map. With feature
    // dataset 1, class 2 in it and topology 3 that uses 2, remove(1) calls remove(2), which
    // removes 3. The copy still lists 3 afterwards, and removing it again does nothing. The
    // recursion ends because an entry refers only to entries created before it, with lower keys.
    for (const auto& [other, entry] : std::map(entries))
      if (entry.container == key || std::ranges::count(entry.uses, key)) remove(other);
  }
  // Builds one string for each dataset, as "container/name:type", with nothing before the slash at
  // the top level. A multiset keeps duplicates, so a dataset that is listed twice shows up as a
  // difference. An empty set of types selects all of them. The lookup of the container throws if
  // it is missing, so remove() must take the contents along.
  std::multiset<std::string> paths(const std::set<vornDatasetType>& types = {}) const {
    std::multiset<std::string> all;
    for (const auto& [key, entry] : entries)
      if (types.empty() || types.contains(entry.type))
        all.insert((entry.container ? entries.at(entry.container).name : "") + "/" + entry.name + ":" +
                   std::to_string(entry.type));
    return all;
  }

  std::map<int, Entry> entries;
};

// Writes the same format as Model::paths(), so that the two can be compared directly. The
// recursion passes on just the name of the direct parent, not a longer path. It works for names
// and for opened datasets alike, as both have a type and contents.
template <class Item>
void addPaths(const std::vector<Ref<Item>>& items, const std::string& container, std::multiset<std::string>& paths) {
  for (const auto& item : items) {
    paths.insert(container + "/" + nameOf(item) + ":" + std::to_string(ask(*item, &Item::get_Type)));
    addPaths(contentsOf(item), nameOf(item), paths);
  }
}
template <class Item>
std::multiset<std::string> pathsOf(const std::vector<Ref<Item>>& items) {
  std::multiset<std::string> paths;
  addPaths(items, "", paths);
  return paths;
}

// The relationship classes, networks and topologies that the library's enumerators find.
std::multiset<std::string> enumeratedPaths(const Ref<IWorkspace>& workspace) {
  const auto relations = create<IRelationshipClassEnumFactoryImpl>(CLSID_RelationshipClassEnumFactoryImpl);
  const auto networks = create<IGeometricNetworkEnumFactoryImpl>(CLSID_GeometricNetworkEnumFactoryImpl);
  const auto topologies = create<ITopologyEnumFactoryImpl>(CLSID_TopologyEnumFactoryImpl);
  std::multiset<std::string> paths;
  Ref<IEnumDatasetName> names;
  // The callers pass names.out() within the first argument, so names is already filled when the
  // body runs. The lambda returns nothing because ASSERT_EQ needs that; a failure leaves the
  // lambda but not the enclosing function.
  const auto add = [&](HRESULT result, const std::string& container) {
    ASSERT_EQ(result, S_OK) << lastError();
    addPaths(itemsOf(names), container, paths);
  };
  // This enumerator covers the relationship classes at the top level; those inside feature
  // datasets are asked for one dataset at a time below. Networks and topologies need no such call,
  // because createGroup() puts them into feature datasets only.
  add(relations->CreateNameEnumForWorkspace(workspace.get(), nullptr, VARIANT_FALSE, names.out()), "");
  for (const auto& dataset : namesOf(workspace, vornDTFeatureDataset)) {
    add(relations->CreateNameEnumForFeatureDataset(dataset.get(), nullptr, names.out()), nameOf(dataset));
    add(networks->CreateNameEnum(dataset.get(), nullptr, names.out()), nameOf(dataset));
    add(topologies->CreateNameEnum(dataset.get(), nullptr, names.out()), nameOf(dataset));
  }
  return paths;
}

// Where the enumerators find the datasets. All runs make the same changes.
enum class Source { Catalog, SystemTables, SchemaCaches };
std::string nameOfSource(const testing::TestParamInfo<Source>& info) {
  // The names are indexed by the value of the enumerator, so their order must follow that of
  // Source.
  constexpr const char* kNames[] = {"FromCatalog", "FromSql", "FromCaches"};
  return kNames[static_cast<size_t>(info.param)];
}

// Applies each random change to the workspace and to the model, and checks that the library
// accepts or refuses it as the model predicts. Comparing the resulting listings is left to the
// test body.
class SchemaChangesTest : public testing::TestWithParam<Source> {
 protected:
  void step() {
    // The bounds are weights out of 20. For example, 2 to 6 creates a class, which is a quarter of
    // the steps, and 15 to 17 removes something. Classes are the most frequent because groups and
    // relationship classes need them.
    const size_t choice = below(20);
    if (choice < 2) return createFeatureDataset();
    if (choice < 7) return createClass();
    if (choice < 9) return createGroup(vornDTTopology, &IWorkspaceDatasetCreation::CreateTopology);
    if (choice < 11) return createGroup(vornDTGeometricNetwork, &IWorkspaceDatasetCreation::CreateGeometricNetwork);
    if (choice < 13) return createRelationshipClass();
    if (choice < 15) return rename();
    if (choice < 18) return remove();
    startOrEndTransaction();
  }

  const Folder folder_;
  // The runs for system tables and for schema caches use the same kind of file; the test body
  // turns the caches on.
  const Ref<IWorkspace> workspace_ =
      GetParam() == Source::Catalog ? newWorkspace(folder_.file()) : newOlderWorkspace(folder_.file());
  Model model_;

 private:
  // Gives 0 to limit - 1, so the limit must not be 0. The standard fixes the output of the
  // generator but not that of its distributions, so the plain remainder gives the same changes
  // with each standard library.
  size_t below(size_t limit) { return random_() % limit; }
  // There are few names, so that they clash and are used again.
  std::string anyName() { return "Größe" + std::to_string(below(40)); }
  // Returns the key of a random dataset of this type, or 0.
  int pick(vornDatasetType type) {
    // Keys are collected in the order of the map, so equal draws pick equal datasets in all runs.
    // Nothing is drawn when no dataset fits.
    std::vector<int> keys;
    for (const auto& [key, entry] : model_.entries)
      if (type == vornDTAny || entry.type == type) keys.push_back(key);
    return keys.empty() ? 0 : keys[below(keys.size())];
  }
  template <class I>
  Ref<I> object(int key) {
    // Key 0 becomes a null reference, which the creation methods pass on to mean "no feature
    // dataset". An unknown key throws.
    return key ? query<I>(objects_.at(key)) : nullptr;
  }

  // Checks the result of a creation against the model, and records the new dataset.
  void record(HRESULT result, IUnknown* created, const Entry& entry, bool isAllowed = true) {
    // The library must accept a creation just when the name is free and the caller allows it. An
    // unexpected success fails the test as much as an unexpected refusal. A refused creation uses
    // up no key.
    ASSERT_EQ(succeeded(result), isAllowed && !model_.isTaken(entry.name)) << entry.name << lastError();
    if (failed(result)) return;
    model_.entries[++lastKey_] = entry;
    objects_[lastKey_] = query<IDataset>(created);
  }

  void createFeatureDataset() {
    const Entry entry{.type = vornDTFeatureDataset, .name = anyName()};
    Ref<IFeatureDataset> created;
    const HRESULT result = open_->CreateFeatureDataset(wide(entry.name), nullptr, created.out());
    record(result, created.get(), entry);
  }

  void createClass() {
    // Three of four classes go into a feature dataset if there is one; otherwise pick() gives 0
    // and the class lands at the top level. Braces evaluate from left to right, which keeps the
    // order of the draws fixed.
    const Entry entry{vornDTFeatureClass, below(4) ? pick(vornDTFeatureDataset) : 0, {}, anyName()};
    Ref<IFeatureClass> created;
    // A generic lambda, because the workspace and the feature dataset offer the same call through
    // different interfaces.
    const auto createIn = [&](const auto& parent) {
      return parent->CreateFeatureClass(wide(entry.name), memberFields(vornGeometryPoint).get(), nullptr, nullptr, 1,
                                        nullptr, nullptr, created.out());
    };
    const HRESULT result = entry.container ? createIn(object<IFeatureDataset>(entry.container)) : createIn(open_);
    record(result, created.get(), entry);
  }

  // Topologies and networks are created through methods of the same signature, so one member
  // pointer type serves both.
  void createGroup(vornDatasetType type, decltype(&IWorkspaceDatasetCreation::CreateTopology) create) {
    const int member = pick(vornDTFeatureClass);
    // A group needs a class that is inside a feature dataset, and it is created in that same one.
    // Without such a class the step changes nothing.
    if (!member || !model_.entries[member].container) return;
    const Entry entry{type, model_.entries[member].container, {member}, anyName()};
    // The array owns nothing; the reference in objects_ keeps the class alive during the call.
    IFeatureClass* const members[] = {object<IFeatureClass>(member).get()};
    Ref<IDataset> created;
    const HRESULT result = (creation_.get()->*create)(object<IFeatureDataset>(entry.container).get(), wide(entry.name),
                                                      1, members, created.out());
    // A class can belong to one topology or network at most. If topology 4 already uses class 3, a
    // network on 3 must be refused even if its name is free. The check is evaluated before
    // record() adds the new entry, which would otherwise count as the user.
    record(result, created.get(), entry, !model_.isMember(member));
  }

  void createRelationshipClass() {
    const Entry entry{vornDTRelationshipClass,
                      below(2) ? pick(vornDTFeatureDataset) : 0,
                      {pick(vornDTFeatureClass), pick(vornDTFeatureClass)},
                      anyName()};
    // Both ends are picked from the same list, so the second is 0 just when the first is, and one
    // check is enough. The two ends may be the same class, and the container is chosen
    // independently of where they are.
    if (!entry.uses[0]) return;
    const BString name = wide(entry.name), key(u"OBJECTID");
    const RelationshipClassDefinition definition{name, object<IObjectClass>(entry.uses[0]).get(),
                                                 object<IObjectClass>(entry.uses[1]).get(), key, key};
    Ref<IRelationshipClass> created;
    const HRESULT result =
        creation_->CreateRelationshipClass(object<IFeatureDataset>(entry.container).get(), &definition, created.out());
    record(result, created.get(), entry);
  }

  void rename() {
    const int key = pick(vornDTAny);
    const std::string name = anyName();
    if (!key) return;
    // A dataset may be renamed to the name it already has, although isTaken() finds that name.
    // Other entries refer to it by key, so their paths follow the new name without further
    // changes.
    const bool isFree = !model_.isTaken(name) || model_.entries[key].name == name;
    ASSERT_EQ(succeeded(objects_[key]->Rename(wide(name))), isFree) << name << lastError();
    if (isFree) model_.entries[key].name = name;
  }

  void remove() {
    const int key = pick(vornDTAny);
    if (!key) return;
    const Entry& entry = model_.entries[key];
    // Half of the feature classes are dropped through SQL, which must give the same result and
    // side effects as Delete().
    const HRESULT result = entry.type == vornDTFeatureClass && below(2)
                               ? workspace_->ExecuteSQL(wide("DROP TABLE " + entry.name))
                               : objects_[key]->Delete();
    // Only members of a topology or network are refused. A feature dataset can be deleted although
    // it contains such members, because the group goes with them.
    ASSERT_EQ(result, model_.isMember(key) ? error::NotSupported : S_OK) << entry.name << lastError();
    if (succeeded(result)) model_.remove(key);
  }

  void startOrEndTransaction() {
    const auto transactions = query<ITransactions>(workspace_);
    // Any result other than S_OK is taken to mean that a transaction is already open, which is
    // then ended one way or the other. The snapshot is taken at the start because an abort must
    // bring the model back to that point.
    if (transactions->StartTransaction() == S_OK) {
      committed_ = model_;
    } else if (below(2)) {
      ASSERT_EQ(transactions->CommitTransaction(), S_OK);
    } else {
      ASSERT_EQ(transactions->AbortTransaction(), S_OK);
      model_ = committed_;
    }
  }

  // Both are initialized from workspace_, so they must stay declared after it.
  const Ref<IWorkspaceOpen> open_ = query<IWorkspaceOpen>(workspace_);
  const Ref<IWorkspaceDatasetCreation> creation_ = query<IWorkspaceDatasetCreation>(workspace_);
  std::mt19937 random_{20240611};
  Model committed_;
  std::map<int, Ref<IDataset>> objects_;  // also those of deleted datasets, which a rollback may restore
  // Not set back on a rollback, so a key never gets a second meaning and objects_ keeps the right
  // dataset for each one.
  int lastKey_ = 0;
};

TEST_P(SchemaChangesTest, TheListingsEqualTheModelAfterEveryStep) {
  std::map<std::u16string, int64_t> rows;
  // A new workspace may already have rows in these tables, so the end of the test compares with
  // these counts and not with 0.
  for (const auto* table : {u"vorn_ObjectClasses", u"vorn_FeatureClasses", u"vorn_FieldInfo", u"vorn_FeatureDatasets",
                            u"vorn_Topologies", u"vorn_TopoClasses", u"vorn_GeomNetworks", u"vorn_RelationshipClasses"})
    rows[table] = count(openTable(workspace_, table));

  const bool usesCaches = GetParam() == Source::SchemaCaches;
  const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace_);
  MerivalUtil::AutoWorkspaceSchemaCache span;
  if (usesCaches) {
    ASSERT_EQ(span.Activate(u"test", caches.get()), S_OK);
  }
  // Without an active span the calls give S_FALSE and the references stay unused. With one, the
  // caches are fetched once and held, so that their timestamps can be followed through all steps.
  std::map<int32_t, Ref<ISchemaCacheImpl>> held;
  for (const int32_t type : {vornSCRelationshipClasses, vornSCGeometricNetworks, vornSCTopologies})
    ASSERT_EQ(caches->GetSchemaCache(type, held[type].out()), usesCaches ? S_OK : S_FALSE);

  std::set<vornDatasetType> seenTypes;
  // Stops at the first failure, since the model and the workspace would differ from then on. The
  // trace gives the number of the step.
  for (int i = 0; i < 300 && !HasFailure(); ++i) {
    SCOPED_TRACE(i);
    step();
    EXPECT_EQ(pathsOf(namesOf(workspace_)), model_.paths());
    EXPECT_EQ(pathsOf(datasetsOf(workspace_)), model_.paths());
    EXPECT_EQ(enumeratedPaths(workspace_),
              model_.paths({vornDTRelationshipClass, vornDTGeometricNetwork, vornDTTopology}));
    // Collected to show at the end that the random steps really produced each of the five types,
    // so that the comparisons were not made on too little.
    for (const auto& [key, entry] : model_.entries) seenTypes.insert(entry.type);
    // Without a feature dataset, enumeratedPaths() asks for no networks or topologies, so their
    // caches may rightly be out of date.
    if (!usesCaches || namesOf(workspace_, vornDTFeatureDataset).empty()) continue;
    // Only the enumerators can have refreshed the caches, which shows that they used them.
    for (const auto& [type, cache] : held) {
      int32_t current = 0;
      EXPECT_EQ(caches->GetTimestamp(type, &current), S_OK);
      EXPECT_EQ(ask(*query<ISchemaCacheTimestampImpl>(cache), &ISchemaCacheTimestampImpl::get_Timestamp), current);
    }
  }
  EXPECT_EQ(seenTypes.size(), 5u);

  while (!datasetsOf(workspace_).empty()) ASSERT_EQ(datasetsOf(workspace_).front()->Delete(), S_OK);
  // With all datasets deleted, the system tables must have as many rows as at the start; a larger
  // count means that a deletion left something behind.
  for (const auto& [table, before] : rows)
    EXPECT_EQ(count(openTable(workspace_, table.c_str())), before) << toUtf8(table);
}

INSTANTIATE_TEST_SUITE_P(, SchemaChangesTest,
                         testing::Values(Source::Catalog, Source::SystemTables, Source::SchemaCaches), nameOfSource);

}  // namespace
}  // namespace vorn
