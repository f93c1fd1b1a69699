// Selects a page of a catalog search.
#include <limits>

#include <vorn/catalog.h>

#include "core/persistence/document_form.h"
#include "platform/members.h"

namespace vorn {

// With the defaults a portion covers everything: it starts at 0 and its count is 2147483647, the
// largest int32_t.
class ResultPortionInfo final : public Implements<ResultPortionInfo, IResultPortionInfo, XmlDocumented> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_ResultPortionInfo, .name = u"ResultPortionInfo", .xmlType = u"ResultPortionInfo"};
  static const DocumentForm<ResultPortionInfo> documentForm;

  VORN_PROPERTY(BString, QueryID, queryId_, {})
  VORN_PROPERTY(int32_t, Start, start_, 0)
  VORN_PROPERTY(int32_t, Count, count_, std::numeric_limits<int32_t>::max())
};

// Ties each member to its name in the XML form. A new property needs an entry here besides its
// VORN_PROPERTY line.
const DocumentForm<ResultPortionInfo> ResultPortionInfo::documentForm = {
    {u"QueryID", nullptr, &ResultPortionInfo::queryId_},
    {u"Start", nullptr, &ResultPortionInfo::start_},
    {u"Count", nullptr, &ResultPortionInfo::count_},
};

}  // namespace vorn
