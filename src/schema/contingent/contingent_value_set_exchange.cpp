// Converts a contingent value set to and from its protocol buffer message.
#include <algorithm>
#include <unordered_map>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "messages/contingent_value_buffer.pb.h"
#include "platform/overloaded.h"
#include "platform/values/valid_utf8.h"
#include "schema/contingent/contingent_value_set.h"
#include "schema/contingent/message_bytes.h"

namespace vorn {
namespace {

using ContingentValueBuffer::Value;

// The distinct strings of a set. The most frequent come first, so that their indexes take the fewest bytes.
class Dictionary {
 public:
  // The keys are views into the strings of the set, so those strings must outlive the dictionary.
  // Fields that hold no text are ignored.
  void count(const FieldContingency& field) {
    if (const auto* text = std::get_if<SharedString>(&field.value)) ++numbers_[text->view()];
  }
  // Appends the strings to the message's dictionary and records their indexes.
  void write(ContingentValueBuffer::ContingentValueSet& message) {
    // A hash map has no useful order, so the pairs are copied out to be sorted. Equal counts are
    // ordered by text, which keeps the result independent of hashing. With "b" used twice and "a"
    // and "c" once, the order is b, a, c.
    std::vector<std::pair<std::u16string_view, uint64_t>> texts(numbers_.begin(), numbers_.end());
    std::ranges::sort(texts, [](const auto& a, const auto& b) {
      return a.second != b.second ? a.second > b.second : a.first < b.first;
    });
    for (const auto& [text, occurrences] : texts) {
      // The size before the string is added is the index it will get. Strings that the message
      // already holds keep their places, so indexes written earlier stay valid.
      numbers_[text] = message.string_dictionary_size();
      message.add_string_dictionary(toValidUtf8(text));
    }
  }
  // The text must have been counted before write() ran, because at() throws for an unknown one.
  uint64_t number(const SharedString& text) const { return numbers_.at(text.view()); }

