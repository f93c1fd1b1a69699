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

  ValueProperties properties() { return {{u"ID", id_}, {u"Domain", u"Domain", domain_}}; }
};

class ReplicaDataElement final : public ElementObject<ReplicaDataElement, IReplicaElement> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_ReplicaDataElement, .name = u"ReplicaDataElement", .xmlType = u"ReplicaDataElement"};
  VORN_OBJECT(IReplicaRecord, Record, record_)

  ValueProperties properties() { return {{u"Record", nullptr, record_}}; }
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

  ValueProperties properties() { return {{u"Record", nullptr, record_}}; }
};

class WorkspaceExtensionDataElement final
    : public ElementObject<WorkspaceExtensionDataElement, IWorkspaceExtensionElement> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceExtensionDataElement,
                                   .name = u"WorkspaceExtensionDataElement",
                                   .xmlType = u"WorkspaceExtensionDataElement"};
  VORN_PROPERTY(Guid, ExtensionCLSID, clsid_, {})

  ValueProperties properties() { return {{u"ExtensionCLSID", clsid_}}; }
};

class HistoricalMarkerDataElement final : public ElementObject<HistoricalMarkerDataElement, IHistoricalMarkerElement> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_HistoricalMarkerDataElement,
                                   .name = u"HistoricalMarkerDataElement",
                                   .xmlType = u"HistoricalMarkerDataElement"};
  VORN_PROPERTY(Variant, TimeStamp, timeStamp_, {})

  ValueProperties properties() { return {{u"TimeStamp", timeStamp_}}; }
};

}  // namespace vorn
