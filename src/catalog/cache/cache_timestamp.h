// Lets the workspace compare a table's timestamp with that of its copy in the cache, and refresh the copy.
#pragma once

#include <functional>
#include <string>

#include <vorn/schema_caches.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::catalog {

class CacheTimestamp final : public Implements<CacheTimestamp, ISchemaCacheTimestampImpl> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("E0D3D7C4-ED80-4543-9C48-642241418921"), .name = u"CacheTimestamp", .isCreatable = false};

  void init(std::u16string_view table, std::function<void()> reload) {
    table_ = table;
    reload_ = std::move(reload);
  }
  // Call this before the cache is destroyed, because the workspace may keep this object.
  void detach() noexcept { reload_ = nullptr; }

  HRESULT Refresh() noexcept override {
    return attempt<ISchemaCacheTimestampImpl>([&] {
      const auto reload = reload_;  // may detach this object
      if (!reload) throw Failure(E_UNEXPECTED, u"The catalog no longer uses this copy of the table.");
      reload();
    });
  }
  HRESULT put_Timestamp(int32_t timestamp) noexcept override { return store(timestamp_, timestamp); }
  HRESULT get_Timestamp(int32_t* timestamp) noexcept override { return answer(timestamp, timestamp_); }
  HRESULT get_TableName(BSTR* name) noexcept override { return answer(name, table_); }

 private:
  std::u16string table_;
  std::function<void()> reload_;
  int32_t timestamp_ = -2;  // less than any timestamp that a workspace reports
};

}  // namespace vorn::catalog
