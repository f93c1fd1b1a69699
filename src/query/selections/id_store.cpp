#include "query/selections/id_store.h"

#include <algorithm>
#include <utility>

#include "core/tables/id_enumerator.h"
#include "framework/events/event_log.h"
#include "platform/answer.h"

namespace vorn::selections {

HRESULT requireNarrowCount(int64_t count) noexcept {
  if (std::in_range<int32_t>(count)) return S_OK;
  LogCountConversionError(count);
  return refuse<ISelectionSet>(error::ValueTooWide);
}

HRESULT requireNarrowIds(IdSpan ids) noexcept {
  const auto wide = std::ranges::find_if(ids, [](int64_t id) { return !std::in_range<int32_t>(id); });
  if (wide == ids.end()) return S_OK;
  LogOIDConversionError(*wide);
  return refuse<ISelectionSet>(error::ValueTooWide);
}

Ref<IEnumIDs> enumerateList(std::function<Ids()> load) {
  struct Position {
    Ids ids;
    size_t next = 0;
  };
  const auto step = [](Position& position, int64_t* id) {
    return position.next < position.ids.size() ? answer(id, position.ids[position.next++]) : S_FALSE;
  };
  return makeIdEnumerator<IEnumIDs>([load = std::move(load)] { return Position{load()}; }, step);
}

int64_t IdSetStore::count() { return ask(*set_, &IFIDSet::Count); }

void IdSetStore::add(IdSpan ids) {
  for (const int64_t id : ids) check(set_->Add(id));
}

void IdSetStore::remove(IdSpan ids) {
  for (const int64_t id : ids) check(set_->Delete(id));
}

Ref<IEnumIDs> IdSetStore::enumerate() { return ask(*set_, &IFIDSet::get_IDs); }

}  // namespace vorn::selections
