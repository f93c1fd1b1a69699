// Keeping metadata documents in step with their datasets.
//
// A dataset describes itself to the helper (CLSID_FGDCSynchronizationHelper), which turns the description into facts.
// A fact is a name, such as "DDExtent" or "Entity[0]", and a value. The manager (CLSID_MetadataSynchronizer) passes
// each fact to the enabled synchronizers, which write it into the document; see IMetadataSynchronizer in metadata.h.
//
// To add a synchronizer, register its class with QxRegisterClassFactory, and then with QxRegisterClassInCategory in
// CATID_MetadataSynchronizers. Each thread has its own manager, which reads this list only once, when the thread first
// synchronizes metadata. So register at the start of the program. The manager keeps the synchronizers that it has
// created until the thread ends, so their code must stay loaded.
#pragma once

#include <vorn/metadata.h>

namespace vorn {

struct IDataset;
struct IDatasetName;
struct IGeoDataset;
struct IName;
struct IPropertySet;

// When a document is synchronized. The modes that do not always synchronize also require that "Vorn/Sync" is not
// "FALSE", and that the last synchronization is old enough.
enum vornSyncMode : int32_t {
  vornSyncWhenDue = 0,
  vornSyncAlways = 1,
  vornSyncIfNew = 2,               // IXmlPropertySet::get_IsDirty is true
  vornSyncIfNotNew = 3,            // IXmlPropertySet::get_IsDirty is false
  vornSyncOverwrite = 4,           // always, and overwrites what a person wrote
  vornSyncOverwriteKeepTitle = 5,  // the same, except for the title and the content type
};

// Implemented by the manager and, optionally, by synchronizers. `mode` is a vornSyncMode, initially vornSyncIfNew. The
// manager passes its mode to each synchronizer before every fact, unless the mode is -1.
struct IMetadataSynchronizerImpl : IUnknown {
  static constexpr Guid iid{"2EE1831F-BFF5-4E48-AED1-EAE8ABA9BDB3"};
  virtual HRESULT put_SyncMode(int32_t mode) noexcept = 0;
  virtual HRESULT get_SyncMode(int32_t* mode) noexcept = 0;
};

// Lists the synchronizers and switches them on and off. The manager reads the switches from the user's settings when it
// is created. An index outside the list gives E_INVALIDARG.
struct IMetadataSynchronizerManager : IUnknown {
  static constexpr Guid iid{"7D41E96F-9216-4F4B-9F9D-7A524AECFBCC"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  // Returns null and S_OK if the class cannot be created.
  virtual HRESULT get_Synchronizer(int32_t index, IMetadataSynchronizer** synchronizer) noexcept = 0;
  // Only VARIANT_TRUE enables. After E_FAIL the switch has changed in this manager, but is not saved.
  virtual HRESULT put_Enabled(int32_t index, VARIANT_BOOL enabled) noexcept = 0;
  virtual HRESULT get_Enabled(int32_t index, VARIANT_BOOL* enabled) noexcept = 0;
};

// Call CanSynchronize first, then the methods that deliver facts, and SetSyncDate last. `document` is a metadata
// document; null or any other object gives E_NOINTERFACE. Failures of synchronizers are not reported.
struct ISynchronizationHelper : IUnknown {
  static constexpr Guid iid{"7002C8B5-1D00-11D3-A63B-0008C7D3AE50"};
  // Returns S_FALSE and false if the document is to be left alone. `mode` is a vornSyncMode, and `minimumAge` is the
  // number of seconds that must have passed since the last synchronization. The overwriting modes set the document's
  // sync flag until SetSyncDate.
  virtual HRESULT CanSynchronize(IUnknown* document, int32_t mode, int32_t minimumAge,
                                 VARIANT_BOOL* synchronize) noexcept = 0;
  // Stamps the document with the time of synchronization and modification, and delivers "MetadataDate".
  virtual HRESULT SetSyncDate(IPropertySet* document) noexcept = 0;
  // Delivers "OperatingSystem", "Software", "Environment", "Language", "CountryName" and "MetadataStandard". Returns
  // S_OK if it also delivers "Boilerplate", which happens once for each document, and otherwise S_FALSE.
  virtual HRESULT GetEnvironment(IUnknown* document) noexcept = 0;
  // Delivers "GeometryType" and, where the dataset has them, "NativeExtent", "DDExtent" and "SpatialReference". The two
  // extents are one envelope that is projected in between, so a synchronizer must not keep it.
  virtual HRESULT GetSpatialFacts(IGeoDataset* dataset, IUnknown* document) noexcept = 0;
  // These three deliver the object as "FeatureClass[index]", "Entity[index]" and "Relationship[index]". GetEntityFacts
  // first passes the mode of CanSynchronize to the manager.
  virtual HRESULT GetFeatureClassFacts(IUnknown* featureClass, int32_t index, IUnknown* document) noexcept = 0;
  virtual HRESULT GetEntityFacts(IUnknown* table, int32_t index, IUnknown* document) noexcept = 0;
  virtual HRESULT GetRelationshipFacts(IUnknown* relationshipClass, int32_t index, IUnknown* document) noexcept = 0;
  // Delivers "DatasetLocation" and "DatasetSize" for a file, or for the visible files directly in a folder. The size
  // is in bytes: VT_I4, or VT_I8 if it does not fit.
  virtual HRESULT GetLocationAndSize(BSTR path, BSTR unused, IUnknown* document) noexcept = 0;
  // Delivers "DatasetLocation" for a dataset in a database. The location never includes a password.
  virtual HRESULT GetConnectionLocation(IDataset* dataset, IUnknown* document) noexcept = 0;
  // These two deliver the members of a container as "EntityBrief[index]" and "RelationshipBrief[index]". Number both
  // kinds in one sequence.
  virtual HRESULT GetEntityBriefs(IUnknown* table, int32_t index, IUnknown* document) noexcept = 0;
  virtual HRESULT GetRelationshipBriefs(IUnknown* relationshipClass, int32_t index, IUnknown* document) noexcept = 0;
};

// Updates the metadata of a copy (CLSID_MetadataCopyHelper).
struct ICopyHelper : IUnknown {
  static constexpr Guid iid{"7E3D4A40-727C-4D4F-9C06-B0E93C8DFE0A"};
  // Records the copy and its location in the target's metadata, gives it a new identity unless `keepIdentity` is set,
  // and stores it. The names are two dataset names, two file names, or a workspace or file name and a workspace name.
  // Returns S_FALSE if the target has no metadata, or is a file whose extension is not ".xml". After a failure the
  // stored metadata is unchanged.
  virtual HRESULT UpdateAfterCopy(IName* source, IName* target, VARIANT_BOOL keepIdentity) noexcept = 0;
  // Gives a document a new identity and, unless `name` is null, the location of that dataset's workspace.
  virtual HRESULT UpdateIdentity(IUnknown* metadata, IUnknown* unused, IDatasetName* name) noexcept = 0;
};

}  // namespace vorn
