// What range and coded value domains share: who they are, how values merge and split, the workspace
// that stores them, the lock on the classes that use them, and their part of every persisted form.
#pragma once

#include <string>
#include <vector>

#include <vorn/schema.h>
#include <vorn/tables.h>
#include <vorn/workspace.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "core/schema/field_types.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"

namespace vorn {

inline constexpr NamedValue kMergePolicyNames[] = {{vornMPTSumValues, u"vornMPTSumValues"},
                                                   {vornMPTAreaWeighted, u"vornMPTAreaWeighted"},
                                                   {vornMPTDefaultValue, u"vornMPTDefaultValue"}};
inline constexpr NamedValue kSplitPolicyNames[] = {{vornSPTGeometryRatio, u"vornSPTGeometryRatio"},
                                                   {vornSPTDuplicate, u"vornSPTDuplicate"},
                                                   {vornSPTDefaultValue, u"vornSPTDefaultValue"}};

// Fields of numbers, dates and times.
constexpr bool hasOrderedValues(vornFieldType type) {
  return (type >= vornFieldTypeSmallInteger && type <= vornFieldTypeDouble) || type == vornFieldTypeBigInteger ||
         isDateType(type);
}

// Who changes a domain first locks all classes that use it, or none of them.
class DomainLock {
 public:
  vornSchemaLock type() const noexcept { return type_; }
  HRESULT change(vornSchemaLock lock, IWorkspace* workspace, std::u16string_view domain,
                 std::u16string_view owner) noexcept;

 private:
  HRESULT acquire(IWorkspace* workspace, std::u16string_view domain) noexcept;
  HRESULT release() noexcept;

  vornSchemaLock type_ = vornSharedSchemaLock;
  std::vector<Ref<ISchemaLock>> locked_;
};

// `Values`: the interfaces to the values of the kind. The kind has `kind`, its vornDomainType.
template <class Self, class... Values>
class Domain : public Implements<Self, IDomain, IDomainImpl, Values..., ISchemaLock, ISchemaLockInfo, Streamed,
                                 Also<IPersist, IPersistStream>, Cloned, XmlDocumented, JsonDocumented> {
 public:
  HRESULT get_DomainID(int32_t* id) noexcept override { return answer(id, id_); }
  HRESULT put_DomainID(int32_t id) noexcept override { return this->set(id_, id); }
  HRESULT get_Description(BSTR* description) noexcept override { return answer(description, description_); }
  HRESULT put_Description(BSTR description) noexcept override { return this->set(description_, description); }
  HRESULT get_FieldType(vornFieldType* type) noexcept override { return answer(type, fieldType_); }
  HRESULT get_MergePolicy(vornMergePolicy* policy) noexcept override { return answer(policy, mergePolicy_); }
  HRESULT put_MergePolicy(vornMergePolicy policy) noexcept override { return this->set(mergePolicy_, policy); }
  HRESULT get_SplitPolicy(vornSplitPolicy* policy) noexcept override { return answer(policy, splitPolicy_); }
  HRESULT put_SplitPolicy(vornSplitPolicy policy) noexcept override { return this->set(splitPolicy_, policy); }
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return this->set(name_, name); }
  HRESULT get_Owner(BSTR* owner) noexcept override { return answer(owner, owner_); }
  HRESULT put_Owner(BSTR owner) noexcept override { return this->set(owner_, owner); }
  HRESULT get_Type(vornDomainType* type) noexcept override { return answer(type, Self::kind); }

  HRESULT putref_Workspace(IWorkspace* workspace) noexcept override {
    workspace_ = workspace;
    return S_OK;
  }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override {
    RETURN_IF_FAILED(answer(workspace, workspace_));
    return workspace_ ? S_OK : S_FALSE;
  }
  HRESULT CopyTo(IDomain* target) noexcept override {
    if (!target) return E_POINTER;
    Self* domain = implementationOf<Self>(target);
    return domain ? guard([&] { return self().copyTo(*domain); }) : E_NOINTERFACE;
  }
  HRESULT IsEqual(IDomain* other, VARIANT_BOOL* equal) noexcept override {
    if (!other || !equal) return E_POINTER;
    *equal = VARIANT_FALSE;
    Self* domain = implementationOf<Self>(other);
    if (!domain) return E_NOINTERFACE;
    *equal = flag(self().isEqual(*domain));
    return *equal ? S_OK : S_FALSE;
  }
  using Cloned::Body<Self>::IsEqual;
  static constexpr CloneResults cloneResults{.compareNull = E_POINTER};

