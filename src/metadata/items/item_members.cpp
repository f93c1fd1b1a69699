/*
 * Converts an item between its live objects and the strings that its external forms can carry.
 * Writing starts with exchangeOf, which copies the item; describeObjects then turns the spatial
 * reference and the properties into text, and describeWholeObjects adds as XML what that text
 * would lose. Reading goes the other way on an Exchange, and takeMembers moves the result into the
 * item as the last step. The two describe functions have to run in that order, and so do the two
 * restore functions, because the second of each pair builds on the strings or objects of the
 * first.
 */
#include "metadata/items/item_members.h"

#include <unicode/locid.h>

#include <vorn/persistence.h>

#include "core/text/string_arrays.h"
#include "framework/cloning/cloning.h"
#include "framework/text/delimited_list.h"
#include "framework/text/prefix.h"
#include "framework/text/text.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/system/locale.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"

namespace vorn::items {
namespace {

// Returns "name; code; definition", or an empty string if the spatial reference cannot be described.
std::u16string describeSpatialReference(const Members& item) {
  const auto exporter = query<ISpatialReferenceText>(item.spatialReference);
  uint32_t code = 0;
  BString definition;
  if (!exporter || !hasValue(item.spatialReference->get_FactoryCode(&code)) ||
      !hasValue(exporter->ExportToText(definition.out(), nullptr)))
    return {};
  // The item's own text takes precedence over the object's name. For a text "A", the code 4326 and
  // a definition D the result is "A; 4326; D".
  const std::u16string name =
      item.spatialReferenceText.empty() ? spatialReferenceNameOf(item) : item.spatialReferenceText;
  return name + u"; " + toUtf16(std::to_string(code)) + u"; " + definition.str();
}

void restoreSpatialReference(Exchange& item) {
  const std::u16string& text = item.referenceDescription;
  // Text without this separator is taken to be just a name. It is kept as text, and no object is
  // created.
  if (text.find(u"; ") == text.npos) {
    if (!text.empty()) item.spatialReferenceText = text;
    return;
  }
  // Only the second field, the code, is used to rebuild the object. The name and the definition
  // are not read back.
  const std::u16string_view digits = DelimitedList(text, u';')[1];
  const auto code = leadingNumber<int32_t>(digits);
  // leadingNumber stops at the first character that does not fit, so "4326abc" would pass as 4326.
  // The check of the characters rejects it. A code of 0 also stands for a field without a number.
  if (code == 0 || digits.find_first_not_of(u"0123456789,-.") != digits.npos) return;
  Ref<ISpatialReferenceMaker> maker;
  check(create(CLSID_SpatialReferenceFactory, maker));
  // An unknown code leaves the item without a spatial reference. The rest of the item is still of use.
  if (!hasValue(maker->CreateFromCode(code, item.spatialReference.out()))) check(SetErrorInfo(0, nullptr));
}

// The description holds neither the tolerances nor the resolution.
bool isHeldByDescription(const Exchange& item) {
  // Tries the round trip on an otherwise empty Exchange and compares the outcome with the real
  // object. The description has to be filled in already, which describeObjects does.
  Exchange restored;
  restored.referenceDescription = item.referenceDescription;
  restoreSpatialReference(restored);
  return equalObjects(restored.spatialReference.get(), item.spatialReference.get());
}

std::u16string propertyText(const VARIANT& value) {
  if (value.vt == VT_BSTR) return std::u16string(view(value.bstrVal));
  // Values of other types, such as objects, and dates out of range give an empty text. The
  // property is still listed under its name.
  const bool hasText = isWhole(value.vt) || value.vt == VT_R4 || value.vt == VT_R8 || value.vt == VT_BOOL ||
                       (value.vt == VT_DATE && isDate(value.date));
  std::string text;
  if (hasText) appendValue(text, value);
  return toUtf16(text);
}

struct PropertyText {
  // The lists cannot escape a comma, and a reader drops all properties if the two lists differ in length.
  bool canBeListed() const noexcept { return name.find(u',') == name.npos && value.find(u',') == value.npos; }

