// ProgIDs are readable names for class ids, such as "vornStorage.LocalWorkspaceFactory.1". They come from the
// registry, or from a BuiltInProgIds. ProgIDFromCLSID is in registry.h.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/class_table.h"

namespace vorn {

// Gives ProgIDs to the classes of a layer, which is never registered: "<prefix>.<name>.1", or the same without the
// version. Define it as a static object next to the class table. It is never removed, as layers are never unloaded.
class BuiltInProgIds {
 public:
  BuiltInProgIds(std::u16string_view prefix, std::span<const ClassRow> rows) noexcept;

  static std::optional<std::u16string> progIdOf(const Guid& clsid);
  static std::optional<Guid> classOf(std::u16string_view progId);

 private:
  std::u16string unversioned(const ClassRow& row) const;

  const std::u16string_view prefix_;
  const std::span<const ClassRow> rows_;
  const BuiltInProgIds* next_;
};

// Accepts a ProgID with or without its version, in any letter case. After a failure `clsid` is unchanged.
HRESULT CLSIDFromProgID(std::u16string_view progId, Guid& clsid) noexcept;

}  // namespace vorn
