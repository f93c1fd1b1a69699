#include "core/schema/shape_measures.h"

#include <algorithm>

#include <vorn/errors.h>

#include "core/schema/field_lookup.h"
#include "platform/answer.h"

namespace vorn {

MeasureFieldNames measureFieldNames(std::u16string_view shapeField, vornGeometryType type) {
  // 14 to 16 are further kinds of segments, which vornGeometryType does not name.
  constexpr int32_t kLinear[] = {
      vornGeometryPolyline, vornGeometryPath, vornGeometryRing, vornGeometryLine, 14, 15, 16};
  const bool hasArea = type == vornGeometryPolygon || type == vornGeometryEnvelope;
  MeasureFieldNames names;
  if (hasArea || std::ranges::count(kLinear, type)) names.length = std::u16string(shapeField) + u"_Length";
  if (hasArea) names.area = std::u16string(shapeField) + u"_Area";
  return names;
}

HRESULT MerivalUtil::DropGeometryAttributes(IFields* fields, std::u16string_view shapeField) noexcept {
  const auto edit = query<IFieldsEdit>(fields);
  if (!edit) return fields ? E_NOINTERFACE : E_POINTER;
  return guard([&] {
    const Ref<IField> shape = fieldNamed(*fields, shapeField);
    if (!shape) throw Failure(error::FieldNotFound, std::u16string(shapeField));
    const Ref<IGeometryDef> definition = ask(*shape, &IField::get_GeometryDef);
    if (!definition) return;
    const MeasureFieldNames names = measureFieldNames(shapeField, ask(*definition, &IGeometryDef::get_GeometryType));
    for (const std::u16string& name : {names.length, names.area})
      if (const Ref<IField> measure = fieldNamed(*fields, name)) check(edit->DeleteField(measure.get()));
  });
}

}  // namespace vorn
