/*
 * Switches a record set between rows of its own and a caller's source, and opens the cursor that
 * reads the current one. A setter for a caller's source stops inserts into the own rows before it
 * releases the old source and stores the new one. acceptsRows_ implies that own_ is set, so code
 * that has tested it uses own_ without a null check.
 */
#include "records/set/record_source.h"

#include "core/tables/table_copy.h"

namespace vorn {
namespace {

Ref<ICursor> evaluate(IQueryDefinition& query) {
  Ref<ICursor> cursor = ask(query, &IQueryDefinition::Evaluate);
  if (!cursor) throw Failure(E_FAIL);
  return cursor;
}

template <class Source>
Ref<IFields> fieldsOf(Source& source) {
  Ref<IFields> fields = ask(source, &Source::get_Fields);
  if (!fields) throw Failure(E_FAIL);
  return fields;
}

}  // namespace

// The rows refuse changes before they are cleared, because an open insert cursor may still share
// them. A failure to clear is ignored, as the destructor calls this too.
void RecordSource::clearMemory() noexcept {
  if (!own_ || !own_->memory()) return;
  own_->refuseChanges();
  static_cast<void>(own_->memory()->Clear());
  own_ = nullptr;
}

void RecordSource::retireOwnTable() noexcept {
  acceptsRows_ = false;
  if (own_ && !own_->memory()) retired_ = std::exchange(own_, nullptr);
}

void RecordSource::releaseCallerSources() noexcept {
  table_ = nullptr;
  filter_ = nullptr;
  query_ = nullptr;
  cursor_ = nullptr;
  enumerator_ = nullptr;
  fields_ = nullptr;
}

// The check comes before any release, so a table that is refused leaves the old source in place.
void RecordSource::setTable(Ref<ITable> table, Ref<IQueryFilter> filter) {
  fieldsOf(*table);  // a table without fields is refused
  retireOwnTable();
  clearMemory();
  releaseCallerSources();
  table_ = std::move(table);
  filter_ = std::move(filter);
}

void RecordSource::setQuery(Ref<IQueryDefinition> query, bool fieldsLater) {
  retireOwnTable();
  clearMemory();
  releaseCallerSources();
  if (!fieldsLater) fields_ = fieldsOf(*evaluate(*query));
  query_ = std::move(query);
}

void RecordSource::setCursor(Ref<ICursor> cursor, Ref<IFields> fields, Ref<IQueryFilter> filter) noexcept {
  acceptsRows_ = false;
  if (own_ && own_->memory()) own_->refuseChanges();
  // Rows in memory are retired here too instead of being cleared, because the caller's cursor may
  // be reading them.
  if (own_) retired_ = std::exchange(own_, nullptr);
  releaseCallerSources();
  cursor_ = std::move(cursor);
  fields_ = std::move(fields);
  filter_ = std::move(filter);
}

// Rows in memory stay in own_ and are still what a search reads, while knownFields gives the
// enumerator's fields.
void RecordSource::setEnumerator(Ref<IEnumIdsAndRows> enumerator, Ref<IFields> fields) noexcept {
  retireOwnTable();
  releaseCallerSources();
  enumerator_ = std::move(enumerator);
  fields_ = std::move(fields);
}

void RecordSource::setOwnRows(std::shared_ptr<OwnRows> rows) noexcept {
  releaseCallerSources();
  for (const auto& replaced : {std::exchange(retired_, nullptr), std::exchange(own_, std::move(rows))})
    if (replaced) replaced->refuseChanges();
  acceptsRows_ = true;
}

Ref<IFields> RecordSource::knownFields() const {
  if (acceptsRows_) return own_->fields();
  return table_ ? fieldsOf(*table_) : fields_;
}

Ref<IFields> RecordSource::fields() {
  if (query_ && !fields_) {
    Ref<ICursor> cursor;
    if (!hasValue(query_->Evaluate(cursor.out())) || !cursor) throw Failure(E_FAIL);
    fields_ = ask(*cursor, &ICursor::get_Fields);
  }
  return knownFields();
}

const std::shared_ptr<OwnRows>& RecordSource::writableRows() const {
  if (!acceptsRows_) throw Failure(E_FAIL);
  return own_;
}

void RecordSource::moveOwnRowsToTable(const ScratchSettings& settings) {
  if (!own_) return;
  if (!own_->memory()) return own_->commitInserts();
  own_->moveToTable(settings);
  acceptsRows_ = true;
}

bool RecordSource::addObjectIdToSubfields() const {
  if (!filter_) return false;
  const Ref<IFields> known = knownFields();
  return known && vorn::addObjectIdToSubfields(*filter_, *known);
}

// A caller's cursor is the last choice and is returned as it stands, neither reopened nor reset. A
// query is evaluated anew for each search. With only an enumerator the cursor stays null and this
// throws.
Ref<ICursor> RecordSource::open(bool recycling) {
  // Pending inserts are committed first, so that the search finds them.
  if (own_) own_->commitInserts();
  Ref<ICursor> cursor = cursor_;
  if (const Ref<ITable> table = storedTable(); table && (!own_ || filter_))
    check(table->Search(filter_.get(), flag(recycling), cursor.out()));
  else if (own_)
    cursor = own_->search(recycling);
  else if (query_)
    fields_ = ask(*(cursor = evaluate(*query_)), &ICursor::get_Fields);
  if (!cursor) throw Failure(E_FAIL);
  return cursor;
}

}  // namespace vorn
