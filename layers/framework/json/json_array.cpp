#include <vector>

#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class JSONArray final : public Implements<JSONArray, Also<IJSONArray, IJSONTreeArray>, IJSONTreeArray> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_JSONArray, .name = u"JSONArray"};

  void add(JsonValue value) override { elements_.push_back(std::move(value)); }
  void write(JsonText& text) const override {
    text.start('[');
    for (const JsonValue& element : elements_) vorn::write(text, element);
    text.end();
  }

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, elements_.size()); }
  HRESULT Parse(BSTR text) noexcept override {
    JsonValue value;
    RETURN_IF_FAILED(parseJson(view(text), value));
    const auto* parsed = std::get_if<Ref<IJSONTreeArray>>(&value);
    if (!parsed) return DISP_E_TYPEMISMATCH;
    elements_.swap(static_cast<JSONArray&>(**parsed).elements_);
    return S_OK;
  }
  HRESULT ToText(BSTR* text) noexcept override {
    return guard([&] { return answer(text, std::string_view(jsonText(*this))); });
  }

  HRESULT GetValue(int32_t index, VARIANT* value) noexcept override { return get(index, value); }
  HRESULT GetAsObject(int32_t index, IJSONObject** value) noexcept override { return get(index, value); }
  HRESULT GetAsArray(int32_t index, IJSONArray** value) noexcept override { return get(index, value); }
  HRESULT GetAsString(int32_t index, BSTR* value, VARIANT_BOOL* found) noexcept override {
    return has(index) ? tryGet(&elements_[index], value, found) : E_INVALIDARG;
  }
  // JSON does not record types, so callers fall back to GetSerializableOfType.
  HRESULT GetSerializable(IPropertySet*, int32_t, IUnknown**, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT GetSerializableOfType(IPropertySet* options, int32_t index, BSTR typeName, IUnknown** value,
                                VARIANT_BOOL* found) noexcept override {
    return getSerializable<IJSONTreeObject>(options, index, typeName, value, found);
  }
  HRESULT GetSerializableArray(IPropertySet* options, int32_t index, BSTR typeName, IUnknown** value,
                               VARIANT_BOOL* found) noexcept override {
    return getSerializable<IJSONTreeArray>(options, index, typeName, value, found);
  }

  HRESULT AddNewObject(IJSONObject** value) noexcept override { return addNew(value, newJsonObject); }
  HRESULT AddNewArray(IJSONArray** value) noexcept override { return addNew(value, newJsonArray); }
  HRESULT AddString(BSTR value) noexcept override {
    return guard([&] { add(toUtf8(view(value))); });
  }
  HRESULT AddVariant(const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    return guard([&] { add(jsonValue(*value)); });
  }
  HRESULT AddSerializable(IPropertySet* options, IJSONObjectSerialize* value) noexcept override {
    return guard([&] { add(jsonValue(options, value)); });
  }
  HRESULT AddSerializableArray(IPropertySet* options, IJSONArraySerialize* value) noexcept override {
    return guard([&] { add(jsonValue(options, value)); });
  }

 private:
  bool has(int32_t index) const noexcept { return index >= 0 && static_cast<size_t>(index) < elements_.size(); }
  template <class T>
  HRESULT get(int32_t index, T* value) noexcept {
    if (!value) return E_POINTER;
    return has(index) ? vorn::get(elements_[index], value) : E_INVALIDARG;
  }
  template <class Kind>
  HRESULT getSerializable(IPropertySet* options, int32_t index, BSTR typeName, IUnknown** value,
                          VARIANT_BOOL* found) noexcept {
    if (!value || !found) return E_POINTER;
    *found = VARIANT_FALSE;
    if (!has(index)) return E_INVALIDARG;
    if (!std::holds_alternative<Ref<Kind>>(elements_[index])) return DISP_E_TYPEMISMATCH;
    RETURN_IF_FAILED(vorn::get(elements_[index], options, view(typeName), value));
    *found = VARIANT_TRUE;
    return S_OK;
  }
  template <class I, class New>
  HRESULT addNew(I** value, New create) noexcept {
    return produce(value, [&] {
      auto element = create();
      add(element);
      return element;
    });
  }

  std::vector<JsonValue> elements_;
};

Ref<IJSONTreeArray> newJsonArray() { return make<JSONArray, IJSONTreeArray>(); }

}  // namespace vorn
