/*
 * Answers naming questions with default rules that change and reject nothing: a name maps to
 * itself, field sets pass unless they are null, and a qualified table name is split into database,
 * owner and table.
 */
#include <vorn/names.h>

#include "core/sql/qualified_name.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class NamingRules final : public Implements<NamingRules, INamingRules> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NamingRules, .name = u"NamingRules"};

  HRESULT MapName(BSTR name, BSTR* mapped) noexcept override { return answer(mapped, view(name)); }
  // The default rules accept every name.
  HRESULT CheckFields(IFields* fields) noexcept override { return fields ? S_OK : E_POINTER; }
  HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept override {
    return splitQualifiedName(name, {database, owner, table});
  }
};

}  // namespace vorn
