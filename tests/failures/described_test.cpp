// The catalog, metadata, replicas and the upgrade of older files.
#include <vorn/metadata_sync.h>

#include "catalog_edits/catalogs.h"
#include "catalog_upgrade/upgrades.h"
#include "failures/changes.h"

namespace vorn::failures {
namespace {

using namespace stored;

// These IDs are constants, so they are the same in every copy of the file and every run.
constexpr Guid kSketch{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E01"}, kPlan{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E02"};
constexpr Guid kDrawnBy{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E03"};

// Gets the catalog of the workspace as the interface I, which is how the helpers below reach
// searching, editing and the administration of types.
template <class I>
Ref<I> catalogIn(const Site& site) {
  return query<I>(ask(*query<IWorkspaceCatalog>(site.workspace), &IWorkspaceCatalog::GetCatalogDataset));
}
Ref<ICatalogItem> itemAt(const Site& site, const char16_t* path) {
  Ref<ICatalogItem> item;
  // The path begins with a backslash and names each folder on the way. The same item type serves
  // for folders and sketches, so callers need not say which they want.
  check(catalogIn<ICatalogSearch>(site)->GetItemByPath(kItemItemType, BString(path), item.out()));
  return item;
}
Guid idAt(const Site& site, const char16_t* path) { return ask(*itemAt(site, path), &ICatalogItem::get_UUID); }

// The link is not in the catalog until AddRelationship gets it. It has the type kDrawnBy, which
// `draw` adds before the first link.
Ref<ICatalogRelationship> newLink(const Guid& origin, const Guid& destination) {
  const auto link = create<ICatalogRelationship>(CLSID_CatalogRelationship);
  check(link->put_Type(kDrawnBy));
  check(link->put_OriginID(origin));
  check(link->put_DestID(destination));
  return link;
}
// Both ends are sketches. The type gets its ID only when it is added, as an argument of
// AddRelationshipType.
Ref<ICatalogRelationshipType> newLinkType(const char16_t* name) {
  const auto type = create<ICatalogRelationshipType>(CLSID_CatalogRelationshipType);
  check(type->put_Name(BString(name)));
  check(type->put_OriginItemTypeID(kSketch));
  check(type->put_DestItemTypeID(kSketch));
  return type;
}

// The folder Drawings has the sketches A, B and C, and A is related to B.
void draw(const Site& site) {
  // The order matters: Plan names Sketch as its parent, the relationship type names Sketch for
  // both ends, and the link needs the stored items, whose IDs are looked up by path.
  const auto types = catalogIn<ICatalogItemTypesAdmin>(site);
  const auto edit = catalogIn<ICatalogEdit>(site);
  // Receives the stored folder, whose ID the three sketches need as their parent.
  Ref<ICatalogItem> drawings;
  check(types->AddItemType(BString(u"Sketch"), kSketch, kDatasetItemType, Ref<ICatalogItemType>().out()));
  check(types->AddItemType(BString(u"Plan"), kPlan, kSketch, Ref<ICatalogItemType>().out()));
  check(catalogIn<ICatalogRelationshipTypesAdmin>(site)->AddRelationshipType(newLinkType(u"DrawnBy").get(), kDrawnBy));
  check(edit->AddItem(newItem(kFolderItemType, u"Drawings").get(), {}, drawings.out()));
  for (const char16_t* name : {u"A", u"B", u"C"})
    check(edit->AddItem(newItem(kSketch, name).get(), ask(*drawings, &ICatalogItem::get_UUID),
                        Ref<ICatalogItem>().out()));
  check(edit->AddRelationship(newLink(idAt(site, u"\\Drawings\\A"), idAt(site, u"\\Drawings\\B")).get(),
                              Ref<ICatalogRelationship>().out()));
}

template <class I, class Make>
Call onCatalog(const Site& site, Make&& make) {
  // The catalog is fetched while the call is prepared, and the lambda keeps it. There is no
  // `finish`, as what these calls change is in the file.
  return {[make, catalog = catalogIn<I>(site)] { return make(*catalog); }};
}

// A person has written the title and the abstract.
void describeTrees(const Site& site) {
  const auto trees = query<ITable>(newFeatureClass(site.workspace, u"Trees", memberFields(vornGeometryPoint)));
  insert(trees, {{}, point(3, 4)});
  describe(trees.get(), u"Old trees");
}
// Opens the table that describeTrees made, so it works only after that.
Ref<IMetadata> metadataOf(const Site& site) { return query<IMetadata>(openTable(site.workspace, u"Trees")); }

Call upgrade(const Site& site) {
  // The older file lies beside test.db as a second workspace. The lambda holds it together with
  // its upgrader, so it stays open for as long as the call exists.
  const auto older = openWorkspace(site.file("older.db"));
  return {[older, upgrader = newUpgrader(older)] { return upgrader->Upgrade(); }};
}

const Change kDescribedChanges[] = {
    {"Upgrade", [](const Site& site) { fill(newOlderWorkspace(site.file("older.db"))); }, upgrade},
    {"AddItem", draw,
     [](const Site& site) {
       // The new item and the ID of its folder are captured ready-made, so the call consists of
       // AddItem alone. The name D is still free in the folder.
       return onCatalog<ICatalogEdit>(
           site, [item = newItem(kSketch, u"D"), in = idAt(site, u"\\Drawings")](ICatalogEdit& catalog) {
             return catalog.AddItem(item.get(), in, Ref<ICatalogItem>().out());
           });
     }},
    {"UpdateItem", draw,
     [](const Site& site) {
       const auto item = itemAt(site, u"\\Drawings\\A");
       // Two properties change, so an update that is only half stored would differ from both the
       // old and the new state.
       check(item->put_Name(BString(u"New")));
       check(item->put_URL(BString(u"https://example.com/a.png")));
       return onCatalog<ICatalogEdit>(site, [item](ICatalogEdit& catalog) { return catalog.UpdateItem(item.get()); });
     }},
    {"DeleteItem", draw,
     [](const Site& site) {
       // A is the origin of the link to B, so this concerns a relationship besides the item.
       return onCatalog<ICatalogEdit>(
           site, [id = idAt(site, u"\\Drawings\\A")](ICatalogEdit& catalog) { return catalog.DeleteItem(id); });
     }},
    {"DeleteFolderItem", draw,
     [](const Site& site) {
       // Unlike A, the folder has items below it, two of which are linked.
       return onCatalog<ICatalogEdit>(
           site, [id = idAt(site, u"\\Drawings")](ICatalogEdit& catalog) { return catalog.DeleteItem(id); });
     }},
    {"AddCatalogRelationship", draw,
     [](const Site& site) {
       // A and B are linked already, so this takes another pair.
       const auto link = newLink(idAt(site, u"\\Drawings\\B"), idAt(site, u"\\Drawings\\C"));
       return onCatalog<ICatalogEdit>(site, [link](ICatalogEdit& catalog) {
         return catalog.AddRelationship(link.get(), Ref<ICatalogRelationship>().out());
       });
     }},
    {"DeleteCatalogRelationship", draw,
     [](const Site& site) {
       Ref<ICatalogRelationship> link;
       // `draw` doesn't keep the link, so it is found again by its type and both ends, in the
       // order origin, destination.
       check(catalogIn<ICatalogSearch>(site)->GetRelationshipByEnds(kDrawnBy, idAt(site, u"\\Drawings\\A"),
                                                                    idAt(site, u"\\Drawings\\B"), link.out()));
       return onCatalog<ICatalogEdit>(site, [id = ask(*link, &ICatalogRelationship::get_UUID)](ICatalogEdit& catalog) {
         return catalog.DeleteRelationship(id);
       });
     }},
    {"AddItemType", draw,
     [](const Site& site) {
       // The new type gets an ID that `draw` doesn't use and becomes a second child of Sketch,
       // next to Plan.
       return onCatalog<ICatalogItemTypesAdmin>(site, [name = BString(u"Map")](ICatalogItemTypesAdmin& catalog) {
         return catalog.AddItemType(name, Guid("0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E04"), kSketch,
                                    Ref<ICatalogItemType>().out());
       });
     }},
    {"DeleteItemType", draw,
     [](const Site& site) {
       // Much refers to this type: three items, its child Plan and both ends of the relationship
       // type.
       return onCatalog<ICatalogItemTypesAdmin>(
           site, [](ICatalogItemTypesAdmin& catalog) { return catalog.DeleteItemType(kSketch); });
     }},
    {"DeleteRelationshipType", draw,
     [](const Site& site) {
       // The link from A to B has this type, so the type is in use when the call is made.
       return onCatalog<ICatalogRelationshipTypesAdmin>(
           site, [](ICatalogRelationshipTypesAdmin& catalog) { return catalog.DeleteRelationshipType(kDrawnBy); });
     }},
    {"SetMetadata", describeTrees,
     [](const Site& site) {
       const auto trees = metadataOf(site);
       const auto document = ask(*trees, &IMetadata::GetMetadata);
       const Variant text(u"All about trees");
       // Replaces the abstract that describeTrees wrote, but only in this document. The table gets
       // it through SetMetadata, which receives the same document each time the call is made.
       check(query<IXmlPropertySet>(document)->SetPropertyX(BString(u"idinfo/descript/abstract"), &text, vornXmlText,
                                                            vornXmlAddOrReplace, VARIANT_FALSE));
       return Call{[=] { return trees->SetMetadata(document.get()); }};
     }},
    {"SynchronizeMetadata", describeTrees,
     [](const Site& site) {
       return Call{[trees = metadataOf(site)] { return trees->SynchronizeMetadata(vornSyncAlways, 0); }};
     }},
    {"AddReplicaRecord", describeTrees,
     [](const Site& site) {
       const auto record = newRecord();
       // The record is complete before the call and names the feature class that describeTrees
       // made.
       addDataset(*record, u"Trees", vornDTFeatureClass);
       return Call{[=] { return query<IWorkspaceReplicas>(site.workspace)->AddReplicaRecord(record.get()); }};
     }},
};
// The names in the table become parts of test names, so they must be unique within it and consist
// of letters, digits and underscores.
TEST_CHANGES(Described, kDescribedChanges);

}  // namespace
}  // namespace vorn::failures
