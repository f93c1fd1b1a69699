// A domain that allows a list of values, the codes. Each code has a display name.
#pragma once

#include <deque>
#include <string>
#include <unordered_map>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "schema/domains/domain.h"

namespace vorn {

class CodedValueDomain final
    : public Domain<CodedValueDomain, Also<ICodedValueDomain, ICodedValueDomain2>, ICodedValueDomain2> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_CodedValueDomain, .name = u"CodedValueDomain", .xmlType = u"CodedValueDomain"};
  static constexpr vornDomainType kind = vornDTCodedValue;
  static const StreamForm<CodedValueDomain> streamForm;
  static const DocumentForm<CodedValueDomain> documentForm;
  using ValueInterface = ICodedValueDomain;
  void copyValuesTo(IDomain& target) const;
  bool hasSameValues(IDomain& other) const;

  HRESULT get_FieldType(vornFieldType* type) noexcept override;
  HRESULT put_FieldType(vornFieldType type) noexcept override;
  HRESULT MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept override;
  HRESULT ClearValues() noexcept override;

  HRESULT get_CodeCount(int32_t* count) noexcept override { return answer(count, codes_.size()); }
  HRESULT get_Name(int32_t index, BSTR* name) noexcept override;
  using Domain::get_Name;
  HRESULT get_Value(int32_t index, VARIANT* code) noexcept override;
  HRESULT AddCode(const VARIANT* code, BSTR name) noexcept override;
  HRESULT DeleteCode(const VARIANT* code) noexcept override;
  HRESULT SortByName(VARIANT_BOOL descending) noexcept override;
  HRESULT SortByValue(VARIANT_BOOL descending) noexcept override;

  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override;

 private:
  struct CodedValue {
    Variant code;
    std::u16string name;
  };
  using CodedValues = std::deque<CodedValue>;  // deletes fast at both ends

  // Maps a code to its position in codes_ plus firstNumber_. All keys have the type valueType_. They are non-owning:
  // string keys point into codes_.
  struct CodeHash {
    size_t operator()(const VARIANT& code) const;  // not noexcept, so that the map caches the hashes
  };
  struct CodeEqual {
    bool operator()(const VARIANT& a, const VARIANT& b) const noexcept;
  };
  using CodeIndex = std::unordered_map<VARIANT, size_t, CodeHash, CodeEqual>;

  bool has(int32_t index) const noexcept { return index >= 0 && index < std::ssize(codes_); }
  HRESULT add(Variant code, std::u16string_view name);
  HRESULT replaceCodes(CodedValues codes);
  // Converts a code to another type, unless that would change it. VT_EMPTY stands for any type.
  static Variant codeAs(VARTYPE type, const VARIANT& code);
  // Both return null if there is no such code. `code` must have the type valueType_.
  const CodedValue* findExact(const VARIANT& code) const noexcept;
  const CodedValue* find(VARIANT code) const noexcept;  // also if the code differs in its last bits
  bool spells(VARIANT value) const;
  bool isNear(const VARIANT& code, const VARIANT& value) const noexcept;
  template <class Less>
  HRESULT sort(bool descending, Less less) noexcept;
  void renumber(size_t begin, size_t end) noexcept;

  HRESULT saveCodes(IStream* stream) const noexcept;
  HRESULT loadCodes(IStream* stream) noexcept;
  HRESULT writeCodes(const DocumentPlace& place, const ElementName& name) const;
  HRESULT readCodes(const DocumentPlace& place, const ElementName& name) noexcept;
  HRESULT readCode(const DocumentPlace& place, ICodedValue* value);

  VARTYPE valueType_ = VT_EMPTY;  // the type of all codes; the first code sets it
  CodedValues codes_;
  CodeIndex index_;
  size_t firstNumber_ = 0;
};

}  // namespace vorn
