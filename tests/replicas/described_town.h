// A replica description of the datasets in a small workspace.
#pragma once

#include <vorn/enumerators.h>
#include <vorn/replica_descriptions.h>

#include "names/town.h"

namespace vorn::replicas {

using named::Strings;

struct DescribedTown {
  stored::Folder folder;
  named::Town town{folder.file()};
  Ref<IReplicaDescription4> description = made<IReplicaDescription4>(CLSID_ReplicaDescription);
  Ref<IReplicaDescriptionImpl> details = query<IReplicaDescriptionImpl>(description);
  Ref<IReplicaFilterDescription2> filters = query<IReplicaFilterDescription2>(description);
  Ref<IReplicaFilterDescriptionEdit> filterEdit = query<IReplicaFilterDescriptionEdit>(description);

  // A many-to-many relationship class has a table of its own.
  Ref<IDatasetName> relationshipName(const char16_t* name, int32_t cardinality = vornRelCardinalityOneToMany) const {
    const auto result = town.name(CLSID_RelationshipClassName, name);
    check(query<IRelationshipClassName>(result)->put_Cardinality(cardinality));
    return result;
  }

  template <class J>
  HRESULT add(const Ref<J>& name, int32_t* index) const {
    return details->AddDataset(query<IName>(name).get(), index, town.workspace.get());
  }
  // Returns the dataset's index.
  int32_t add(const Guid& clsid, const char16_t* name) const {
    int32_t index = -1;
    EXPECT_EQ(add(town.name(clsid, name), &index), S_OK);
    return index;
  }

  // The names of the datasets in their order.
  Strings datasets() const { return namesIn(description); }
  static Strings namesIn(const Ref<IReplicaDescription4>& description) {
    Strings names;
    for (int32_t i = 0; i < ask(*description, &IReplicaDescription::get_DatasetCount); ++i) {
      Ref<IName> name;
      check(description->get_DatasetName(i, name.out()));
      names.push_back(named::nameOf(name));
    }
    return names;
  }
  Strings relationshipClasses() const { return relationshipClassesIn(description); }
  static Strings relationshipClassesIn(const Ref<IReplicaDescription4>& description) {
    Strings names;
    const auto infos = ask(*description, &IReplicaDescription3::get_RelationshipClassInfos);
    for (const auto& info : itemsOf(infos))
      names.push_back(named::nameOf(ask(*info, &IRelationshipClassInfo::get_RelationshipClassName)));
    return names;
  }
};

}  // namespace vorn::replicas
