// The name of a geometric network, which is always opened through its feature dataset.
#include <vorn/class_ids.h>
#include <vorn/containers.h>

#include "names/datasets/name_services.h"

namespace vorn {

// Ties the network to its feature dataset: open goes through that dataset, and the stream holds
// the dataset's name where the name of a feature dataset holds its workspace. Without a feature
// dataset name the network cannot be opened.
class FdbGeometricNetworkName final
    : public Implements<FdbGeometricNetworkName, IGeometricNetworkName, NameStreamed<NameSize::NotImplemented>,
                        Also<IPersist, IPersistStream>, NameMetadata, NameMetadataEdit, NameNativeType,
                        Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GeometricNetworkName, .name = u"FdbGeometricNetworkName"};
  static constexpr NameServices services{};
  static const StreamForm<FdbGeometricNetworkName> streamForm;
  FdbGeometricNetworkName() noexcept : Implements(NameTraits{.type = vornDTGeometricNetwork}) {}

  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return answer(name, featureDatasetName_); }
  HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept override { return setFeatureDatasetName(name); }

 private:
  Ref<IUnknown> open() override {
    // The local keeps the dataset open while its network container is searched. An object that is
    // not a feature dataset gives E_FAIL.
    const auto featureDataset = queryOrThrow<IFeatureDataset>(openNamed(featureDatasetName_, E_FAIL));
    Ref<IDataset> network;
    check(queryOrThrow<INetworkContainer>(featureDataset)->get_NetworkByName(BString(name_), network.out()));
    return network;
  }

  HRESULT writeFeatureDataset(IStream* stream) const noexcept { return write(stream, featureDatasetName_, true); }
  // Reads into a local first, so a failed read leaves the current feature dataset in place. The
  // value then goes through the same setter as put_FeatureDatasetName, so a loaded name ends up in
  // the same state as one set by a caller.
  HRESULT readFeatureDataset(IStream* stream) noexcept {
    Ref<IDatasetName> featureDataset;
    RETURN_IF_FAILED(read(stream, featureDataset));
    return setFeatureDatasetName(featureDataset.get());
  }
};

// The feature dataset comes last, and its write and read functions must stay a matching pair.
const StreamForm<FdbGeometricNetworkName> FdbGeometricNetworkName::streamForm(
    {1}, {
             &FdbGeometricNetworkName::name_,
             &FdbGeometricNetworkName::nameString_,
             &FdbGeometricNetworkName::category_,
             {&FdbGeometricNetworkName::writeFeatureDataset, &FdbGeometricNetworkName::readFeatureDataset},
         });

}  // namespace vorn
