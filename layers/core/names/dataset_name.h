// The base of all dataset name classes.
//
//   class ThingName final : public Implements<ThingName, NameStreamed<NameSize::Measured>,
//                                             Also<IPersist, IPersistStream>, Extends<FdbDatasetName>> {
//    public:
//     static const StreamForm<ThingName> streamForm;
//     ThingName() noexcept : Implements(NameTraits{.type = vornDTTable}) {}
//
//    private:
//     Ref<IUnknown> open() override;
#pragma once

#include <string>

#include <vorn/dataset_names.h>

#include "core/persistence/stream_form.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {

// The fixed properties in which name classes differ.
struct NameTraits {
  vornDatasetType type;
  bool acceptsNullNameString = false;  // false: put_NameString(null) returns E_POINTER
  bool hasParentNames = false;         // true: the class also implements IDatasetName2
  // true: the workspace is the one that the feature dataset name has at the time of the call
  bool followsFeatureDataset = false;
};

// Opens a name object of any kind. Throws `missing` if it is null or does not implement IName.
template <class J>
Ref<IUnknown> openNamed(const Ref<J>& name, HRESULT missing) {
  return ask(*queryOrThrow<IName>(name, missing), &IName::Open);
}

// Returns the class of the names of datasets of this type, or zero if there is none.
Guid nameClassOf(vornDatasetType type) noexcept;

// Implements IName and IDatasetName. A name holds no open objects.
class FdbDatasetName
    : public Implements<FdbDatasetName, IName, Also<IDatasetName, IDatasetName2>, When<IDatasetName2>> {
 public:
  static constexpr ClassInfo about{.name = u"FdbDatasetName"};
  explicit FdbDatasetName(const NameTraits& traits) noexcept : traits_(traits) {}
  bool offers(const IDatasetName2*) const noexcept { return traits_.hasParentNames; }

  // Opens the workspace anew. Throws E_FAIL if there is no workspace name that can be opened.
  Ref<IUnknown> openWorkspace() const { return openNamed(currentWorkspaceName(), E_FAIL); }
  // The workspace name that openWorkspace uses; may be null. Throws on a failure.
  Ref<IWorkspaceName> currentWorkspaceName() const;
  // False if there is no workspace name, or if it does not report its type.
  bool isInWorkspaceOfType(vornWorkspaceType type) const noexcept;
  // The name's own feature dataset name; may be null.
  const Ref<IDatasetName>& featureDatasetName() const noexcept { return featureDatasetName_; }

  HRESULT put_NameString(BSTR name) noexcept override;
  HRESULT get_NameString(BSTR* name) noexcept override { return answer(name, nameString_); }
  HRESULT Open(IUnknown** dataset) noexcept override;

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, traits_.type); }
  HRESULT get_Category(BSTR* category) noexcept override { return answer(category, category_); }
  HRESULT put_Category(BSTR category) noexcept override { return keep(category_, category); }
  HRESULT get_WorkspaceName(IWorkspaceName** name) noexcept override { return answer(name, workspaceName_); }
  HRESULT putref_WorkspaceName(IWorkspaceName* name) noexcept override;
  HRESULT get_SubsetNames(IEnumDatasetName** names) noexcept override { return clearOut(names); }
  HRESULT GetParentNames(vornDatasetType, IEnumDatasetName** names) noexcept override;
  HRESULT AddParentName(IDatasetName*) noexcept override;

 protected:
  // Opens the dataset, as any of its interfaces. Throws on a failure; null makes Open return E_FAIL.
  virtual Ref<IUnknown> open() = 0;

  // Stores the feature dataset name together with its workspace name. Null clears both.
  HRESULT setFeatureDatasetName(IDatasetName* name) noexcept;

  // Items for a StreamForm. The holder is a 16-bit flag, followed by the feature dataset name if the flag is set and
  // by the workspace name otherwise.
  HRESULT writeHolder(IStream* stream) const noexcept;
  HRESULT readHolder(IStream* stream) noexcept;
  HRESULT writeWorkspaceName(IStream* stream) const noexcept { return write(stream, workspaceName_, true); }
  HRESULT readWorkspaceName(IStream* stream) noexcept { return read(stream, workspaceName_); }

  std::u16string name_, nameString_, category_;
  Ref<IWorkspaceName> workspaceName_;
  Ref<IDatasetName> featureDatasetName_;  // null outside a feature dataset

 private:
  const NameTraits traits_;
};

// What a name's GetSizeMax does.
enum class NameSize : uint8_t {
  NotImplemented,  // returns E_NOTIMPL
  Unwritten,       // returns S_OK and leaves the out value alone
  Zero,            // returns S_OK and 0
  Measured,        // saves the object into a memory stream
};

// Returns the number of bytes that SaveObject writes for the object. Throws on a failure.
uint64_t savedSize(IUnknown* object);

// Like Streamed, for names. They do not track changes, so they are always dirty.
template <NameSize kSize>
struct NameStreamed {
  using Interface = IPersistStream;
  template <class Self>
  struct Body : Streamed::Body<Self> {
    HRESULT IsDirty() noexcept override { return S_OK; }
    HRESULT GetSizeMax([[maybe_unused]] uint64_t* size) noexcept override {
      if constexpr (kSize == NameSize::Measured)
        return produce(size, [&] { return savedSize(this); });
      else if constexpr (kSize == NameSize::Zero)
        return clearOut(size);
      else
        return kSize == NameSize::Unwritten ? S_OK : E_NOTIMPL;
    }
  };
};

}  // namespace vorn
