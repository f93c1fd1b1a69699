#include "core/errors.h"

#include <fmt/format.h>

#include <vorn/error_manager.h>

#include "core/schema/values.h"
#include "framework/text/utf8.h"

namespace vorn {
namespace {

std::u16string nameRow(std::u16string_view className, std::optional<int64_t> oid) {
  const std::string name = toUtf8(MerivalUtil::GetUnQualifiedNameForServer(className));
  return toUtf16(oid ? fmt::format("class name: {}, oid: {}", name, *oid) : fmt::format("class name: {}", name));
}

}  // namespace

HRESULT FdaCoreUtil::ChainError(HRESULT result, const Guid& iid, std::u16string_view text) noexcept {
  if (const auto manager = create<IFDOErrorManager>(CLSID_FdoErrorManager))
    return manager->ChainError(result, iid, BString::tryCopy(text));
  return result;
}

std::u16string rowText(std::u16string_view className, std::optional<int64_t> oid) {
  return u" (" + nameRow(className, oid) + u")";
}

void throwRowNotFound(std::u16string_view className, int64_t oid) {
  throw Failure(error::RowNotFound, nameRow(className, oid));
}

}  // namespace vorn
