#include "catalog/tables/table_forms.h"

#include <algorithm>

#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/geometry_editing.h>
#include <vorn/spatial_reference.h>

#include "catalog/values/new_values.h"
#include "core/catalog/catalog_tables.h"
#include "framework/cloning/cloning.h"
#include "framework/events/event_log.h"
#include "framework/text/upper_case.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "platform/values/variant.h"

namespace vorn::catalog {
namespace {

// Returns the position of a column in its table's definition.
consteval size_t in(const TableDef& table, std::u16string_view name) {
  for (size_t i = 0; i < table.columns.size(); ++i)
    if (name == table.columns[i].name) return i;
  throw "There is no such column.";
}

Variant textOrNull(const BString& text) { return text.empty() ? Variant::null() : Variant(text.view()); }
Variant textOf(const BString& text) { return Variant(text.view()); }
// Copies an array that an object lends.
template <class I>
Variant bytesOrNull(I& object, HRESULT (I::*getter)(VARIANT*) noexcept) {
  VARIANT lent{};
  check((object.*getter)(&lent));
  return lent.vt == VT_EMPTY ? Variant::null() : Variant(lent);
}
int32_t propertiesOf(VARIANT_BOOL isVisible) { return isVisible ? 1 : 0; }

// --- Items -----------------------------------------------------------------------------------------

constexpr size_t itemColumn(uint32_t flag) {
  constexpr std::pair<uint32_t, size_t> kColumns[] = {
      {TypeColumn, in(s_tblCatalogItems, c_fnCatalogItemsType)},
      {NameColumn, in(s_tblCatalogItems, c_fnCatalogItemsName)},
      {PhysicalNameColumn, in(s_tblCatalogItems, c_fnCatalogItemsPhysicalName)},
      {PathColumn, in(s_tblCatalogItems, c_fnCatalogItemsPath)},
      {UrlColumn, in(s_tblCatalogItems, c_fnCatalogItemsURL)},
      {Subtype1Column, in(s_tblCatalogItems, c_fnCatalogItemsDatasetSubtype1)},
      {Subtype2Column, in(s_tblCatalogItems, c_fnCatalogItemsDatasetSubtype2)},
      {Info1Column, in(s_tblCatalogItems, c_fnCatalogItemsDatasetInfo1)},
      {Info2Column, in(s_tblCatalogItems, c_fnCatalogItemsDatasetInfo2)},
      {DefinitionColumn, in(s_tblCatalogItems, c_fnCatalogItemsDefinition)},
      {DocumentationColumn, in(s_tblCatalogItems, c_fnCatalogItemsDocumentation)},
      {PropertiesColumn, in(s_tblCatalogItems, c_fnCatalogItemsProperties)},
      {ShapeColumn, in(s_tblCatalogItems, c_fnCatalogItemsShape)},
      {ItemInfoColumn, in(s_tblCatalogItems, c_fnCatalogItemsItemInfo)},
  };
  return std::ranges::find(kColumns, flag, &std::pair<uint32_t, size_t>::first)->second;
}

// Reads the columns that the row has, and records which they are.
class ItemReader {
 public:
  explicit ItemReader(const StoredRow& row) : row_(row) {}

  uint32_t known() const noexcept { return known_; }
  Variant value(ItemColumns column) {
    Variant value = row_.value(itemColumn(column));
    if (value.vt != VT_EMPTY) known_ |= column;
    return value;
  }
  std::u16string text(ItemColumns column) { return StoredRow::text(value(column)); }
  int32_t number(ItemColumns column, int32_t otherwise) {
    return static_cast<int32_t>(wholeNumberOf(value(column)).value_or(otherwise));
  }
  Variant bytes(ItemColumns column) {
    Variant read = value(column);
    return read.isNull() ? Variant() : read;
  }

