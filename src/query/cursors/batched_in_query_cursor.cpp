// A cursor over the rows whose key field has one of a list of values, such as the attachments of many
// features. It searches a long list in batches.
#include <unordered_set>
#include <vector>

#include <vorn/collections.h>
#include <vorn/cursors.h>

#include "core/relationships/relation_key.h"
#include "core/sql/sql.h"
#include "core/tables/cursors.h"
#include "core/tables/filters.h"
#include "core/tables/search_series.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// Turns a list of keys into a series of searches with an IN condition and returns their rows as
// one cursor. The set-up methods end in SetupWithFilter, which copies the filter, stores the keys
// as SQL literals and opens the first search. After that, nextRow() draws rows from searches_,
// which calls searchNextBatch() for each further batch. Rows that an earlier batch has delivered
// are skipped by ObjectID.
constexpr size_t kKeysPerSearch = 100;

// Formats a date as its field stores it.
std::u16string textOf(const VARIANT& value, vornFieldType type) {
  if (value.vt == VT_BSTR) return std::u16string(view(value.bstrVal));
  // Tried before the general conversion, because the field type decides how some values must be
  // written to match.
  if (auto exact = exactSqlText(value, type)) return *std::move(exact);
  Variant text;
  check(convertValue(&text, &value, VT_BSTR));
  return std::u16string(view(text.bstrVal));
}

// Calls `add` with each key. Skips the nulls of a variant array and the empty strings of a string array.
template <class Add>
void forEachKey(IUnknown* keys, vornFieldType type, Add&& add) {
  int32_t count = 0;
  if (const auto values = query<IVariantArray>(keys)) {
    check(values->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
      Variant value;
      check(values->get_Element(i, value.out()));
      // An empty string in a variant array is passed on as a key, unlike one in a string array.
      if (!value.isNull()) add(textOf(value, type));
    }
  } else if (const auto texts = query<IStringArray>(keys)) {
    check(texts->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
      BString text;
      check(texts->get_Element(i, text.out()));
      if (!text.empty()) add(text.str());
    }
  } else {
    throw Failure(E_INVALIDARG);
  }
}

// Matches -?digits(.digits)?([eE][-+]?digits)?
bool isSqlNumber(std::u16string_view text) {
  const auto skipOneOf = [&](std::u16string_view characters) {
    const bool found = !text.empty() && characters.find(text.front()) != characters.npos;
    if (found) text.remove_prefix(1);
    return found;
  };
  const auto skipDigits = [&] {
    const size_t before = text.size();
    while (skipOneOf(u"0123456789")) continue;
    return text.size() < before;
  };
  skipOneOf(u"-");
  // Digits are required before the point and, if there is one, after it: "-1.5e+3" passes, while
  // ".5", "12." and "+1" do not.
  if (!skipDigits() || (skipOneOf(u".") && !skipDigits())) return false;
  if (skipOneOf(u"eE")) {
    skipOneOf(u"+-");
    if (!skipDigits()) return false;
  }
  // Text left over after the number means failure, so "1, 2" and "1 " are refused.
  return text.empty();
}

}  // namespace

