// The names by which the delta table of an edit session is recognized; see vorn/edit_sessions.h. It has the name of the
// edited table and this suffix, and these as its last fields: two small integers and a string.
#pragma once

namespace vorn {

inline constexpr char16_t kDeltaSuffix[] = u"_DELTA", kDeltaIsNew[] = u"DELTA_ISNEW",
                          kDeltaIsDeleted[] = u"DELTA_ISDELETED", kDeltaChanged[] = u"DELTA_CHANGED";

}  // namespace vorn
