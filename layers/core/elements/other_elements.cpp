// The data elements of what a workspace stores besides datasets.
#include <vorn/replicas.h>

#include "core/elements/element_parts.h"

namespace vorn {

class DomainDataElement final : public ElementObject<DomainDataElement, IElementID, IDomainElement> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_DomainDataElement, .name = u"DomainDataElement", .xmlType = u"DomainDataElement"};
  VORN_PROPERTY(int32_t, ID, id_, -1)
  VORN_OBJECT(IDomain, Domain, domain_)

  static ValueProperties<DomainDataElement> properties() {
    return {{u"ID", &DomainDataElement::id_}, {u"Domain", u"Domain", &DomainDataElement::domain_}};
  }
};

class ReplicaDataElement final : public ElementObject<ReplicaDataElement, IReplicaElement> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_ReplicaDataElement, .name = u"ReplicaDataElement", .xmlType = u"ReplicaDataElement"};
  VORN_OBJECT(IReplicaRecord, Record, record_)

  static ValueProperties<ReplicaDataElement> properties() {
    return {ValueProperty<ReplicaDataElement>::streamed(u"Record", &ReplicaDataElement::record_)};
  }
};

class ReplicaDatasetDataElement final : public ElementObject<ReplicaDatasetDataElement, IReplicaDatasetElement> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ReplicaDatasetDataElement,
                                   .name = u"ReplicaDatasetDataElement",
                                   .xmlType = u"ReplicaDatasetDataElement"};
  VORN_OBJECT(IReplicaDatasetRecord, Record, record_)
  HRESULT get_DatasetID(int32_t* id) noexcept override {
    const auto record = query<IReplicaDatasetRecord2>(record_);
    return record ? record->get_DatasetID(id) : answer(id, -1);
  }

  static ValueProperties<ReplicaDatasetDataElement> properties() {
    return {ValueProperty<ReplicaDatasetDataElement>::streamed(u"Record", &ReplicaDatasetDataElement::record_)};
  }
};

class WorkspaceExtensionDataElement final
    : public ElementObject<WorkspaceExtensionDataElement, IWorkspaceExtensionElement> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceExtensionDataElement,
                                   .name = u"WorkspaceExtensionDataElement",
                                   .xmlType = u"WorkspaceExtensionDataElement"};
  VORN_PROPERTY(Guid, ExtensionCLSID, clsid_, {})

  static ValueProperties<WorkspaceExtensionDataElement> properties() {
    return {{u"ExtensionCLSID", &WorkspaceExtensionDataElement::clsid_}};
  }
};

class HistoricalMarkerDataElement final : public ElementObject<HistoricalMarkerDataElement, IHistoricalMarkerElement> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_HistoricalMarkerDataElement,
                                   .name = u"HistoricalMarkerDataElement",
                                   .xmlType = u"HistoricalMarkerDataElement"};
  VORN_PROPERTY(Variant, TimeStamp, timeStamp_, {})

  static ValueProperties<HistoricalMarkerDataElement> properties() {
    return {{u"TimeStamp", &HistoricalMarkerDataElement::timeStamp_}};
  }
};

}  // namespace vorn
