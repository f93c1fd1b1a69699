// Writes facts below one element of a metadata document, from tables of paths and getters. The functions throw on a
// failure. Paths consist only of names.
//
//   const Property<IField> kProperties[] = {{"attalias", &IField::get_AliasName},
//                                           {"attrtype", &IField::get_Type, kFieldTypes}};
//   attribute.write(kProperties, field);
#pragma once

#include <functional>
#include <map>
#include <string>

#include "core/metadata/sync_writer.h"
#include "core/persistence/named_values.h"
#include "platform/answer.h"

namespace vorn::fgdc {

// The text of a value. None of these depends on the locale.
inline std::u16string textOf(const BString& text) { return text.str(); }
inline std::u16string textOf(VARIANT_BOOL value) { return value ? u"TRUE" : u"FALSE"; }
std::u16string textOf(int64_t number);
inline std::u16string textOf(int32_t number) { return textOf(int64_t{number}); }
std::u16string textOf(double number, int decimals = 6);
// Converts any value as SetPropertyX does.
std::u16string textOf(const VARIANT& value);

// Returns an empty string for a code that is not listed.
std::u16string_view nameOrEmpty(NamedValues names, int32_t code);

// One row of a table: an element, and the getter of Source that gives its text.
template <class Source>
struct Property {
  template <class I, class T>
  Property(std::string_view path, HRESULT (I::*getter)(T*) noexcept, vornXmlWriteMode mode = vornXmlAddOrReplace)
      : path(path), read([getter](Source& source) { return textOf(ask(source, getter)); }), mode(mode) {}
  // For a getter that returns a code.
  template <class I, class T>
  Property(std::string_view path, HRESULT (I::*getter)(T*) noexcept, NamedValues names)
      : path(path), read([=](Source& source) { return std::u16string(nameOrEmpty(names, ask(source, getter))); }) {}

  std::string_view path;
  std::function<std::u16string(Source&)> read;
  vornXmlWriteMode mode = vornXmlAddOrReplace;
};

// A non-owning reference to an element. Every write follows the Sync rule.
class Section {
 public:
  Section(const SyncWriter& document, XmlNode element) noexcept : document_(&document), element_(element) {}

  XmlNode element() const noexcept { return element_; }
  // Returns the section of another element of the same document.
  Section at(XmlNode element) const noexcept { return {*document_, element}; }
  // Returns the first element at the path, and creates it if there is none.
  Section part(std::string_view path) const;
  // Returns the element `name` with this index below the path. It is created if the index is one past the last; any
  // other index without an element throws E_FAIL.
  Section item(std::string_view path, std::string_view name, int32_t index) const;

  void write(std::string_view path, std::u16string_view text, vornXmlWriteMode mode = vornXmlAddOrReplace) const {
    document_->write(element_, path, text, mode);
  }
  template <class Source, size_t N>
  void write(const Property<Source> (&properties)[N], std::type_identity_t<Source>& source) const {
    for (const auto& property : properties) write(property.path, property.read(source), property.mode);
  }
  // Writes an entry of a code list, which is kept in an attribute.
  void writeCode(std::string_view path, std::u16string_view code, std::string_view attribute = "value") const {
    FdaCoreUtil::UpdateAttributeX(*document_, element_, path, attribute, code);
  }
  // Sets the element's attribute "Name", whoever wrote it.
  void setName(std::u16string_view name) const;

  // Removes the elements at the path, including what a person wrote.
  void remove(std::string_view path) const;
  // Removes the synchronized facts at and below the path, and the elements on the path that this leaves empty.
  // Keeps what a person wrote.
  void withdraw(std::string_view path) const;

 private:
  const SyncWriter* document_;
  XmlNode element_;
};

// Visits the children of one name in order, and adds children when they run out.
class Series {
 public:
  Series(const Section& parent, std::string_view name) noexcept
      : parent_(parent), name_(name), next_(parent.element().child(name)) {}

  Section next();
  // Withdraws the facts of the children that were not visited: they describe what no longer exists.
  void finish();

 private:
  const Section parent_;
  const std::string_view name_;
  XmlNode next_;
};

// The children that identify the entry of a subtype, and the entry of a field in it.
inline constexpr std::string_view kSubtypeKey = "stcode", kSubtypeFieldKey = "stfldnm";

// Like Series, but finds each child by the text of its key, ignoring case, so that what a person wrote in it stays with
// its subject. A child without a key was added by a person, and is left alone.
class KeyedSeries {
 public:
  KeyedSeries(const Section& parent, std::string_view name, std::string_view keyName);

  // A missing child is added after the one returned before. The caller writes its key.
  Section next(std::u16string_view key);
  void finish();

 private:
  const Section parent_;
  const std::string_view name_;
  std::multimap<std::u16string, XmlNode> unvisited_;
  XmlNode last_;
};

}  // namespace vorn::fgdc
