/*
 * Keeps settings and class registrations as named values under backslash-separated keys, in one
 * JSON file. Reads go through currentRegistry, which shares one parsed copy and parses again once
 * the file on disk has changed. Writes go through changeRegistry, which bypasses that copy: it
 * locks the folder, loads the file afresh, applies the change and replaces the file, which the
 * next read then notices. The class lookups at the end merge the registrations with the tables
 * built into the libraries, and the category list also takes in the classes that hosts have
 * registered.
 */
#include "platform/system/registry.h"

#include <fcntl.h>
#include <nlohmann/json.hpp>
#include <sys/file.h>
#include <sys/stat.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/ustring.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/answer.h"
#include "platform/class_table.h"
#include "platform/system/prog_ids.h"
#include "platform/values/guid_text.h"
#include "platform/values/valid_utf8.h"

namespace vorn {
namespace {

std::u16string toUtf16(const std::string& utf8) {
  const auto text = icu::UnicodeString::fromUTF8(utf8);
  // ICU reports a failed allocation by marking the string as bogus instead of throwing.
  if (text.isBogus()) throw std::bad_alloc();
  return {text.getBuffer(), static_cast<size_t>(text.length())};
}

// Reads an object of keys, each an object of values. It builds no JSON tree, because destroying one allocates memory,
// which ends the process if there is none.
class RegistryParser final : public nlohmann::json::json_sax_t {
 public:
  explicit RegistryParser(Registry& registry) : registry_(registry) {}

  // For {"A": {"n": 1}} the depth is 1 when "A" arrives and becomes 2 at the inner brace, which
  // creates the key even if it has no values. A third level returns false, which stops the parse.
  bool start_object(size_t) override {
    if (++depth_ == kInKey) registry_.create(key_);
    return depth_ <= kInKey;
  }
  // Tests the depth before the decrement, so closing the outermost object, at depth 1, still
  // succeeds.
  bool end_object() override { return depth_-- > 0; }
  bool key(string_t& name) override {
    (depth_ == kInKey ? name_ : key_) = toUtf16(name);
    return true;
  }
  bool string(string_t& text) override { return set(toUtf16(text)); }
  bool number_unsigned(number_unsigned_t number) override { return set(static_cast<uint32_t>(number)); }
  // A negative number wraps to 32 bits: -1 is stored as 4294967295.
  bool number_integer(number_integer_t number) override { return set(static_cast<uint32_t>(number)); }
  bool boolean(bool value) override { return set(uint32_t{value}); }

  // Returning false here and below makes the whole parse fail, so a file with a kind of value that
  // the registry cannot hold is rejected, not read in part.
  bool null() override { return false; }
  bool number_float(number_float_t, const string_t&) override { return false; }
  bool binary(binary_t&) override { return false; }
  bool start_array(size_t) override { return false; }
  bool end_array() override { return false; }
  bool parse_error(size_t, const std::string&, const nlohmann::json::exception&) override { return false; }

 private:
  static constexpr int kInKey = 2;

  // Refuses a value outside a key, such as a file that holds just a number, since there is no key
  // to put it in.
  bool set(Registry::Value value) {
    if (depth_ == kInKey) registry_.set(key_, name_, std::move(value));
    return depth_ == kInKey;
  }

