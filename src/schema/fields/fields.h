// The ordered fields of a table, with the position and type of each field's value in a row.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include <vorn/schema.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "core/schema/shared_fields.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "schema/fields/document_versions.h"

namespace vorn {

class FieldSet final
    : public Implements<FieldSet, Also<IFields, IFieldsEdit>, IFieldsEdit, IFieldsInfo, IFieldsImpl, Cloned, Streamed,
                        Also<IPersist, IPersistStream>, XmlDocumented, EveryDocumentVersion, IJSONObjectSerialize> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Fields, .name = u"FieldSet", .xmlType = u"Fields"};
  static const StreamForm<FieldSet> streamForm;
  static const DocumentForm<FieldSet> documentForm;
  HRESULT copyTo(FieldSet& target) noexcept;
  bool isEqual(FieldSet& other) noexcept;

  HRESULT get_FieldCount(int32_t* count) noexcept override { return answer(count, fields_.size()); }
  HRESULT get_Field(int32_t index, IField** field) noexcept override;
  HRESULT FindField(BSTR name, int32_t* index) noexcept override;
  HRESULT FindFieldByAliasName(BSTR alias, int32_t* index) noexcept override;
  HRESULT FindFieldWithSyntax(ISQLSyntax* syntax, BSTR name, int32_t* index) noexcept override;

  HRESULT put_FieldCount(int32_t count) noexcept override;
  HRESULT putref_Field(int32_t index, IField* field) noexcept override;
  HRESULT AddField(IField* field) noexcept override;
  HRESULT DeleteField(IField* field) noexcept override;
  HRESULT DeleteAllFields() noexcept override;

  HRESULT get_FieldMap(int32_t** map) noexcept override;
  HRESULT get_ValueTypes(uint32_t** types) noexcept override;
  HRESULT ResetFieldMap() noexcept override;
  IField* PeekField(int32_t index) const noexcept override {
    return index >= 0 && index < std::ssize(fields_) ? fields_[index].get() : nullptr;
  }

  HRESULT FixFields() noexcept override;

  HRESULT Load(IStream* stream) noexcept override;
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override;

 private:
  // Maps names to positions, ignoring case. If several fields have the same name, the first one wins.
  class NameIndex {
   public:
    int32_t find(std::u16string_view name) const {
      const auto found = positions_.find(name);
      return found == positions_.end() ? -1 : found->second;
    }
    void add(std::u16string_view name, int32_t position) { positions_.emplace(name, position); }
    void put(std::u16string_view name, int32_t position) {
      positions_.insert_or_assign(std::u16string(name), position);
    }
    void clear() noexcept { positions_.clear(); }
    bool empty() const noexcept { return positions_.empty(); }

   private:
    // Distinguishes "STRASSE" from "straße", which may both be columns of one table.
    struct SameLetters {
      using is_transparent = void;
      bool operator()(std::u16string_view a, std::u16string_view b) const noexcept { return wcsicmp(a, b) == 0; }
    };
    std::unordered_map<std::u16string, int32_t, FoldCaseHash, SameLetters> positions_;
  };

  HRESULT requireChangeable() const noexcept;  // every method that changes the list calls this first
  bool isSecondOid(IField* field, int32_t position) const noexcept;
  void listChanged() noexcept;
  HRESULT append(IField* field) noexcept;  // the caller must call layOut afterwards
  void layOut();
  // Replaces all fields. Changes nothing if it fails.
  HRESULT putAll(std::vector<Ref<IField>> fields) noexcept;
  HRESULT loadFields(IStream* stream) noexcept;
  HRESULT saveFieldMap(IStream* stream) const noexcept;
  HRESULT loadFieldMap(IStream* stream) noexcept;
  HRESULT writeFieldArray(const DocumentPlace& place, const ElementName& name) const noexcept;
  HRESULT readFieldArray(const DocumentPlace& place, const ElementName& name) noexcept;

  std::vector<Ref<IField>> fields_;  // null at a position that is not filled yet
  std::vector<int32_t> fieldMap_;
  std::vector<uint32_t> valueTypes_;
  NameIndex names_, columns_;
  bool isFixed_ = false;
};

}  // namespace vorn
