// The base of the entries in the interface list of RelQueryTable.
#pragma once

#include "joins/join/join_settings.h"
#include "platform/component.h"

namespace vorn {

class RelQueryTable;

// Makes the class Entry an entry that implements interface I; see storage/table/table_entry.h, which works alike.
template <class Entry, class I, class Base = Face<RelQueryTable, I>>
class JoinEntry : public EntryOf<RelQueryTable, Entry, I, Base> {
 protected:
  RelQueryTable& table() noexcept { return static_cast<RelQueryTable&>(*this); }
  // What defines the join; its members are null before Init. Copy what must outlive a change of the joined tables.
  const joins::JoinSettings& join() noexcept;
  // See JoinSetup::currentSettings.
  const joins::JoinSettings& requireJoin();
};

}  // namespace vorn
