/*
 * Builds schema objects with the same create and put calls that other callers use, and checks the
 * result of each setter on the way. Larger samples are put together from smaller ones: the full
 * field takes the range domain, the field collection takes a geometry definition, and an index
 * takes integer fields made from names. A setter that fails under EXPECT_EQ is reported without
 * stopping the builder, so a test may go on with an incomplete object. Every call returns new
 * objects, which a test may change freely.
 */
#include "schema/samples.h"

#include <vorn/spatial_reference.h>
#include <vorn/time_values.h>

namespace vorn {

Ref<IFieldsEdit> sample::fieldsNamed(std::initializer_list<const char16_t*> names) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  // The tests that use these fields depend on their names, so one type does for all. An empty list
  // gives an empty collection, not a null one.
  for (const char16_t* name : names) EXPECT_EQ(fields->AddField(newField(name, vornFieldTypeInteger).get()), S_OK);
  return fields;
}

Ref<IFieldEdit> sample::field() {
  // The name has a letter outside ASCII, and the alias has characters that XML must escape.
  const auto field = newField(u"Höhe", vornFieldTypeDouble, 8);
  // -0.1 has no exact binary form, so a text format that writes too few digits is noticed. It also
  // lies within the range of the domain set below, from -1.5 to 1/3.
  const Variant value(-0.1);
  EXPECT_EQ(field->put_AliasName(BString(u"Height <above> sea & lake")), S_OK);
  EXPECT_EQ(query<IModelInfo>(field)->put_ModelName(BString(u"HEIGHT")), S_OK);
  EXPECT_EQ(field->put_Precision(10), S_OK);
  EXPECT_EQ(field->put_Scale(3), S_OK);
  EXPECT_EQ(field->put_DefaultValue(&value), S_OK);
  EXPECT_EQ(field->putref_Domain(range().get()), S_OK);
  EXPECT_EQ(field->put_DomainFixed(VARIANT_TRUE), S_OK);
  EXPECT_EQ(field->put_IsNullable(VARIANT_FALSE), S_OK);
  EXPECT_EQ(field->put_Required(VARIANT_TRUE), S_OK);
  EXPECT_EQ(field->put_Editable(VARIANT_FALSE), S_OK);
  return field;
}

Ref<IFieldsEdit> sample::fields() {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto timestamp = create<ITimestampOffset>(CLSID_TimestampOffset);
  check(timestamp->put_Text(BString(u"2024-05-06T07:08:09+02:00")));
  // The values are chosen to strain the formats: 5.0 is a double that looks like an integer, 1 <<
  // 40 does not fit in 32 bits, the string mixes markup with a character that takes two UTF-16
  // units, and the date has a time of day, as .25 of a day is 6:00.
  const struct {
    const char16_t* name;
    vornFieldType type;
    Variant value;
  } columns[] = {
      {u"OBJECTID", vornFieldTypeOID, {}},
      {u"SHAPE", vornFieldTypeGeometry, {}},
      {u"Small", vornFieldTypeSmallInteger, int16_t{-3}},
      {u"Whole", vornFieldTypeDouble, 5.0},
      {u"Big", vornFieldTypeBigInteger, int64_t{1} << 40},
      {u"Straße", vornFieldTypeString, u"<ä & 𝄞>"},
      {u"Day", vornFieldTypeDate, Variant::ofDate(45000.25)},
      {u"Seen", vornFieldTypeTimestampOffset, timestamp},
      {u"Picture", vornFieldTypeRaster, {}},
  };
  for (const auto& [name, type, value] : columns) {
    const auto field = newField(name, type);
    // VT_EMPTY is 0, so the columns listed with {} get no default value.
    if (value.vt) check(field->put_DefaultValue(&value));
    // A geometry column gets its definition before it is added, here with one grid level and a
    // spatial reference.
    if (type == vornFieldTypeGeometry) check(field->putref_GeometryDef(geometryDef(1, 4326).get()));
    if (type == vornFieldTypeRaster) check(field->putref_RasterDef(create<IRasterDef>(CLSID_RasterDef).get()));
    EXPECT_EQ(fields->AddField(field.get()), S_OK);
  }
  return fields;
}

Ref<IGeometryDefEdit> sample::geometryDef(int32_t levels, int32_t systemCode) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  EXPECT_EQ(definition->put_GeometryType(vornGeometryPolygon), S_OK);
  EXPECT_EQ(definition->put_HasZ(VARIANT_TRUE), S_OK);
  EXPECT_EQ(definition->put_AvgNumPoints(12), S_OK);
  // The count has to come before the sizes, because a level at or beyond the count is refused.
  EXPECT_EQ(definition->put_GridCount(levels), S_OK);
  // The sizes rise with the level: 0.1, 1.1, 2.1 and so on, so levels that change places are
  // noticed.
  for (int32_t level = 0; level < levels; ++level) EXPECT_EQ(definition->put_GridSize(level, 0.1 + level), S_OK);
  if (systemCode) {
    Ref<ISpatialReference> reference;
    const auto factory = create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory);
    EXPECT_EQ(factory->CreateFromCode(systemCode, reference.out()), S_OK);
    EXPECT_EQ(definition->putref_SpatialReference(reference.get()), S_OK);
  }
  return definition;
}

