#include "catalog/values/item_definition.h"

#include <algorithm>

#include <vorn/data_elements.h>
#include <vorn/geometry_editing.h>

#include "catalog/values/stored_xml.h"
#include "core/catalog/catalog_path.h"
#include "core/elements/table_infos.h"
#include "core/schema/wgs84.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/elements.h"
#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/files/private_files.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"
#include "platform/system/registry.h"
#include "platform/values/variant.h"

namespace vorn::catalog {
namespace {

// --- Columns ---------------------------------------------------------------------------------------

Ref<IEnvelope> footprintBounds(const Ref<IEnvelope>& extent) {
  WKSEnvelope bounds;
  check(extent->QueryWKSCoords(&bounds));
  const auto reference = ask(*extent, &IEnvelope::get_SpatialReference);
  if (bounds.IsEmpty() || !reference || query<IUnknownCoordinateSystem>(reference)) {
    // The dataset may be anywhere, so searches by location must always find it. This includes an empty dataset, because
    // its item is not updated at once when it gets its first shapes.
    const auto world = newWgs84();
    check(queryOrThrow<ISpatialReferenceHorizon>(world)->QueryHorizon(&bounds));
    const auto everywhere = cloneOf(extent);
    check(everywhere->putref_SpatialReference(world.get()));
    check(everywhere->PutWKSCoords(&bounds));
    return everywhere;
  }
  if (bounds.Area() != 0) return extent;
  const double margin =
      ask(*queryOrThrow<ISpatialReferenceTolerance>(reference), &ISpatialReferenceTolerance::get_XYTolerance);
  const auto expanded = cloneOf(extent);
  check(expanded->Expand(margin, margin, VARIANT_FALSE));
  return expanded;
}

std::u16string firstTopologyOf(IUnknown& element) {
  const auto memberships = ask(*queryOrThrow<IClassElement>(&element), &IClassElement::get_ControllerMemberships);
  for (const auto& membership : elementsAs<IUnknown>(memberships.get()))
    if (const auto topology = query<ITopologyMembership>(membership))
      return ask(*topology, &ITopologyMembership::get_TopologyName).str();
  return {};
}

void describeDefinition(IUnknown& element, ItemValues& item) {
  const auto setSubtype1 = [&](int32_t subtype) {
    item.subtype1 = subtype;
    item.known |= Subtype1Column;
  };
  const auto setSubtype2 = [&](int32_t subtype) {
    item.subtype2 = subtype;
    item.known |= Subtype2Column;
  };
  if (const auto dataset = query<IGeoDatasetElement>(&element)) {
    if (auto shape = footprintOf(element)) {
      item.shape = std::move(shape);
      item.known |= ShapeColumn;
    }
    if (const auto featureClass = query<IFeatureClassElement>(&element)) {
      setSubtype1(ask(*featureClass, &IFeatureClassElement::get_FeatureType));
      setSubtype2(ask(*featureClass, &IFeatureClassElement::get_ShapeType));
      item.info1 = ask(*featureClass, &IFeatureClassElement::get_ShapeFieldName).str();
      item.info2 = firstTopologyOf(element);
      item.known |= Info1Column | Info2Column;
    }
    if (const auto topology = query<ITopologyDefinition>(&element))
      setSubtype1(ask(*topology, &ITopologyDefinition::get_TopologyID));
  }
  if (const auto relationship = query<IRelationshipSubtypes>(&element)) {
    setSubtype1(ask(*relationship, &IRelationshipSubtypes::get_Cardinality));
    setSubtype2(ask(*relationship, &IRelationshipSubtypes::get_IsAttributed) ? 1 : 0);
  }
}

// Elements from other sources may have a path with keys, such as "/FD=Roads/FC=Streets".
void standardizePath(IDataElement& element) {
  const BString path = ask(element, &IDataElement::get_CatalogPath);
  if (path.view().find(u'=') != path.view().npos)
    check(element.put_CatalogPath(BString(GdbCatalogUtil::MakeStandardPath(path.view()))));
}

// For support: with the setting XMLOutputEnabled, each new definition is also saved in the user's temporary directory.
void dumpDefinition(const ItemValues& item) {
  if (GetRegInt(HKEY_CURRENT_USER, kSettingsKey, u"XMLOutputEnabled", 0) != 1) return;
  static_cast<void>(guard([&] {
    constexpr size_t kLongestName = 60;
    std::string name = toUtf8(std::u16string_view(item.name).substr(0, kLongestName));
    std::ranges::replace_if(
        name, [](char c) { return c == '/' || c == '\\' || c == '\0'; }, '_');
    const std::span bytes = elementsOf<char>(*item.definition);
    static_cast<void>(writePrivateFile(GenerateFileName(privateTempDirectory(), name + '_', "xml"),
                                       {bytes.data(), bytes.size()}, IfFileExists::Keep));
  }));
}

// --- Field infos -----------------------------------------------------------------------------------

using FieldInfos = std::vector<Ref<IFieldInfo>>;

FieldInfos fieldInfosOf(IUnknown& element) {
  const auto table = query<IDETableInfo>(&element);
  return table ? elementsAs<IFieldInfo>(ask(*table, &IDETableInfo::get_FieldInfos).get()) : FieldInfos();
}

// Definitions do not always name the ObjectID field.
void completeObjectIdField(IUnknown& element, const FieldInfos& fields) {
  const auto table = query<IDETable>(&element);
  if (!table || ask(*table, &IDETable::get_HasOID)) return;
  for (const auto& field : fields) {
    if (ask(*field, &IFieldInfo::get_Type) != vornFieldTypeOID) continue;
    check(table->put_HasOID(VARIANT_TRUE));
    check(table->put_OIDFieldName(ask(*field, &IFieldInfo::get_Name)));
    return;
  }
}

// The length and area of a shape can be null exactly if the shape can.
void completeMeasureFields(IUnknown& element, const FieldInfos& fields) {
  const auto measured = query<IMeasuredElement>(&element);
  if (!measured) return;
  const BString length = ask(*measured, &IMeasuredElement::get_LengthFieldName);
  if (length.empty()) return;
  const auto find = [&](const BString& name) {
    const auto found = std::ranges::find_if(fields, [&](const Ref<IFieldInfo>& field) {
      return FoldCaseEqual()(ask(*field, &IFieldInfo::get_Name).view(), name.view());
    });
    return found == fields.end() ? nullptr : *found;
  };
  const auto shape = find(ask(*measured, &IMeasuredElement::get_ShapeFieldName));
  const VARIANT_BOOL isNullable = shape ? ask(*shape, &IFieldInfo::get_IsNullable) : VARIANT_TRUE;
  for (const auto& field : {find(length), find(ask(*measured, &IMeasuredElement::get_AreaFieldName))})
    if (field) check(field->put_IsNullable(isNullable));
}

}  // namespace

Ref<IGeometry> footprintOf(IUnknown& element) {
  const auto dataset = query<IGeoDatasetElement>(&element);
  const auto extent = dataset ? ask(*dataset, &IGeoDatasetElement::get_Extent) : nullptr;
  if (!extent) return nullptr;
  const auto polygon = createOrThrow<IPolygon>(CLSID_Polygon);
  check(queryOrThrow<ISegmentFacet>(polygon)->SetRectangle(footprintBounds(extent).get()));
  check(polygon->SimplifyPolygon());
  return polygon;
}

Ref<IUnknown> storeDefinition(IUnknown& given, ItemValues& item) {
  Ref<IDataElement> element;
  check(MerivalUtil::DataElementInfoFromDataElement(queryOrThrow<IDataElement>(&given).get(), element.out()));
  describeDefinition(*element, item);
  standardizePath(*element);

  const VARIANT_BOOL isComplete = ask(*element, &IDataElement::get_FullPropsRetrieved);
  check(element->put_FullPropsRetrieved(VARIANT_TRUE));
  const HRESULT written = guard([&] {
    item.definition =
        std::make_shared<const Variant>(storedObject(*element, {u"RequireClientCodeVersion", u"DuzizidudodCatalog"}));
  });
  check(element->put_FullPropsRetrieved(isComplete));
  check(written);
  item.known |= DefinitionColumn;
  dumpDefinition(item);
  return element;
}

void completeDefinition(IUnknown& element, int32_t objectId) {
  if (const auto dataset = query<IDatasetElement>(&element))
    check(dataset->put_DatasetID(objectId));
  else if (const auto other = query<IElementID>(&element))
    check(other->put_ID(objectId));
  if (const auto described = query<IDataElement>(&element)) standardizePath(*described);
  const FieldInfos fields = fieldInfosOf(element);
  completeObjectIdField(element, fields);
  completeMeasureFields(element, fields);
}

Ref<IUnknown> fullDefinition(IUnknown& element, ITable* table, const Guid& item) {
  Ref<IDataElement> full;
  check(MerivalUtil::DataElementFromDataElementInfo(queryOrThrow<IDataElement>(&element).get(), table, full.out()));
  if (const auto identity = query<IElementIdentity>(full)) check(identity->put_ItemUUID(item));
  return full;
}

}  // namespace vorn::catalog
