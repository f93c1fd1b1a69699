// The stream and XML forms of geometries.
#pragma once

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "geometry/classes/native.h"

namespace vorn::geometry {

// The stream holds the shape's blob, followed by the spatial reference.
HRESULT saveGeometry(const GeometryCore& core, IStream* stream) noexcept;
HRESULT loadGeometry(GeometryCore& core, IStream* stream) noexcept;

// The format is "X Y Z M, X Y Z M; X Y Z M": commas separate vertices and semicolons separate parts. An empty
// shape is an empty string. setCoordinates throws for invalid input and leaves the shape unchanged.
std::u16string coordinatesOf(const Shape& shape);
void setCoordinates(Shape& shape, std::u16string_view text);

// Returns true if the element's type is one of those that hold only a blob.
bool isByteForm(IXMLSerializeData& data);
HRESULT readByteForm(GeometryCore& core, IXMLSerializeData& data) noexcept;
bool wantsReference(IXMLSerializeData& data);

template <class Self>
StreamForm<Self> geometryStream() {
  return StreamForm<Self>({1}, {{[](const Self& self, IStream* stream) { return saveGeometry(self.value(), stream); },
                                 [](Self& self, IStream* stream) { return loadGeometry(self.core(), stream); }}});
}

template <class Self>
DocumentForm<Self> geometryDocument() {
  using Element = typename DocumentForm<Self>::Element;
  const auto flag = [](const char16_t* name, bool Shape::*has, void (Shape::*set)(bool)) {
    return Element(
        name, nullptr,
        [has](const Self& self, const DocumentPlace& place, const ElementName& name) {
          return place.put(name, self.value().shape.*has);
        },
        [set](Self& self, const DocumentPlace& place, const ElementName& name) {
          bool value = false, found = false;
          RETURN_IF_FAILED(place.get(name, value, found));
          (self.core().shape.*set)(value);
          return S_OK;
        });
  };
  return {
      flag(u"HasZ", &Shape::hasZ, &Shape::setZAware),
      flag(u"HasM", &Shape::hasM, &Shape::setMAware),
      {u"Coordinates", nullptr,
       [](const Self& self, const DocumentPlace& place, const ElementName& name) {
         return place.put(name, coordinatesOf(self.value().shape));
       },
       [](Self& self, const DocumentPlace& place, const ElementName& name) {
         BString text;
         bool found = false;
         RETURN_IF_FAILED(place.get(name, text, found));
         setCoordinates(self.core().shape, text.view());
         return S_OK;
       }},
      Element(
          u"SpatialReference", nullptr,
          [](const Self& self, const DocumentPlace& place, const ElementName& name) {
            return place.put(name, self.value().reference.get());
          },
          [](Self& self, const DocumentPlace& place, const ElementName& name) {
            Ref<IUnknown> object;
            bool found = false;
            RETURN_IF_FAILED(place.get(name, u"SpatialReference", object, found));
            self.core().reference = query<ISpatialReference>(object);
            return !object || self.core().reference ? S_OK : E_NOINTERFACE;
          })
          .when([](const Self& self, const DocumentPlace& place) {
            return self.value().reference && wantsReference(*place.xml());
          }),
  };
}

}  // namespace vorn::geometry
