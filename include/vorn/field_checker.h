// Checks whether a workspace accepts field and table names, and suggests replacements for those that it does not.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IFields;
struct ISqlKeywordDictionary;
struct IWorkspace;

enum vornFieldNameErrorType : int32_t {
  vornFieldNameOK = 0,
  vornFieldNameReservedWord = 1,
  vornFieldNameDuplicate = 2,
  vornFieldNameInvalidCharacter = 3,  // or a malformed string
  vornFieldNameInvalidLength = 4,     // empty, or longer than the workspace allows
  vornFieldNameDelimited = 5,         // enclosed in SQL identifier quotes
};

// Flags, which may be combined.
enum vornTableNameErrorType : uint32_t {
  vornTableNameReservedWord = 1,
  vornTableNameInvalidCharacter = 2,
  vornTableNameInvalidLength = 8,
};

struct IFieldError : IUnknown {
  static constexpr Guid iid{"E013B817-4CCC-11D2-AAE7-00C04FA33C20"};
  virtual HRESULT get_FieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_FieldError(vornFieldNameErrorType* error) noexcept = 0;
};
struct IEnumFieldError : IUnknown {
  static constexpr Guid iid{"C2C69253-4CCB-11D2-AAE7-00C04FA33C20"};
  virtual HRESULT Next(IFieldError** error) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumFieldErrorImpl : IUnknown {
  static constexpr Guid iid{"1022F371-4D89-11D2-AAE7-00C04FA33C20"};
  virtual HRESULT Add(IFieldError* error) noexcept = 0;
};

struct IFieldChecker : IUnknown {
  static constexpr Guid iid{"7370629B-3E8F-11D2-AAE0-00C04FA33C20"};
  // Leaves `fields` unchanged and returns a copy with corrected names. `errors` is null if all names are valid.
  // For a folder workspace, the shape field is renamed to Shape.
  virtual HRESULT Validate(IFields* fields, IEnumFieldError** errors, IFields** fixedFields) noexcept = 0;
  virtual HRESULT ValidateTableName(BSTR name, BSTR* fixedName, uint32_t* errors) noexcept = 0;
  // Validates only the field at `index`. The error always reports index 0.
  virtual HRESULT ValidateField(int32_t index, IFields* fields, IEnumFieldError** errors,
                                IFields** fixedFields) noexcept = 0;
  virtual HRESULT get_ValidateWorkspace(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT putref_ValidateWorkspace(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT get_InputWorkspace(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT putref_InputWorkspace(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT get_RuleSource(ISqlKeywordDictionary** dictionary) noexcept = 0;
  virtual HRESULT putref_RuleSource(ISqlKeywordDictionary* dictionary) noexcept = 0;
};

struct IFieldCheckerImpl : IUnknown {
  static constexpr Guid iid{"01FA2D22-5F88-4CF4-910B-73E0C8AF0219"};
  // Checks a proposed name for the field at `index`. Fails with error::FieldExists, error::FieldNameIsKeyword or
  // error::InvalidFieldName.
  virtual HRESULT CheckName(BSTR name, int32_t index, IFields* fields) noexcept = 0;
};

// Replaces the workspace's invalid characters with the caller's.
struct IFieldCheckerCustomizer : IUnknown {
  static constexpr Guid iid{"565771F2-FC9D-45AA-8CA1-BD8773BACD17"};
  virtual HRESULT get_UseCustomCharacters(VARIANT_BOOL* use) noexcept = 0;
  virtual HRESULT put_UseCustomCharacters(VARIANT_BOOL use) noexcept = 0;
  // These take null-terminated strings, not BSTRs.
  virtual HRESULT put_CustomInvalidCharacters(const char16_t* characters) noexcept = 0;
  virtual HRESULT put_CustomInvalidStartingCharacters(const char16_t* characters) noexcept = 0;
};

}  // namespace vorn
