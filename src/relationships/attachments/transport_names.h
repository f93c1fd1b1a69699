// The names of the transport types in documents.
#pragma once

#include <vorn/attachments.h>

#include "core/persistence/named_values.h"

namespace vorn {

inline constexpr NamedValue kTransportTypeNames[] = {
    {vornTransportTypeEmbedded, u"vornTransportTypeEmbedded"},
    {vornTransportTypeUrl, u"vornTransportTypeUrl"},
};

}  // namespace vorn
