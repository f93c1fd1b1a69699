// Named values in insertion order. Names are case-insensitive.
#include <algorithm>
#include <vector>

#include <vorn/collections.h>
#include <vorn/errors.h>

#include "framework/cloning/cloning.h"
#include "framework/documents/document.h"
#include "framework/streams/stream.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

// Keeps the pairs in a vector, so a lookup by name is a linear scan. Load, Assign and Deserialize
// build a complete new list before they replace the old one, so a failure halfway leaves the set
// as it was. The dirty flag is set by changes made through the methods, Assign and Deserialize,
// and cleared by Load, or by Save when the caller asks for it.
class PropertySet final : public Implements<PropertySet, IPropertySet, IClone, IPersistStream,
                                            Also<IPersist, IPersistStream>, IXMLSerialize> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_PropertySet, .name = u"PropertySet", .xmlType = u"PropertySet"};

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, properties_.size()); }
  HRESULT GetProperty(BSTR name, VARIANT* value) noexcept override {
    // Clearing first means that a caller who asks for an unknown name gets an empty value along
    // with PropertyNotFound.
    RETURN_IF_FAILED(clearOut(value));
    const auto property = find(view(name));
    return property != properties_.end() ? VariantCopy(value, &property->value) : error::PropertyNotFound;
  }
  HRESULT GetProperties(const VARIANT* names, VARIANT* values) noexcept override {
    if (!names || !values) return E_POINTER;
    if (names->vt != (VT_ARRAY | VT_BSTR)) return E_INVALIDARG;
    return guard([&] {
      const auto wanted = elementsOf<BSTR>(*names);
      Variant found = makeArray(VT_VARIANT, wanted.size());
      // One unknown name fails the whole call. The values found so far belong to the local array,
      // and the caller's VARIANT is written only after the loop.
      for (size_t i = 0; i < wanted.size(); ++i) check(GetProperty(wanted[i], &elementsOf<VARIANT>(found)[i]));
      *values = found.detach();
    });
  }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) noexcept override {
    if (!names || !values) return E_POINTER;
    return guard([&] {
      // Both arrays are filled before either is handed over, so the caller never gets names
      // without values. Index i in one array belongs to index i in the other.
      Variant allNames = makeArray(VT_BSTR, properties_.size()), allValues = makeArray(VT_VARIANT, properties_.size());
      for (size_t i = 0; i < properties_.size(); ++i) {
        check(answer(&elementsOf<BSTR>(allNames)[i], properties_[i].name));
        check(VariantCopy(&elementsOf<VARIANT>(allValues)[i], &properties_[i].value));
      }
      *names = allNames.detach();
      *values = allValues.detach();
    });
  }
  HRESULT SetProperty(BSTR name, const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    return guard([&] { set(view(name), Variant(*value)); });
  }
  HRESULT SetProperties(const VARIANT* names, const VARIANT* values) noexcept override {
    if (!names || !values) return E_POINTER;
    const auto newNames = elementsOf<BSTR>(*names);
    const auto newValues = elementsOf<VARIANT>(*values);
    if (names->vt != (VT_ARRAY | VT_BSTR) || values->vt != (VT_ARRAY | VT_VARIANT) ||
        newNames.size() != newValues.size())
      return E_INVALIDARG;
    // The pairs are applied one by one without rollback. If the third of five fails, the first two
    // stay set and the last two are not tried.
    for (size_t i = 0; i < newNames.size(); ++i) RETURN_IF_FAILED(SetProperty(newNames[i], &newValues[i]));
    return S_OK;
  }
  HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) noexcept override {
    return produce(equal, [&] {
      int32_t count = 0;
      // A null other set gives "not equal" rather than an error. Without the count check, {a=1}
      // would equal {a=1, b=2}, because only this set's names are looked up.
      const bool sameCount = other && succeeded(other->get_Count(&count)) && size_t(count) == properties_.size();
      // Looking up by name makes the order irrelevant: {a=1, b=2} equals {b=2, a=1}.
      return sameCount && std::ranges::all_of(properties_, [&](const Property& mine) {
               Variant value;
               return hasValue(other->GetProperty(BString(mine.name), &value)) && equalValues(mine.value, value);
             });
    });
  }
  HRESULT RemoveProperty(BSTR name) noexcept override {
    const auto property = find(view(name));
    if (property == properties_.end()) return error::PropertyNotFound;
    properties_.erase(property);
    dirty_ = true;
    return S_OK;
  }

  HRESULT Clone(IClone** clone) noexcept override {
    return produce(clone, [&] {
      auto copy = make<PropertySet, IClone>();
      // Goes through the public interface of this set, so the copy starts out dirty, as after any
      // Assign.
      check(copy->Assign(this));
      return copy;
    });
  }
  HRESULT Assign(IClone* source) noexcept override {
    // Any object that offers IPropertySet can be the source, not only this class.
    const auto properties = query<IPropertySet>(source);
    if (!properties) return E_INVALIDARG;
    return guard([&] {
      Variant names, values;
      check(properties->GetAllProperties(&names, &values));
      std::vector<Property> copies;
      const std::span given = elementsOf<VARIANT>(values);
      if (elementsOf<BSTR>(names).size() != given.size()) throw Failure(E_INVALIDARG);
      // The size of `copies` is also the index of the current value: at the third name it holds
      // two entries, so given[2] is read. The size check above keeps this index in range.
      for (const BSTR name : elementsOf<BSTR>(names))
        copies.push_back({std::u16string(view(name)), ownCopy(given[copies.size()])});
      // The old list is dropped only here, after everything was copied, so a set can also be
      // assigned to itself.
      properties_ = std::move(copies);
      dirty_ = true;
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    // An object without IPropertySet becomes null here and therefore compares as not equal.
    return IsEqual(query<IPropertySet>(other).get(), equal);
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    return answer(identical, sameObject(static_cast<IClone*>(this), other));
  }

  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, about.clsid); }
  HRESULT IsDirty() noexcept override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }
  // Writes the version, the number of pairs, and then name and value of each pair in order. Load
  // reads the same sequence with the same integer widths, so a change here needs a matching change
  // there and a new version number.
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
    RETURN_IF_FAILED(write(stream, kStreamVersion));
    RETURN_IF_FAILED(write(stream, static_cast<uint32_t>(properties_.size())));
    for (const Property& property : properties_) {
      RETURN_IF_FAILED(write(stream, property.name));
      RETURN_IF_FAILED(write(stream, property.value));
    }
    // Reached only after every write succeeded, so a failed Save leaves the set dirty.
    if (clearDirty) dirty_ = false;
    return S_OK;
  }
  HRESULT Load(IStream* stream) noexcept override {
    int16_t version = 0;
    uint32_t count = 0;
    RETURN_IF_FAILED(read(stream, version));
    // Older versions are accepted. A newer one is refused before anything else is read, since its
    // layout is unknown.
    if (version > kStreamVersion) return refuseVersion();
    RETURN_IF_FAILED(read(stream, count));
    return guard([&] {
      std::vector<Property> loaded;  // not reserved: the count is untrusted
      for (; count > 0; --count) {
        // The reference stays valid because the vector does not grow again until the next round.
        Property& property = loaded.emplace_back();
        check(read(stream, property.name));
        check(read(stream, property.value));
      }
      properties_ = std::move(loaded);
      dirty_ = false;
    });
  }

  // Writes alternating Key and Value elements.
  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return guard([&] {
      check(data->put_TypeName(BString(about.xmlType)));
      check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
      const BString key(u"Key"), value(u"Value");
      for (const Property& property : properties_) {
        check(data->AddString(key, BString(property.name)));
        check(data->AddVariant(value, &property.value));
      }
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    return guard([&] {
      std::vector<Property> loaded;
      // Items are taken in pairs by position, and their element names are not checked. With a
      // count of 5 the pairs are (0, 1) and (2, 3), and the unpaired item 4 is ignored.
      for (int32_t i = 0; i + 1 < count; i += 2) {
        BString name;
        Property& property = loaded.emplace_back();
        check(data->GetString(i, name.out()));
        check(data->GetVariant(i + 1, property.value.out()));
        property.name = name.view();
      }
      properties_ = std::move(loaded);
      // Unlike Load, reading from XML leaves the set dirty, because the content did not come from
      // its stream form.
      dirty_ = true;
    });
  }

 private:
  static constexpr int16_t kStreamVersion = 1;

  struct Property {
    std::u16string name;
    Variant value;
  };

  std::vector<Property>::iterator find(std::u16string_view name) noexcept {
    return std::ranges::find_if(
        properties_, [&](const Property& each) { return MerivalUtil::CompareFoldCase(each.name, name) == 0; });
  }
  // Overwriting keeps the position and the spelling of the first name: setting "COLOR" after
  // "Color" changes the value, but the name stays "Color".
  void set(std::u16string_view name, Variant value) {
    const auto property = find(name);
    if (property != properties_.end())
      property->value = std::move(value);
    else
      properties_.push_back({std::u16string(name), std::move(value)});
    dirty_ = true;
  }

  std::vector<Property> properties_;
  bool dirty_ = false;
};

}  // namespace vorn
