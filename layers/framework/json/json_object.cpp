#include <fmt/format.h>

#include <unordered_map>

#include "framework/documents/document_error.h"
#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class JSONObject final : public Implements<JSONObject, Also<IJSONObject, IJSONTreeObject>,
                                           Also<IJSONMembers, IJSONTreeObject>, IJSONTreeObject> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_JSONObject, .name = u"JSONObject"};

  void put(std::string name, JsonValue value) override {
    const size_t at = find(name);
    if (at < members_.size())
      members_[at].value = std::move(value);
    else
      members_.push_back({std::move(name), std::move(value)});
  }
  void write(JsonText& text) const override {
    text.start('{');
    for (const Member& member : members_) {
      text.name(member.name);
      vorn::write(text, member.value);
    }
    text.end();
  }

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, members_.size()); }
  HRESULT GetName(int32_t index, BSTR* name) noexcept override {
    if (index < 0 || static_cast<size_t>(index) >= members_.size()) return E_INVALIDARG;
    return answer(name, std::string_view(members_[index].name));
  }
  HRESULT Parse(BSTR text) noexcept override {
    JsonValue value;
    RETURN_IF_FAILED(parseJson(view(text), value));
    const auto* parsed = std::get_if<Ref<IJSONTreeObject>>(&value);
    if (!parsed) return DISP_E_TYPEMISMATCH;
    auto& other = static_cast<JSONObject&>(**parsed);
    members_.swap(other.members_);
    indexByName_.swap(other.indexByName_);
    return S_OK;
  }
  HRESULT ToText(BSTR* text) noexcept override {
    return guard([&] { return answer(text, std::string_view(jsonText(*this))); });
  }

  HRESULT TryGetAsArray(BSTR name, IJSONArray** value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsObject(BSTR name, IJSONObject** value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsVariant(BSTR name, VARIANT* value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsBoolean(BSTR name, VARIANT_BOOL* value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsLong(BSTR name, int32_t* value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsLong64(BSTR name, int64_t* value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsDouble(BSTR name, double* value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetAsString(BSTR name, BSTR* value, VARIANT_BOOL* found) noexcept override {
    return get(name, value, found);
  }
  HRESULT TryGetSerializable(BSTR name, IPropertySet* options, BSTR typeName, IUnknown** value,
                             VARIANT_BOOL* found) noexcept override {
    if (!value || !found) return E_POINTER;
    *found = VARIANT_FALSE;
    const JsonValue* member = nullptr;
    RETURN_IF_FAILED(find(name, member));
    if (!member) return S_OK;
    RETURN_IF_FAILED(vorn::get(*member, options, view(typeName), value));
    *found = VARIANT_TRUE;
    return S_OK;
  }

  HRESULT PutNewArray(BSTR name, IJSONArray** value) noexcept override {
    return produce(value, [&] {
      auto array = newJsonArray();
      put(toUtf8(view(name)), array);
      return array;
    });
  }
  HRESULT PutBoolean(BSTR name, VARIANT_BOOL value) noexcept override {
    return put(name, [&] { return value != VARIANT_FALSE; });
  }
  HRESULT PutLong(BSTR name, int32_t value) noexcept override { return PutLong64(name, value); }
  HRESULT PutLong64(BSTR name, int64_t value) noexcept override {
    return put(name, [&] { return value; });
  }
  HRESULT PutDouble(BSTR name, double value) noexcept override {
    return put(name, [&] { return value; });
  }
  HRESULT PutString(BSTR name, BSTR value) noexcept override {
    return put(name, [&] { return toUtf8(view(value)); });
  }
  HRESULT PutNull(BSTR name) noexcept override {
    return put(name, [] { return JsonValue(); });
  }
  HRESULT PutVariant(BSTR name, const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    return put(name, [&] { return jsonValue(*value); });
  }
  HRESULT PutObject(BSTR name, IJSONObject* value) noexcept override {
    const auto own = query<IJSONTreeObject>(value);
    if (value && !own) return E_NOINTERFACE;
    return put(name, [&] { return own ? JsonValue(own) : JsonValue(); });
  }
  HRESULT PutSerializable(BSTR name, IPropertySet* options, IJSONObjectSerialize* value) noexcept override {
    return put(name, [&] { return jsonValue(options, value); });
  }
  HRESULT PutSerializableArray(BSTR name, IPropertySet* options, IJSONArraySerialize* value) noexcept override {
    return put(name, [&] { return jsonValue(options, value); });
  }

 private:
  struct Member {
    std::string name;
    JsonValue value;
  };
  static constexpr size_t kMaxScanned = 32;  // larger objects use the hash index

  // Returns the member's index, or the member count if it is absent. The search starts after the last match,
  // because members are usually read in the order in which they were written.
  size_t find(const std::string& name) {
    const size_t count = members_.size();
    for (size_t i = 0, at = next_; i < (count <= kMaxScanned ? count : 1); ++i, ++at) {
      if (at >= count) at = 0;
      if (members_[at].name != name) continue;
      next_ = at + 1;
      return at;
    }
    if (count <= kMaxScanned) return count;
    while (indexByName_.size() < count) indexByName_.emplace(members_[indexByName_.size()].name, indexByName_.size());
    const auto place = indexByName_.find(name);
    return place == indexByName_.end() ? count : next_ = place->second;
  }
  HRESULT find(BSTR name, const JsonValue*& value) noexcept {
    return guard([&] {
      const size_t at = find(toUtf8(view(name)));
      value = at < members_.size() ? &members_[at].value : nullptr;
    });
  }
  template <class T>
  HRESULT get(BSTR name, T* value, VARIANT_BOOL* found) noexcept {
    const JsonValue* member = nullptr;
    RETURN_IF_FAILED(find(name, member));
    const HRESULT result = tryGet(member, value, found);
    if (result != DISP_E_TYPEMISMATCH && result != DISP_E_OVERFLOW) return result;
    return guard([&] {
      return explain(result, IJSONObject::iid,
                     fmt::format("JSON: the member \"{}\" has no value of the expected kind.", toUtf8(view(name))));
    });
  }
  template <class Make>
  HRESULT put(BSTR name, Make&& make) noexcept {
    return guard([&] { put(toUtf8(view(name)), make()); });
  }

  std::vector<Member> members_;
  size_t next_ = 0;
  std::unordered_map<std::string, size_t> indexByName_;
};

Ref<IJSONTreeObject> newJsonObject() { return make<JSONObject, IJSONTreeObject>(); }

}  // namespace vorn
