// Subtypes: the code in a row's subtype field selects the defaults and domains of its other fields.
//
// A subtype's domain is stored as an attribute rule, the same form that validators write.
#pragma once

#include <map>
#include <optional>
#include <string>

#include <vorn/schema.h>
#include <vorn/tables.h>

#include "storage/schema/attribute_rules.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableSubtypes : public TableEntry<TableSubtypes, IClassSubtypes> {
 public:
  HRESULT get_HasSubtype(VARIANT_BOOL* has) noexcept override;
  HRESULT get_DefaultSubtypeCode(int32_t* code) noexcept override;
  HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept override;
  HRESULT get_SubtypeFieldName(BSTR* name) noexcept override;
  HRESULT put_SubtypeFieldName(BSTR name) noexcept override;
  HRESULT put_DefaultSubtypeCode(int32_t code) noexcept override;
  HRESULT AddSubtype(int32_t code, BSTR name) noexcept override;
  HRESULT DeleteSubtype(int32_t code) noexcept override;
  HRESULT get_SubtypeName(int32_t code, BSTR* name) noexcept override;
  HRESULT get_Subtypes(IUnknown** subtypes) noexcept override;
  HRESULT get_DefaultValue(int32_t code, BSTR fieldName, VARIANT* value) noexcept override;
  HRESULT put_DefaultValue(int32_t code, BSTR fieldName, const VARIANT* value) noexcept override;
  HRESULT get_Domain(int32_t code, BSTR fieldName, IDomain** domain) noexcept override;
  HRESULT putref_Domain(int32_t code, BSTR fieldName, IDomain* domain) noexcept override;

 private:
  // Runs `action` as a schema change, then reloads the schema and fires OnSchemaChanged.
  template <class Action>
  HRESULT changeSubtypes(const Action& action) noexcept;
  // The domains of the fields. They are read again after any write to the file, because clients and other processes can
  // change the rule tables and the domains without this table.
  struct DomainCache {
    std::optional<ContentMark> mark;
    std::shared_ptr<const TableSchema> schema;
    SubtypeDomains rules;  // of all subtypes, because descriptions of the class ask for each of them
    std::map<std::u16string, Ref<IDomain>> domains{};  // by name
  };
  DomainCache cache_;
};

}  // namespace vorn::storage
