// A replica description: the datasets of a replica, their filters and the options for creating it.
//
// The datasets, their filters and the extensions are entries with their own files; see description_entry.h.
// ReplicaDescription itself holds the options. The methods that fill a description are in initialization/.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/enumerators.h>
#include <vorn/geometry.h>
#include <vorn/name_mappings.h>
#include <vorn/records.h>

#include "editing/replicas/dataset_filters.h"
#include "editing/replicas/described_datasets.h"
#include "editing/replicas/description_extensions.h"

namespace vorn {

// Combines the options kept here with the datasets, filters and extensions that its base classes
// keep. One of the initializations comes first: it stores the source names and extraction kind,
// from which put_ModelType can later repeat the work. The shorter initialization methods forward
// to the longer ones with fixed values for the extra arguments, so a change in behavior belongs in
// the longer ones. Several options are readable only, because initialization sets them and a
// separate setter would let them drift from the datasets.
class ReplicaDescription final
    : public Implements<ReplicaDescription, Also<IReplicaDescription, IReplicaDescription4>, IXMLReplicaDescription,
                        Also<IReplicaDescription3, IReplicaDescription4>,
                        Also<IReplicaDescription2, IReplicaDescription4>, DescribedDatasets, IExtractionUtilities,
                        DatasetFilters, Also<IReplicaFilterDescription, IReplicaFilterDescription2>,
                        From<DatasetFilters, IReplicaFilterDescriptionEdit>,
                        From<DescribedDatasets, IReplicaDescriptionImpl>, DescriptionExtensions, IPersistStream,
                        Also<IPersist, IPersistStream>, IDocumentVersionSupportGEN,
                        From<DatasetFilters, IReplicaFilterDescriptionEditImpl>,
                        From<DatasetFilters, IReplicaFilterDescriptionImpl>, ISyncDataOptionsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ReplicaDescription, .name = u"ReplicaDescription"};

  // --- Initialization, in initialization/ ---

  HRESULT Init(IEnumName* names, IName* targetWorkspaceName, VARIANT_BOOL reuseSchema,
               int32_t extractionKind) noexcept override {
    // The short form always passes the transfer flag as true; call InitEx to turn it off.
    return InitEx(names, targetWorkspaceName, reuseSchema, extractionKind, VARIANT_TRUE);
  }
  HRESULT InitEx(IEnumName* names, IName* targetWorkspaceName, VARIANT_BOOL reuseSchema, int32_t extractionKind,
                 VARIANT_BOOL transferFlag) noexcept override;
  // The number of arguments tells the two Init overloads apart: five here with an XML source, four
  // above with a target workspace. put_ModelType calls both, so keep their signatures distinct.
  HRESULT Init(IEnumName* names, BSTR xmlSource, VARIANT_BOOL option1, VARIANT_BOOL option2,
               int32_t extractionKind) noexcept override {
    return InitFromNames(names, xmlSource, option1, option2, extractionKind, VARIANT_TRUE);
  }
  HRESULT InitFromNames(IEnumName* names, BSTR xmlSource, VARIANT_BOOL option1, VARIANT_BOOL option2,
                        int32_t extractionKind, VARIANT_BOOL useExtensions) noexcept override;
  HRESULT InitFromRecord(IUnknown* record, IUnknown* workspace) noexcept override {
    // The short form reads the datasets too, but leaves the default rules off.
    return InitFromRecordEx(record, workspace, VARIANT_FALSE, VARIANT_TRUE);
  }
  HRESULT InitFromRecordEx(IUnknown* record, IUnknown* workspace, VARIANT_BOOL useDefaultRules,
                           VARIANT_BOOL withDatasets) noexcept override;
  HRESULT AddSourceNames(IEnumName* names) noexcept override;
  HRESULT GetPrunedNameMappings(IEnumNameMapping** mappings) noexcept override;

  // --- Options ---

  HRESULT get_XmlSource(BSTR* source) noexcept override;
  // Can be costly and can fail, since a changed type may run a whole initialization again. The new
  // type is stored first and remains even if that fails.
  HRESULT put_ModelType(vornReplicaModelType type) noexcept override;
  HRESULT get_DataRegistrationFlag(VARIANT_BOOL* value) noexcept override;
  // VARIANT_FALSE stores -1, which is "unknown" and not some other type, so the next
  // get_DataRegistrationType searches again.
  HRESULT put_DataRegistrationFlag(VARIANT_BOOL value) noexcept override;
  // Accepts any number without a check. Passing -1 discards the known type and makes the getter
  // search the datasets again.
  HRESULT put_DataRegistrationType(int32_t type) noexcept override { return store(dataRegistrationType_, type); }
  // Not a plain read: while the type is unknown it opens datasets, then keeps the type it finds.
  // If none gives a type, the answer is -1 with success, and the next call searches again.
  HRESULT get_DataRegistrationType(int32_t* type) noexcept override;
  // Stores the flags and also passes them to the current name mappings, if there are any, so that
  // both hold the same value.
  HRESULT put_SyncDataOptions(int64_t flags) noexcept override;

  // clang-format off
  //            type                   name                 member                initially
  VORN_READABLE(Ref<IEnumName>,        SourceNames,         sourceNames_,         nullptr)
  VORN_READABLE(vornReplicaModelType,  ModelType,           modelType_,           vornReplicaModelDefault)
  VORN_PROPERTY(int32_t,               AccessMode,          accessMode_,          3)
  VORN_READABLE(VARIANT_BOOL,          ReuseSchema,         reuseSchema_,         VARIANT_FALSE)
  VORN_READABLE(Ref<IName>,            TargetWorkspaceName, targetWorkspaceName_, nullptr)
  VORN_READABLE(Ref<IEnumNameMapping>, NameMappings,        nameMappings_,        nullptr)
  VORN_READABLE(int32_t,               ExtractionKind,      extractionKind_,      1)
  VORN_READABLE(VARIANT_BOOL,          XmlOption1,          xmlOption1_,          VARIANT_TRUE)
  VORN_READABLE(VARIANT_BOOL,          XmlOption2,          xmlOption2_,          VARIANT_FALSE)
  VORN_READABLE(int64_t,               SyncDataOptions,     syncDataOptions_,     0)
  VORN_WRITABLE(VARIANT_BOOL,          UseSchemaCache,      useSchemaCache_,      VARIANT_TRUE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption1,      booleanOption1_,      VARIANT_TRUE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption2,      booleanOption2_,      VARIANT_TRUE)
  VORN_WRITABLE(VARIANT_BOOL,          BooleanOption3,      booleanOption3_,      VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption4,      booleanOption4_,      VARIANT_TRUE)
  VORN_WRITABLE(VARIANT_BOOL,          BooleanOption5,      booleanOption5_,      VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption6,      booleanOption6_,      VARIANT_FALSE)
  VORN_WRITABLE(VARIANT_BOOL,          BooleanOption7,      booleanOption7_,      VARIANT_TRUE)
  VORN_WRITABLE(VARIANT_BOOL,          BooleanOption8,      booleanOption8_,      VARIANT_TRUE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption9,      booleanOption9_,      VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption10,     booleanOption10_,     VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption11,     booleanOption11_,     VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption12,     booleanOption12_,     VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption13,     booleanOption13_,     VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,          BooleanOption14,     booleanOption14_,     VARIANT_FALSE)
  VORN_PROPERTY(int32_t,               IntegerOption1,      integerOption1_,      4)
  VORN_PROPERTY(int32_t,               IntegerOption2,      integerOption2_,      0)
  VORN_PROPERTY(int32_t,               IntegerOption3,      integerOption3_,      0)
  VORN_PROPERTY(int32_t,               SpatialRelation,     spatialRelation_,     vornSpatialRelIntersects)
  VORN_OBJECT(  IGeometry,             QueryGeometry,       queryGeometry_)
  VORN_OBJECT(  IUnknown,              ObjectOption1,       objectOption1_)
  VORN_OBJECT(  IUnknown,              ObjectOption2,       objectOption2_)
  VORN_OBJECT(  IUnknown,              ObjectOption3,       objectOption3_)
  // clang-format on

  // --- The stream, in description_stream.cpp ---

  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, about.clsid); }
  // For this COM method S_OK means "changed" and S_FALSE "unchanged", so a container that asks
  // first will always save the description.
  HRESULT IsDirty() noexcept override { return S_OK; }  // changes are not tracked
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override;
  // No size is computed, so the result cannot be used to reserve space for the stream.
  HRESULT GetSizeMax(uint64_t* size) noexcept override { return clearOut(size); }
  // The version is ignored, as the description claims support for all of them.
  HRESULT IsSupportedAtVersion(int32_t, VARIANT_BOOL* supported) noexcept override { return answer(supported, true); }
  // Succeeds without writing the VARIANT, so a caller must not read a converted object from it.
  HRESULT ConvertToSupportedObject(int32_t, VARIANT*) noexcept override { return S_OK; }

 private:
  // Removes all datasets and name mappings, and stores the arguments that every initialization has.
  void startInitialization(IEnumName* names, int32_t extractionKind) noexcept;
  // Gives the description the datasets of the name mappings that are eligible, and removes the other mappings.
  // Returns S_FALSE if there are no name mappings.
  HRESULT applyNameMappings() noexcept;

  // Empty when there is no XML source. put_ModelType passes a copy of it when it repeats an XML
  // initialization.
  BString xmlSource_;
  // An integer and not the enumeration, so that it can hold -1. The flag and the type are two
  // views of this one value: the flag is true for vornDataVersionedInPlace alone, and reads false
  // while the type is unknown.
  int32_t dataRegistrationType_ = -1;    // -1: unknown
  bool excludesNetworkClasses_ = false;  // because a network dataset among the sources is excluded
};

// Defined after ReplicaDescription because the body uses the description's datasets and needs the
// complete class. It stays in a header so that the files of the entries can instantiate it. The
// index goes to the dataset list unchanged.
template <class Entry, class First, class... Others>
DatasetRecord* DescriptionEntry<Entry, First, Others...>::dataset(int32_t index) noexcept {
  return description().datasets().at(index);
}

}  // namespace vorn
