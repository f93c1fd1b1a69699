// The reserved words and invalid characters that names must avoid.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

// Reserved words, which are case-insensitive.
struct ISqlKeywordDictionary : IUnknown {
  static constexpr Guid iid{"764F1A3D-3E8B-11D2-AAE0-00C04FA33C20"};
  virtual HRESULT put_Text(BSTR text) noexcept = 0;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT AddKeyword(BSTR word) noexcept = 0;
  virtual HRESULT RemoveKeyword(BSTR word) noexcept = 0;
  virtual HRESULT ResetKeywords() noexcept = 0;
  virtual HRESULT ClearAll() noexcept = 0;  // also clears the invalid characters
  virtual HRESULT IsKeyword(BSTR word, VARIANT_BOOL* is) noexcept = 0;
};

// Each property is one string of all the invalid characters. It always includes the space.
struct ISqlInvalidCharacterDictionary : IUnknown {
  static constexpr Guid iid{"B9F1CFD7-2C2F-11D3-BBAC-000000000000"};
  virtual HRESULT put_InvalidCharacters(BSTR characters) noexcept = 0;
  virtual HRESULT get_InvalidCharacters(BSTR* characters) noexcept = 0;
  virtual HRESULT put_InvalidStartingCharacters(BSTR characters) noexcept = 0;
  virtual HRESULT get_InvalidStartingCharacters(BSTR* characters) noexcept = 0;
};

}  // namespace vorn
