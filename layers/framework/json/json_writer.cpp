/*
 * Writes a JSON document call by call into one JsonText and hands it out as a byte array. Values
 * and opening brackets go through `add`, which checks the call against the innermost open bracket
 * and undoes partial output on failure; closing brackets go through `end`. Once the outermost
 * value is complete, further values are refused until Init starts a new document. The output can
 * be fetched only in that complete state.
 */
#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/byte_array.h"

namespace vorn {

class JSONWriter final : public Implements<JSONWriter, IJSONWriter> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_JSONWriter, .name = u"JSONWriter"};

  HRESULT Init() noexcept override {
    // Drops the text and any open brackets. The formatting choice lives in formatted_ as well, so
    // it survives and is applied to the new text.
    text_ = {};
    text_.setFormatted(formatted_);
    return S_OK;
  }
  HRESULT GetOutput(SAFEARRAY** bytes) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes));
    // An open bracket or an empty text means that there is no complete document yet. Fetching does
    // not clear the text, so it can be repeated.
    if (text_.innermost() || text_.str().empty()) return E_UNEXPECTED;
    return guard([&] { *bytes = byteArrayOf(text_.str()).detach().parray; });
  }
  HRESULT get_FormattedOutput(VARIANT_BOOL* formatted) noexcept override { return answer(formatted, formatted_); }
  HRESULT put_FormattedOutput(VARIANT_BOOL formatted) noexcept override {
    formatted_ = formatted != VARIANT_FALSE;
    text_.setFormatted(formatted_);
    return S_OK;
  }

  HRESULT StartObject(BSTR name) noexcept override {
    return add(name, [&] { text_.start('{'); });
  }
  HRESULT EndObject() noexcept override { return end('{'); }
  HRESULT StartArray(BSTR name) noexcept override {
    return add(name, [&] { text_.start('['); });
  }
  HRESULT EndArray() noexcept override { return end('['); }

  HRESULT WriteNull(BSTR name) noexcept override {
    return add(name, [&] { text_.null(); });
  }
  HRESULT WriteString(BSTR name, BSTR value) noexcept override {
    // The conversion runs inside the lambda, so if it throws, the name already written is rolled
    // back too.
    return add(name, [&] { text_.value(toUtf8(view(value))); });
  }
  HRESULT WriteBoolean(BSTR name, VARIANT_BOOL value) noexcept override {
    return add(name, [&] { text_.value(value != VARIANT_FALSE); });
  }
  HRESULT WriteVariant(BSTR name, const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    return add(name, [&] { write(text_, jsonValue(*value)); });
  }
  HRESULT WriteDate(BSTR name, double date, VARIANT_BOOL asNumber) noexcept override {
    return add(name, [&] {
      // As a number, the date becomes milliseconds since 1970: day 25570 gives 86400000. Otherwise
      // it becomes a string.
      if (asNumber) return write(text_, jsonValue(Variant::ofDate(date)));
      std::string text;
      appendDate(text, date);
      text_.value(text);
    });
  }
  HRESULT WriteInteger(BSTR name, int32_t value) noexcept override { return WriteLong64(name, value); }
  HRESULT WriteLong64(BSTR name, int64_t value) noexcept override {
    return add(name, [&] { text_.value(value); });
  }
  HRESULT WriteFloat(BSTR name, float value) noexcept override {
    // The float is formatted as a float, so 0.1f is written as 0.1 without the detour through
    // `widened`.
    return add(name, [&] { text_.value(value); });
  }
  HRESULT WriteDouble(BSTR name, double value) noexcept override {
    return add(name, [&] { text_.value(value); });
  }

  // The element methods pass no name, so `add` accepts them in an array or as the outermost value
  // and refuses them in an object.
  HRESULT WriteStringElement(BSTR value) noexcept override { return WriteString(nullptr, value); }
  HRESULT WriteBooleanElement(VARIANT_BOOL value) noexcept override { return WriteBoolean(nullptr, value); }
  HRESULT WriteIntegerElement(int32_t value) noexcept override { return WriteInteger(nullptr, value); }
  HRESULT WriteFloatElement(float value) noexcept override { return WriteFloat(nullptr, value); }
  HRESULT WriteDoubleElement(double value) noexcept override { return WriteDouble(nullptr, value); }
  HRESULT WriteDateElement(double date, VARIANT_BOOL asNumber) noexcept override {
    return WriteDate(nullptr, date, asNumber);
  }
  HRESULT WriteNullElement() noexcept override { return WriteNull(nullptr); }
  HRESULT WriteVariantElement(const VARIANT* value) noexcept override { return WriteVariant(nullptr, value); }

 private:
  template <class Write>
  HRESULT add(BSTR name, Write&& write) noexcept {
    const bool isMember = text_.innermost() == '{';
    // Members of an object need a name and all other values must have none. An unnamed value in an
    // object and a named one in an array both fail here, before any output.
    if (isMember == view(name).empty()) return E_INVALIDARG;
    if (!text_.innermost() && !text_.str().empty()) return E_UNEXPECTED;  // the document is complete
    return guard([&] {
      // The rollback must be inside guard, which turns the exception into the returned error only
      // after the text is restored.
      text_.atomically([&] {
        if (isMember) text_.name(toUtf8(view(name)));
        write();
      });
    });
  }
  HRESULT end(char bracket) noexcept {
    // With nothing open, innermost gives '\0', which matches neither bracket, so a surplus end
    // call fails as a mismatched one does.
    if (text_.innermost() != bracket) return E_UNEXPECTED;
    return guard([&] { text_.end(); });
  }

  JsonText text_;
  bool formatted_ = false;
};

}  // namespace vorn
