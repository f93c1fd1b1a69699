// An item as a flat record.
#include "core/text/string_arrays.h"
#include "metadata/items/item_forms.h"
#include "platform/overloaded.h"

namespace vorn::items {
namespace {

// The record is 32 slots of 8 bytes, 256 in all, so a change to its size stops the build here.
static_assert(sizeof(ItemInfoRecord) == 32 * 8);

// Picks the text by the member's type. A flag gives "TRUE" only for VARIANT_TRUE (-1), so a stored
// 1 gives "FALSE". A time gives text only when it holds a string.
std::u16string fieldTextOf(const Exchange& item, const Row& row) {
  std::u16string text;
  withMember(item, row,
             Overloaded{[&](const std::u16string& member) { text = member; },
                        [&](VARIANT_BOOL member) { text = member == VARIANT_TRUE ? u"TRUE" : u"FALSE"; },
                        [&](const Variant& time) { text = view(time.vt == VT_BSTR ? time.bstrVal : nullptr); },
                        [&](const Ref<IStringArray>& array) { text = FdaCoreUtil::StringArrayToString(array.get()); }});
  return text;
}

void readFieldText(Exchange& item, const Row& row, std::u16string_view text) {
  withMember(
      item, row,
      Overloaded{[&](std::u16string& member) { member = text; }, [&](VARIANT_BOOL& member) { member = flagOf(text); },
                 [&](Variant& member) { member = Variant(text); },
                 [&](Ref<IStringArray>& member) { member = FdaCoreUtil::StringToStringArray(text); }});
}

}  // namespace

ItemInfoRecord recordOf(const Members& item) {
  Exchange content = exchangeOf(item);
  describeObjects(content);
  // Only the copy takes the name as its title; the item keeps its empty one.
  if (content.title.empty()) content.title = content.name;

  // Four zeros stand for an item without bounds, and readRecord leaves the extent alone when it
  // meets them.
  const WKSEnvelope bounds = boundsOf(item.extent).value_or(WKSEnvelope{0, 0, 0, 0});
  ItemInfoRecord record{.xmin = bounds.XMin, .ymin = bounds.YMin, .xmax = bounds.XMax, .ymax = bounds.YMax};
  for (const Row& row : kRows)
    std::visit(
        Overloaded{[](std::monostate) {}, [&](BString Flat::*field) { record.*field = fieldTextOf(content, row); },
                   [&]<class T>(T Flat::*field) { record.*field = item.*std::get<T Members::*>(row.member); }},
        row.field);
  return record;
}

void readRecord(Members& item, const ItemInfoRecord& record) {
  // The fields go into a copy, and the item is assigned only at the end, so an exception in the
  // loop leaves its members as they were.
  Exchange content{item};
  for (const Row& row : kRows)
    std::visit(
        Overloaded{[](std::monostate) {},
                   [&](BString Flat::*field) { readFieldText(content, row, (record.*field).view()); },
                   [&]<class T>(T Flat::*field) { content.*std::get<T Members::*>(row.member) = record.*field; }},
        row.field);
  if (record.xmin != 0 || record.ymin != 0 || record.xmax != 0 || record.ymax != 0)
    setBounds(content.extent, {record.xmin, record.ymin, record.xmax, record.ymax});
  // This must follow the loop, which fills the strings of `content`, and precede the move, which
  // carries over only the Members part.
  restoreObjects(content);
  item = std::move(content);
}

}  // namespace vorn::items
