// The item information document, as a file and as the text that the catalog stores.
#include "core/text/string_arrays.h"
#include "framework/text/prefix.h"
#include "framework/text/text.h"
#include "metadata/items/item_forms.h"
#include "platform/or_throw.h"
#include "platform/overloaded.h"
#include "platform/values/variant.h"

namespace vorn::items {
namespace {

constexpr char16_t kKeywordElement[] = u"typekeyword";
// Writer and reader both go through this table, so the names and members of an extent stay paired
// in either direction.
constexpr std::pair<const char16_t*, double WKSEnvelope::*> kCoordinates[] = {{u"xmin", &WKSEnvelope::XMin},
                                                                              {u"ymin", &WKSEnvelope::YMin},
                                                                              {u"xmax", &WKSEnvelope::XMax},
                                                                              {u"ymax", &WKSEnvelope::YMax}};

// Writes one item into a stream made in the constructor. write() returns that same stream, so an
// object serves a single call; a second one would add to the first document.
class ItemWriter {
 public:
  ItemWriter() {
    check(create(CLSID_XMLStream, document_));
    check(create(CLSID_XMLWriter, writer_));
    check(writer_->SetStream(queryOrThrow<IStream>(document_).get()));
  }

  Ref<IXMLStream> write(const Exchange& item, Row::Option form) {
    if (form == File) {
      check(writer_->WriteDeclaration());
      check(writer_->WriteLineBreak());
    }
    Ref<IXMLAttributes> attributes;
    check(create(CLSID_XMLAttributes, attributes));
    check(attributes->AddAttribute(BString(u"culture"), nullptr, BString(item.culture)));
    start(u"VORN_ItemInformation", attributes.get());
    check(writer_->WriteLineBreak());
    constexpr std::u16string_view kPortal = u"portal_";
    // The size test asks for something after the prefix: "portal_" alone has 7 characters and does
    // not count, while "Portal_Map" does.
    const bool isPortalItem = item.typeId.size() > kPortal.size() && startsWithIgnoringCase(item.typeId, kPortal);
    // The file form takes each of its rows. The text form drops the rows marked IfPortalItem
    // unless the item is one.
    for (const Row& row : rowsWithKey(form))
      if (form == File || isPortalItem || !(row.keyOptions & IfPortalItem)) writeMember(item, row);
    end();
    // Has to precede the return, since the caller reads the stream while the writer may still hold
    // text.
    check(writer_->Flush());
    return document_;
  }

 private:
  void writeMember(const Exchange& item, const Row& row) {
    // withMember picks the function by the type of the member, so a member of a new type needs one
    // here and in readMember. An empty text is still written, as an empty element, unless the row
    // has IfSet.
    withMember(item, row,
               Overloaded{[&](const std::u16string& text) {
                            if (!text.empty() || !(row.keyOptions & IfSet)) element(row.key, text);
                          },
                          [&](VARIANT_BOOL value) { element(row.key, value == VARIANT_TRUE ? u"true" : u"false"); },
                          [&](double number) { element(row.key, textOf(number)); },
                          [&](int64_t size) {
                            // A size of 0 or less gets no element, so on reading the member keeps
                            // its value.
                            if (size > 0) element(row.key, toUtf16(std::to_string(size)));
                          },
                          [&](const Variant& time) {
                            start(row.key);
                            // Written as a typed value and not as text, because readMember takes
                            // it back with get_Value.
                            check(writer_->WriteValue(&time));
                            end();
                          },
                          [&](const Ref<IStringArray>& array) {
                            if (row.keyOptions & Nested) return writeKeywords(row.key, stringsOf(array.get()));
                            element(row.key, FdaCoreUtil::StringArrayToString(array.get()));
                          },
                          [&](const Ref<IEnvelope>& extent) { writeExtent(row.key, boundsOf(extent)); }});
  }
  void writeKeywords(const char16_t* name, const std::vector<std::u16string>& keywords) {
    if (keywords.empty()) return;
    start(name);
    for (const std::u16string& keyword : keywords) element(kKeywordElement, keyword);
    end();
  }
  void writeExtent(const char16_t* name, const std::optional<WKSEnvelope>& bounds) {
    start(name);
    for (const auto& [child, coordinate] : kCoordinates) element(child, bounds ? textOf(*bounds.*coordinate) : u"");
    end();
  }

  static std::u16string textOf(double number) {
    Variant value(number);
    check(convertValue(&value, &value, VT_BSTR));
    return std::u16string(view(value.bstrVal));
  }
  void element(const char16_t* name, std::u16string_view text) {
    start(name);
    check(writer_->WriteText(BString(text)));
    end();
  }
  void start(const char16_t* name, IXMLAttributes* attributes = nullptr) {
    check(writer_->StartElement(BString(name), nullptr, attributes, nullptr, VARIANT_FALSE));
  }
  void end() {
    check(writer_->EndElement());
    check(writer_->WriteLineBreak());
  }