  Registry& registry_;
  int depth_ = 0;
  std::u16string key_, name_;
};

std::u16string classKey(const Guid& clsid) {
  return std::u16string(HKEY_CLASSES_ROOT) + u"CLSID\\" + FormatGuidString(clsid);
}

// Returns the range of sorted names that holds a key's subkeys: all that start with its name and a backslash.
std::pair<std::u16string, std::u16string> namesBelow(std::u16string_view key) {
  // The character after the backslash is "]", so the range for "A" runs from "A\" up to but
  // excluding "A]". It holds "A\B" and "A\B\C", but neither "A" itself nor "AB", whose folded "b"
  // sorts after "]".
  return {std::u16string(key) + u'\\', std::u16string(key) + char16_t(u'\\' + 1)};
}

}  // namespace

// --- Keys and values ------------------------------------------------------------------------------

bool Registry::Less::operator()(std::u16string_view a, std::u16string_view b) const noexcept {
  UErrorCode status = U_ZERO_ERROR;
  // Case is folded, so names that differ only in letter case are equal in this order and refer to
  // the same entry.
  return u_strCaseCompare(a.data(), static_cast<int32_t>(a.size()), b.data(), static_cast<int32_t>(b.size()),
                          U_FOLD_CASE_DEFAULT, &status) < 0;
}

// Gives null both for a missing key and for a missing value. The pointer refers into the registry,
// so it is valid only while the registry lives and the entry is not removed.
const Registry::Value* Registry::find(std::u16string_view key, std::u16string_view name) const {
  const auto values = keys_.find(key);
  if (values == keys_.end()) return nullptr;
  const auto value = values->second.find(name);
  return value == values->second.end() ? nullptr : &value->second;
}

// Lists direct children only, without their parent's name. Below "A", the key "A\B" gives "B",
// while "A\B\C" is skipped because another backslash follows the prefix.
std::vector<std::u16string> Registry::subkeys(std::u16string_view key) const {
  const auto [first, end] = namesBelow(key);
  std::vector<std::u16string> names;
  const auto last = keys_.lower_bound(end);
  for (auto each = keys_.lower_bound(first); each != last; ++each)
    if (each->first.find(u'\\', first.size()) == each->first.npos) names.push_back(each->first.substr(first.size()));
  return names;
}

// Keeps the rule that a key's parents exist too, on which `subkeys` relies: creating "A\B\C" also
// creates "A\B" and "A". The recursion can stop at a key that exists, because its parents were
// created with it.
void Registry::create(std::u16string_view key) {
  if (!keys_.try_emplace(std::u16string(key)).second) return;
  if (const size_t parent = key.rfind(u'\\'); parent != key.npos) create(key.substr(0, parent));
}

void Registry::set(std::u16string_view key, std::u16string_view name, Value value) {
  create(key);
  keys_.find(key)->second.insert_or_assign(std::u16string(name), std::move(value));
}

// Removes the whole subtree, so no key is left without its parent. The key itself lies outside the
// range of names below it and is erased on its own.
bool Registry::remove(std::u16string_view key) {
  const auto found = keys_.find(key);
  if (found == keys_.end()) return false;
  keys_.erase(found);
  const auto [first, end] = namesBelow(key);
  keys_.erase(keys_.lower_bound(first), keys_.lower_bound(end));
  return true;
}

// --- The file -------------------------------------------------------------------------------------

// A missing file is an empty registry. Failures here carry no message, because reporting an error reads the log
// settings from the registry and would recurse.
Registry Registry::load(const std::filesystem::path& path) {
  Registry registry;
  std::ifstream file(path);
  if (!file) {
    // The stream does not say why it failed to open. A file that exists but cannot be read must
    // not pass for an empty registry, or the next change would replace its contents.
    if (std::filesystem::exists(path)) throw Failure(E_ACCESSDENIED);
    return registry;
  }
  // An empty file counts as a missing one.
  if (file.peek() == std::ifstream::traits_type::eof()) return registry;
  // The result is false for a syntax error and also when one of the parser's handlers refuses the
  // structure.
  if (RegistryParser parser(registry); !nlohmann::json::sax_parse(file, &parser)) throw Failure(E_FAIL);
  return registry;
}

// Like the parser, it builds no JSON tree.
std::string Registry::toJson() const {
  // `dump` throws on invalid UTF-8, so the text is made valid first. It also adds the quotes and
  // escapes.
  const auto inQuotes = [](const std::u16string& text) { return nlohmann::json(toValidUtf8(text)).dump(); };
  std::string json = "{";
  const char* beforeKey = "\n";
  for (const auto& [key, values] : keys_) {
    // The separator goes in front: the first key gets a line break and later ones a comma as well,
    // so no comma follows the last key. Values work the same way.
    json += std::exchange(beforeKey, ",\n") + inQuotes(key) + ": {";
    const char* beforeValue = "\n ";
    for (const auto& [name, value] : values) {
      const auto* text = std::get_if<std::u16string>(&value);
      json += std::exchange(beforeValue, ",\n ") + inQuotes(name) + ": " +
              (text ? inQuotes(*text) : std::to_string(std::get<uint32_t>(value)));
    }
    json += '}';
  }
  return json + "}\n";
}

// Writes a temporary file and renames it, so that readers never see a partial file, not even after a power failure.
void Registry::save(const std::filesystem::path& path) const {
  // Built before a file is opened, so running out of memory here leaves the disk untouched.
  const std::string text = toJson();
  // In the same folder, because a rename replaces a file in one step only within one file system.
  const std::filesystem::path fresh = path.string() + ".new";
  const auto writeFresh = [&] {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(fresh.c_str(), "we"), std::fclose);
    // The data must reach the disk before the rename. Otherwise a power failure could leave the
    // final name on an incomplete file. The file is closed when the lambda returns, also before
    // the rename.
    return file && std::fwrite(text.data(), 1, text.size(), file.get()) == text.size() &&
           std::fflush(file.get()) == 0 && fsync(fileno(file.get())) == 0;
  };
  if (!writeFresh() || std::rename(fresh.c_str(), path.c_str()) != 0) {
    unlink(fresh.c_str());
    throw Failure(STG_E_WRITEFAULT);
  }
}

