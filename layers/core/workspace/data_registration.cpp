/*
 * Asks the table itself if it implements IDataRegistration, and otherwise chooses between the
 * first two types by IVersionedObject. A table with neither interface counts as not versioned,
 * which is an answer and not an error.
 */
#include "core/workspace/data_registration.h"

#include <vorn/versions.h>

#include "platform/answer.h"

namespace vorn {

HRESULT DataRegistrationHelper::GetDataRegistrationType(vornDataRegistrationType& type) const noexcept {
  return guard([&] {
    if (const auto registration = query<IDataRegistration>(table_)) {
      type = ask(*registration, &IDataRegistration::get_DataRegistrationType);
    } else {
      const auto versioned = query<IVersionedObject>(table_);
      const bool isVersioned = versioned && ask(*versioned, &IVersionedObject::get_IsRegisteredAsVersioned);
      type = isVersioned ? vornDataVersioned : vornDataNotVersioned;
    }
  });
}

}  // namespace vorn
