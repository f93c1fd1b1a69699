/*
 * Queries the log table for the events of one replica and hands them out one at a time, highest
 * log ID first. openReplicaLog creates the enumerator, whose constructor runs the search at once,
 * so a failed query surfaces there and not at the first Next. Next copies the cursor's next row
 * into an event object that no longer depends on the cursor. A start date is just stored when set;
 * the search that Reset runs is what applies it.
 */
#include "editing/replicas/replica/replica_log.h"

#include <fmt/format.h>

#include <optional>

#include <vorn/rows.h>
#include <vorn/system_tables.h>
#include <vorn/table_sort.h>

#include "core/sql/sql.h"
#include "core/sql/sql_values.h"
#include "core/tables/filters.h"
#include "core/workspace/schema_readers.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/component.h"
#include "platform/members.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

using schema_readers::SchemaRow;

// The order is fixed: the ReplicaLog constructor reads positions 0 to 5 as numbers, and Next takes
// the last value as the date. A new column must not shift these positions or follow the date.
constexpr const char16_t* kLogColumns[] = {
    c_fnReplicaLogID,           c_fnReplicaLogEvent,     c_fnReplicaLogErrorCode, c_fnReplicaLogSourceBeginGen,
    c_fnReplicaLogSourceEndGen, c_fnReplicaLogTargetGen, c_fnReplicaLogDate};

class ReplicaLog final : public Implements<ReplicaLog, IReplicaLog> {
 public:
  static constexpr ClassInfo about{.name = u"ReplicaLog"};
  // `row` has the columns of kLogColumns.
  ReplicaLog(int32_t replicaId, const SchemaRow& row, const Variant& date)
      : replicaId_(replicaId),
        logId_(row.number(0)),
        event_(row.number(1)),
        errorCode_(row.number(2)),
        sourceBegin_(row.number(3)),
        sourceEnd_(row.number(4)),
        target_(row.number(5)),
        date_(date) {}

  // VariantCopy clears the destination before copying, so the caller must pass an initialized
  // VARIANT.
  HRESULT get_Date(VARIANT* date) noexcept override { return date ? VariantCopy(date, &date_) : E_POINTER; }

  VORN_READABLE(int32_t, ReplicaID, replicaId_, 0)
  VORN_READABLE(int32_t, LogID, logId_, 0)
  VORN_READABLE(int32_t, Event, event_, 0)
  VORN_READABLE(int32_t, ErrorCode, errorCode_, 0)
  VORN_READABLE(int32_t, SourceBeginGen, sourceBegin_, 0)
  VORN_READABLE(int32_t, SourceEndGen, sourceEnd_, 0)
  VORN_READABLE(int32_t, TargetGen, target_, 0)

 private:
  const Variant date_;
};

class EnumReplicaLog final : public Implements<EnumReplicaLog, IEnumReplicaLog> {
 public:
  static constexpr ClassInfo about{.name = u"EnumReplicaLog"};
  EnumReplicaLog(IUnknown& workspace, int32_t replicaId) : workspace_(&workspace), replicaId_(replicaId) { search(); }

  HRESULT Next(IReplicaLog** event) noexcept override {
    return produce(event, [&]() -> std::optional<Ref<IReplicaLog>> {
      Ref<IRow> row;
      if (!fetchRow(*events_, row)) return std::nullopt;
      std::vector<Variant> values;
      for (const char16_t* column : kLogColumns) {
        // Positions are looked up by name, so the values follow kLogColumns whatever the field
        // order of the cursor.
        int32_t index = -1;
        check(events_->FindField(BString(column), &index));
        check(row->get_Value(index, values.emplace_back().out()));
      }
      // Copied before the call below because the order in which arguments are evaluated is
      // unspecified, and the move may already have emptied the vector.
      const Variant date = values.back();
      return make<ReplicaLog, IReplicaLog>(replicaId_, SchemaRow(std::move(values)), date);
    });
  }
  HRESULT Reset() noexcept override {
    return guard([&] { search(); });
  }
  HRESULT put_FromDate(const VARIANT* date) noexcept override { return members::set(fromDate_, date); }

 private:
  // A failure keeps the previous events.
  void search() {
    std::u16string clause = c_fnReplicaLogReplicaID + toUtf16(fmt::format(" = {}", replicaId_));
    // A value of another type, such as the empty variant at the start, leaves the search without a
    // date limit. The limit is inclusive.
    if (fromDate_.vt == VT_DATE)
      clause = bothClauses(clause, c_fnReplicaLogDate + toUtf16(fmt::format(" >= '{}'", sqlDate(fromDate_.date))));
    const BString name =
        schema_readers::systemTableName(*queryOrThrow<IWorkspaceTableNaming>(workspace_), c_tnReplicaLog);
    const auto table = openTableIn(workspace_.get(), name);

    const auto sort = createOrThrow<ITableSort>(CLSID_TableSort);
    check(sort->putref_Table(table.get()));
    check(sort->putref_QueryFilter(newFilter({}, clause).get()));
    check(sort->put_Ascending(BString(c_fnReplicaLogID), VARIANT_FALSE));
    check(sort->put_Fields(BString(c_fnReplicaLogID)));
    check(sort->Sort(nullptr));
    // The one member that a search writes, assigned after the steps that can throw.
    events_ = ask(*sort, &ITableSort::get_Rows);
  }

  const Ref<IUnknown> workspace_;
  const int32_t replicaId_;
  Variant fromDate_;
  Ref<ICursor> events_;
};

}  // namespace

Ref<IEnumReplicaLog> openReplicaLog(IUnknown& workspace, int32_t replicaId) {
  return make<EnumReplicaLog, IEnumReplicaLog>(workspace, replicaId);
}

}  // namespace vorn