  HRESULT ChangeSchemaLock(vornSchemaLock lock) noexcept override {
    return lock_.change(lock, workspace_, name_, owner_);
  }
  HRESULT GetCurrentSchemaLocks(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT get_SchemaLockType(vornSchemaLock* lock) noexcept override { return answer(lock, lock_.type()); }
  HRESULT get_TableName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_UserName(BSTR*) noexcept override { return E_NOTIMPL; }

 protected:
  // A copy is a domain of its own: it keeps its id and belongs to no workspace.
  void copyCommonTo(Domain& target) const {
    target.workspace_ = nullptr;
    target.name_ = name_;
    target.description_ = description_;
    target.owner_ = owner_;
    target.mergePolicy_ = mergePolicy_;
    target.splitPolicy_ = splitPolicy_;
    target.dirty_ = true;
  }
  bool isEqualCommon(const Domain& other) const noexcept {
    return mergePolicy_ == other.mergePolicy_ && splitPolicy_ == other.splitPolicy_ && fieldType_ == other.fieldType_ &&
           MerivalUtil::CompareFoldCase(name_, other.name_) == 0 &&
           MerivalUtil::CompareFoldCase(description_, other.description_) == 0;
  }

  // First in the stream of either kind, with a version of its own.
  static typename StreamForm<Self>::Item commonBlock() {
    static const StreamForm<Self> form({1}, {&Domain::id_, &Domain::mergePolicy_, &Domain::splitPolicy_, &Domain::name_,
                                             &Domain::description_, &Domain::owner_});
    return {[](const Self& self, IStream* stream) { return form.save(self, stream); },
            [](Self& self, IStream* stream) { return form.load(self, stream); }};
  }
  // Without a text, the domain had no type yet.
  static HRESULT readFieldType(Self& self, const DocumentPlace& place, const ElementName& name) {
    BString text;
    bool found = false;
    vornFieldType type{};
    RETURN_IF_FAILED(place.get(name, text, found));
    if (text.empty()) return S_OK;
    if (failed(MerivalUtil::StringToFieldType(text.view(), type)))
      return refuse<IXMLSerialize>(error::InvalidRestParameter, text.view());
    return self.put_FieldType(type);
  }
  static DocumentForm<Self> commonElements() {
    return {
        {u"DomainName", u"domainName", &Domain::name_, &Domain::put_Name},
        typename DocumentForm<Self>::Element(u"FieldType", u"fieldType", kFieldTypeNames, &Domain::fieldType_,
                                             &Domain::fieldType_)
            .reading(readFieldType),
        {u"MergePolicy", u"mergePolicy", kMergePolicyNames, &Domain::mergePolicy_, &Domain::put_MergePolicy,
         LetterCase::Ignored},
        {u"SplitPolicy", u"splitPolicy", kSplitPolicyNames, &Domain::splitPolicy_, &Domain::put_SplitPolicy,
         LetterCase::Ignored},
        {u"Description", u"description", &Domain::description_, &Domain::put_Description},
        {u"Owner", nullptr, &Domain::owner_, &Domain::put_Owner},
    };
  }

  int32_t id_ = -1;  // not stored
  vornMergePolicy mergePolicy_ = vornMPTDefaultValue;
  vornSplitPolicy splitPolicy_ = vornSPTDefaultValue;
  vornFieldType fieldType_ = kNoFieldType;
  std::u16string name_, description_, owner_;
  IWorkspace* workspace_ = nullptr;  // outlives its domains

 private:
  Self& self() noexcept { return static_cast<Self&>(*this); }
  DomainLock lock_;
};

}  // namespace vorn