 private:
  std::unordered_map<std::u16string_view, uint64_t> numbers_;  // occurrence counts before write(), indexes after it
};

// The message has no 64-bit integers. A small one is written as a 32-bit integer, and a larger one as a double, which
// holds every integer up to this limit.
constexpr int64_t kLargestExactDouble = int64_t{1} << 53;

// Call this for every field before the message is changed.
void requireExact(const FieldContingency& field) {
  // Only a 64-bit value can fail here. 9007199254740992 passes, but 9007199254740993 is refused,
  // since as a double it would silently become its neighbour.
  const auto* number = std::get_if<int64_t>(&field.value);
  if (number && field.kind == vornContingencyValue && (*number > kLargestExactDouble || *number < -kLargestExactDouble))
    throw Failure(E_FAIL,
                  u"The contingent value " + toUtf16(std::to_string(*number)) + u" is too large to be exported.");
}

// Chooses the domain by magnitude, so 7 becomes a 32-bit integer and 5000000000 a double. The
// original width is not recorded, and read() returns the type that was written.
void writeInteger(int64_t number, Value& value) {
  if (number >= INT32_MIN && number <= INT32_MAX)
    value.set_large_integer_value(static_cast<int32_t>(number));
  else
    value.set_double_value(static_cast<double>(number));
}

// The kind is tested before the value, because the stored alternative has no meaning for the first
// two kinds. Leaving the domain unset is itself the encoding of vornContingencyAny, and read()
// answers it with a default FieldContingency.
void write(const FieldContingency& field, const Dictionary& dictionary, Value& value) {
  if (field.kind == vornContingencyAny) return;
  // Merely asking for the mutable submessage selects this case of the oneof. The same holds for
  // the ranges below, so a range from 0 to 0 is still written as a range.
  if (field.kind == vornContingencyNull) return static_cast<void>(value.mutable_null_value());
  const auto setRange = [](auto& target, auto range) {
    target.set_minimum(range.minimum);
    target.set_maximum(range.maximum);
  };
  std::visit(
      Overloaded{[&](int16_t number) { value.set_small_integer_value(number); },
                 [&](int32_t number) { value.set_large_integer_value(number); },
                 [&](float number) { value.set_float_value(number); },
                 [&](double number) { value.set_double_value(number); },
                 [&](FieldContingency::Date date) { value.set_date_value(date.days); },
                 [&](const SharedString& text) { value.set_string_dictionary_value(dictionary.number(text)); },
                 [&](FieldContingency::Range<int32_t> range) { setRange(*value.mutable_integer_range(), range); },
                 [&](FieldContingency::Range<double> range) { setRange(*value.mutable_double_range(), range); },
                 [&](int64_t number) { writeInteger(number, value); }},
      field.value);
}

FieldContingency read(const Value& value, const std::vector<SharedString>& dictionary) {
  using Field = FieldContingency;
  // The case that is set decides both the kind and the C++ type of the result, so the alternatives
  // here must mirror those in write().
  switch (value.domain_case()) {
    case Value::kNullValue:
      return {vornContingencyNull, {}};
    case Value::kIntegerRange:
      return {vornContingencyRange,
              Field::Range<int32_t>{value.integer_range().minimum(), value.integer_range().maximum()}};
    case Value::kDoubleRange:
      return {vornContingencyRange,
              Field::Range<double>{value.double_range().minimum(), value.double_range().maximum()}};
    // Protocol buffers have no 16-bit integer, so the cast brings back the int16_t alternative.
    case Value::kSmallIntegerValue:
      return {vornContingencyValue, static_cast<int16_t>(value.small_integer_value())};
    case Value::kLargeIntegerValue:
      return {vornContingencyValue, value.large_integer_value()};
    case Value::kFloatValue:
      return {vornContingencyValue, value.float_value()};
    case Value::kDoubleValue:
      return {vornContingencyValue, value.double_value()};
    case Value::kDateValue:
      return {vornContingencyValue, Field::Date{value.date_value()}};
    // Text stored in the value itself is accepted as well, although write() refers to strings by
    // dictionary index only.
    case Value::kStringValue:
      return {vornContingencyValue, SharedString(toUtf16(value.string_value()))};
    case Value::kStringDictionaryValue:
      // The index comes from the buffer and must be checked before it is used. A dictionary of
      // three strings allows 0 to 2.
      if (value.string_dictionary_value() >= dictionary.size())
        throw Failure(E_FAIL, u"A contingent value refers to a string that is not in the dictionary.");
      return {vornContingencyValue, dictionary[value.string_dictionary_value()]};
    case Value::DOMAIN_NOT_SET:
      break;
  }
  return {};
}

// Flattens the groups of the message into one list. The iteration order of a protocol buffer map
// is unspecified, so the caller has to sort the result.
std::vector<Combination> read(const ContingentValueBuffer::ContingentValueSet& message) {
  std::vector<SharedString> dictionary;
  // The strings are converted once up front, however many fields refer to them.
  for (const std::string& text : message.string_dictionary()) dictionary.emplace_back(toUtf16(text));
  std::vector<Combination> all;
  for (const auto& [name, group] : message.field_groups()) {
    const SharedString groupName(toUtf16(name));
    for (const auto& contingency : group.contingencies()) {
      Combination& combination = all.emplace_back();
      combination.id = contingency.id();
      combination.fieldGroup = groupName;
      combination.subtypeCode = contingency.subtype_code();
      combination.isRetired = contingency.retired();
      combination.fields.reserve(contingency.field_contingencies_size());
      for (const Value& value : contingency.field_contingencies())
        combination.fields.push_back(read(value, dictionary));
    }
  }
  return all;
}

}  // namespace

// Adds to the present values instead of replacing them. The work is done on copies, and the
// members change only in the last two steps, after everything that can throw. Ids 1 and 4 with
// lastId_ 6, loaded with ids 2 and 9, give 1, 2, 4, 9 and lastId_ 9.
void ContingentValueSet::load(const ContingentValueBuffer::ContingentValueSet& message) {
  Values all = values_;
  int32_t lastId = lastId_;
  for (Combination& combination : read(message)) {
    lastId = std::max(lastId, combination.id);
    all.push_back(make<ContingentValue, IContingentValue>(std::move(combination), true));
  }
  // find() and the comparison in IsEqualToBuffer work on values ordered by id. A stable sort
  // leaves present values ahead of loaded ones with the same id.
  std::ranges::stable_sort(all, {}, idOf);
  values_ = std::move(all);
  lastId_ = lastId;
}

void ContingentValueSet::store(ContingentValueBuffer::ContingentValueSet& message) const {
  Dictionary dictionary;
  // This first pass only checks and counts. A number that cannot be exported therefore throws
  // before anything is added to the message, and the counts are complete before indexes are given
  // out.
  for (const auto& value : values_)
    for (const FieldContingency& field : own(value).combination.fields) {
      requireExact(field);
      dictionary.count(field);
    }
  dictionary.write(message);
  SharedString groupName;  // consecutive values usually share a group, which saves the lookup
  ContingentValueBuffer::FieldGroup* group = nullptr;
  for (const auto& value : values_) {
    const Combination& combination = own(value).combination;
    // The null test is needed for the first value, whose group name could equal the still empty
    // groupName.
    if (!group || combination.fieldGroup != groupName) {
      groupName = combination.fieldGroup;
      // The lookup creates the group the first time and finds it again when values of different
      // groups alternate.
      group = &(*message.mutable_field_groups())[toValidUtf8(groupName.view())];
    }
    auto& contingency = *group->add_contingencies();
    contingency.set_id(combination.id);
    contingency.set_subtype_code(combination.subtypeCode);
    contingency.set_retired(combination.isRetired);
    for (const FieldContingency& field : combination.fields)
      write(field, dictionary, *contingency.add_field_contingencies());
  }
}

HRESULT ContingentValueSet::Import(IByteBufferStream* buffer) noexcept {
  if (!buffer) return E_INVALIDARG;
  // The whole buffer is parsed before load() starts, so malformed bytes leave the set as it was.
  return guard([&] { load(parse<ContingentValueBuffer::ContingentValueSet>(*buffer)); });
}

HRESULT ContingentValueSet::Export(IByteBufferStream* buffer) noexcept {
  if (!buffer) return E_POINTER;
  return guard([&] {
    ContingentValueBuffer::ContingentValueSet message;
    // The message is built before the buffer is resized, so a value that cannot be exported leaves
    // the buffer untouched.
    store(message);
    void* data = nullptr;
    uint32_t size = sizeOf(message);
    check(buffer->SetSize(size));
    // GetBuffer also reports the size it provides, and serialize() checks that size before
    // writing.
    check(buffer->GetBuffer(&data, &size));
    serialize(message, data, size);
  });
}

// Imports the buffer into a temporary set and compares the values pairwise in id order. A
// difference is reported as E_FAIL, not S_FALSE, the same code that parse() uses for malformed
// bytes.
HRESULT ContingentValueSet::IsEqualToBuffer(IByteBufferStream* buffer) noexcept {
  return guard([&] {
    const auto other = make<ContingentValueSet, IContingentValueSet>();
    check(other->Import(buffer));
    return std::ranges::equal(values_, static_cast<ContingentValueSet&>(*other).values_,
                              [](const auto& a, const auto& b) { return own(a).isEqual(own(b)); })
               ? S_OK
               : E_FAIL;
  });
}

HRESULT ContingentValueSet::ReadFromCollection(
    int32_t layerId, const ContingentValueBuffer::ContingentValueCollection* message) noexcept {
  if (!message) return E_INVALIDARG;
  const HRESULT result = guard([&] {
    // A layer without an entry is no error: the set stays as it is and the call succeeds.
    const auto set = message->contingent_value_sets().find(layerId);
    if (set != message->contingent_value_sets().end()) load(set->second);
  });
  // E_FAIL arises, for example, when a string index lies outside the dictionary. Other results
  // pass through unchanged.
  return result == E_FAIL ? error::NotSupported : result;
}

HRESULT ContingentValueSet::WriteToCollection(int32_t layerId,
                                              ContingentValueBuffer::ContingentValueCollection* message) noexcept {
  if (!message) return E_INVALIDARG;
  // The subscript creates the layer's entry if there is none. Values are appended to an entry that
  // already exists.
  return guard([&] { store((*message->mutable_contingent_value_sets())[layerId]); });
}

}  // namespace vorn