// VORN_REGISTRY names the file itself, while XDG_CONFIG_HOME and HOME name folders to which the
// rest is appended. A variable that is set but empty counts as unset.
std::filesystem::path registryPath() {
  const auto setting = [](const char* name) {
    const char* value = std::getenv(name);
    return std::string_view(value ? value : "");
  };
  if (const auto file = setting("VORN_REGISTRY"); !file.empty()) return file;
  std::filesystem::path folder = setting("XDG_CONFIG_HOME");
  if (folder.empty()) folder = std::filesystem::path(setting("HOME")) / ".config";
  return folder / "vorn" / "registry.json";
}

namespace {

// Excludes other writers, in this process and in others. It locks the directory, because every change replaces
// the file.
class WriteLock {
 public:
  // The lock belongs to this particular opening of the folder, so two threads of one process
  // exclude each other just as two processes do.
  explicit WriteLock(const std::filesystem::path& folder)
      : folder_(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    if (folder_ < 0) throw Failure(E_ACCESSDENIED);
    while (flock(folder_, LOCK_EX) != 0)
      if (errno != EINTR) break;  // some network file systems have no locks; the change is made without one
  }
  // Closing the descriptor gives up the lock.
  ~WriteLock() { close(folder_); }
  WriteLock(const WriteLock&) = delete;
  WriteLock& operator=(const WriteLock&) = delete;

 private:
  int folder_;
};

// Returns the cached registry, reloading it if the file has changed.
std::shared_ptr<const Registry> currentRegistry() {
  struct Cache {
    std::mutex lock;
    std::filesystem::path readFrom;
    struct stat readState {};
    // Keeping the file open prevents reuse of its inode number. Timestamps alone are too coarse to detect a
    // change.
    std::unique_ptr<FILE, int (*)(FILE*)> held{nullptr, std::fclose};
    std::shared_ptr<const Registry> read;
  };
  static Cache cache;
  auto& [lock, readFrom, readState, held, read] = cache;

  const auto path = registryPath();
  struct stat state {};
  // If the file is missing, `state` stays zeroed and matches the zeroed `readState`, so the empty
  // registry stays cached until a file appears.
  static_cast<void>(stat(path.c_str(), &state));
  const auto same = [](const struct stat& a, const struct stat& b) {
    // A save puts a new file in place, which changes the inode number. Size and time also reveal
    // edits made within the same file.
    return a.st_ino == b.st_ino && a.st_size == b.st_size && a.st_mtim.tv_sec == b.st_mtim.tv_sec &&
           a.st_mtim.tv_nsec == b.st_mtim.tv_nsec;
  };
  std::lock_guard locked(lock);
  if (!read || path != readFrom || !same(state, readState)) {
    // Cleared first, so that if loading throws, the next call tries again instead of returning the
    // outdated registry.
    read = nullptr;
    held.reset(std::fopen(path.c_str(), "re"));
    readState = {};
    // Taken from the opened file and before loading. If the file is replaced in between, newer
    // contents are paired with the older state, and the next call sees the difference and reloads.
    if (held) static_cast<void>(fstat(fileno(held.get()), &readState));
    readFrom = path;
    read = std::make_shared<const Registry>(Registry::load(path));
  }
  // Callers share ownership, so the values they are reading survive when another thread replaces
  // the cached registry.
  return read;
}

template <class T>
T setting(std::u16string_view root, std::u16string_view key, std::u16string_view name, T otherwise) noexcept {
  // An unreadable registry gives the default value.
  static_cast<void>(guard([&] {
    const auto registry = currentRegistry();
    const Registry::Value* value = registry->find(std::u16string(root) + std::u16string(key), name);
    // A value of the other type counts as missing: a text under a name that is read as a number
    // gives the default.
    if (const T* held = value ? std::get_if<T>(value) : nullptr) otherwise = *held;
  }));
  return otherwise;
}

}  // namespace