// One object can be set up again. SetupWithFilter replaces the table, filter and keys, and
// keepKeys() resets the position and the delivered ObjectIDs.
class BatchedInQueryCursorImpl final
    : public Implements<BatchedInQueryCursorImpl, ReadingCursor, When<FeatureCursor>, IBatchedInQueryCursorImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_BatchedInQueryCursorImpl, .name = u"BatchedInQueryCursorImpl"};
  static constexpr CursorResults cursorResults{.unsupported = E_FAIL, .describesErrors = false};

  HRESULT Setup(ITable* table, IUnknown* keys, BSTR keyField, VARIANT_BOOL quoteKeys, VARIANT_BOOL recycling,
                BSTR subFields, BSTR whereClause) noexcept override {
    if (!table || !keys) return E_INVALIDARG;
    Ref<IQueryFilter> filter;
    RETURN_IF_FAILED(create(CLSID_QueryFilter, filter));
    RETURN_IF_FAILED(filter->put_SubFields(subFields));
    RETURN_IF_FAILED(filter->put_WhereClause(whereClause));
    return SetupWithFilter(table, keys, keyField, quoteKeys, recycling, filter.get());
  }
  HRESULT SetupWithFilter2(ITable* table, IUnknown* keys, BSTR keyField, VARIANT_BOOL quoteKeys, VARIANT_BOOL recycling,
                           IQueryFilter* filter) noexcept override {
    return SetupWithFilter(table, keys, keyField, quoteKeys, recycling, filter);
  }
  HRESULT SetupWithFilter(ITable* table, IUnknown* keys, BSTR keyField, VARIANT_BOOL quoteKeys, VARIANT_BOOL recycling,
                          IQueryFilter* filter) noexcept override {
    if (!table || !keys || !filter) return E_POINTER;
    // Marks the cursor as not ready. If a later step throws before the fields are assigned,
    // nextRow() fails instead of mixing old and new state.
    fields_ = nullptr;
    table_ = table;
    offerFeaturesOf(table);
    recycling_ = recycling;
    return guard([&] {
      // Each batch writes its own where clause into the filter, so the caller's object must not be
      // used directly.
      filter_ = selections::copyOfFilter(filter);
      // Must come before keepKeys, which needs the key field's type to format the values.
      keepColumns(keyField);
      keepKeys(keys, quoteKeys != VARIANT_FALSE);
      // A row limit applies to each search separately. With a limit of 10 and 250 keys, three
      // batches could return 30 rows, so such a filter gets all keys in one search.
      keysPerSearch_ = limitsRows(filter_.get()) ? keys_.size() : kKeysPerSearch;
      searches_.start();
      // The first search is opened during set-up, because its cursor supplies the field
      // description. An empty list has no search, so an empty cursor supplies it.
      const Ref<ICursor> first = keys_.empty() ? openEmptyCursor() : searches_.current();
      fields_ = cloneOf(ask(*first, &ICursor::get_Fields));
      if (!fields_) throw Failure(E_FAIL);
    });
  }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() {
    if (!fields_) throw Failure(E_FAIL);
    Ref<IRow> row = searches_.nextRow();
    while (row && !isFirstTime(row.get())) row = searches_.nextRow();
    return row;
  }

 private:
  void keepColumns(BSTR keyField) {
    Ref<IFields> fields;
    int32_t index = -1;
    check(table_->get_Fields(fields.out()));
    if (!keyField || !hasValue(fields->FindField(keyField, &index)) || index < 0) throw Failure(E_INVALIDARG);
    Ref<IField> field;
    check(fields->get_Field(index, field.out()));
    check(field->get_Type(&keyType_));
    // Uses the name as the table spells it, not the text that the caller passed.
    keyColumn_ = columnInClause(*table_, ask(*field, &IField::get_Name).view());
    // The ObjectID is always fetched, because isFirstTime needs it.
    BString oidName;
    if (hasValue(table_->get_OIDFieldName(oidName.out())) && !oidName.empty()) check(filter_->AddField(oidName));
    BString clause;
    check(filter_->get_WhereClause(clause.out()));
    // Kept apart from the filter, so that each batch adds its condition to the original clause and
    // not to that of the batch before.
    whereClause_ = clause.str();
  }
  // Stores the distinct keys as SQL literals.
  void keepKeys(IUnknown* keys, bool quote) {
    keys_.clear();
    position_ = 0;
    delivered_.clear();
    std::unordered_set<std::u16string> known;
    forEachKey(keys, keyType_, [&](std::u16string key) {
      // Unquoted keys go into the SQL text unchanged, so anything other than a plain number stops
      // the set-up.
      if (!quote && !isSqlNumber(key)) throw Failure(E_INVALIDARG);
      // Duplicates are found by text, before quoting. "1" and "1.0" both stay, and isFirstTime
      // deals with the rows they share.
      if (known.insert(key).second) keys_.push_back(quote ? sqlText(key) : std::move(key));
    });
  }

  Ref<ICursor> searchNextBatch() {
    if (position_ == keys_.size()) return nullptr;
    // For 250 keys and 100 per search, the ranges are 0 to 99, 100 to 199 and 200 to 249.
    // position_ is then 250, and the next call returns null to end the series.
    const size_t end = std::min(position_ + keysPerSearch_, keys_.size());
    // The first key is added outside the loop because it has no comma before it. The check above
    // ensures that it exists. Keys 1, 2 and 3 give "IN ( 1, 2, 3 )".
    std::u16string condition = keyColumn_ + u" IN ( " + keys_[position_];
    for (size_t i = position_ + 1; i < end; ++i) condition += u", " + keys_[i];
    condition += u" )";
    check(filter_->put_WhereClause(BString(bothClauses(whereClause_, condition))));
    Ref<ICursor> batch;
    check(table_->Search(filter_.get(), recycling_, batch.out()));
    if (!batch) throw Failure(E_FAIL);
    // Advanced after the search has succeeded, so a failure leaves position_ at the batch that
    // failed.
    position_ = end;
    return batch;
  }
  Ref<ICursor> openEmptyCursor() {
    const auto empty = createOrThrow<IEmptyCursorImpl>(CLSID_EmptyCursorImpl);
    BString subFields;
    // Read from the filter and not from the caller's text, so the ObjectID that keepColumns added
    // is described here as well.
    check(filter_->get_SubFields(subFields.out()));
    check(empty->Setup(table_.get(), subFields));
    return query<ICursor>(empty);
  }

  // Two batches return the same row if the database considers two of the keys equal. A row without an
  // ObjectID always counts as new.
  bool isFirstTime(IRow* row) {
    int64_t oid = -1;
    return failed(row->get_OID(&oid)) || delivered_.insert(oid).second;
  }

  Ref<ITable> table_;
  Ref<IQueryFilter> filter_;
  SearchSeries searches_{[this] { return searchNextBatch(); }};
  Ref<IFields> fields_;  // null until the set-up is complete
  VARIANT_BOOL recycling_ = VARIANT_FALSE;
  vornFieldType keyType_{};
  std::u16string keyColumn_, whereClause_;
  std::vector<std::u16string> keys_;
  size_t keysPerSearch_ = 0;
  size_t position_ = 0;  // the index of the first key of the next batch
  // Gains an entry for each delivered row that has an ObjectID, so memory use grows with the size
  // of the result.
  std::unordered_set<int64_t> delivered_;
};

}  // namespace vorn