  std::u16string name, value;
};

std::vector<PropertyText> propertyTextsOf(const Members& item) {
  // The count is asked first, so an item without properties gives an empty list and
  // GetAllProperties is not called.
  if (!item.properties || ask(*item.properties, &IPropertySet::get_Count) < 1) return {};
  Variant nameArray, valueArray;
  check(item.properties->GetAllProperties(nameArray.out(), valueArray.out()));
  const auto names = elementsOf<BSTR>(nameArray);
  const auto values = elementsOf<VARIANT>(valueArray);
  std::vector<PropertyText> texts;
  // The shorter array sets the limit, so a name without a value, or the reverse, is not read past
  // the end.
  for (size_t i = 0; i < std::min(names.size(), values.size()); ++i)
    texts.push_back({std::u16string(view(names[i])), propertyText(values[i])});
  return texts;
}

// Appends to both strings in step, so they have to be empty at the start. Properties A=1, B="x,y"
// and C=3 give "A,C" and "1,3". The separator changes only after a property has been written, so a
// skipped first one leaves no leading comma.
void describeProperties(Exchange& item) {
  const char16_t* separator = u"";
  for (const PropertyText& property : propertyTextsOf(item)) {
    if (!property.canBeListed()) continue;
    item.propertyNames.append(separator) += property.name;
    item.propertyValues.append(separator) += property.value;
    separator = u",";
  }
}

void restoreProperties(Exchange& item) {
  const auto names = DelimitedList(item.propertyNames), values = DelimitedList(item.propertyValues);
  // Names and values are matched by position alone, so lists of different lengths are ignored as a
  // whole. The existing properties then stay.
  if (names.empty() || names.size() != values.size()) return;
  check(create(CLSID_PropertySet, item.properties));
  for (size_t i = 0; i < names.size(); ++i) {
    const Variant value(values[i]);
    // An empty name is skipped, but its position still counts, which keeps the later pairs
    // aligned.
    if (!names[i].empty()) check(item.properties->SetProperty(BString(names[i]), &value));
  }
}

// Joins the tags into one string, splits it again and compares. A tag that the splitting would
// break up makes the two lists differ.
bool isHeldByStrings(const Ref<IStringArray>& tags) {
  const auto restored = FdaCoreUtil::StringToStringArray(FdaCoreUtil::StringArrayToString(tags.get()));
  return stringsOf(restored.get()) == stringsOf(tags.get());
}

}  // namespace

std::vector<Row> rowsWithKey(Row::Option forms) {
  std::vector<Row> rows;
  std::ranges::copy_if(kRows, std::back_inserter(rows), [&](const Row& row) { return row.keyOptions & forms; });
  // The table is in the order of the XML elements, so the rows have to be sorted for the forms
  // with keys. Two rows share the key "spatialReference", one for JSON and one for the documents,
  // so asking for both forms at once would return the key twice.
  std::ranges::sort(rows, {}, &Row::keyPlace);
  return rows;
}

VARIANT_BOOL flagOf(std::u16string_view text) noexcept { return flag(wcsicmp(text, u"true") == 0); }

// The result points into the item's title or name, so it must not outlive the item or a change to
// either string.
std::u16string_view titleOf(const Members& item) noexcept {
  if (!item.title.empty()) return item.title;
  const std::u16string_view name = item.name;
  const size_t dot = name.rfind(u'.');
  // A dot counts only with text on both sides. With a type ID that starts with "egdb_",
  // "gis.owner.Roads" gives "Roads", while "Roads." and ".Roads" stay whole.
  const bool isQualified = dot != name.npos && dot > 0 && dot + 1 < name.size();
  return isQualified && startsWithIgnoringCase(item.typeId, u"egdb_") ? name.substr(dot + 1) : name;
}

void completeCulture(Members& item) {
  if (!item.culture.empty()) return;
  icu::Locale locale(Locale::of(LOCALE_USER_DEFAULT).name().c_str());
  UErrorCode status = U_ZERO_ERROR;
  locale.addLikelySubtags(status);  // supplies a missing country
  // Joins only the language and the country. A locale "en" is expanded with the likely script and
  // country, and the result is "en-US".
  item.culture = toUtf16(std::string(locale.getLanguage()) + '-' + locale.getCountry());
}

std::u16string spatialReferenceNameOf(const Members& item) {
  return item.spatialReference ? ask(*item.spatialReference, &ISpatialReference::get_Name).str() : u"";
}

std::optional<WKSEnvelope> boundsOf(const Ref<IEnvelope>& extent) {
  const WKSEnvelope bounds = extent ? ask(*extent, &IEnvelope::QueryWKSCoords) : WKSEnvelope();
  return bounds.IsEmpty() ? std::nullopt : std::optional(bounds);
}

void setBounds(Ref<IEnvelope>& extent, const WKSEnvelope& bounds) {
  Ref<IEnvelope> envelope;
  // The old envelope is not modified, because an Exchange shares it with the item it was copied
  // from. Changing it in place would alter the item before the read has succeeded.
  check(create(CLSID_Envelope, envelope));
  if (!bounds.IsEmpty() && hasValue(envelope->PutWKSCoords(&bounds))) extent = envelope;
}

Exchange exchangeOf(const Members& item) {
  Exchange copy{item};
  copy.summary = item.snippet;
  if (item.thumbnail) copy.thumbnailReference = ask(*item.thumbnail, &IThumbnailInfo::get_URL).view();
  return copy;
}

void takeMembers(Members& item, Exchange&& content) {
  // This changes the thumbnail object, which the item may share, but comes before the move: if it
  // throws, the members of the item are not replaced.
  if (content.thumbnail && !content.thumbnailReference.empty())
    check(content.thumbnail->put_URL(BString(content.thumbnailReference)));
  // Only the Members part is assigned. The additional strings of the Exchange are dropped.
  item = std::move(content);  // copying could fail halfway
}

bool canListAllProperties(const Members& item) {
  return std::ranges::all_of(propertyTextsOf(item), &PropertyText::canBeListed);
}

void describeObjects(Exchange& item) {
  item.referenceDescription = describeSpatialReference(item);
  describeProperties(item);
}

void restoreObjects(Exchange& item) {
  restoreSpatialReference(item);
  restoreProperties(item);
}

void describeWholeObjects(Exchange& item) {
  Ref<IPropertySet> objects;
  check(create(CLSID_PropertySet, objects));
  const auto add = [&](const char16_t* name, const auto& member) {
    // A null member is not added, so reading leaves that member as the strings restored it.
    const Variant value(member);
    if (member) check(objects->SetProperty(BString(name), &value));
  };
  // Tags and the spatial reference are added only if their text forms lose something. The other
  // three are added whenever they exist; the property lists, for one, do not record the types of
  // the values.
  if (!isHeldByStrings(item.tags)) add(u"Tags", item.tags);
  if (!isHeldByDescription(item)) add(u"SpatialReference", item.spatialReference);
  add(u"TypeInfo", item.typeInfo);
  add(u"DocumentationInfo", item.documentation);
  add(u"ItemProperties", item.properties);
  std::string xml;
  // With no objects the text stays empty, and the document leaves out the key.
  if (ask(*objects, &IPropertySet::get_Count) > 0) check(saveXml(objects.get(), u"Objects", nullptr, xml));
  item.objects = toUtf16(xml);
}

void restoreWholeObjects(Exchange& item) {
  if (item.objects.empty()) return;
  Ref<IUnknown> loaded;
  // An object may be of a host's class that this program does not have. The rest of the item is still of use.
  const HRESULT result = loadXml(toUtf8(item.objects), nullptr, loaded);
  if (result == REGDB_E_CLASSNOTREG) return check(SetErrorInfo(0, nullptr));
  check(result);
  const auto objects = queryOrThrow<IPropertySet>(loaded);
  // A name that is not in the set leaves the value empty and the member untouched. An object that
  // is found replaces the one made from the strings, so restoreObjects has to run earlier. The
  // names have to match those in describeWholeObjects.
  const auto restore = [&]<class I>(const char16_t* name, Ref<I>& member) {
    Variant value;
    static_cast<void>(objects->GetProperty(BString(name), value.out()));
    if (const auto object = objectIn<I>(value)) member = object;
  };
  restore(u"Tags", item.tags);
  restore(u"SpatialReference", item.spatialReference);
  restore(u"TypeInfo", item.typeInfo);
  restore(u"DocumentationInfo", item.documentation);
  restore(u"ItemProperties", item.properties);
}

}  // namespace vorn::items
