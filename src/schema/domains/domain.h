// The base of range and coded value domains: name and policies, the link to the workspace, the schema
// lock, and the common part of copying, comparing and the persisted forms.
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

constexpr bool isRealOrDate(VARTYPE type) { return type == VT_R4 || type == VT_R8 || type == VT_DATE; }

// A domain's schema lock. An exclusive lock covers every class that uses the domain; if one class
// cannot be locked, none stays locked.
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

// `Values` are the list entries that give access to the domain's values. Self provides:
//   kind                            its vornDomainType
//   ValueInterface                  the interface that another domain needs to be copied to or compared
//   void copyValuesTo(IDomain&)     copies the field type and the values; if it throws, a Self is unchanged
//   bool hasSameValues(IDomain&)    compares the values; may throw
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
    const auto link = query<IDomainImpl>(target);
    if (!link || !isSameKind(*target)) return E_NOINTERFACE;
    if (sameObject<IDomain>(this, target)) return S_FALSE;
    return guard([&] {
      // The target keeps its own id and is detached from its workspace.
      if (Self* own = implementationOf<Self>(target)) return replace(*own);
      check(link->putref_Workspace(nullptr));
      check(target->put_MergePolicy(mergePolicy_));
      check(target->put_SplitPolicy(splitPolicy_));
      check(target->put_Name(BString(name_)));
      check(target->put_Description(BString(description_)));
      check(target->put_Owner(BString(owner_)));
      self().copyValuesTo(*target);
    });
  }
  HRESULT IsEqual(IDomain* other, VARIANT_BOOL* equal) noexcept override {
    if (!other) return E_POINTER;
    RETURN_IF_FAILED(clearOut(equal));
    return guard([&] {
      if (!hasSameProperties(*other)) return S_FALSE;
      if (!isSameKind(*other)) return E_NOINTERFACE;
      *equal = flag(hasSameFieldType(*other) && self().hasSameValues(*other));
      return *equal ? S_OK : S_FALSE;
    });
  }

  HRESULT copyTo(Self& target) noexcept { return CopyTo(&target); }
  bool isEqual(Self& other) {
    VARIANT_BOOL equal = VARIANT_FALSE;
    check(IsEqual(static_cast<IDomain*>(&other), &equal));
    return equal;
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
  // The first item in the stream of both kinds of domain. It has its own version number.
  static typename StreamForm<Self>::Item commonBlock() {
    static const StreamForm<Self> form({1}, {&Domain::id_, &Domain::mergePolicy_, &Domain::splitPolicy_, &Domain::name_,
                                             &Domain::description_, &Domain::owner_});
    return {[](const Self& self, IStream* stream) { return form.save(self, stream); },
            [](Self& self, IStream* stream) { return form.load(self, stream); }};
  }
  // An empty string means that the saved domain had no field type.
  static HRESULT readFieldType(Self& self, const DocumentPlace& place, const ElementName& name) {
    BString text;
    bool found = false;
    vornFieldType type{};
    RETURN_IF_FAILED(place.get(name, text, found));
    if (text.empty()) return S_OK;
    if (!hasValue(MerivalUtil::StringToFieldType(text.view(), type)))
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

  int32_t id_ = -1;  // -1 until a workspace stores the domain
  vornMergePolicy mergePolicy_ = vornMPTDefaultValue;
  vornSplitPolicy splitPolicy_ = vornSPTDefaultValue;
  vornFieldType fieldType_ = kNoFieldType;
  std::u16string name_, description_, owner_;
  IWorkspace* workspace_ = nullptr;  // non-owning: a workspace outlives its domains

 private:
  Self& self() noexcept { return static_cast<Self&>(*this); }
  // Fields and clients share the domains of a workspace, so the target changes completely or, if this throws, not at
  // all.
  void replace(Self& target) {
    std::u16string name = name_, description = description_, owner = owner_;
    self().copyValuesTo(target);
    target.name_ = std::move(name);
    target.description_ = std::move(description);
    target.owner_ = std::move(owner);
    target.mergePolicy_ = mergePolicy_;
    target.splitPolicy_ = splitPolicy_;
    target.workspace_ = nullptr;
    target.dirty_ = true;
  }
  static bool isSameKind(IDomain& other) noexcept { return query<typename Self::ValueInterface>(&other) != nullptr; }
  // The id and the owner are not compared.
  bool hasSameProperties(IDomain& other) const {
    return mergePolicy_ == ask(other, &IDomain::get_MergePolicy) &&
           splitPolicy_ == ask(other, &IDomain::get_SplitPolicy) &&
           MerivalUtil::CompareFoldCase(name_, ask(other, &IDomain::get_Name).view()) == 0 &&
           MerivalUtil::CompareFoldCase(description_, ask(other, &IDomain::get_Description).view()) == 0;
  }
  // get_FieldType may fail for a domain that has no field type yet.
  bool hasSameFieldType(IDomain& other) const noexcept {
    vornFieldType type = kNoFieldType;
    return fieldType_ == (succeeded(other.get_FieldType(&type)) ? type : kNoFieldType);
  }

  DomainLock lock_;
};

}  // namespace vorn
