/*
 * Builds objects filled with test data for the classes of the class table. kFilled pairs a class
 * id with a builder, sampleOf looks the id up there and falls back to a plain new object, and
 * samples runs this over the class table. The builders take the class id as an argument, so
 * classes that share an interface can share a builder. They also nest: an index collection holds
 * an index, which holds a field collection, which holds a field.
 */
#include "support/samples.h"

#include "framework/utf8.h"
#include "interfaces/class_ids.h"
#include "interfaces/collection_classes.h"
#include "interfaces/collections.h"
#include "interfaces/geometry_editing.h"
#include "interfaces/id_sets.h"
#include "interfaces/serialize.h"
#include "interfaces/xml_index.h"
#include "platform/class_table.h"

namespace vorn {
namespace {

// Sets the field type and leaves the bounds as the new object has them.
Ref<IDomain> range(const Guid& clsid) {
  const auto domain = made<IDomain>(clsid);
  check(domain->put_FieldType(vornFieldTypeDouble));
  return domain;
}

// Both codes get the same description, so the two entries differ only in their value.
Ref<IDomain> kinds(const Guid& clsid) {
  const auto domain = made<IDomain>(clsid);
  check(domain->put_Name(BString(u"Kinds")));
  check(domain->put_FieldType(vornFieldTypeInteger));
  for (const int32_t code : {1, 2}) {
    const Variant value(code);
    check(query<ICodedValueDomain>(domain)->AddCode(&value, BString(u"Kind")));
  }
  return domain;
}

Ref<IGeometryDef> polygons(const Guid& clsid) {
  const auto definition = made<IGeometryDefEdit>(clsid);
  check(definition->put_GeometryType(vornGeometryPolygon));
  return definition;
}

// Names the field after its type: a type with the value 1 gives "FieldB". Fields of different
// types therefore never share a name.
Ref<IField> field(vornFieldType type) {
  const auto field = made<IFieldEdit>(CLSID_Field);
  check(field->put_Name(BString(u"Field" + std::u16string(1, char16_t(u'A' + type)))));
  check(field->put_Type(type));
  // The default value 1 is one of the two codes that kinds puts into the domain, so the field
  // agrees with its own domain.
  if (type == vornFieldTypeInteger) {
    const Variant value(int32_t{1});
    check(field->putref_Domain(kinds(CLSID_CodedValueDomain).get()));
    check(field->put_DefaultValue(&value));
  }
  if (type == vornFieldTypeGeometry) check(field->putref_GeometryDef(polygons(CLSID_GeometryDef).get()));
  return field;
}

// Adds one field for each value from the first type to the last, so a type added between the two
// ends is covered without a change here.
Ref<IFields> fields(const Guid& clsid) {
  const auto fields = made<IFieldsEdit>(clsid);
  for (int32_t type = vornFieldTypeSmallInteger; type <= vornFieldTypeTimestampOffset; ++type)
    check(fields->AddField(field(vornFieldType{type}).get()));
  return fields;
}

// The geometry field brings a nested geometry definition with it, the string field has no nested
// object.
Ref<IFieldArray> fieldArray(const Guid& clsid) {
  const auto fields = made<IFieldArray>(clsid);
  for (const auto type : {vornFieldTypeString, vornFieldTypeGeometry}) check(fields->Add(field(type).get()));
  return fields;
}

Ref<IArrayOfFieldType> fieldTypes(const Guid& clsid) {
  const auto types = made<IArrayOfFieldType>(clsid);
  for (const auto type : {vornFieldTypeString, vornFieldTypeOID}) check(types->Add(type));
  return types;
}

// The field collection is filled before the index receives it, so the index gets the complete list
// whether it keeps the reference or copies the content.
Ref<IIndex> index(const Guid& clsid) {
  const auto index = made<IIndexEdit>(clsid);
  const auto fields = made<IFieldsEdit>(CLSID_Fields);
  check(index->put_Name(BString(u"ByText")));
  check(fields->AddField(field(vornFieldTypeString).get()));
  check(index->putref_Fields(fields.get()));
  return index;
}

Ref<IIndexes> indexes(const Guid& clsid) {
  const auto indexes = made<IIndexesEdit>(clsid);
  check(indexes->AddIndex(index(CLSID_Index).get()));
  return indexes;
}

// The second name contains angle brackets, which XML text must escape.
Ref<IXMLIndexTags> tags(const Guid& clsid) {
  const auto tags = made<IXMLIndexTags>(clsid);
  for (const char16_t* name : {u"a/b", u"<c>"}) {
    const auto tag = made<IXMLIndexTag>(CLSID_XMLIndexTag);
    check(tag->put_Name(BString(name)));
    check(tags->Add(tag.get()));
  }
  return tags;
}

// The expression contains a less-than sign and quotes, so it too must be escaped in XML. The
// definition is queried for IFilterDef because the collection is filled through that interface.
Ref<IFilterDefs> filterDefs(const Guid& clsid) {
  const auto definitions = made<IFilterDefs>(clsid);
  const auto definition = made<IXMLFilterDef>(CLSID_XMLFilterDef);
  check(definition->put_FieldName(BString(u"Notes")));
  check(definition->put_Expression(BString(u"//town[@name < 'M']")));
  check(definitions->Add(query<IFilterDef>(definition).get()));
  return definitions;
}

// Also fills the spatial filter, which therefore has a where clause but is given no geometry.
Ref<IQueryFilter> filter(const Guid& clsid) {
  const auto filter = made<IQueryFilter>(clsid);
  check(filter->put_WhereClause(BString(u"FieldB > 5")));
  return filter;
}

// 3 fits into a byte, while 70000 and 80000 are above 65535 and need more than 16 bits.
Ref<IFIDSet> ids(const Guid& clsid) {
  const auto ids = made<IFIDSet>(clsid);
  for (const int64_t id : {3, 70000, 80000}) check(ids->Add(id));
  return ids;
}

// Two class ids serve as ready-made distinct values. Nothing is created from them.
Ref<IGUIDSet> globalIds(const Guid& clsid) {
  const auto ids = made<IGUIDSet>(clsid);
  for (const Guid& id : {CLSID_FIDSet, CLSID_Feature}) check(ids->Add(id));
  return ids;
}

// Covers an empty text between two others, a leading space, markup characters and a letter outside
// ASCII, all of which a text format could lose or alter.
Ref<IStringArray> texts(const Guid& clsid) {
  const auto texts = made<IStringArray>(clsid);
  for (const char16_t* text : {u"first", u"", u" <second> \u00fc"}) check(texts->Add(BString(text)));
  return texts;
}

// The null element comes last, so a form that drops it changes the length of the array.
Ref<IArray> objects(const Guid& clsid) {
  const auto objects = made<IArray>(clsid);
  check(objects->Add(made<IUID>(CLSID_UID).get()));
  check(objects->Add(nullptr));
  return objects;
}

// Stores one value of each listed type under a one-letter key made from its type code. With the
// COM codes, 3 for a 32-bit integer gives "d" and 8 for a string gives "i". Two values of the same
// type would get the same key.
Ref<IPropertySet> properties(const Guid& clsid) {
  const auto properties = made<IPropertySet>(clsid);
  // In an automation date the fraction counts forward even if the day is negative, so -1.25 means
  // six in the morning of the day before day zero.
  for (const Variant& value : {Variant(int32_t{1}), Variant(2.5), Variant(u"text"), Variant(true),
                               Variant::ofDate(-1.25), Variant(texts(CLSID_StringArray))})
    check(properties->SetProperty(BString(std::u16string(1, char16_t(u'a' + value.vt))), &value));
  return properties;
}

// Both coordinates are exact binary fractions, so writing them as decimal text need not round
// them.
Ref<IPoint> point(const Guid& clsid) {
  const auto point = made<IPoint>(clsid);
  check(point->PutCoords(1.5, -2.25));
  return point;
}

// The fifth point repeats the first, which closes the ring for a polygon. The same points also
// fill the polyline and the multipoint.
Ref<IPointCollection> corners(const Guid& clsid) {
  constexpr WKSPoint kCorners[] = {{0, 0}, {0, 10}, {10, 10}, {10, 0}, {0, 0}};
  const auto points = made<IPointCollection>(clsid);
  check(points->AddWKSPoints(std::size(kCorners), kCorners));
  return points;
}

// --- Which class is filled by whom -----------------------------------------------------------------

template <auto make>
Ref<IUnknown> filled(const Guid& clsid) {
  // The builders return different interface types. This conversion to IUnknown gives them all one
  // signature, so that kFilled can hold plain function pointers.
  return make(clsid);
}
// A class needs a row here only if a new object of it would be too empty to test.
constexpr struct {
  const Guid& clsid;
  Ref<IUnknown> (*make)(const Guid& clsid);
} kFilled[] = {
    {CLSID_Array, filled<objects>},
    {CLSID_ArrayOfFieldType, filled<fieldTypes>},
    {CLSID_CodedValueDomain, filled<kinds>},
    {CLSID_FIDSet, filled<ids>},
    {CLSID_FieldArray, filled<fieldArray>},
    {CLSID_Fields, filled<fields>},
    {CLSID_FilterDefs, filled<filterDefs>},
    {CLSID_GUIDSet, filled<globalIds>},
    {CLSID_GeometryDef, filled<polygons>},
    {CLSID_Index, filled<index>},
    {CLSID_Indexes, filled<indexes>},
    {CLSID_Multipoint, filled<corners>},
    {CLSID_Point, filled<point>},
    {CLSID_Polygon, filled<corners>},
    {CLSID_Polyline, filled<corners>},
    {CLSID_PropertySet, filled<properties>},
    {CLSID_QueryFilter, filled<filter>},
    {CLSID_RangeDomain, filled<range>},
    {CLSID_SpatialFilter, filled<filter>},
    {CLSID_StringArray, filled<texts>},
    {CLSID_StringList, filled<texts>},
    {CLSID_XMLIndexTags, filled<tags>},
};

}  // namespace

// Hands the id on to the builder, because a builder such as corners serves several classes.
Ref<IUnknown> sampleOf(const Guid& clsid) {
  for (const auto& each : kFilled)
    if (each.clsid == clsid) return each.make(clsid);
  return create<IUnknown>(clsid);
}

std::vector<Sample> samples() {
  std::vector<Sample> all;
  forEachClass([&](const ClassRow& row) {
    auto object = sampleOf(row.clsid);
    // Either interface is enough. Objects with neither are created and then dropped.
    if (query<IPersistStream>(object) || query<IXMLSerialize>(object))
      all.push_back({toUtf8(row.name), std::move(object)});
    return true;
  });
  return all;
}

}  // namespace vorn
