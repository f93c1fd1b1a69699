// Settings and class registrations: keys that hold named values, in one file of the user's.
//
// The file is vorn/registry.json in the user's configuration folder. The environment variable
// VORN_REGISTRY names another one.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <vorn/guid.h>
#include <vorn/results.h>

namespace vorn {

inline constexpr std::u16string_view HKEY_CLASSES_ROOT = u"HKEY_CLASSES_ROOT\\";
inline constexpr std::u16string_view HKEY_CURRENT_USER = u"HKEY_CURRENT_USER\\";

// A setting as it stands now; `otherwise` when there is none, or one of another kind.
uint32_t GetRegInt(std::u16string_view root, std::u16string_view key, std::u16string_view name,
                   uint32_t otherwise) noexcept;
std::u16string GetRegString(std::u16string_view root, std::u16string_view key, std::u16string_view name,
                            std::u16string_view otherwise);

// The ProgID under which a class is registered; freed by CoTaskMemFree.
HRESULT ProgIDFromCLSID(const Guid& clsid, char16_t** progId) noexcept;
// The classes that are registered as members of a component category.
std::vector<Guid> classesOfCategory(const Guid& category);

// Keys go by their full names, which begin with the root: "HKEY_CURRENT_USER\Software\VORN". Names
// of keys and values match without regard to case. A key's own value has no name.
class Registry {
 public:
  using Value = std::variant<std::u16string, uint32_t>;

  bool has(std::u16string_view key) const { return keys_.contains(key); }
  const Value* find(std::u16string_view key, std::u16string_view name = {}) const;
  std::vector<std::u16string> subkeys(std::u16string_view key) const;

  // Both make the key, and those above it, when it isn't there.
  void create(std::u16string_view key);
  void set(std::u16string_view key, std::u16string_view name, Value value);
  // With all that is below it; false when there is no such key.
  bool remove(std::u16string_view key);

  // Raise when the file can't be read or written.
  static Registry load(const std::filesystem::path& file);
  void save(const std::filesystem::path& file) const;

 private:
  struct Less {
    using is_transparent = void;
    bool operator()(std::u16string_view a, std::u16string_view b) const noexcept;
  };
  using Values = std::map<std::u16string, Value, Less>;
  std::map<std::u16string, Values, Less> keys_;
};

// Other processes see all that `change` did, or nothing. Answers its result, or the failure to store
// the changes.
HRESULT changeRegistry(const std::function<HRESULT(Registry&)>& change) noexcept;

}  // namespace vorn
