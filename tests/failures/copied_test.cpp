// Selections that are stored in a workspace, copies of tables, and files beside workspaces.
#include <vorn/exports.h>

#include "failures/changes.h"
#include "metadata_documents/documents.h"
#include "record_sets/record_set_fixture.h"
#include "selections/selections.h"
#include "support/environment.h"

namespace vorn::failures {
namespace {

using namespace stored;

void plantHeights(const Site& site) {
  const auto trees =
      newTable(site.workspace, u"Trees",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger)}));
  // The calls below name rows by object IDs up to 6, so the table needs at least that many.
  for (int32_t height = 1; height <= 9; ++height) insert(trees, {{}, height});
}
void seed(const Site& site) { seededTable(site.workspace, u"Things", {.rows = 3}); }

// Two selections that share the tables of the workspace.
struct Selections {
  // Row 3 is in both selections, so a change to one that reaches into the other becomes visible.
  explicit Selections(const Site& site) : first(select(site, {1, 2, 3})), second(select(site, {3, 4})) {}
  static Ref<ISelectionSet> select(const Site& site, const std::vector<int64_t>& oids) {
    const auto selection = create<ISelectionSetImpl>(CLSID_Selection);
    check(selection->Init(openTable(site.workspace, u"Trees").get(), among(oids).get(), vornSelectionTypeIDs,
                          vornSelectionOptionAll, site.workspace.get()));
    return query<ISelectionSet>(selection);
  }
  // Gives the IDs of both selections with a bar after each, such as "1 2 3 | 3 4 | ". The
  // untouched one is included because it must not change either.
  std::string str() const {
    std::string text;
    for (const auto& selection : {first, second}) {
      for (const int64_t id : idsOf(selection)) text += std::to_string(id) + ' ';
      text += "| ";
    }
    return text;
  }
  Ref<ISelectionSet> first, second;
};
template <class Make>
Call onSelections(const Site& site, Make&& make) {
  // Both functions of the call share these selections, so `finish` sees what `make` did to them,
  // and they live as long as the call.
  const auto selections = std::make_shared<Selections>(site);
  return {[=] { return make(*selections); }, [=] { return selections->str(); }};
}

// `fill` and `prepare` are plain function pointers, so their lambdas can't capture anything. What
// a call needs is made in `prepare` and captured by the Call, which leaves only the named
// operation to `make`.
const Change kCopyingChanges[] = {
    {"AddListToSelection", plantHeights,
     [](const Site& site) {
       return onSelections(site, [](Selections& of) {
         // Neither ID is in a selection yet, so both are added.
         const int64_t oids[] = {5, 6};
         return of.first->AddList(2, oids);
       });
     }},
    {"RemoveListFromSelection", plantHeights,
     [](const Site& site) {
       return onSelections(site, [](Selections& of) {
         // Both IDs are in the first selection, but 3 is in the second as well and has to stay
         // there: "1 | 3 4 | ".
         const int64_t oids[] = {2, 3};
         return of.first->RemoveList(2, oids);
       });
     }},
    {"CombineSelections", plantHeights,
     [](const Site& site) {
       // Shared, since `make` fills it and `finish` reads it.
       const auto result = std::make_shared<Ref<ISelectionSet>>();
       const Selections of(site);
       return Call{[=] { return of.first->Combine(of.second.get(), vornSetUnion, result->out()); },
                   [=] {
                     // The union follows the two sources, with row 3 once: 1, 2, 3 and 4. It is
                     // left out if there is no result.
                     std::string text = of.str();
                     if (*result)
                       for (const int64_t id : idsOf(*result)) text += std::to_string(id) + ' ';
                     return text;
                   }};
     }},
    {"SaveRecordSetAsTable", seed,
     [](const Site& site) {
       const auto set = recordSetOf(openTable(site.workspace, u"Things"));
       // The name is allocated here, not within the call. No `finish` is needed, because the
       // result is a table in the workspace.
       return Call{
           [=, name = BString(u"Copy")] { return set->SaveAsTable(site.workspace.get(), name, Ref<ITable>().out()); }};
     }},
    {"SaveDetachedRecordSetAsTable", seed,
     [](const Site& site) {
       const auto set = recordSetOf(openTable(site.workspace, u"Things"));
       // Detached in advance, so only the saving meets the failures.
       check(set->Detach());
       return Call{
           [=, name = BString(u"Copy")] { return set->SaveAsTable(site.workspace.get(), name, Ref<ITable>().out()); }};
     }},
    {"RegisterLibrary", [](const Site&) {},
     [](const Site& site) {
       // The lambda captures this object without using it, to keep it alive as long as the call.
       // The registry file lies in the folder of the test.
       const auto registry = std::make_shared<EnvironmentVariable>("VORN_REGISTRY", site.file("registry.json"));
       return Call{[registry] { return vornDllRegisterServer(); }};
     }},
    {"SaveAttachmentsOfMetadata", [](const Site&) {},
     [](const Site& site) {
       // With two pictures, a failure can also strike after the first one is done.
       const auto document = documents::documentOf(
           R"(<m><a VornPropertyType="Picture">MQ==</a><b VornPropertyType="Picture">Mg==</b></m>)");
       // `finish` returns the XML, so changes to the document itself are compared along with the
       // files.
       return Call{[=, base = wide(site.file("page.htm"))] { return document->SaveAttachments(base, Variant().out()); },
                   [=] { return documents::rootXml(document); }};
     }},
};
TEST_CHANGES(Copying, kCopyingChanges);

}  // namespace
}  // namespace vorn::failures
