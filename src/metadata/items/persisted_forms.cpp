// Builds the stream form and the XML form of an item from the member table.
#include <array>

#include "framework/text/value_text.h"
#include "metadata/items/item_forms.h"
#include "platform/overloaded.h"

namespace vorn::items {
namespace {

using StreamItem = StreamForm<Members>::Item;
using XmlElementForm = DocumentForm<Members>::Element;

// A row whose streamPlace is 0 is not streamed. The count is a constant because it sizes an array
// and an index sequence below.
constexpr size_t kStreamedCount = std::ranges::count_if(kRows, &Row::streamPlace);

template <class T>
StreamItem streamItemOf(T Members::*member) {
  return member;
}
// Being no template, this overload wins over the one above for VARIANT_BOOL members. Flags
// therefore travel as the text "true" or "false", not as a 16-bit number.
StreamItem streamItemOf(VARIANT_BOOL Members::*member) {
  return {[member](const Members& item, IStream* stream) {
            return write(stream, std::u16string_view(item.*member == VARIANT_TRUE ? u"true" : u"false"));
          },
          [member](Members& item, IStream* stream) {
            std::u16string text;
            RETURN_IF_FAILED(read(stream, text));
            return store(item.*member, flagOf(text));
          }};
}

// The types to create for elements that name none.
constexpr auto xmlTypeOf(IStringArray*) { return u"ArrayOfString"; }
constexpr auto xmlTypeOf(IEnvelope*) { return u"Envelope"; }
constexpr auto xmlTypeOf(ISpatialReference*) { return u"SpatialReference"; }
constexpr auto xmlTypeOf(IThumbnailInfo*) { return u"ThumbnailInfo"; }
constexpr auto xmlTypeOf(IDocumentationInfo*) { return u"DocumentationInfo"; }
constexpr auto xmlTypeOf(IPropertySet*) { return u"PropertySet"; }

template <class T>
XmlElementForm xmlElementOf(const char16_t* name, T Members::*member) {
  return {name, nullptr, member};
}
template <class I>
XmlElementForm xmlElementOf(const char16_t* name, Ref<I> Members::*member) {
  // The null pointer only selects an xmlTypeOf overload by its type. A member with a new interface
  // needs an overload there, or this does not compile.
  return {name, nullptr, xmlTypeOf(static_cast<I*>(nullptr)), member};
}
// The number passes through the document as decimal text, so 1500 is written as "1500".
XmlElementForm xmlElementOf(const char16_t* name, int64_t Members::*member) {
  return {name, nullptr,
          [member](const Members& item, const DocumentPlace& place, const ElementName& element) {
            return place.put(element, toUtf16(std::to_string(item.*member)));
          },
          [member](Members& item, const DocumentPlace& place, const ElementName& element) {
            BString text;
            bool found = false;
            RETURN_IF_FAILED(place.get(element, text, found));
            return guard([&] { item.*member = leadingNumber<int64_t>(text.view()); });
          }};
}
// A time that is a string is not written, and one that cannot be read is skipped.
XmlElementForm xmlElementOf(const char16_t* name, Variant Members::*member) {
  return {name, nullptr,
          [member](const Members& item, const DocumentPlace& place, const ElementName& element) {
            const Variant& time = item.*member;
            // A double counts as a date too. It is read back through Variant::ofDate, like any
            // other time.
            if (time.vt != VT_DATE && time.vt != VT_R8) return S_OK;
            return place.xml()->AddDate(element.xml, time.vt == VT_DATE ? time.date : time.dblVal);
          },
          [member](Members& item, const DocumentPlace& place, const ElementName& element) {
            int32_t index = 0;
            double date = 0;
            if (place.xml()->Find(element.xml, &index) == S_OK && hasValue(place.xml()->GetDate(index, &date)))
              item.*member = Variant::ofDate(date);
            return S_OK;
          }};
}

// Tells whether a member differs from its default, so 0, an empty string, VARIANT_FALSE and a null
// reference all count as not set. A Variant is asked for null instead.
template <class T>
bool isSet(const T& value) {
  if constexpr (std::is_same_v<T, Variant>)
    return !value.isNull();
  else
    return value != T();
}

// Calls `make` with the row's member pointer. The strings of an Exchange are in neither form.
template <class Result, class Make>
Result fromMember(const Row& row, Make make) {
  // A row for a string of an Exchange must have neither a streamPlace nor an element name, or
  // building the form throws.
  return std::visit(Overloaded{[&]<class T>(T Members::*member) -> Result { return make(member); },
                               [](std::u16string Exchange::*) -> Result { throw std::logic_error("not persisted"); }},
                    row.member);
}

// The hundreds of streamPlace are the stream version that introduced the member, and the rest
// orders it within that version. For example, 203 / 100 gives version 2, and 203 sorts after 201
// and before 300.
StreamItem streamItemOf(const Row& row) {
  return fromMember<StreamItem>(row, [](auto member) { return streamItemOf(member); })
      .since(static_cast<int16_t>(row.streamPlace / 100));
}

XmlElementForm xmlElementOf(const Row& row) {
  return fromMember<XmlElementForm>(row, [&](auto member) {
    // The condition outlives this call because the form keeps it, so it captures the member
    // pointer and the options by value, not the row.
    return xmlElementOf(row.element, member)
        .when([member, options = row.elementOptions](const Members& item, const DocumentPlace& place) {
          constexpr int32_t kRelease10 = 4;
          // Only document version 4 leaves such an element out; earlier and later ones still get
          // it, subject to the next test.
          if (options & NotInXml10 && place.documentVersion() == kRelease10) return false;
          return !(options & IfSet) || isSet(item.*member);
        });
  });
}

}  // namespace

StreamForm<Members> streamForm() {
  return []<size_t... I>(std::index_sequence<I...>) {
    std::array<Row, kStreamedCount> rows{};
    std::ranges::copy_if(kRows, rows.begin(), &Row::streamPlace);
    // Sorting makes the stream independent of the table's order, so rows may move in kRows but
    // their streamPlace values must not change. The values must also be distinct, since this sort
    // does not keep the order of equal ones.
    std::ranges::sort(rows, {}, &Row::streamPlace);
    // Pairs each document version with the stream version to write: document 6 gets version 3, for
    // instance, and documents before 4 get the invalid marker.
    return StreamForm<Members>({{.fromDocument = 0, .version = StreamVersions::kWriteInvalidMarker},
                                {.fromDocument = 4, .version = 1},
                                {.fromDocument = 5, .version = 2},
                                {.fromDocument = 6, .version = 3},
                                {.fromDocument = 7, .version = 4}},
                               {streamItemOf(rows[I])...}, 1);
  }
  (std::make_index_sequence<kStreamedCount>());
}

// Unlike the stream, the XML takes its elements in table order, so moving a row in kRows moves its
// element.
DocumentForm<Members> xmlForm() {
  DocumentForm<Members> form = {};
  for (const Row& row : kRows)
    if (row.element) form = DocumentForm<Members>(std::move(form), {xmlElementOf(row)});
  return form;
}

void reset(Members& item) noexcept {
  // The arrays are emptied in place, so anyone else who holds one sees it empty as well. This has
  // to come before the assignment, which drops the item's references to them.
  for (IStringArray* array : {item.tags.get(), item.typeKeywords.get(), item.typeInfo.get()})
    if (array) static_cast<void>(array->RemoveAll());
  // Everything returns to its default except the two scales, which are copied into the new value
  // before it replaces the old one.
  item = {.minScale = item.minScale, .maxScale = item.maxScale};
}

}  // namespace vorn::items
