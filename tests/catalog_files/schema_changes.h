// Random schema changes. Two workspaces that get the same seed get the same changes, whatever ids their datasets have.
#pragma once

#include <random>

#include "catalog_files/files.h"

namespace vorn::stored {

// Turns a seed into a sequence of schema changes, one for each call of step(). To stay in step,
// two objects must make the same draws and find the same names, so the draws do not depend on
// results, names come from the step number, and classes are chosen from a sorted list. Refused
// changes are returned as an HRESULT for the caller to compare.
class SchemaChanges {
 public:
  SchemaChanges(const Ref<IWorkspace>& workspace, uint32_t seed) : workspace_(workspace), random_(seed) {}

  // Makes the next change. Some are refused, for example if a domain is in use.
  HRESULT step() {
    // Counts refused steps too, so that the names of later steps agree in workspaces with the same
    // seed.
    ++step_;
    const auto classes = classNames();
    const auto containers = datasetsOf(workspace_, vornDTFeatureDataset);
    const uint32_t choice = pick(16);
    // All draws of a step happen before the first branch. Each step thus takes three numbers,
    // whichever change follows and whether or not it succeeds.
    const uint32_t a = pick(1000), b = pick(1000);
    // Creating a table is also the way out while there are no classes, since the remainders below
    // would otherwise divide by zero.
    if (choice == 0 || classes.empty()) return createTable(b);
    const Ref<ITable> table = openTable(workspace_, classes[a % classes.size()].c_str());
    const Ref<ITable> other = openTable(workspace_, classes[b % classes.size()].c_str());
    switch (choice) {
      case 1:
        return query<IWorkspaceOpen>(workspace_)
            ->CreateFeatureDataset(newName(u"D"), nullptr, Ref<IFeatureDataset>().out());
      case 2:
        // With no feature dataset to work on, the step does nothing and counts as a success.
        // container() relies on this test, as it divides by the number of feature datasets.
        return containers.empty() ? S_OK : createFeatureClass(a);
      case 3:
        return query<IDataset>(table)->Rename(newName(u"R"));
      case 4:
        return table->AddField(newField(newName(u"X").view().data(), vornFieldTypeInteger).get());
      case 5:
        return table->DeleteField(lastField(table).get());
      case 6:
        return query<IWorkspaceDomains>(workspace_)
            ->AddDomain(newRange(newName(u"Range").view().data(), 1, static_cast<int32_t>(b + 1)).get(), &id_);
      case 7:
        return changeDomain(a, b);
      case 8:
      // Two of the sixteen choices add subtypes. The codes are only 0 to 2, so the same code soon
      // comes up again for a table.
      case 9:
        return addSubtype(table, static_cast<int32_t>(b % 3), a);
      case 10:
        return relate(table, other, b % 2 != 0);
      case 11:
        return containers.empty() ? S_OK : createGroup(a, b % 2 != 0);
      case 12:
        return query<IDataset>(table)->Delete();
      case 13:
        // Removes a class through SQL, where case 12 uses the dataset's own method.
        return runSql(workspace_, (u"DROP TABLE " + classes[a % classes.size()]).c_str());
      case 14:
        return containers.empty() ? S_OK : query<IDataset>(container(a))->Rename(newName(u"E"));
      default:
        return runSql(workspace_, (u"UPDATE " + classes[a % classes.size()] + u" SET Code = Code + 1").c_str());
    }
  }

 private:
  // Takes exactly one number from the generator. The sequence of std::mt19937 is fixed by the
  // standard, but the way std::uniform_int_distribution uses it is not.
  uint32_t pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }
  // In step 7, newName(u"T") gives T7. A step must not ask twice for the same start, or it would
  // get the same name again.
  BString newName(std::u16string_view start) { return BString(std::u16string(start) + toUtf16(std::to_string(step_))); }
  // Every class, also those inside feature datasets.
  std::vector<std::u16string> classNames() {
    auto datasets = datasetsOf(workspace_);
    for (const auto& container : datasetsOf(workspace_, vornDTFeatureDataset))
      for (const auto& contained : contentsOf(container)) datasets.push_back(contained);
    std::vector<std::u16string> names;
    for (const auto& dataset : datasets)
      if (const auto type = ask(*dataset, &IDataset::get_Type); type == vornDTTable || type == vornDTFeatureClass)
        names.push_back(ask(*dataset, &IDataset::get_Name).str());
    // Sorted so that the same remainder picks the same name, even if the workspaces list their
    // datasets in different orders.
    return sorted(names);
  }
  Ref<IFeatureDataset> container(uint32_t choice) {
    const auto all = datasetsOf(workspace_, vornDTFeatureDataset);
    return query<IFeatureDataset>(all[choice % all.size()]);
  }
  Ref<IDomain> domain(uint32_t choice) {
    const auto all = itemsOf(ask(*query<IWorkspaceDomains>(workspace_), &IWorkspaceDomains::get_Domains));
    // Null if there are no domains yet. createTable() and addSubtype() pass that on as no domain,
    // while changeDomain() stops.
    return all.empty() ? nullptr : all[choice % all.size()];
  }
  static Ref<IField> lastField(const Ref<ITable>& table) { return elementsOf(fieldsOf(table)).back(); }

