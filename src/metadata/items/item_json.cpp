// An item as a JSON object.
#include "core/text/string_arrays.h"
#include "framework/text/lower_case.h"
#include "metadata/items/item_forms.h"
#include "platform/overloaded.h"

namespace vorn::items {
namespace {

// The array is created before the strings are looked at, so the key is present even with nothing
// to list. Empty strings are dropped: "a", "", "b" becomes ["a","b"].
void putStrings(IJSONObject& json, BSTR key, IStringArray* strings) {
  Ref<IJSONArray> array;
  check(json.PutNewArray(key, array.out()));
  for (const std::u16string& each : stringsOf(strings))
    if (!each.empty()) check(array->AddString(BString(each)));
}

// Writes the lower corner and then the upper one, each as x and y. An envelope from 1,2 to 3,4
// becomes [[1,2],[3,4]]. Without bounds the key is left out. boundsIn relies on this order.
void putBounds(IJSONObject& json, BSTR key, const std::optional<WKSEnvelope>& bounds) {
  if (!bounds) return;
  Ref<IJSONArray> corners;
  check(json.PutNewArray(key, corners.out()));
  for (const WKSPoint& point : {WKSPoint{bounds->XMin, bounds->YMin}, WKSPoint{bounds->XMax, bounds->YMax}}) {
    const auto corner = ask(*corners, &IJSONArray::AddNewArray);
    for (const Variant& coordinate : {Variant(point.X), Variant(point.Y)}) check(corner->AddVariant(&coordinate));
  }
}

// Returns an empty result if the key is missing or has another type.
template <class Value, class Out>
std::optional<Value> valueAt(IJSONObject& json, std::u16string_view key,
                             HRESULT (IJSONObject::*get)(BSTR, Out*, VARIANT_BOOL*) noexcept) {
  Value value{};
  // Plain values are filled in place, while strings and references hand out their own address for
  // the result.
  Out* out = nullptr;
  if constexpr (std::is_same_v<Value, Out>)
    out = &value;
  else
    out = value.out();
  VARIANT_BOOL found = VARIANT_FALSE;
  // A failed call and a value reported as not found have the same outcome, so callers need to
  // handle only one kind of absence.
  if (!hasValue((json.*get)(BString(key), out, &found)) || !found) return std::nullopt;
  return value;
}

Ref<IJSONArray> arrayAt(IJSONObject& json, std::u16string_view key) {
  return valueAt<Ref<IJSONArray>>(json, key, &IJSONObject::TryGetAsArray).value_or(nullptr);
}

// A missing key leaves the member as it was, unlike the numbers, which become 0, and the arrays,
// which become null.
void readString(IJSONObject& json, const Row& row, std::u16string& member) {
  if (const auto text = valueAt<BString>(json, row.key, &IJSONObject::TryGetAsString)) member = text->view();
  // The second spelling is tried only while the member is still empty and the row allows it. For
  // "licenseInfo" that is "licenseinfo". An empty string under the first key also leads here.
  if (!member.empty() || !(row.keyOptions & OrLowerCase)) return;
  if (const auto text = valueAt<BString>(json, MakeLower(row.key), &IJSONObject::TryGetAsString)) member = text->view();
}

// Returns null unless every element is a string.
Ref<IStringArray> stringsIn(const Ref<IJSONArray>& array) {
  if (!array) return nullptr;
  std::vector<BString> strings;
  for (int32_t i = 0, count = ask(*array, &IJSONArray::get_Count); i < count; ++i) {
    BString text;
    VARIANT_BOOL found = VARIANT_FALSE;
    // One element of another type rejects the whole array: ["a",1] gives null, not a list of one.
    // Empty strings are merely skipped.
    if (!hasValue(array->GetAsString(i, text.out(), &found)) || !found) return nullptr;
    if (!text.empty()) strings.push_back(std::move(text));
  }
  return stringArrayOf(strings);
}

bool isPair(const Ref<IJSONArray>& array) { return array && ask(*array, &IJSONArray::get_Count) == 2; }

// The result is empty unless the array holds two pairs of numbers.
WKSEnvelope boundsIn(const Ref<IJSONArray>& corners) {
  WKSEnvelope bounds;
  // Maps the position in JSON to a field: the first index is the corner, the second the axis. The
  // number at [1][0] is therefore XMax.
  double* const coordinates[2][2] = {{&bounds.XMin, &bounds.YMin}, {&bounds.XMax, &bounds.YMax}};
  if (!isPair(corners)) return bounds;
  for (const int32_t i : {0, 1}) {
    Ref<IJSONArray> corner;
    if (!hasValue(corners->GetAsArray(i, corner.out())) || !isPair(corner)) break;
    for (const int32_t axis : {0, 1})
      if (Variant value; hasValue(corner->GetValue(axis, value.out())))
        withNumber(value, [&](auto number) { *coordinates[i][axis] = static_cast<double>(number); });
  }
  return bounds;
}

}  // namespace

Ref<IJSONObject> jsonOf(const Members& item) {
  // The Exchange supplies the summary and the thumbnail reference, which an item does not store as
  // strings.
  const Exchange content = exchangeOf(item);
  Ref<IJSONObject> json;
  check(create(CLSID_JSONObject, json));
  // The rows come in the order of their key places, so the culture is first. IfSet has no effect
  // here: empty strings are written as well. A row added to JSON needs a handler for its type both
  // here and in readJson.
  for (const Row& row : rowsWithKey(Json)) {
    const BString key(row.key);
    withMember(content, row,
               Overloaded{[&](const std::u16string& text) { check(json->PutString(key, BString(text))); },
                          [&](double number) { check(json->PutDouble(key, number)); },
                          [&](const Ref<IStringArray>& strings) { putStrings(*json, key, strings.get()); },
                          [&](const Ref<IEnvelope>& extent) { putBounds(*json, key, boundsOf(extent)); }});
  }
  return json;
}

void readJson(Members& item, IJSONObject& json) {
  // Starts as a plain copy, not through exchangeOf. The summary and the thumbnail reference are
  // thus empty unless the JSON has them, and an old snippet cannot pass for a new summary.
  Exchange content{item};
  // What a missing key does depends on the type: the keywords and tags are cleared, while the
  // extent is kept, because setBounds ignores empty bounds.
  for (const Row& row : rowsWithKey(Json))
    withMember(content, row,
               Overloaded{[&](std::u16string& member) { readString(json, row, member); },
                          [&](double& member) {
                            member = valueAt<double>(json, row.key, &IJSONObject::TryGetAsDouble).value_or(0);
                          },
                          [&](Ref<IStringArray>& member) { member = stringsIn(arrayAt(json, row.key)); },
                          [&](Ref<IEnvelope>& member) { setBounds(member, boundsIn(arrayAt(json, row.key))); }});
  // The summary is only a fallback. It is used when neither the JSON nor the item had a snippet.
  if (content.snippet.empty()) content.snippet = content.summary;
  // The item changes only here, after every key has been read without an exception.
  takeMembers(item, std::move(content));
}

}  // namespace vorn::items
