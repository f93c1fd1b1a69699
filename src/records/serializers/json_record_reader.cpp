/*
 * Loads a record set from a JSON document with a `fields` and a `rows` array. JsonRows gets the
 * rows in one of two ways: one by one through OnElement while a reader parses the document, or in
 * `finish` from a finished object. `start` must run once the fields are known and before the first
 * addRow, since it sets up the field map, the value readers and the loader. `finish` comes last in
 * both cases and commits the loader.
 */
#include "records/serializers/json_record_reader.h"

#include <optional>

#include "core/tables/row_copy.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"
#include "records/forms/records.h"
#include "records/serializers/format_names.h"
#include "records/serializers/json_values.h"
#include "records/set/record_loader.h"
#include "records/set/record_set.h"

namespace vorn {
namespace {

// Returns null if the member is absent.
Ref<IJSONArray> arrayMember(IJSONObject& json, BSTR name) {
  Ref<IJSONArray> array;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(json.TryGetAsArray(name, array.out(), &found));
  return array;
}

Ref<IFields> fieldsFromJson(IJSONArray& array, IPropertySet* options) {
  const int32_t count = ask(array, &IJSONArray::get_Count);
  // Tested up front, so a document with too many fields is refused before any is created.
  limitFieldCount(count);
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IJSONObject> json;
    check(array.GetAsObject(i, json.out()));
    if (!json) throw Failure(E_INVALIDARG, u"A field is null.");
    Ref<IField> field;
    check(create(CLSID_Field, field));
    check(queryOrThrow<IJSONObjectSerialize>(field)->DeserializeJSONObject(options, json.get()));
    if (ask(*field, &IField::get_Name).empty()) throw Failure(E_INVALIDARG, u"A field has no name.");
    check(fields->AddField(field.get()));
  }
  return fields;
}

// An error document may have no rows, so `finish` calls this first; otherwise the caller would
// learn only that `rows` is missing.
void throwIfErrorObject(IJSONObject& root) {
  Ref<IJSONObject> error;
  BString message;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(root.TryGetAsObject(member::kError, error.out(), &found));
  if (!error) return;
  check(error->TryGetAsString(member::kMessage, message.out(), &found));
  throw Failure(E_FAIL, u"The document reports an error: " + message.str());
}

Ref<IJSONArray> rowIn(const VARIANT& json) {
  auto row = objectIn<IJSONArray>(json);
  if (!row) throw Failure(E_INVALIDARG, u"A row must be an array.");
  return row;
}

// Takes rows while the document is read. `finish` adds those of a document that was read without this handler.
class JsonRows final : public Implements<JsonRows, IJSONElementHandler> {
 public:
  static constexpr ClassInfo about{.name = u"JsonRows"};
  explicit JsonRows(const JsonReadParameters& parameters) : parameters_(parameters) {}

  HRESULT get_ArrayName(BSTR* name) noexcept override { return answer(name, view(member::kRows)); }
  HRESULT OnElement(IJSONObject* root, const VARIANT* element) noexcept override {
    return guard([&] {
      const Ref<IJSONArray> row = rowIn(*element);
      // Until the fields have been read, rows can only be set aside as text. The first row that
      // finds the fields creates the loader, and from then on rows go straight in.
      if (!loader_ && !arrayMember(*root, member::kFields)) return postpone(*row);
      if (!loader_) start(*root);
      addRow(*row);
    });
  }

  JsonRecordSet finish(IJSONObject& root) {
    throwIfErrorObject(root);
    const Ref<IJSONArray> rows = arrayMember(root, member::kRows);
    if (!rows) throw Failure(error::MissingJsonParameter, member::kRows);
    const int32_t count = ask(*rows, &IJSONArray::get_Count);
    // No loader yet means that no row arrived after the fields: the document came as a finished
    // object, has no rows, or has its fields last. The loader is needed even for zero rows,
    // because `start` gives it the fields.
    if (!loader_) {
      start(root);
      loader_->expect(count);
    }
    for (int32_t i = 0; i < count; ++i) {
      Variant row;
      check(rows->GetValue(i, row.out()));
      addRow(*rowIn(row));
    }
    loader_->commit();
    return {query<IRecordSet>(set_), propertiesOf(root)};
  }

