/*
 * Converts connection properties between a property set and text of the form
 * `name=value;name=value`, with the password encrypted in the text. Writing encrypts the password
 * in a copy of the set and quotes the tokens that need it. Reading takes the text apart token by
 * token into a new set and then decrypts the password there. The quoting and the parsing have to
 * change together, because one must read what the other writes.
 */
#include "core/workspace/connection_properties.h"

#include <optional>

#include "framework/cloning/cloning.h"
#include "framework/crypto/secrets.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

std::optional<Variant> findConnectionProperty(IPropertySet& properties, const char16_t* name) {
  Variant value;
  // Sets differ in the code that they return for a missing property.
  return hasValue(properties.GetProperty(BString(name), value.out())) ? std::optional(std::move(value)) : std::nullopt;
}

void setConnectionProperty(IPropertySet& properties, std::u16string_view name, const Variant& value) {
  check(properties.SetProperty(BString(name), &value));
}

// Empty and null values both become empty text. The text does not record the type of a value, so
// the distinction is lost when it is read back.
std::u16string connectionValueText(const VARIANT& value) {
  if (value.vt == VT_BSTR) return std::u16string(view(value.bstrVal));
  std::string text;
  if (value.vt != VT_EMPTY && value.vt != VT_NULL) appendValue(text, value);
  return toUtf16(text);
}

// Appends a name or a value, in quotes if it would otherwise be read differently.
void appendConnectionToken(std::u16string& text, std::u16string_view token) {
  // Spaces at either end need quotes because takeConnectionToken strips them from an unquoted
  // token.
  if (token.find_first_of(u";=\"") == token.npos && !token.starts_with(u' ') && !token.ends_with(u' ')) {
    text += token;
    return;
  }
  text += u'"';
  // Quotes inside the token are doubled, so `a"b` is written as `"a""b"`.
  for (const char16_t c : token) text.append(c == u'"' ? 2 : 1, c);
  text += u'"';
}

// The message omits the string, which may contain a password.
[[noreturn]] void throwMalformedConnection() { throw Failure(E_INVALIDARG, u"The connection string is malformed."); }

void skipAnyOf(std::u16string_view& text, std::u16string_view characters) {
  // If only these characters are left, the search returns npos, and the minimum limits the removal
  // to the whole text.
  text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
}

// Removes a name or a value, and the spaces around it, from the start of `text`. Without quotes it extends to the
// first of the `delimiters`.
std::u16string takeConnectionToken(std::u16string_view& text, std::u16string_view delimiters) {
  skipAnyOf(text, u" ");
  std::u16string token;
  if (!text.starts_with(u'"')) {
    token = text.substr(0, text.find_first_of(delimiters));
    text.remove_prefix(token.size());
    // For an empty token npos + 1 wraps around to 0, and nothing is erased.
    token.erase(token.find_last_not_of(u' ') + 1);
    return token;
  }
  // Each round takes one quoted part. A quote directly after the closing one stands for a quote
  // character and also opens the next part: `"a""b"` gives `a`, then `a"`, then `a"b`.
  while (text.starts_with(u'"')) {
    const size_t closing = text.find(u'"', 1);
    if (closing == text.npos) throwMalformedConnection();
    token += text.substr(1, closing - 1);
    text.remove_prefix(closing + 1);
    if (text.starts_with(u'"')) token += u'"';
  }
  skipAnyOf(text, u" ");
  return token;
}

}  // namespace

Ref<IPropertySet> copyOfProperties(IPropertySet& properties) {
  const auto copy = query<IPropertySet>(cloneObject(&properties));
  if (!copy) throw Failure(E_FAIL);
  return copy;
}

std::u16string stringProperty(IPropertySet& properties, const char16_t* name) {
  const auto value = findConnectionProperty(properties, name);
  return std::u16string(value && value->vt == VT_BSTR ? view(value->bstrVal) : u"");
}

Ref<IPropertySet> withEncryptedPassword(IPropertySet& properties) {
  const auto password = findConnectionProperty(properties, kPasswordProperty);
  if (!password) return &properties;
  const auto copy = copyOfProperties(properties);
  // Encrypting in a copy leaves the caller's set with the password it had.
  setConnectionProperty(*copy, kPasswordProperty, encryptSecret(*password));
  return copy;
}

void decryptPassword(IPropertySet& properties) {
  if (const auto stored = findConnectionProperty(properties, kPasswordProperty))
    if (const auto password = decryptSecret(*stored)) setConnectionProperty(properties, kPasswordProperty, *password);
}

Ref<IPropertySet> MerivalUtil::ToSqlConnectionProperty(IPropertySet& properties) {
  Ref<IPropertySet> converted = copyOfProperties(properties);
  // A client that is already named is kept.
  if (!findConnectionProperty(*converted, kDatabaseClientProperty))
    setConnectionProperty(*converted, kDatabaseClientProperty, Variant(u"sqlite"));
  return converted;
}

std::u16string toConnectionString(IPropertySet& properties) {
  Variant allNames, allValues;
  check(withEncryptedPassword(properties)->GetAllProperties(&allNames, &allValues));
  const auto names = elementsOf<BSTR>(allNames);
  const auto values = elementsOf<VARIANT>(allValues);
  // Names and values are paired by index, so arrays of different lengths cannot be matched.
  if (names.size() != values.size()) throw Failure(E_UNEXPECTED);
  std::u16string text;
  for (size_t i = 0; i < names.size(); ++i) {
    if (i > 0) text += u';';
    appendConnectionToken(text, view(names[i]));
    text += u'=';
    appendConnectionToken(text, connectionValueText(values[i]));
  }
  return text;
}

Ref<IPropertySet> fromConnectionString(std::u16string_view text) {
  Ref<IPropertySet> properties;
  check(create(CLSID_PropertySet, properties));
  // Semicolons are skipped together with spaces, so empty entries are accepted, as in `A=1;;B=2;`.
  for (skipAnyOf(text, u"; "); !text.empty(); skipAnyOf(text, u"; ")) {
    const std::u16string name = takeConnectionToken(text, u"=;");
    // A name without a value, such as the first entry of `A;B=2`, ends at the semicolon and is
    // refused here.
    if (!text.starts_with(u'=')) throwMalformedConnection();
    text.remove_prefix(1);
    // Only a semicolon ends an unquoted value, so `A=b=c` gives the value `b=c`.
    setConnectionProperty(*properties, name, takeConnectionToken(text, u";"));
    // Text can be left over here only after a quoted value, as in `A="b"c`.
    if (!text.empty() && !text.starts_with(u';')) throwMalformedConnection();
  }
  decryptPassword(*properties);
  return properties;
}

}  // namespace vorn
