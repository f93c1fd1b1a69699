// Connects tests to the events of a table.
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include <vorn/events.h>
#include <vorn/tables.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::stored {

// Keeps a sink connected to a table for as long as it exists.
class Subscription {
 public:
  template <class Events>
  Subscription(const Ref<ITable>& table, const Ref<Events>& sink) {
    check(query<IConnectionPointContainer>(table)->FindConnectionPoint(Events::iid, point_.out()));
    check(point_->Advise(sink.get(), &cookie_));
  }
  ~Subscription() { EXPECT_EQ(point_->Unadvise(cookie_), S_OK); }
  Subscription(const Subscription&) = delete;

 private:
  Ref<IConnectionPoint> point_;
  uint32_t cookie_ = 0;
};

// Passes a table's row events to a function, for as long as it exists.
class RowListener : Subscription {
 public:
  using Handler = std::function<void(char event, IObject& row)>;  // the event is '+', '-' or '*'
  RowListener(const Ref<ITable>& table, Handler handler)
      : Subscription(table, make<Sink, IObjectClassEvents>(std::move(handler))) {}

 private:
  struct Sink final : Implements<Sink, IObjectClassEvents> {
    static constexpr ClassInfo about{};
    explicit Sink(Handler handler) : handler(std::move(handler)) {}
    HRESULT OnCreate(IObject* row) noexcept override { return handler('+', *row), S_OK; }
    HRESULT OnDelete(IObject* row) noexcept override { return handler('-', *row), S_OK; }
    HRESULT OnChange(IObject* row) noexcept override { return handler('*', *row), S_OK; }
    Handler handler;
  };
};

}  // namespace vorn::stored
