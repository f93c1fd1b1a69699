// The registry holds settings and class registrations: a tree of keys with named values, in one file per user.
//
// The file is vorn/registry.json in the user's configuration directory, unless the environment variable
// VORN_REGISTRY names another.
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
// The key of the library's settings, below HKEY_CURRENT_USER.
inline constexpr std::u16string_view kSettingsKey = u"Software\\VORN\\Duzizidudod";

std::filesystem::path registryPath();

// Both return a setting's current value, or `otherwise` if it is missing, unreadable or of another type.
uint32_t GetRegInt(std::u16string_view root, std::u16string_view key, std::u16string_view name,
                   uint32_t otherwise) noexcept;
std::u16string GetRegString(std::u16string_view root, std::u16string_view key, std::u16string_view name,
                            std::u16string_view otherwise);

// Returns the ProgID of a registered or built-in class (see prog_ids.h), or REGDB_E_CLASSNOTREG. Free the string with
// CoTaskMemFree.
HRESULT ProgIDFromCLSID(const Guid& clsid, char16_t** progId) noexcept;
// Returns the classes that are registered in a component category, then the others that a class table of this process
// lists in it, and last those of QxRegisterClassInCategory. So a host finds the classes of a library that it links,
// even if the library was never registered.
std::vector<Guid> classesOfCategory(const Guid& category);

// An in-memory copy of the registry. Keys are addressed by their full names, including the root:
// "HKEY_CURRENT_USER\Software\VORN". Names are case-insensitive. A key's default value has an empty name.
class Registry {
 public:
  using Value = std::variant<std::u16string, uint32_t>;

  bool has(std::u16string_view key) const { return keys_.contains(key); }
  const Value* find(std::u16string_view key, std::u16string_view name = {}) const;
  std::vector<std::u16string> subkeys(std::u16string_view key) const;

  // Both create the key and its parents if they are missing.
  void create(std::u16string_view key);
  void set(std::u16string_view key, std::u16string_view name, Value value);
  // Removes the key and its subkeys. Returns false if the key does not exist.
  bool remove(std::u16string_view key);

  // Both throw if the file cannot be read or written.
  static Registry load(const std::filesystem::path& file);
  void save(const std::filesystem::path& file) const;

 private:
  std::string toJson() const;

  struct Less {
    using is_transparent = void;
    bool operator()(std::u16string_view a, std::u16string_view b) const noexcept;
  };
  using Values = std::map<std::u16string, Value, Less>;
  std::map<std::u16string, Values, Less> keys_;
};

// Loads the registry, applies `change` and saves it atomically, even if `change` returns a failure. Returns the
// result of `change`, or the error that prevented loading or saving.
HRESULT changeRegistry(const std::function<HRESULT(Registry&)>& change) noexcept;

}  // namespace vorn
