// The contingent values of several layers, held as their protocol buffer message.
#include <algorithm>

#include <vorn/serialize.h>

#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "messages/contingent_value_buffer.pb.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"
#include "schema/contingent/contingent_value.h"
#include "schema/contingent/message_bytes.h"

namespace vorn {
namespace {

using ContingentValueBuffer::Value;

BString fromMessage(const std::string& utf8) { return BString(toUtf16(utf8)); }

// Returns a map's entries sorted by key, so that the same content always gives the same document.
template <class Map>
auto sorted(const Map& map) {
  // Holds pointers into the map rather than copies, so the map must outlive the result and must
  // not be changed while it is in use.
  std::vector<const typename Map::value_type*> entries;
  for (const auto& entry : map) entries.push_back(&entry);
  std::ranges::sort(
      entries, {}, [](const auto* entry) -> const auto& { return entry->first; });
  return entries;
}

template <class Write>
void writeObject(IJSONWriter& json, Write&& write) {
  // Passes no name, because the objects written here are either the root or elements of an array.
  check(json.StartObject(nullptr));
  write();
  check(json.EndObject());
}
template <class Write>
void writeArray(IJSONWriter& json, BSTR name, Write&& write) {
  check(json.StartArray(name));
  write();
  check(json.EndArray());
}

// A dictionary string is written as its index. True means any value, and false means null.
void write(IJSONWriter& json, const Value& value) {
  // The case that is set in the message decides the JSON form: a range becomes an object with two
  // bounds, and the others become a single array element. Each case writes exactly one element,
  // which keeps the values aligned with the fields of the group.
  switch (value.domain_case()) {
    case Value::DOMAIN_NOT_SET:
      return check(json.WriteBooleanElement(VARIANT_TRUE));
    case Value::kNullValue:
      return check(json.WriteBooleanElement(VARIANT_FALSE));
    case Value::kIntegerRange:
      return writeObject(json, [&] {
        check(json.WriteInteger(u"minValue"_bstr, value.integer_range().minimum()));
        check(json.WriteInteger(u"maxValue"_bstr, value.integer_range().maximum()));
      });
    case Value::kDoubleRange:
      return writeObject(json, [&] {
        check(json.WriteDouble(u"minValue"_bstr, value.double_range().minimum()));
        check(json.WriteDouble(u"maxValue"_bstr, value.double_range().maximum()));
      });
    case Value::kSmallIntegerValue:
      return check(json.WriteIntegerElement(value.small_integer_value()));
    case Value::kLargeIntegerValue:
      return check(json.WriteIntegerElement(value.large_integer_value()));
    case Value::kFloatValue:
      return check(json.WriteFloatElement(value.float_value()));
    case Value::kDoubleValue:
      return check(json.WriteDoubleElement(value.double_value()));
    case Value::kDateValue:
      return check(json.WriteDateElement(value.date_value(), VARIANT_TRUE));
    case Value::kStringValue:
      return check(json.WriteStringElement(fromMessage(value.string_value())));
    case Value::kStringDictionaryValue:
      // The number refers to the stringDictionary array of the same set, so a reader needs that
      // array to find the text. In the JSON it looks the same as an integer value.
      return check(json.WriteIntegerElement(static_cast<int32_t>(value.string_dictionary_value())));
  }
}

void write(IJSONWriter& json, const ContingentValueBuffer::Contingency& contingency) {
  writeObject(json, [&] {
    check(json.WriteInteger(u"id"_bstr, contingency.id()));
    check(json.WriteInteger(u"subtypeCode"_bstr, contingency.subtype_code()));
    // Written only when true, so a reader has to take a missing isRetired as false.
    if (contingency.retired()) check(json.WriteBoolean(u"isRetired"_bstr, VARIANT_TRUE));
    writeArray(json, u"values"_bstr, [&] {
      // The values carry no field names. Their order is the only link to the fields, so it must be
      // kept as stored.
      for (const Value& value : contingency.field_contingencies()) write(json, value);
    });
  });
}

void write(IJSONWriter& json, int32_t layerId, const ContingentValueBuffer::ContingentValueSet& set) {
  writeObject(json, [&] {
    check(json.WriteInteger(u"layerId"_bstr, layerId));
    // Kept in stored order and not sorted, unlike the groups below, because values refer to these
    // strings by index.
    writeArray(json, u"stringDictionary"_bstr, [&] {
      for (const std::string& text : set.string_dictionary()) check(json.WriteStringElement(fromMessage(text)));
    });
    writeArray(json, u"fieldGroups"_bstr, [&] {
      for (const auto* group : sorted(set.field_groups()))
        writeObject(json, [&] {
          check(json.WriteString(u"name"_bstr, fromMessage(group->first)));
          writeArray(json, u"contingencies"_bstr, [&] {
            for (const auto& contingency : group->second.contingencies()) write(json, contingency);
          });
        });
    });
  });
}

}  // namespace

// Keeps the sets of all layers in one message. ReadSet and WriteSet hand that message to the given
// object, which does the transfer itself through IContingentValueSetTransfer; Import replaces the
// whole message, and Export turns it into bytes or JSON without changing it.
class ContingentValueCollection final : public Implements<ContingentValueCollection, IContingentValueCollection> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ContingentValueCollection, .name = u"ContingentValueCollection"};

  HRESULT ReadSet(int32_t layerId, IUnknown* target) noexcept override {
    const auto transfer = query<IContingentValueSetTransfer>(target);
    // The object gets a pointer to the message itself, not to a copy, so what WriteToCollection
    // writes is what Export later puts out.
    return transfer ? transfer->ReadFromCollection(layerId, &sets_) : E_UNEXPECTED;
  }
  HRESULT WriteSet(int32_t layerId, IUnknown* source) noexcept override {
    const auto transfer = query<IContingentValueSetTransfer>(source);
    return transfer ? transfer->WriteToCollection(layerId, &sets_) : E_UNEXPECTED;
  }
  HRESULT Import(IUnknown* buffer) noexcept override {
    if (!buffer) return E_INVALIDARG;
    const auto stream = query<IByteBufferStream>(buffer);
    if (!stream) return E_UNEXPECTED;
    // Parsing finishes before the assignment, so if it throws, the earlier content is kept.
    // Otherwise all earlier layers are replaced, not merged.
    return guard([&] { sets_ = parse<ContingentValueBuffer::ContingentValueCollection>(*stream); });
  }
  HRESULT Export(BSTR format, VARIANT* result) noexcept override {
    if (!result) return E_INVALIDARG;
    // VariantInit does not release what the VARIANT held, so the caller must pass one that owns
    // nothing. It also makes the result empty when a later step fails.
    VariantInit(result);
    // Format names are matched without regard to case, so "PBF" works like "pbf".
    const auto is = [&](std::u16string_view name) { return wcsicmp(view(format), name) == 0; };
    return guard([&] {
      if (is(u"pbf"))
        *result = bytes().detach();
      else if (is(u"json") || is(u"pjson"))
        *result = json(is(u"pjson")).detach();
      else
        return E_INVALIDARG;
      return S_OK;
    });
  }

 private:
  Variant bytes() const {
    // The size must be known first, because the array is allocated with exactly that many bytes
    // and the message is then written straight into it.
    const uint32_t size = sizeOf(sets_);
    Variant array = makeArray(VT_UI1, size);
    serialize(sets_, array.parray->data, size);
    return array;
  }
  Variant json(bool isFormatted) const {
    Ref<IJSONWriter> json;
    check(create(CLSID_JSONWriter, json));
    check(json->Init());
    if (isFormatted) check(json->put_FormattedOutput(VARIANT_TRUE));
    writeObject(*json, [&] {
      writeArray(*json, u"contingentValueSets"_bstr, [&] {
        // Sorting by layer id makes the output independent of the order in which the map yields
        // its entries, which protocol buffers leave undefined.
        for (const auto* set : sorted(sets_.contingent_value_sets())) write(*json, set->first, set->second);
      });
    });
    Variant text;
    check(json->GetOutput(&text.parray));
    // The type is set only once GetOutput has succeeded. Until then the Variant counts as empty
    // and does not try to release an array it never received.
    text.vt = VT_ARRAY | VT_UI1;
    return text;
  }

  ContingentValueBuffer::ContingentValueCollection sets_;
};

}  // namespace vorn
