/*
 * Splits a dotted SQL name into unquoted parts and hands them out from the right, so that the last
 * part lands in the last output.
 */
#include "core/sql/qualified_name.h"

#include <vector>

#include <vorn/errors.h>
#include <vorn/workspace.h>

#include "core/sql/sql.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Splits a name at the dots outside quotes, and unquotes each part.
std::vector<std::u16string> nameParts(std::u16string_view name) {
  std::vector<std::u16string> parts;
  size_t begin = 0;
  bool quoted = false;
  // The loop takes one step past the end, which stores the last part as a dot would.
  for (size_t i = 0; i <= name.size(); ++i) {
    if (i < name.size() && name[i] == u'"') quoted = !quoted;
    if (i < name.size() && (quoted || name[i] != u'.')) continue;
    parts.push_back(withoutSqlQuotes(name.substr(begin, i - begin)));
    begin = i + 1;
  }
  return parts;
}

}  // namespace

HRESULT splitQualifiedName(BSTR name, std::initializer_list<BSTR*> outs) noexcept {
  for (BSTR* out : outs) RETURN_IF_FAILED(clearOut(out));
  return attempt<ISQLSyntax>([&] {
    std::vector<std::u16string> parts = nameParts(view(name));
    if (parts.size() > outs.size()) throw Failure(error::InvalidName, std::u16string(view(name)));
    // With three outputs, owner.parcels puts parcels in the third and owner in the second, and the
    // first stays null.
    for (auto out = std::rbegin(outs); !parts.empty(); ++out, parts.pop_back())
      if (!parts.back().empty()) check(answer(*out, parts.back()));
  });
}

}  // namespace vorn