  Ref<IXMLStream> document_;
  Ref<IXMLWriter> writer_;
};

// Reads a document of either form into an Exchange. Apart from the culture, only members with an
// element in the document change, and elements find their row by name, ignoring case, whatever
// their order.
class ItemReader {
 public:
  explicit ItemReader(IXMLStream& document) {
    check(create(CLSID_XMLReader, reader_));
    check(reader_->SetStream(queryOrThrow<IStream>(&document).get()));
  }

  void read(Exchange& item) {
    // ItemWriter gives the root one attribute, the culture, so it is taken by position and its
    // name is not compared. Without an attribute the culture stays as it was.
    if (ask(*reader_, &IXMLReader::get_AttributeCount) > 0) {
      BString name, culture;
      check(reader_->GetAttribute(0, name.out(), culture.out()));
      item.culture = culture.view();
    }
    const std::vector<Row> rows = rowsWithKey(Documents);
    forEachChild([&](std::u16string_view name) {
      const auto row = std::ranges::find_if(rows, [&](const Row& each) { return wcsicmp(each.key, name) == 0; });
      // An unknown element is passed over, children included, because forEachChild moves on to the
      // next sibling.
      if (row != rows.end()) readMember(item, *row);
    });
    check(reader_->NextElement());  // fails if the document is damaged after its root
  }

 private:
  void readMember(Exchange& item, const Row& row) {
    withMember(item, row,
               Overloaded{[&](std::u16string& member) { member = text(); },
                          [&](VARIANT_BOOL& member) { member = flagOf(text()); },
                          [&](double& member) { readNumber(member); }, [&](int64_t& member) { readNumber(member); },
                          [&](Variant& member) {
                            // A time that does not match its type is skipped. Malformed XML fails the next move.
                            if (Variant time; hasValue(reader_->get_Value(time.out()))) member = std::move(time);
                          },
                          [&](Ref<IStringArray>& member) {
                            member =
                                row.keyOptions & Nested ? readKeywords() : FdaCoreUtil::StringToStringArray(text());
                          },
                          [&](Ref<IEnvelope>& member) { setBounds(member, readBounds()); }});
  }
  Ref<IStringArray> readKeywords() {
    std::vector<BString> keywords;
    forEachChild([&](std::u16string_view name) {
      if (wcsicmp(name, kKeywordElement) == 0) keywords.push_back(text());
    });
    return stringArrayOf(keywords);
  }
  WKSEnvelope readBounds() {
    WKSEnvelope bounds;
    forEachChild([&](std::u16string_view name) {
      for (const auto& [child, coordinate] : kCoordinates)
        if (wcsicmp(name, child) == 0) readNumber(bounds.*coordinate);
    });
    return bounds;
  }
  template <class T>
  void readNumber(T& number) {
    // Empty text keeps the number as it was, instead of turning it into 0.
    if (const std::u16string digits = text(); !digits.empty()) number = leadingNumber<T>(digits);
  }

  std::u16string text() { return ask(*reader_, &IXMLReader::get_Text).str(); }
  template <class Action>
  void forEachChild(Action&& action) {
    // The action is called with the reader on the child and must leave it there, since NextElement
    // steps on from that position. The nested loops for keywords and extents meet this by leaving
    // the element they entered. The local name lives until the action returns.
    for (check(reader_->EnterElement()); ask(*reader_, &IXMLReader::get_HasElement); check(reader_->NextElement()))
      action(ask(*reader_, &IXMLReader::get_LocalName).view());
    check(reader_->LeaveElement());
  }

  Ref<IXMLReader> reader_;
};

Exchange documentContent(const Members& item, std::u16string_view thumbnailReference) {
  Exchange content = exchangeOf(item);
  content.title = titleOf(item);
  // An empty reference keeps the one that exchangeOf gave.
  if (!thumbnailReference.empty()) content.thumbnailReference = thumbnailReference;
  return content;
}

}  // namespace

Ref<IXMLStream> fileDocumentOf(const Members& item, std::u16string_view thumbnailReference) {
  Exchange content = documentContent(item, thumbnailReference);
  content.referenceDescription = spatialReferenceNameOf(item);
  return ItemWriter().write(content, File);
}

Ref<IXMLStream> textDocumentOf(const Members& item, std::u16string_view thumbnailReference) {
  Exchange content = documentContent(item, thumbnailReference);
  // These two steps have their counterparts in readDocument, and come before write(), which puts
  // out only what the content holds by then.
  describeObjects(content);
  describeWholeObjects(content);
  return ItemWriter().write(content, Text);
}

std::u16string readDocument(Members& item, IXMLStream& document) {
  // Starts from the item, so what the document leaves out keeps its value.
  Exchange content{item};
  ItemReader(document).read(content);
  // Restoring needs what read() has filled in, and takeMembers comes last, so damaged XML throws
  // before the item takes over the members.
  restoreObjects(content);
  restoreWholeObjects(content);
  // Copied out before the content is moved from.
  std::u16string thumbnailReference = content.thumbnailReference;
  takeMembers(item, std::move(content));
  return thumbnailReference;
}

}  // namespace vorn::items
