// List entries for the services that a dataset name forwards to its workspace: privileges, metadata and the native
// type. The class derives from FdbDatasetName, and says in `services` where it differs from the usual results:
//
//   class ThingName final : public Implements<ThingName, NameMetadata, NamePrivileges, Extends<FdbDatasetName>> {
//    public:
//     static constexpr NameServices services{.withoutPrivileges = error::NotSupported};
#pragma once

#include <optional>

#include <vorn/dataset_services.h>
#include <vorn/errors.h>

#include "core/names/dataset_name.h"

namespace vorn {

// How a name class uses the services of its workspace, and what it returns if the workspace lacks one.
struct NameServices {
  HRESULT withoutPrivileges = error::WrongWorkspaceType;
  bool chainsWithoutPrivileges = false;  // true: that failure is also added to the error chain
  HRESULT withoutMetadata = S_OK;        // from GetMetadata
  HRESULT withoutNativeType = S_OK;
  // Whether IWorkspaceDatasetMetadata is used in a workspace that lacks the interface which it replaces.
  bool putsMetadataByObjectAlone = true;
  bool asksCanEditByObjectAlone = false;
  bool nativeTypeReportsOpenFailure = false;  // false: a workspace that does not open gives E_FAIL
  bool qualifiesName = false;                 // true: passes "FeatureDataset:Name" if the workspace asks for that

  HRESULT getPrivileges(FdbDatasetName& name, int32_t* privileges) const noexcept;
  HRESULT grant(FdbDatasetName& name, BSTR user, int32_t privileges, VARIANT_BOOL withGrantOption) const noexcept;
  HRESULT revoke(FdbDatasetName& name, BSTR user, int32_t privileges) const noexcept;
  HRESULT getMetadata(FdbDatasetName& name, IPropertySet** metadata) const noexcept;
  HRESULT setMetadata(FdbDatasetName& name, IPropertySet* metadata) const noexcept;
  static HRESULT synchronizeMetadata(FdbDatasetName& name, int32_t action, int32_t interval) noexcept;
  HRESULT canEditMetadata(FdbDatasetName& name, VARIANT_BOOL* canEdit) const noexcept;
  HRESULT getNativeType(FdbDatasetName& name, IUnknown** nativeType) const noexcept;
};

struct NamePrivileges {
  using Interface = ISQLPrivilege;
  template <class Self>
  struct Body : Face<Self, ISQLPrivilege> {
    HRESULT get_SQLPrivileges(int32_t* privileges) noexcept override {
      return Self::services.getPrivileges(static_cast<Self&>(*this), privileges);
    }
    HRESULT Grant(BSTR user, int32_t privileges, VARIANT_BOOL withGrantOption) noexcept override {
      return Self::services.grant(static_cast<Self&>(*this), user, privileges, withGrantOption);
    }
    HRESULT Revoke(BSTR user, int32_t privileges) noexcept override {
      return Self::services.revoke(static_cast<Self&>(*this), user, privileges);
    }
  };
};

// Like NamePrivileges, but the first QueryInterface decides for good whether the name exposes the interface. It
// does so in a remote workspace, unless the class defines its own `hasPrivileges`.
struct OptionalNamePrivileges {
  using Interface = ISQLPrivilege;
  template <class Self>
  class Body : public NamePrivileges::Body<Self> {
   public:
    static bool isOffered(Self& self) noexcept {
      std::optional<bool>& decision = static_cast<Body&>(self).isOffered_;
      if (!decision) decision = self.hasPrivileges();
      return *decision;
    }
    bool hasPrivileges() const noexcept {
      return static_cast<const Self&>(*this).isInWorkspaceOfType(vornRemoteDatabaseWorkspace);
    }

   private:
    std::optional<bool> isOffered_;
  };
};

struct NameMetadata {
  using Interface = IMetadata;
  template <class Self>
  struct Body : Face<Self, IMetadata> {
    HRESULT GetMetadata(IPropertySet** metadata) noexcept override {
      return Self::services.getMetadata(static_cast<Self&>(*this), metadata);
    }
    HRESULT SetMetadata(IPropertySet* metadata) noexcept override {
      return Self::services.setMetadata(static_cast<Self&>(*this), metadata);
    }
    HRESULT SynchronizeMetadata(int32_t action, int32_t interval) noexcept override {
      return NameServices::synchronizeMetadata(static_cast<Self&>(*this), action, interval);
    }
  };
};

struct NameMetadataEdit {
  using Interface = IMetadataEdit;
  template <class Self>
  struct Body : Face<Self, IMetadataEdit> {
    HRESULT CanEdit(VARIANT_BOOL* canEdit) noexcept override {
      return Self::services.canEditMetadata(static_cast<Self&>(*this), canEdit);
    }
  };
};

struct NameNativeType {
  using Interface = INativeTypeInfo;
  template <class Self>
  struct Body : Face<Self, INativeTypeInfo> {
    HRESULT get_NativeType(IUnknown** nativeType) noexcept override {
      return Self::services.getNativeType(static_cast<Self&>(*this), nativeType);
    }
  };
};

}  // namespace vorn