 private:
  void start(IJSONObject& root) {
    const Ref<IJSONArray> described = arrayMember(root, member::kFields);
    const Ref<IFields> source = described ? fieldsFromJson(*described, parameters_.options) : parameters_.fields;
    if (!source) throw Failure(error::MissingJsonParameter, member::kFields);
    IFields& target = parameters_.fields ? *parameters_.fields : *source;
    // With the fields of only one side the map is the identity. If both sides have them, names
    // decide: document fields A, B, C loaded into the caller's fields C, A give the map 1, -1, 0.
    if (&target == source.get())
      check(FdaCoreUtil::SetupIdentityFieldMap(&target, map_));
    else
      map_ = mapFieldsByName(*source, target);
    for (int32_t i = 0; i < std::ssize(map_); ++i) readers_.emplace_back(*fieldAt(*source, i), parameters_.converter);
    // Sized by the target, which may have fields that the document lacks; their values stay empty
    // in each row.
    values_.resize(ask(target, &IFields::get_FieldCount));
    loader_.emplace(*implementationOf<RecordSet>(set_.get()), target,
                    LoadOptions{.names = LoadedNames::ValidateAndRecord});
    // These rows precede the others in the document, and addRow needs all that was set up above.
    addPostponedRows();
  }

  // A line break within a JSON string is escaped, so the one added here can mark the end of the
  // row.
  void postpone(IJSONArray& row) { postponed_ += toUtf8(ask(row, &IJSONArray::ToText).view()) + '\n'; }

  void addPostponedRows() {
    const auto row = createOrThrow<IJSONArray>(CLSID_JSONArray);
    // With the rows `[1]` and `[2]`, each followed by its line break, the text has 8 characters:
    // the rows begin at 0 and 4, and the loop ends at 8.
    for (size_t begin = 0, end; begin < postponed_.size(); begin = end + 1) {
      end = postponed_.find('\n', begin);
      check(row->Parse(BString(toUtf16(postponed_.substr(begin, end - begin)))));
      addRow(*row);
    }
  }

  void addRow(IJSONArray& row) {
    if (ask(row, &IJSONArray::get_Count) != std::ssize(map_))
      throw Failure(E_INVALIDARG, u"A row must have one value for each field.");
    for (int32_t i = 0; i < std::ssize(map_); ++i) {
      // A value without a target is skipped unread, so it may be of the wrong kind without failing
      // the load.
      if (map_[i] < 0) continue;
      Variant value;
      check(row.GetValue(i, value.out()));
      // values_ serves row after row. No value is left over from the row before, because each row
      // passes the count test and fills the same slots.
      values_[map_[i]] = readers_[i].read(std::move(value));
    }
    loader_->add(values_);
  }

  Ref<IPropertySet> propertiesOf(IJSONObject& root) const {
    VARIANT_BOOL isExceeded = VARIANT_FALSE, found = VARIANT_FALSE;
    check(root.TryGetAsBoolean(member::kLimitExceeded, &isExceeded, &found));
    const Variant exceeded(isExceeded != VARIANT_FALSE), names(ask(*set_, &IRecordsetImpl::get_FieldNameMap));
    Ref<IPropertySet> properties;
    check(create(CLSID_PropertySet, properties));
    check(properties->SetProperty(u"LimitExceeded"_bstr, &exceeded));
    check(properties->SetProperty(u"FieldNameMap"_bstr, &names));
    return properties;
  }

  const JsonReadParameters parameters_;
  const Ref<IRecordsetImpl2> set_ = make<RecordSet, IRecordsetImpl2>();
  std::optional<RecordLoader> loader_;  // empty until the fields are known
  // The rows that precede the fields, one to a line. Their text takes far less memory than their trees.
  std::string postponed_;
  // For each value of a row: its index in the record set or -1, and its reader.
  FieldMap map_;
  std::vector<JsonValueReader> readers_;
  std::vector<Variant> values_;
};

}  // namespace

JsonRecordSet readJsonRecordSet(IJSONObject& json, const JsonReadParameters& parameters) {
  return make<JsonRows, JsonRows>(parameters)->finish(json);
}

JsonRecordSet readJsonRecordSet(IJSONReader& reader, const JsonReadParameters& parameters) {
  const auto rows = make<JsonRows, JsonRows>(parameters);
  Ref<IJSONObject> root;
  // Rows can reach OnElement during this call. `finish` still needs the root for the error, the
  // limit flag and, if they came late, the fields.
  check(reader.ReadObject(rows.get(), root.out()));
  if (!root) throw Failure(E_UNEXPECTED, u"The reader has no document.");
  return rows->finish(*root);
}

}  // namespace vorn