 private:
  const StoredRow& row_;
  uint32_t known_ = 0;
};

Ref<IUnknown> readItem(const StoredRow& row) {
  ItemReader reader(row);
  ItemValues item{.objectId = row.objectId(), .uuid = row.guid(in(s_tblCatalogItems, c_fnCatalogItemsUUID))};
  item.type = StoredRow::guid(reader.value(TypeColumn));
  item.name = reader.text(NameColumn);
  item.physicalName = reader.text(PhysicalNameColumn);
  item.path = reader.text(PathColumn);
  item.url = reader.text(UrlColumn);
  item.info1 = reader.text(Info1Column);
  item.info2 = reader.text(Info2Column);
  item.subtype1 = reader.number(Subtype1Column, -1);
  item.subtype2 = reader.number(Subtype2Column, -1);
  if (Variant definition = reader.bytes(DefinitionColumn); definition.vt != VT_EMPTY)
    item.definition = std::make_shared<const Variant>(std::move(definition));
  item.itemInfo = reader.bytes(ItemInfoColumn);
  item.shape = objectIn<IGeometry>(reader.value(ShapeColumn));
  item.isVisible = (reader.number(PropertiesColumn, 0) & 1) || !(reader.known() & PropertiesColumn);
  item.known = reader.known();
  if (item.uuid != Guid() || item.objectId >= 0) {  // otherwise the row cannot be found again
    item.workspace = row.origin().workspace;
    item.catalog = row.origin().catalog;
  }
  return newItem(std::move(item));
}

Ref<IGeometry> rectangleOf(IEnvelope& bounds) {
  const auto polygon = createOrThrow<ISegmentFacet>(CLSID_Polygon);
  check(polygon->SetRectangle(&bounds));
  return query<IGeometry>(polygon);
}

// Replaces the shape by its extent, whose sides become curves in the other system. The extent is widened first, so that
// it still contains every feature after most of the new vertices have been removed. Returns false if it cannot be
// projected.
bool projectExtent(IGeometry& footprint, ISpatialReference& reference) {
  constexpr double kMargin = 0.002, kOffset = 0.0005;
  const Ref<IEnvelope> extent = ask(footprint, &IGeometry::get_Envelope);
  // By the longer side, because a long and thin extent can become a curve that needs room on both sides.
  const double margin = kMargin * std::max(ask(*extent, &IEnvelope::get_Width), ask(*extent, &IEnvelope::get_Height));
  check(extent->Expand(margin, margin, VARIANT_FALSE));
  check(queryOrThrow<ISegmentFacet>(&footprint)->SetRectangle(extent.get()));
  const auto projection = queryOrThrow<ITransformedProjection>(&footprint);
  if (!hasValue(projection->ProjectEx(&reference, 0, nullptr, VARIANT_TRUE, nullptr, nullptr, 0))) {
    static_cast<void>(SetErrorInfo(0, nullptr));
    return false;
  }
  WKSEnvelope bounds;
  check(queryOrThrow<IEnvelopeQuery>(&footprint)->QueryWKSEnvelope(&bounds));
  const double size = std::min(bounds.XMax - bounds.XMin, bounds.YMax - bounds.YMin);
  if (size > 0) check(queryOrThrow<IVertexDensity>(&footprint)->Generalize(kOffset * size));
  return true;
}

// Returns a polygon in the table's spatial reference. A shape without an area gets one, so that searches find it. A
// dataset outside the range of the spatial reference has no footprint.
Ref<IGeometry> footprintOf(const Ref<IGeometry>& shape, ISpatialReference& reference) {
  Ref<IGeometry> footprint = cloneOf(shape);
  if (!footprint || ask(*footprint, &IGeometry::get_IsEmpty)) return nullptr;
  const auto own = query<ISpatialReferenceMatch>(ask(*footprint, &IGeometry::get_SpatialReference));
  VARIANT_BOOL matches = VARIANT_TRUE;
  if (own) check(own->Matches(&reference, 0, &matches));
  if (!matches && !projectExtent(*footprint, reference)) return nullptr;
  if (ask(*footprint, &IGeometry::get_IsEmpty)) return nullptr;
  const Ref<IEnvelope> bounds = ask(*footprint, &IGeometry::get_Envelope);
  if (ask(*footprint, &IGeometry::get_GeometryType) != vornGeometryPolygon) footprint = rectangleOf(*bounds);
  if (const auto heights = query<IZAware>(footprint)) check(heights->put_ZAware(VARIANT_FALSE));

  const auto tolerances = queryOrThrow<ISpatialReferenceTolerance>(&reference);
  const double tolerance = ask(*tolerances, &ISpatialReferenceTolerance::get_XYTolerance);
  const double margin = 10 * tolerance;
  if (ask(*queryOrThrow<IArea>(footprint), &IArea::get_Area) > margin * tolerance) return footprint;
  check(bounds->Expand(margin, margin, VARIANT_FALSE));
  return rectangleOf(*bounds);
}

void writeItem(IUnknown& value, RowChange& change) {
  const auto item = queryOrThrow<ICatalogItem>(&value, E_INVALIDARG);
  const auto details = queryOrThrow<ICatalogItemImpl>(&value, E_INVALIDARG);
  const auto columns = query<ICatalogItemColumns>(&value);
  const auto getter = change.isNew ? &ICatalogItemColumns::get_KnownColumns : &ICatalogItemColumns::get_ChangedColumns;
  uint32_t written = columns ? ask(*columns, getter) : ~0u;
  if (change.isNew)
    written |= TypeColumn | NameColumn | PhysicalNameColumn | PropertiesColumn | ShapeColumn | ItemInfoColumn;
  const auto write = [&](ItemColumns column, auto&& make) {
    if (written & column) change.set(itemColumn(column), make());
  };
  const auto writeNumber = [&](ItemColumns column, auto getter) {
    write(column, [&] {
      const int32_t number = ask(*item, getter);
      return number == -1 ? Variant::null() : Variant(number);
    });
  };

  write(TypeColumn, [&] { return Variant(FormatGuidString(ask(*item, &ICatalogItem::get_Type))); });
  write(NameColumn, [&] { return textOf(ask(*item, &ICatalogItem::get_Name)); });
  write(PhysicalNameColumn, [&] {
    BString name = ask(*item, &ICatalogItem::get_PhysicalName);
    if (name.empty()) name = ask(*item, &ICatalogItem::get_Name);
    name = MerivalUtil::ToUpperIcu(name.view());
    check(item->put_PhysicalName(name));
    return textOf(name);
  });
  write(PathColumn, [&] { return textOf(ask(*item, &ICatalogItem::get_Path)); });
  write(UrlColumn, [&] { return textOf(ask(*item, &ICatalogItem::get_URL)); });
  writeNumber(Subtype1Column, &ICatalogItem::get_DatasetSubtype1);
  writeNumber(Subtype2Column, &ICatalogItem::get_DatasetSubtype2);
  write(Info1Column, [&] { return textOrNull(ask(*item, &ICatalogItem::get_DatasetInfo1)); });
  write(Info2Column, [&] { return textOrNull(ask(*item, &ICatalogItem::get_DatasetInfo2)); });
  write(DefinitionColumn, [&] { return bytesOrNull(*details, &ICatalogItemImpl::get_DefinitionValue); });
  write(DocumentationColumn, [&] {
    if (!ask(*item, &ICatalogItem::get_Documentation)) return Variant::null();
    return ask(*details, &ICatalogItemImpl::get_DocumentationValue);  // fails unless it is an XML document
  });
  write(ItemInfoColumn, [&] { return bytesOrNull(*details, &ICatalogItemImpl::get_ItemInfoValue); });
  write(ShapeColumn, [&] {
    if (!change.reference) return Variant::null();
    const Ref<IGeometry> footprint = footprintOf(ask(*details, &ICatalogItemImpl::get_Shape), *change.reference);
    return footprint ? Variant(footprint) : Variant::null();
  });
  write(PropertiesColumn, [&] { return Variant(propertiesOf(ask(*item, &ICatalogItem::get_Visible))); });
}

void putItemIds(IUnknown& value, const StoredIds& ids) {
  const auto item = queryOrThrow<ICatalogItemImpl>(&value);
  check(item->put_ObjectID(ids.objectId));
  check(item->put_UUID(ids.uuid));
}

// --- Item types ------------------------------------------------------------------------------------

constexpr TableDef kTypes = s_tblCatalogItemTypes;

Ref<IUnknown> readItemType(const StoredRow& row) {
  return newItemType({.uuid = row.guid(in(kTypes, c_fnCatalogItemTypesUUID)),
                      .parent = row.guid(in(kTypes, c_fnCatalogItemTypesParentTypeID)),
                      .name = row.text(in(kTypes, c_fnCatalogItemTypesName))});
}

void writeItemType(IUnknown& value, RowChange& change) {
  const auto type = queryOrThrow<ICatalogItemType>(&value, E_INVALIDARG);
  change.uuid = ask(*type, &ICatalogItemType::get_UUID);
  change.set(in(kTypes, c_fnCatalogItemTypesName), textOf(ask(*type, &ICatalogItemType::get_Name)));
  change.set(in(kTypes, c_fnCatalogItemTypesParentTypeID), ask(*type, &ICatalogItemType::get_ParentTypeID));
}

void putItemTypeIds(IUnknown& value, const StoredIds& ids) {
  check(queryOrThrow<ICatalogItemTypeImpl>(&value)->put_UUID(ids.uuid));
}

// --- Relationships ---------------------------------------------------------------------------------

constexpr TableDef kLinks = s_tblCatalogRelationships;

Ref<IUnknown> readRelationship(const StoredRow& row) {
  return newRelationship({.objectId = row.objectId(),
                          .uuid = row.guid(in(kLinks, c_fnCatalogRelationshipsUUID)),
                          .type = row.guid(in(kLinks, c_fnCatalogRelationshipsType)),
                          .origin = row.guid(in(kLinks, c_fnCatalogRelationshipsOriginID)),
                          .destination = row.guid(in(kLinks, c_fnCatalogRelationshipsDestID)),
                          .attributes = row.bytes(in(kLinks, c_fnCatalogRelationshipsAttributes)),
                          .isVisible = (row.number(in(kLinks, c_fnCatalogRelationshipsProperties)) & 1) != 0});
}

void writeRelationship(IUnknown& value, RowChange& change) {
  const auto link = queryOrThrow<ICatalogRelationship>(&value, E_INVALIDARG);
  const auto details = queryOrThrow<ICatalogRelationshipImpl>(&value, E_INVALIDARG);
  change.set(in(kLinks, c_fnCatalogRelationshipsType), ask(*link, &ICatalogRelationship::get_Type));
  change.set(in(kLinks, c_fnCatalogRelationshipsOriginID), ask(*link, &ICatalogRelationship::get_OriginID));
  change.set(in(kLinks, c_fnCatalogRelationshipsDestID), ask(*link, &ICatalogRelationship::get_DestID));
  change.set(in(kLinks, c_fnCatalogRelationshipsAttributes),
             bytesOrNull(*details, &ICatalogRelationshipImpl::get_AttributesValue));
  change.set(in(kLinks, c_fnCatalogRelationshipsProperties),
             Variant(propertiesOf(ask(*link, &ICatalogRelationship::get_Visible))));
}

void putRelationshipIds(IUnknown& value, const StoredIds& ids) {
  const auto link = queryOrThrow<ICatalogRelationshipImpl>(&value);
  check(link->put_ObjectID(ids.objectId));
  check(link->put_UUID(ids.uuid));
}

// --- Relationship types ----------------------------------------------------------------------------

constexpr TableDef kLinkTypes = s_tblCatalogRelationshipTypes;

Ref<IUnknown> readRelationshipType(const StoredRow& row) {
  return newRelationshipType(
      {.uuid = row.guid(in(kLinkTypes, c_fnCatalogRelationshipTypesUUID)),
       .originType = row.guid(in(kLinkTypes, c_fnCatalogRelationshipTypesOriginItemTypeID)),
       .destinationType = row.guid(in(kLinkTypes, c_fnCatalogRelationshipTypesDestItemTypeID)),
       .name = row.text(in(kLinkTypes, c_fnCatalogRelationshipTypesName)),
       .forwardLabel = row.text(in(kLinkTypes, c_fnCatalogRelationshipTypesForwardLabel)),
       .backwardLabel = row.text(in(kLinkTypes, c_fnCatalogRelationshipTypesBackwardLabel)),
       .isContainment = row.number(in(kLinkTypes, c_fnCatalogRelationshipTypesIsContainment)) != 0});
}

void writeRelationshipType(IUnknown& value, RowChange& change) {
  using Type = ICatalogRelationshipType;
  const auto type = queryOrThrow<Type>(&value, E_INVALIDARG);
  change.uuid = ask(*type, &Type::get_UUID);
  change.set(in(kLinkTypes, c_fnCatalogRelationshipTypesName), textOf(ask(*type, &Type::get_Name)));
  change.set(in(kLinkTypes, c_fnCatalogRelationshipTypesForwardLabel), textOf(ask(*type, &Type::get_ForwardLabel)));
  change.set(in(kLinkTypes, c_fnCatalogRelationshipTypesBackwardLabel), textOf(ask(*type, &Type::get_BackwardLabel)));
  change.set(in(kLinkTypes, c_fnCatalogRelationshipTypesOriginItemTypeID), ask(*type, &Type::get_OriginItemTypeID));
  change.set(in(kLinkTypes, c_fnCatalogRelationshipTypesDestItemTypeID), ask(*type, &Type::get_DestItemTypeID));
  change.set(in(kLinkTypes, c_fnCatalogRelationshipTypesIsContainment),
             Variant(ask(*type, &Type::get_IsContainment) ? 1 : 0));
}

void putRelationshipTypeIds(IUnknown& value, const StoredIds& ids) {
  check(queryOrThrow<ICatalogRelationshipTypeImpl>(&value)->put_UUID(ids.uuid));
}

}  // namespace

Variant StoredRow::value(size_t column) const {
  Variant value;
  if (positions_[column] >= 0) check(row_.get_Value(positions_[column], value.out()));
  return value;
}

Guid StoredRow::guid(const Variant& value) {
  Guid id;
  return value.vt == VT_BSTR && succeeded(VORN_CLSIDFromString(view(value.bstrVal), id)) ? id : Guid();
}

int32_t StoredRow::number(size_t column) const {
  return static_cast<int32_t>(wholeNumberOf(value(column)).value_or(0));
}

Variant StoredRow::bytes(size_t column) const {
  Variant read = value(column);
  return read.isNull() ? Variant() : read;
}

int32_t StoredRow::objectId() const {
  const std::optional<int64_t> id = wholeNumberOf(value(0));
  return id ? shortId(*id) : -1;
}

int32_t shortId(int64_t id) {
  if (std::in_range<int32_t>(id)) return static_cast<int32_t>(id);
  LogOIDConversionError(id);
  throw Failure(error::ValueTooWide);
}

void RowChange::set(size_t column, const Guid& value) { set(column, Variant(FormatGuidString(value))); }

const TableForm itemsForm{.suffix = u"Items",
                          .definition = s_tblCatalogItems,
                          .fields =
                              u"ObjectID,UUID,Type,Name,PhysicalName,Path,DatasetSubtype1,DatasetSubtype2,"
                              u"DatasetInfo1,DatasetInfo2,URL,Definition,Properties",
                          .read = readItem,
                          .write = writeItem,
                          .putIds = putItemIds};
const TableForm itemTypesForm{.suffix = u"ItemTypes",
                              .definition = s_tblCatalogItemTypes,
                              .read = readItemType,
                              .write = writeItemType,
                              .putIds = putItemTypeIds};
const TableForm relationshipsForm{.suffix = u"ItemRelationships",
                                  .definition = s_tblCatalogRelationships,
                                  .read = readRelationship,
                                  .write = writeRelationship,
                                  .putIds = putRelationshipIds,
                                  .fixedColumn = in(kLinks, c_fnCatalogRelationshipsProperties)};
const TableForm relationshipTypesForm{.suffix = u"ItemRelationshipTypes",
                                      .definition = s_tblCatalogRelationshipTypes,
                                      .read = readRelationshipType,
                                      .write = writeRelationshipType,
                                      .putIds = putRelationshipTypeIds};

}  // namespace vorn::catalog