  HRESULT createTable(uint32_t choice) {
    const auto code = newField(u"Code", vornFieldTypeInteger);
    check(code->putref_Domain(domain(choice).get()));
    const auto table =
        newTable(workspace_, newName(u"T").view().data(),
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"ParentID", vornFieldTypeInteger), code,
                            newField(u"Remark", vornFieldTypeString, 20)}));
    // The row gives the UPDATE in step() something to change, and choice becomes its first Code.
    insert(table, {{}, 1, static_cast<int32_t>(choice), u"a"});
    return S_OK;
  }
  HRESULT createFeatureClass(uint32_t choice) {
    return container(choice)->CreateFeatureClass(newName(u"F"), memberFields(vornGeometryPoint).get(), nullptr, nullptr,
                                                 1, nullptr, nullptr, Ref<IFeatureClass>().out());
  }
  HRESULT createGroup(uint32_t choice, bool isTopology) {
    const auto dataset = container(choice);
    const auto classes = query<IFeatureClassContainer>(dataset);
    Ref<IFeatureClass> member;
    // An empty feature dataset leaves member null. The group is then requested with a count of 0
    // instead of a null member.
    if (const int32_t count = ask(*classes, &IFeatureClassContainer::get_ClassCount))
      check(classes->get_Class(static_cast<int32_t>(choice) % count, member.out()));
    IFeatureClass* members[] = {member.get()};
    const auto create =
        isTopology ? &IWorkspaceDatasetCreation::CreateTopology : &IWorkspaceDatasetCreation::CreateGeometricNetwork;
    return (*query<IWorkspaceDatasetCreation>(workspace_).*create)(dataset.get(), newName(u"G"), member ? 1 : 0,
                                                                   members, Ref<IDataset>().out());
  }
  HRESULT changeDomain(uint32_t a, uint32_t b) {
    const auto changed = domain(a);
    if (!changed) return S_OK;
    const auto domains = query<IWorkspaceDomains>(workspace_);
    const BString name = ask(*changed, &IDomain::get_Name);
    // An odd b deletes the domain. An even one changes its range while keeping its name: b = 6
    // gives 0 to 6.
    return b % 2 ? domains->DeleteDomain(name)
                 : domains->AlterDomain(newRange(name.view().data(), 0, static_cast<int32_t>(b)).get());
  }
  HRESULT addSubtype(const Ref<ITable>& table, int32_t code, uint32_t choice) {
    const auto subtypes = query<IClassSubtypes>(table);
    const Variant value(code);
    // The later calls build on the earlier ones: the code needs the subtype field, and the default
    // value and the domain need the code. A failure ends the sequence but does not undo the calls
    // before it.
    RETURN_IF_FAILED(subtypes->put_SubtypeFieldName(BString(u"ParentID")));
    RETURN_IF_FAILED(subtypes->AddSubtype(code, newName(u"S")));
    RETURN_IF_FAILED(subtypes->put_DefaultValue(code, BString(u"Code"), &value));
    return subtypes->putref_Domain(code, BString(u"Code"), domain(choice).get());
  }
  HRESULT relate(const Ref<ITable>& origin, const Ref<ITable>& destination, bool hasTable) {
    Ref<IRelationshipClass> created;
    // With a table, the relationship has rows of its own, with FromID and ToID pointing to the
    // OBJECTID of both classes. Without one, ParentID in the destination holds the OBJECTID of the
    // origin.
    return createFromDescription(workspace_,
                                 {.name = newName(u"L").str(),
                                  .originClass = ask(*query<IDataset>(origin), &IDataset::get_Name).str(),
                                  .destinationClass = ask(*query<IDataset>(destination), &IDataset::get_Name).str(),
                                  .isAttributed = hasTable,
                                  .originPrimaryKey = u"OBJECTID",
                                  .destinationPrimaryKey = hasTable ? u"OBJECTID" : u"",
                                  .originForeignKey = hasTable ? u"FromID" : u"ParentID",
                                  .destinationForeignKey = hasTable ? u"ToID" : u""},
                                 created);
  }

  const Ref<IWorkspace> workspace_;
  std::mt19937 random_;
  int32_t step_ = 0, id_ = 0;
};

}  // namespace vorn::stored
