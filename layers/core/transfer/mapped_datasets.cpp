/*
 * Links name mappings to the datasets behind them: it reads a mapping's source name, opens it on
 * request, and asks an open dataset for the classes it connects or the group it belongs to. Each
 * step queries for an interface, so an object of an unsuitable kind gives a null or empty result
 * instead of an error.
 */
#include "core/transfer/mapped_datasets.h"

#include <vorn/class_membership.h>
#include <vorn/containers.h>
#include <vorn/relationships.h>
#include <vorn/row_owner.h>

#include "core/errors.h"

namespace vorn {

MappedDataset::MappedDataset(INameMapping& mapping)
    : name(query<IDatasetName>(ask(mapping, &INameMapping::get_SourceName))) {
  if (name) type = ask(*name, &IDatasetName::get_Type);
}

Ref<IUnknown> MappedDataset::tryToOpen() const noexcept {
  Ref<IUnknown> dataset;
  if (const auto source = query<IName>(name)) keepingErrorInfo([&] { return source->Open(dataset.out()); });
  return dataset;
}

Ref<INameMapping> mappingOf(IEnumNameMapping& mappings, IDataset& dataset) {
  Ref<INameMapping> mapping;
  check(
      mappings.FindByNameAndType(ask(dataset, &IDataset::get_Name), ask(dataset, &IDataset::get_Type), mapping.out()));
  return mapping;
}

std::vector<Ref<IUnknown>> classesOf(IUnknown* dataset) {
  // A relationship class whose two ends are the same class yields that class twice.
  if (const auto relationships = query<IRelationshipClass>(dataset))
    return {query<IUnknown>(ask(*relationships, &IRelationshipClass::get_OriginClass)),
            query<IUnknown>(ask(*relationships, &IRelationshipClass::get_DestinationClass))};
  std::vector<Ref<IUnknown>> classes;
  const auto container = query<IClassContainer>(dataset);
  const int32_t count = container ? ask(*container, &IClassContainer::get_ClassCount) : 0;
  for (int32_t i = 0; i < count; ++i) {
    Ref<IClass> member;
    check(container->get_Class(i, member.out()));
    classes.push_back(query<IUnknown>(member));
  }
  return classes;
}

Ref<IUnknown> groupOf(IUnknown* dataset) {
  // The topology is asked for first, so a class that has one returns here and its network is not
  // looked up.
  if (const auto member = query<IClassStoreNoticeFilter>(dataset))
    if (auto topology = ask(*member, &IClassStoreNoticeFilter::get_Topology)) return topology;
  const auto member = query<INetworkClass>(dataset);
  return member ? ask(*member, &INetworkClass::get_GeometricNetwork) : nullptr;
}

}  // namespace vorn
