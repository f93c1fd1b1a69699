/*
 * Translates between class ids and ProgIDs. Static BuiltInProgIds objects link themselves into a
 * list as they are constructed, and both lookups walk that list from the newest table.
 * CLSIDFromProgID falls back to the registry when no table knows the name.
 */
#include "platform/system/prog_ids.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include "platform/failure.h"
#include "platform/system/registry.h"
#include "platform/values/guid_text.h"

namespace vorn {
namespace {

// Constant-initialized, so it is ready before the first static constructor adds a table.
constinit std::atomic<const BuiltInProgIds*> newestProgIds{nullptr};

constexpr char16_t kProgIdVersion[] = u".1";

bool isSameProgId(const std::u16string& a, std::u16string_view b) {
  // The lengths are compared first, because the comparison reads a.size() characters from both.
  return a.size() == b.size() &&
         u_memcasecmp(a.data(), b.data(), static_cast<int32_t>(a.size()), U_FOLD_CASE_DEFAULT) == 0;
}

}  // namespace

// The dynamic linker runs static constructors one at a time, so only readers can be concurrent with this.
BuiltInProgIds::BuiltInProgIds(std::u16string_view prefix, std::span<const ClassRow> rows) noexcept
    : prefix_(prefix), rows_(rows), next_(newestProgIds) {
  // Comes after the members are set, so a reader that finds this table can use its rows and its
  // link.
  newestProgIds = this;
}

std::u16string BuiltInProgIds::unversioned(const ClassRow& row) const {
  return std::u16string(prefix_) + u'.' + row.name;
}

std::optional<std::u16string> BuiltInProgIds::progIdOf(const Guid& clsid) {
  for (const BuiltInProgIds* table = newestProgIds; table; table = table->next_)
    for (const ClassRow& row : table->rows_)
      if (row.clsid == clsid) return table->unversioned(row) + kProgIdVersion;
  return std::nullopt;
}

std::optional<Guid> BuiltInProgIds::classOf(std::u16string_view progId) {
  // The array's size counts its terminating zero, so 3 - 1 = 2 characters go: "A.B.1" becomes
  // "A.B".
  if (progId.ends_with(kProgIdVersion)) progId.remove_suffix(std::size(kProgIdVersion) - 1);
  for (const BuiltInProgIds* table = newestProgIds; table; table = table->next_)
    for (const ClassRow& row : table->rows_)
      if (isSameProgId(table->unversioned(row), progId)) return row.clsid;
  return std::nullopt;
}

HRESULT CLSIDFromProgID(std::u16string_view progId, Guid& clsid) noexcept {
  return guard([&] {
    if (const auto builtIn = BuiltInProgIds::classOf(progId)) {
      clsid = *builtIn;
      return S_OK;
    }
    // An unknown ProgID gives an empty string, which is not a valid class id.
    return VORN_CLSIDFromString(GetRegString(HKEY_CLASSES_ROOT, std::u16string(progId) + u"\\CLSID", {}, {}), clsid);
  });
}

}  // namespace vorn