// `change` must not call changeRegistry itself, because the inner call would wait for the folder
// lock that the outer one holds.
HRESULT changeRegistry(const std::function<HRESULT(Registry&)>& change) noexcept {
  return guard([&] {
    // Resolve symbolic links, so that the target is replaced and the link is kept.
    const auto path = std::filesystem::weakly_canonical(std::filesystem::absolute(registryPath()));
    // The folder must exist before it can be locked.
    std::filesystem::create_directories(path.parent_path());
    // Taken before loading and held until after the save. Otherwise two writers could load the
    // same state, and the later save would drop the earlier change.
    const WriteLock lock(path.parent_path());
    Registry registry;
    try {
      registry = Registry::load(path);
    } catch (Failure& failure) {  // a damaged file is never overwritten
      failure.message = u"The settings cannot be read: " + path.u16string();
      throw;
    }
    const HRESULT result = change(registry);
    // Not reached if `change` throws, so the file then keeps its contents.
    registry.save(path);
    return result;
  });
}

uint32_t GetRegInt(std::u16string_view root, std::u16string_view key, std::u16string_view name,
                   uint32_t otherwise) noexcept {
  return setting(root, key, name, otherwise);
}

std::u16string GetRegString(std::u16string_view root, std::u16string_view key, std::u16string_view name,
                            std::u16string_view otherwise) {
  // Copying the default allocates memory, so unlike GetRegInt this can throw.
  return setting(root, key, name, std::u16string(otherwise));
}

// --- Classes --------------------------------------------------------------------------------------

HRESULT ProgIDFromCLSID(const Guid& clsid, char16_t** progId) noexcept {
  RETURN_IF_FAILED(clearOut(progId));
  return guard([&] {
    std::optional<std::u16string> name = BuiltInProgIds::progIdOf(clsid);
    if (!name) {
      const auto registry = currentRegistry();
      // `find` returns null for an unknown class, and get_if passes null on, so both an absent
      // value and a number leave `name` empty.
      if (const auto* found = std::get_if<std::u16string>(registry->find(classKey(clsid) + u"\\ProgID"))) name = *found;
    }
    if (!name) return REGDB_E_CLASSNOTREG;
    // Includes the terminating zero, which the copy below takes along: "A.B.1" needs (5 + 1) * 2 =
    // 12 bytes.
    const size_t size = (name->size() + 1) * sizeof(char16_t);
    *progId = static_cast<char16_t*>(CoTaskMemAlloc(size));
    if (!*progId) return E_OUTOFMEMORY;
    std::memcpy(*progId, name->c_str(), size);
    return S_OK;
  });
}

// The order is registry, then class tables, then hosts. QxGetClassOfCategory picks from this list
// by index, so changing the order changes which class an index means.
std::vector<Guid> classesOfCategory(const Guid& category) {
  std::vector<Guid> classes;
  // An unreadable registry lists no classes.
  static_cast<void>(guard([&] {
    const auto registry = currentRegistry();
    for (const std::u16string& name : registry->subkeys(std::u16string(HKEY_CLASSES_ROOT) + u"CLSID")) {
      Guid clsid;
      // Subkeys whose names are not class ids are skipped.
      if (succeeded(VORN_CLSIDFromString(name, clsid)) &&
          registry->has(classKey(clsid) + u"\\Implemented Categories\\" + FormatGuidString(category)))
        classes.push_back(clsid);
    }
  }));
  const auto add = [&](const Guid& clsid) {
    // A class may be both registered and in a table, but is listed once, at its first position.
    if (!std::ranges::count(classes, clsid)) classes.push_back(clsid);
  };
  forEachClass([&](const ClassRow& row) {
    if (row.category && *row.category == category) add(row.clsid);
    // False would end the walk through the tables at this row.
    return true;
  });
  std::ranges::for_each(hostClassesOfCategory(category), add);
  return classes;
}

}  // namespace vorn