Ref<IIndexEdit> sample::index(const char16_t* name, std::initializer_list<const char16_t*> fields, bool unique) {
  const auto index = create<IIndexEdit>(CLSID_Index);
  // A null name must skip put_Name altogether, since even an empty string would count as an
  // explicit name.
  EXPECT_EQ(name ? index->put_Name(BString(name)) : S_OK, S_OK);
  EXPECT_EQ(index->putref_Fields(fieldsNamed(fields).get()), S_OK);
  EXPECT_EQ(index->put_IsUnique(flag(unique)), S_OK);
  return index;
}

Ref<IIndexesEdit> sample::indexes(std::initializer_list<Ref<IIndexEdit>> members) {
  const auto indexes = create<IIndexesEdit>(CLSID_Indexes);
  // The order of the list becomes the order of the positions, which the tests on finding and
  // deleting rely on.
  for (const auto& index : members) EXPECT_EQ(indexes->AddIndex(index.get()), S_OK);
  return indexes;
}

Ref<IXMLIndexTag> sample::xmlTag(const char16_t* name, int32_t alias) {
  const auto tag = create<IXMLIndexTag>(CLSID_XMLIndexTag);
  EXPECT_EQ(tag->put_Name(BString(name)), S_OK);
  EXPECT_EQ(tag->put_LocationAlias(alias), S_OK);
  return tag;
}

Ref<IXMLIndexTags> sample::xmlTags(std::initializer_list<const char16_t*> names) {
  const auto tags = create<IXMLIndexTags>(CLSID_XMLIndexTags);
  // The alias 3 differs from the default of xmlTag, so a form that loses it can be noticed.
  for (const char16_t* name : names) EXPECT_EQ(tags->Add(xmlTag(name, 3).get()), S_OK);
  return tags;
}

Ref<IXMLIndexEdit> sample::xmlIndex() {
  const auto index = create<IXMLIndexEdit>(CLSID_XMLIndex);
  const auto fields = stored::newFields({newField(u"DOC", vornFieldTypeXML)});
  // The name and the fields belong to the general index interface, which the same object offers
  // beside the one for XML indexes.
  EXPECT_EQ(query<IIndexEdit>(index)->put_Name(BString(u"Documents")), S_OK);
  EXPECT_EQ(query<IIndexEdit>(index)->putref_Fields(fields.get()), S_OK);
  EXPECT_EQ(index->put_XmlIndexType(vornXMLIndexTypeTemplate), S_OK);
  // The two lists differ in length and content, so a form that confuses them is noticed.
  EXPECT_EQ(index->putref_IncludedTags(xmlTags({u"/a/b", u"/a/c"}).get()), S_OK);
  EXPECT_EQ(index->putref_ExcludedTags(xmlTags({u"/x"}).get()), S_OK);
  return index;
}

Ref<IDomain> sample::range() {
  const auto domain = create<IDomain>(CLSID_RangeDomain);
  // 1/3 has no finite form in binary or decimal. Its text may need 17 significant digits to give
  // the same double again.
  const Variant min(-1.5), max(1.0 / 3);
  EXPECT_EQ(domain->put_Name(BString(u"Größe")), S_OK);
  EXPECT_EQ(domain->put_FieldType(vornFieldTypeDouble), S_OK);
  EXPECT_EQ(domain->put_MergePolicy(vornMPTSumValues), S_OK);
  EXPECT_EQ(query<IRangeDomain>(domain)->put_MinValue(&min), S_OK);
  EXPECT_EQ(query<IRangeDomain>(domain)->put_MaxValue(&max), S_OK);
  return domain;
}

Ref<IDomain> sample::codes() {
  const auto domain = create<IDomain>(CLSID_CodedValueDomain);
  EXPECT_EQ(domain->put_Description(BString(u"What <it> is")), S_OK);
  EXPECT_EQ(domain->put_SplitPolicy(vornSPTGeometryRatio), S_OK);
  // The codes cover outer spaces, markup, a letter outside ASCII and the empty string, which must
  // all survive unchanged. All three share one name, whose quotation marks need escaping in JSON.
  for (const char16_t* code : {u" a<b & ü ", u"", u"A"}) {
    const Variant value(code);
    EXPECT_EQ(query<ICodedValueDomain>(domain)->AddCode(&value, BString(u"\"quoted\"")), S_OK);
  }
  EXPECT_EQ(domain->put_FieldType(vornFieldTypeString), S_OK);
  return domain;
}

}  // namespace vorn
