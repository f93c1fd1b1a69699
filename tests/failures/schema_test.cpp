// Changing the schema.
#include <vorn/enumerators.h>

#include "failures/changes.h"
#include "relationships/relations.h"
#include "schema/samples.h"

namespace vorn::failures {
namespace {

using namespace stored;

// CreateTable, CreateFeatureClass and CreateFeatureDataset use this inside their lambdas, so there
// the query for the interface is part of the call itself. domainsOf is used only while a Call is
// being built.
Ref<IWorkspaceOpen> openerOf(const Site& site) { return query<IWorkspaceOpen>(site.workspace); }
Ref<IWorkspaceDomains> domainsOf(const Site& site) { return query<IWorkspaceDomains>(site.workspace); }

// Each use builds its own range object, but under the same name and with the same limits, so two
// fields made here agree on what Sizes means. The default of 1 is the lower end of the range from
// 1 to 10 and thus valid.
Ref<IFieldEdit> withDomain(const char16_t* name) {
  const auto field = newField(name, vornFieldTypeInteger);
  const Variant one(1);
  check(field->put_DefaultValue(&one));
  check(field->putref_Domain(newRange(u"Sizes", 1, 10).get()));
  return field;
}

// Trees has the subtypes Young and Old and an index, and relates to itself. The feature dataset Park is empty.
void createSchema(const Site& site) {
  // Sizes is not added to the workspace separately. It comes in with the field Size, and
  // AlterDomain below relies on finding it.
  const auto trees = newTable(
      site.workspace, u"Trees",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), withDomain(u"Size"), newField(u"Kind", vornFieldTypeInteger),
                 newField(u"Name", vornFieldTypeString, 20), newField(u"ParentID", vornFieldTypeInteger)}));
  const auto subtypes = query<IClassSubtypes>(trees);
  const Variant five(5);
  // The values of Kind select the subtype, so the rows inserted below with Kind 1 are Young, and
  // Old has no rows.
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(1, BString(u"Young")));
  check(subtypes->AddSubtype(2, BString(u"Old")));
  // For Young, 5 takes the place of the field's own default of 1. It also lies within Sizes.
  check(subtypes->put_DefaultValue(1, BString(u"Size"), &five));
  // No field uses Names here. That leaves it free for DeleteDomain to remove and for
  // PutDomainOfSubtype to assign.
  addDomain(site.workspace, newCodes(u"Names", {u"x", u"y"}));
  check(trees->AddIndex(sample::index(u"ByName", {u"Name"}).get()));
  // Makes three rows with the sizes 1, 2 and 3, all within the range, and a name that is one of
  // the codes of Names. ParentID gets no value.
  for (int32_t size = 1; size <= 3; ++size) insert(trees, {{}, size, 1, u"x"});
  newFeatureDataset(site.workspace, u"Park", reference(kUtm32));
}

// Calls a method of the trees' subtypes.
template <class Make>
Call onSubtypes(const Site& site, Make&& make) {
  // The interface is fetched while the Call is built and kept in the lambda, so making the call
  // runs nothing but make. The arguments of make have to be captured by value, because they are
  // used after the factory has returned.
  return {[make, subtypes = query<IClassSubtypes>(treesOf(site))] { return make(*subtypes); }};
}

// Both variants relate Trees to itself. Without a table, ParentID of a tree holds the OBJECTID of
// the tree it descends from, so a tree with ParentID 2 belongs to tree 2. With a table, FromID and
// ToID are its columns, and both refer to OBJECTID.
Call relate(const Site& site, bool hasTable) {
  return {[=, arguments = RelationshipClassArguments{.name = u"Descent",
                                                     .originClass = u"Trees",
                                                     .destinationClass = u"Trees",
                                                     .isAttributed = hasTable,
                                                     .originPrimaryKey = u"OBJECTID",
                                                     .destinationPrimaryKey = hasTable ? u"OBJECTID" : u"",
                                                     .originForeignKey = hasTable ? u"FromID" : u"ParentID",
                                                     .destinationForeignKey = hasTable ? u"ToID" : u""}] {
    // The reference is local to the call, so the new class is not held beyond it and only the
    // result code gets out.
    Ref<IRelationshipClass> created;
    return createFromDescription(site.workspace, arguments, created);
  }};
}

// An entry has a name, a function that prepares the workspace, and one that builds the Call; a
// fourth member selects another workspace factory. The preparation has to come first, because most
// builders open what it creates, such as Trees or Park. Work outside the inner lambda is done
// once, and its body is what the call consists of.
const Change kSchemaChanges[] = {
    {"CreateWorkspace", [](const Site&) {},
     [](const Site& site) {
       // Puts a second workspace beside the one of the site, which stays untouched. The path and
       // the name are converted beforehand.
       return Call{[factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory), folder = wide(site.folder),
                    name = BString(u"new.db")] { return factory->Create(folder, name, nullptr, 0, nullptr); }};
     }},
    {"CreateTable", [](const Site&) {},
     [](const Site& site) {
       // The preparation is empty so that the name Trees is still free. The fields bring a domain
       // and a global ID along, so one call has to store more than a plain table.
       return Call{[=, name = BString(u"Trees"),
                    fields = newFields({newField(u"ID", vornFieldTypeOID), withDomain(u"Size"),
                                        newField(u"Uid", vornFieldTypeGlobalID)})] {
         // The result goes to a temporary reference, which lets go of the new table at the end of
         // the statement.
         return openerOf(site)->CreateTable(name, fields.get(), nullptr, nullptr, nullptr, Ref<ITable>().out());
       }};
     }},
    {"CreateFeatureClass", [](const Site&) {},
     [](const Site& site) {
       return Call{[=, name = BString(u"Trees"), fields = memberFields(vornGeometryPoint)] {
         return openerOf(site)->CreateFeatureClass(name, fields.get(), nullptr, nullptr, kSimpleFeatureType, nullptr,
                                                   nullptr, Ref<IFeatureClass>().out());
       }};
     }},
    {"CreateFeatureDataset", createSchema,
     [](const Site& site) {
       // Roads is added beside the existing Park and uses the same coordinate system.
       return Call{[=, name = BString(u"Roads"), system = reference(kUtm32)] {
         return openerOf(site)->CreateFeatureDataset(name, system.get(), Ref<IFeatureDataset>().out());
       }};
     }},
    {"CreateClassInFeatureDataset", createSchema,
     [](const Site& site) {
       // Park is opened while the Call is built, so the call covers just the creation of the class
       // in it.
       Ref<IFeatureDataset> park;
       check(openerOf(site)->OpenFeatureDataset(BString(u"Park"), park.out()));
       return Call{[=, name = BString(u"Benches"), fields = memberFields(vornGeometryPoint)] {
         return park->CreateFeatureClass(name, fields.get(), nullptr, nullptr, kSimpleFeatureType, nullptr, nullptr,
                                         Ref<IFeatureClass>().out());
       }};
     }},
    {"CreateTopology",
     [](const Site& site) {
       // createSchema would leave Park empty, but the topology needs a class as its member. Hence
       // this preparation makes its own dataset, with one bench in it.
       const auto park = newFeatureDataset(site.workspace, u"Park");
       insert(query<ITable>(newClassIn(park, u"Benches", vornGeometryPoint)), {{}, point(1, 2)});
     },
     [](const Site& site) {
       Ref<IFeatureDataset> park;
       Ref<IFeatureClass> benches;
       check(openerOf(site)->OpenFeatureDataset(BString(u"Park"), park.out()));
       check(openerOf(site)->OpenFeatureClass(BString(u"Benches"), benches.out()));
       return Call{[=, name = BString(u"Rules")] {
         // The array holds plain pointers. The captured reference keeps the class alive, and the
         // count passed below has to match the length of the array.
         IFeatureClass* members[] = {benches.get()};
         return query<IWorkspaceDatasetCreation>(site.workspace)
             ->CreateTopology(park.get(), name, 1, members, Ref<IDataset>().out());
       }};
     }},
    {"CreateSimpleRelationshipClass", createSchema, [](const Site& site) { return relate(site, false); }},
    {"CreateAttributedRelationshipClass", createSchema, [](const Site& site) { return relate(site, true); }},
    {"RenameTable", createSchema,
     [](const Site& site) {
       // Trees has subtypes, an index, a domain and rows at this point, so the new name is given
       // to a table with all of these.
       return Call{[trees = query<IDataset>(treesOf(site)), name = BString(u"Plants")] { return trees->Rename(name); }};
     }},
    {"DeleteTable", createSchema,
     [](const Site& site) { return Call{[trees = query<IDataset>(treesOf(site))] { return trees->Delete(); }}; }},
    {"DropTableBySQL", createSchema,
     [](const Site& site) {
       // Removes the same table as DeleteTable, but through SQL text instead of the dataset
       // object.
       return Call{
           [workspace = site.workspace, sql = BString(u"DROP TABLE Trees")] { return workspace->ExecuteSQL(sql); }};
     }},
    {"AddField", createSchema,
     [](const Site& site) {
       // Width comes with another object for Sizes, equal to the domain that the workspace already
       // has, and it is added to a table with three rows.
       return Call{[trees = treesOf(site), field = withDomain(u"Width")] { return trees->AddField(field.get()); }};
     }},
    // Without a catalog, the commit itself does not load the new schema.
    {"AddFieldInFolder",
     [](const Site& site) { newTable(site.workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID)})); },
     [](const Site& site) {
       return Call{[trees = treesOf(site), field = withDomain(u"Width")] { return trees->AddField(field.get()); }};
     },
     &CLSID_FolderWorkspaceFactory},
    {"AddGlobalIDField", createSchema,
     [](const Site& site) {
       // The three existing rows are there before the column for global IDs is.
       return Call{[trees = treesOf(site), field = newField(u"Uid", vornFieldTypeGlobalID)] {
         return trees->AddField(field.get());
       }};
     }},
    {"DeleteField", createSchema,
     [](const Site& site) {
       // Name is the column of the index ByName, so the deletion concerns a field that an index is
       // built on.
       const auto trees = treesOf(site);
       return Call{[=, field = fieldOf(trees, u"Name")] { return trees->DeleteField(field.get()); }};
     }},
    {"AddIndex", createSchema,
     [](const Site& site) {
       const auto trees = treesOf(site);
       return Call{[=, index = sample::index(u"BySize", {u"Size"})] { return trees->AddIndex(index.get()); }};
     }},
    {"DeleteIndex", createSchema,
     [](const Site& site) {
       // The index is described by a new object with the name and field used in createSchema; it
       // is not fetched from the table.
       const auto trees = treesOf(site);
       return Call{[=, index = sample::index(u"ByName", {u"Name"})] { return trees->DeleteIndex(index.get()); }};
     }},
    {"AddDomain", createSchema,
     [](const Site& site) {
       return Call{[domains = domainsOf(site), domain = newCodes(u"Letters", {u"a", u"b", u"c"})] {
         // The method returns the id through this variable, and nothing here needs it afterwards.
         int32_t id = 0;
         return domains->AddDomain(domain.get(), &id);
       }};
     }},
    {"AlterDomain", createSchema,
     [](const Site& site) {
       // The new range has the name of the stored one and contains it: 0 to 99 covers 1 to 10, so
       // the sizes and defaults in Trees stay valid.
       return Call{[domains = domainsOf(site), domain = newRange(u"Sizes", 0, 99)] {
         return domains->AlterDomain(domain.get());
       }};
     }},
    {"DeleteDomain", createSchema,
     [](const Site& site) {
       return Call{[domains = domainsOf(site), name = BString(u"Names")] { return domains->DeleteDomain(name); }};
     }},
    {"LockSchema", createSchema,
     [](const Site& site) {
       // Taking the exclusive lock and then the shared one leaves the table with a shared lock.
       // The exclusive lock requested by the call is therefore a real change.
       const auto trees = query<ISchemaLock>(treesOf(site));
       for (const auto lock : {vornExclusiveSchemaLock, vornSharedSchemaLock})
         check(trees->ChangeSchemaLock(lock));  // creates the file of the locks
       return Call{[=] { return trees->ChangeSchemaLock(vornExclusiveSchemaLock); },
                   [=] {
                     // Reads back the type of the first lock listed and returns its number as
                     // text, which shows whether the lock has changed. There must be at least one
                     // lock, or the check fails.
                     const auto locks = query<IEnumSchemaLockInfo>(ask(*trees, &ISchemaLock::GetCurrentSchemaLocks));
                     Ref<ISchemaLockInfo> own;
                     check(locks->Next(own.out()));
                     return std::to_string(ask(*own, &ISchemaLockInfo::get_SchemaLockType));
                   }};
     }},
    {"AddSubtype", createSchema,
     [](const Site& site) {
       // The codes 1 and 2 are taken by createSchema, so 3 is free.
       return onSubtypes(site, [name = BString(u"Dead")](auto& trees) { return trees.AddSubtype(3, name); });
     }},
    {"DeleteSubtype", createSchema,
     [](const Site& site) { return onSubtypes(site, [](auto& trees) { return trees.DeleteSubtype(1); }); }},
    {"PutDefaultValueOfSubtype", createSchema,
     [](const Site& site) {
       // The default has 14 characters and fits into Name, which holds 20. It goes to Old, which
       // has no default of its own yet.
       return onSubtypes(site, [name = BString(u"Name"), value = Variant(u"a long default")](auto& trees) {
         return trees.put_DefaultValue(2, name, &value);
       });
     }},
    {"PutDomainOfSubtype", createSchema,
     [](const Site& site) {
       // Takes the domain from the workspace instead of building an equal one, so the subtype
       // refers to the stored Names.
       Ref<IDomain> names;
       check(domainsOf(site)->get_DomainByName(BString(u"Names"), names.out()));
       return onSubtypes(
           site, [names, name = BString(u"Name")](auto& trees) { return trees.putref_Domain(2, name, names.get()); });
     }},
};
TEST_CHANGES(Schema, kSchemaChanges);

}  // namespace
}  // namespace vorn::failures
