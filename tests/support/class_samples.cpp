/*
 * Builds a filled object for a class id, and a list of such objects for the classes that can be
 * saved. sampleOf looks the id up in the table kFilled, whose entries give the builder functions
 * one common signature, and leaves ids that aren't listed to elementSample. The builders call one
 * another for nested objects, and those for collections come back through sampleOf for their
 * elements. classSamples goes through the class table and keeps the objects that offer
 * IPersistStream or IXMLSerialize. Many texts contain markup characters or umlauts, which have to
 * be escaped or encoded in XML.
 */
#include "support/class_samples.h"

#include <vorn/access_control.h>
#include <vorn/attachments.h>
#include <vorn/catalog.h>
#include <vorn/catalog_documentation.h>
#include <vorn/class_ids.h>
#include <vorn/collection_classes.h>
#include <vorn/collections.h>
#include <vorn/dataset_names.h>
#include <vorn/editor_tracking.h>
#include <vorn/geometry_editing.h>
#include <vorn/geometry_exchange.h>
#include <vorn/id_sets.h>
#include <vorn/item_info.h>
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/metadata.h>
#include <vorn/names.h>
#include <vorn/query_definitions.h>
#include <vorn/rasters.h>
#include <vorn/record_sets.h>
#include <vorn/records.h>
#include <vorn/relationship_rule.h>
#include <vorn/replica_descriptions.h>
#include <vorn/replicas.h>
#include <vorn/serialize.h>
#include <vorn/tables.h>
#include <vorn/time_values.h>
#include <vorn/workspace_name.h>

#include "framework/classes/uid_of.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/class_table.h"
#include "platform/values/variant.h"
#include "schema/samples.h"
#include "support/element_samples.h"

namespace vorn {
namespace {

// A collection of two samples of its element class.
template <class IColl, const Guid& elementClass>
Ref<IColl> twoOf(const Guid& clsid) {
  // Builds each element separately through sampleOf, so the collection holds two objects with
  // equal content and not one object twice.
  const auto collection = made<IColl>(clsid);
  for (int i = 0; i < 2; ++i) {
    // sampleOf returns an IUnknown, so the interface that the collection expects has to be
    // queried. Its type is derived from IColl::Element.
    const auto element = query<std::remove_pointer_t<typename IColl::Element>>(sampleOf(elementClass));
    // A sample without that interface becomes an error instead of a null element.
    check(element ? collection->Add(element.get()) : E_NOINTERFACE);
  }
  return collection;
}

Ref<IArrayOfFieldType> fieldTypes(const Guid& clsid) {
  const auto types = made<IArrayOfFieldType>(clsid);
  for (const auto type : {vornFieldTypeString, vornFieldTypeOID}) check(types->Add(type));
  return types;
}

// The title has an attribute and an escaped character. It reads as R&D in memory, so it has to be
// escaped again when the document is written.
Ref<IXmlPropertySet2> metadataDocument(const Guid& clsid) {
  const auto document = made<IXmlPropertySet2>(clsid);
  check(
      document->LoadFromText(BString(u"<?xml version='1.0'?><metadata><title Sync='TRUE'>R&amp;D</title></metadata>")));
  return document;
}

// The expression contains a less-than sign and quotes, which must survive being written as XML.
Ref<IXMLFilterDef> xmlFilter(const Guid& clsid) {
  const auto definition = made<IXMLFilterDef>(clsid);
  check(definition->put_FieldName(BString(u"Notes")));
  check(definition->put_Expression(BString(u"//town[@name < 'M']")));
  return definition;
}

// Serves query filters and spatial filters, and sets only what both have through IQueryFilter.
// joinName uses it too.
Ref<IQueryFilter> filter(const Guid& clsid) {
  const auto filter = made<IQueryFilter>(clsid);
  check(filter->put_WhereClause(BString(u"FieldB > 5")));
  return filter;
}

// Mixes a number, a null, a text with markup and an array of bytes, so that one record covers
// several ways of storing a value.
Ref<IRecord> record(const Guid& clsid) {
  const auto record = made<IRecord>(clsid);
  for (const Variant& value : {Variant(7), Variant::null(), Variant(u"a<b"), makeArray(VT_UI1, 3)})
    check(record->AddValue(&value));
  return record;
}

// The fields have to be complete before CreateTable, which gives the set its columns. The cursor
// and the buffer are then taken from the set itself.
Ref<IRecordSetInit> recordSet(const Guid& clsid) {
  const auto fields = made<IFieldsEdit>(CLSID_Fields);
  for (const auto& [name, type] : {std::pair{u"ID", vornFieldTypeOID}, {u"Name", vornFieldTypeString}}) {
    const auto field = made<IFieldEdit>(CLSID_Field);
    check(field->put_Name(BString(name)));
    check(field->put_Type(type));
    check(fields->AddField(field.get()));
  }
  const auto set = made<IRecordSetInit>(clsid);
  check(set->CreateTable(fields.get()));
  const auto cursor = ask(*set, &IRecordSetInit::Insert);
  const auto buffer = ask(*set, &IRecordSetInit::CreateRowBuffer);
  // Only column 1, Name, is filled; the ID in column 0 isn't set here. The buffer is used again
  // for the second row, whose null replaces the text of the first.
  for (const Variant& name : {Variant(u"a<b"), Variant::null()}) {
    check(buffer->put_Value(1, &name));
    check(cursor->InsertRow(buffer.get(), nullptr));
  }
  return set;
}

Ref<IRasterValue> rasterValue(const Guid& clsid) {
  const auto value = made<IRasterValue>(clsid);
  // 6 is the length of the text without its terminating zero.
  check(value->SetBytes("pixels", 6));
  check(value->putref_StorageDef(made<IRasterStorageDef>(CLSID_RasterStorageDef).get()));
  return value;
}

Ref<IRasterData> rasterData(const Guid& clsid) {
  const auto data = made<IRasterData>(clsid);
  // Only the name of a file is stored; nothing here creates the file.
  check(data->put_File(BString(u"rd_1.img")));
  check(data->putref_StorageDef(made<IRasterStorageDef>(CLSID_RasterStorageDef).get()));
  return data;
}

Ref<IGeometryResultOptions> resultOptions(const Guid& clsid) {
  const auto options = made<IGeometryResultOptions>(clsid);
  check(options->put_GeneralizeGeometries(VARIANT_TRUE));
  check(options->put_MaximumAllowableOffset(2.5));
  return options;
}

// 70000 and 80000 don't fit into 16 bits, whose largest value is 65535, so the set holds both
// small and larger ids.
Ref<IFIDSet> ids(const Guid& clsid) {
  const auto ids = made<IFIDSet>(clsid);
  for (const int64_t id : {3, 70000, 80000}) check(ids->Add(id));
  return ids;
}

// Class ids serve as the values, because the sample needs nothing more than two different GUIDs.
Ref<IGUIDSet> globalIds(const Guid& clsid) {
  const auto ids = made<IGUIDSet>(clsid);
  for (const Guid& id : {CLSID_FIDSet, CLSID_Feature}) check(ids->Add(id));
  return ids;
}

// An empty text between two others shows whether the count and the positions are kept. The last
// one starts with a space and has markup and an umlaut, so trimming, missing escapes or a wrong
// encoding would change it.
Ref<IStringArray> texts(const Guid& clsid) {
  const auto texts = made<IStringArray>(clsid);
  for (const char16_t* text : {u"first", u"", u" <second> \u00fc"}) check(texts->Add(BString(text)));
  return texts;
}

// Serves thumbnails and documentation, whose interfaces have the same two setters.
template <class I>
Ref<I> linkedData(const Guid& clsid) {
  const auto data = made<I>(clsid);
  // The Variant stays in a variable because put_EmbeddedData gets the address of its array
  // pointer, which must be valid during the call.
  Variant bytes = makeArray(VT_UI1, 3);
  check(data->put_URL(BString(u"a&b.png")));
  check(data->put_EmbeddedData(&bytes.parray));
  return data;
}

Ref<IItemInfo> itemInfo(const Guid& clsid) {
  const auto item = made<IItemInfo>(clsid);
  // The item is filled from XML through IItemInfoImpl, while the thumbnail is an object of its own
  // and is set separately.
  check(query<IItemInfoImpl>(item)->LoadItemInformationXml(
      BString(u"<VORN_ItemInformation culture='de-DE'><name>Trees</name><tags>a, b</tags><size>7</size>"
              u"<propNames>k</propNames><propValues>v</propValues></VORN_ItemInformation>"),
      VARIANT_TRUE));
  check(item->putref_ThumbnailInfo(linkedData<IThumbnailInfo>(CLSID_ThumbnailInfo).get()));
  return item;
}

Ref<IArray> objects(const Guid& clsid) {
  const auto objects = made<IArray>(clsid);
  check(objects->Add(made<IUID>(CLSID_UID).get()));
  // The null is an element too, so the array has two elements, and its length shows whether the
  // null was kept.
  check(objects->Add(nullptr));
  return objects;
}

Ref<IPropertySet> properties(const Guid& clsid) {
  const auto properties = made<IPropertySet>(clsid);
  // One value for each of several types. In a date the fraction counts forward even if the day is
  // negative, so -1.25 is six in the morning of the day before day zero.
  for (const Variant& value : {Variant(int32_t{1}), Variant(2.5), Variant(u"text"), Variant(true),
                               Variant::ofDate(-1.25), Variant(texts(CLSID_StringArray))})
    check(properties->SetProperty(BString(std::u16string(1, char16_t(u'a' + value.vt))), &value));
  return properties;
}

Ref<IPoint> point(const Guid& clsid) {
  const auto point = made<IPoint>(clsid);
  // Both numbers are exact in binary, so they come back unchanged from text or bytes.
  check(point->PutCoords(1.5, -2.25));
  return point;
}

// The corners of a square with sides of 10. The last point repeats the first, which closes the
// ring of a polygon; multipoints and polylines take the same five points.
Ref<IPointCollection> corners(const Guid& clsid) {
  constexpr WKSPoint kCorners[] = {{0, 0}, {0, 10}, {10, 10}, {10, 0}, {0, 0}};
  const auto points = made<IPointCollection>(clsid);
  check(points->AddWKSPoints(std::size(kCorners), kCorners));
  return points;
}

// The name has letters outside ASCII, and the code is a number although a name goes with it.
Ref<ICodedValue> codedValue(const Guid& clsid) {
  const auto pair = made<ICodedValue>(clsid);
  const Variant code(7);
  check(pair->put_Name(BString(u"Größe")));
  check(pair->put_Code(&code));
  return pair;
}

Ref<IOwnershipBasedAccessControlImpl> accessControl(const Guid& clsid) {
  const auto control = made<IOwnershipBasedAccessControlImpl>(clsid);
  // The last flag differs from the others, so mixing it up with one of them would show.
  check(control->Init(VARIANT_TRUE, VARIANT_TRUE, VARIANT_FALSE));
  return control;
}

// Takes no class id, since it builds just one class; filled calls it without one. One of the names
// is null, and another contains markup.
Ref<IEditorTrackingInfoImpl> editorTracking() {
  const auto info = made<IEditorTrackingInfoImpl>(CLSID_EditorTrackingInfo);
  const auto reference = made<ITimeReference>(CLSID_TimeReference);
  check(info->Init(BString(u"Created"), BString(u"a<&>"), BString(u"Edited"), nullptr, BString(u"@realm"),
                   reference.get(), VARIANT_FALSE));
  return info;
}

Ref<IAttachmentInfo> attachmentInfo() {
  const auto info = made<IAttachmentInfo>(CLSID_AttachmentInfo);
  const Variant text(u"a<&>");
  // These roles take text and get the same one. The id of the parent is a number and is set
  // separately below.
  for (const auto role : {vornAttachmentName, vornAttachmentContentType, vornAttachmentGlobalID,
                          vornAttachmentParentGlobalID, vornAttachmentKeywords, vornAttachmentExifInfo})
    check(info->SetValue(role, &text));
  // Exceeds 32 bits, whose largest unsigned value is 4,294,967,295, so a shortened id would show.
  check(info->put_ParentID(5'000'000'000));
  return info;
}

Ref<IAttachmentData> attachmentData() {
  const auto data = made<IAttachmentData>(CLSID_AttachmentData);
  // The array belongs to a temporary that lives until the end of this statement, and so through
  // the call.
  check(data->put_Data(makeArray(VT_UI1, 5).parray));
  check(data->putref_AttachmentInfo(attachmentInfo().get()));
  check(data->put_URL(BString(u"files/oak.jpg")));
  return data;
}

// The common start of the builders for names. They query the returned object for the interface of
// their class and add to the same object.
Ref<IDatasetName> datasetName(const Guid& clsid) {
  const auto name = made<IDatasetName>(clsid);
  check(name->put_Name(BString(u"Straße")));
  check(name->put_Category(BString(u"Sample")));
  return name;
}

template <class I>
Ref<IDatasetName> nameInFeatureDataset(const Guid& clsid) {
  const auto name = datasetName(clsid);
  check(query<I>(name)->put_FeatureDatasetName(datasetName(CLSID_FeatureDatasetName).get()));
  return name;
}

Ref<IDatasetName> memoryRelationshipName(const Guid& clsid) {
  const auto name = datasetName(clsid);
  const auto ends = query<IMemoryRelationshipClassName>(name);
  // The two ends are names of different classes, a table and a feature class, so the sample also
  // holds nested objects of two kinds.
  check(ends->putref_OriginClassName(query<IName>(datasetName(CLSID_TableName)).get()));
  check(ends->putref_DestinationClassName(query<IName>(datasetName(CLSID_FeatureClassName)).get()));
  check(ends->put_ForwardPathLabel(BString(u"has")));
  check(ends->put_OriginPrimaryKey(BString(u"Code")));
  check(ends->put_OriginForeignKey(BString(u"ParkCode")));
  return name;
}

Ref<IDatasetName> queryName(const Guid& clsid) {
  const auto name = datasetName(clsid);
  // The key consists of two columns in one text, separated by a comma.
  check(query<IQueryName2>(name)->put_PrimaryKey(BString(u"Town, Year")));
  check(query<IQueryName2>(name)->put_CopyLocally(VARIANT_TRUE));
  return name;
}

// Nests names several levels deep: the join refers to a relationship, which refers to the names of
// its two classes. The properties are set through IRelQueryTableName2, and the same object is
// returned as a dataset name, as by the other builders of names.
Ref<IDatasetName> joinName(const Guid& clsid) {
  const auto name = made<IRelQueryTableName2>(clsid);
  check(name->putref_RelationshipClassName(
      query<IName>(memoryRelationshipName(CLSID_MemoryRelationshipClassName)).get()));
  check(name->putref_SourceQueryFilter(filter(CLSID_QueryFilter).get()));
  check(name->put_TargetColumns(BString(u"Größe, Code")));
  // The listed setters must share one pointer type, because the loop variable has a single type. A
  // setter inherited from a base interface has the type of that base and would not fit into such a
  // list.
  for (const auto put : {&IRelQueryTableName2::put_ForwardDirection, &IRelQueryTableName2::put_DoNotPushJoinToDB,
                         &IRelQueryTableName2::put_LeftOuterJoin})
    check((*name.*put)(VARIANT_TRUE));
  check(name->put_FireEvents(VARIANT_TRUE));
  return query<IDatasetName>(name);
}

Ref<IDBTableNameImpl> dbTableName(const Guid& clsid) {
  const auto name = made<IDBTableNameImpl>(clsid);
  check(name->put_TableName(BString(u"Straße")));
  check(name->put_ShapeFieldName(BString(u"Shape")));
  check(name->put_ShapeType(vornGeometryPolyline));
  return name;
}

// Describes two datasets, of which only the second gets a selection and a where clause. The sample
// thus covers a dataset with filters and one without.
Ref<IReplicaDescriptionImpl> replicaDescription(const Guid& clsid) {
  const auto description = made<IReplicaDescriptionImpl>(clsid);
  const auto rules = made<IUnknown>(CLSID_NamingRules);
  // AddDataset overwrites this on each pass, so after the loop it is the index of the feature
  // class, the last dataset added. The calls below depend on that.
  int32_t index = 0;
  for (const Guid& kind : {CLSID_TableName, CLSID_FeatureClassName})
    check(description->AddDataset(query<IName>(datasetName(kind)).get(), &index, rules.get()));
  check(description->putref_DatasetSelectionIDs(index, ids(CLSID_FIDSet).get()));
  const auto filters = query<IReplicaFilterDescriptionEdit>(description);
  check(filters->put_DatasetUseSelection(index, VARIANT_TRUE));
  check(filters->put_DatasetUseWhereClause(index, VARIANT_TRUE));
  check(filters->put_DatasetWhereClause(index, BString(u"Height > 5")));
  return description;
}

Ref<IRelationshipRule> relationshipRule(const Guid& clsid) {
  using I = IRelationshipRule;
  const auto rule = made<I>(clsid);
  check(rule->put_HelpString(BString(u"Größe <&>")));
  check(rule->put_ID(1));
  check(rule->put_Category(2));
  // The setters in the loop continue after the ID 1 and the category 2 and get 3 to 10. No two
  // numbers of the rule are equal, so exchanged properties would show.
  int32_t value = 2;
  for (const auto put :
       {&I::put_DestinationClassID, &I::put_DestinationSubtypeCode, &I::put_OriginClassID, &I::put_OriginSubtypeCode,
        &I::put_DestinationMinimumCardinality, &I::put_DestinationMaximumCardinality, &I::put_OriginMinimumCardinality,
        &I::put_OriginMaximumCardinality})
    check((*rule.*put)(++value));
  return rule;
}

Ref<IReplicaDatasetRecord2> replicaDatasetRecord() {
  const auto record = made<IReplicaDatasetRecord2>(CLSID_ReplicaDatasetRecord);
  check(record->put_Name(BString(u"Streets")));
  check(record->put_DatasetType(vornDTFeatureClass));
  check(record->put_WhereClause(BString(u"ParentID > 2")));
  // The selection is itself a sample with its own class, so the record contains a nested object.
  check(record->putref_SelectionIDs(ids(CLSID_FIDSet).get()));
  check(record->put_SecondName(BString(u"Straßen")));
  check(record->put_FilterInteger(7));
  // The flags belong to another interface of the same object. Only the first one is set.
  check(query<IReplicaDatasetRecordFlags>(record)->put_RecordFlag1(VARIANT_TRUE));
  return record;
}

// The numbers and the values that are only numbered count up from 1. There is no password, as in serverWorkspaceName.
Ref<IReplicaRecord3> replicaRecord(const Guid& clsid) {
  const auto record = made<IReplicaRecord3>(clsid);
  // Goes on counting through all groups below: 1 to 7 for the values, 8 to 10 for the short values
  // and 11 to 15 for the variants. A setter added in the middle shifts the numbers after it.
  int16_t number = 0;
  // The loops take only setters with the same pointer type. Those whose type may differ, such as
  // put_Value7, are called on their own or in another loop, but in the order of counting.
  for (const auto put : {&IReplicaRecord3::put_Value1, &IReplicaRecord3::put_Value2, &IReplicaRecord3::put_Value3,
                         &IReplicaRecord3::put_Value4, &IReplicaRecord3::put_Value5, &IReplicaRecord3::put_Value6})
    check((*record.*put)(++number));
  check(record->put_Value7(++number));
  for (const auto put : {&IReplicaRecord3::put_ShortValue1, &IReplicaRecord3::put_ShortValue2})
    check((*record.*put)(++number));
  check(record->put_ShortValue3(++number));
  for (const auto put : {&IReplicaRecord3::put_VariantValue1, &IReplicaRecord3::put_VariantValue2,
                         &IReplicaRecord3::put_VariantValue3}) {
    const Variant value(++number);
    check((*record.*put)(&value));
  }
  for (const auto put : {&IReplicaRecord3::put_VariantValue4, &IReplicaRecord3::put_VariantValue5}) {
    const Variant value(++number);
    check((*record.*put)(&value));
  }
  // The fraction of one half is noon, so the time of day has to be kept as well as the day.
  const Variant date = Variant::ofDate(45366.5);
  check(record->put_Name(BString(u"City")));
  check(record->put_ReplicaGuid(BString(u"{92008893-9E26-46EB-BAF7-FDF8BEAC848E}")));
  check(record->put_ReplicaDate(&date));
  check(record->put_Version(BString(u"Base")));
  check(record->put_ConnectionString(BString(u"DATABASE=/data/city.db;USER=<&>")));
  check(record->put_HasVariantValues(VARIANT_TRUE));
  check(record->put_Text1(BString(u"first")));
  check(record->put_Text2(BString(u"second")));
  // Exceeds 32 bits, unlike the numbers counted above.
  check(record->put_Value64(5'000'000'000));
  // The two objects have the same texts but different classes, an array and a list, so the class
  // has to be stored with each.
  check(record->putref_ObjectValue(texts(CLSID_StringArray).get()));
  check(record->putref_ObjectOption3(texts(CLSID_StringList).get()));
  // The description is taken from the record and filled in place, without being put back. The same
  // goes for its collection of datasets.
  const auto description = ask(*record, &IReplicaRecord::get_Description);
  check(description->putref_QueryGeometry(query<IGeometry>(corners(CLSID_Polygon)).get()));
  check(ask(*description, &IReplicaDescriptionRecord::get_Datasets)->Add(replicaDatasetRecord().get()));
  return record;
}

Ref<ITimeOffset> timeOffset(const Guid& clsid) {
  const auto offset = made<ITimeOffset>(clsid);
  // Negative and not a whole number of hours: one hour and a half back.
  check(offset->put_OffsetMinutes(-90));
  return offset;
}

Ref<IIndexesEdit> indexes() {
  // The second index has two columns, whose names need encoding and escaping.
  return sample::indexes({sample::index(nullptr, {u"OBJECTID"}, true), sample::index(u"", {u"Straße", u"<&>"})});
}

// It has no password, because saving one would create a key file for whoever runs the fuzzer.
Ref<IWorkspaceName2> serverWorkspaceName(const Guid& clsid) {
  // The path and the connection are only stored as text; nothing here opens the workspace they
  // describe. The name string is set through IName, another interface of the same object.
  const auto name = made<IWorkspaceName2>(clsid);
  check(name->put_WorkspaceFactoryProgID(BString(u"vornStorage.ServerWorkspaceFactory")));
  check(name->put_PathName(BString(u"/data/Straße.db")));
  check(name->put_ConnectionString(BString(u"DATABASE=/data/Straße.db;USER=<&>")));
  check(name->put_BrowseName(BString(u"Streets")));
  check(query<IName>(name)->put_NameString(BString(u"The city's streets")));
  return name;
}

Ref<ICatalogItem> catalogItem(const Guid& clsid) {
  const auto item = made<ICatalogItem>(clsid);
  check(item->put_IsLink(VARIANT_TRUE));
  return item;
}

// Serves the types of items and of relationships, which both have put_Name.
template <class I>
Ref<I> catalogType(const Guid& clsid) {
  const auto type = made<I>(clsid);
  check(type->put_Name(BString(u"Größe <&>")));
  return type;
}

// Builds a tree of two levels with one class id for both nodes. The root holds an item type and
// the leaf an item, so the stored objects differ in class.
Ref<INode> node(const Guid& clsid) {
  const auto root = made<INode>(clsid), leaf = made<INode>(clsid);
  const auto children = made<INodes>(CLSID_Nodes);
  // A node takes its object as IXMLSerialize, so the item has to be queried for that interface.
  check(leaf->putref_Object(query<IXMLSerialize>(catalogItem(CLSID_CatalogItem)).get()));
  // The leaf gets no children of its own, which ends the tree.
  check(children->Add(leaf.get()));
  check(root->putref_Object(query<IXMLSerialize>(catalogType<ICatalogItemType>(CLSID_CatalogItemType)).get()));
  check(root->putref_Children(children.get()));
  return root;
}

// Describes a page of ten results that starts at 20. The three kinds of pages share it.
Ref<IResultPortionInfo> portionInfo(const Guid& clsid) {
  const auto info = made<IResultPortionInfo>(clsid);
  check(info->put_QueryID(BString(u"{92008893-9E26-46EB-BAF7-FDF8BEAC848E}")));
  check(info->put_Start(20));
  check(info->put_Count(10));
  return info;
}

// A page with one result. `Results` is its collection, which `put` sets.
template <class IPortion, class IResults, auto put>
Ref<IPortion> portion(const Guid& clsid, const Guid& resultsClass, const Guid& resultClass) {
  // put is a pointer to a member and a template argument, so one function serves three kinds of
  // pages that differ only in the setter of their collection.
  const auto page = made<IPortion>(clsid);
  const auto results = made<IResults>(resultsClass);
  // The result is a new object without further values, not one from sampleOf. The filled elements
  // are covered by the samples of the collections themselves.
  check(results->Add(made<std::remove_pointer_t<typename IResults::Element>>(resultClass).get()));
  check((*page.*put)(results.get()));
  // The information about the page belongs to IResultPortion, which the three kinds have in
  // common.
  check(query<IResultPortion>(page)->putref_ResultPortionInfo(portionInfo(CLSID_ResultPortionInfo).get()));
  return page;
}
// Only the class of the page comes from the caller. The classes of the collection and its element
// have to match the interfaces named in the template arguments.
Ref<ICatalogItemsResultPortion> itemsPortion(const Guid& clsid) {
  return portion<ICatalogItemsResultPortion, ICatalogItems, &ICatalogItemsResultPortion::putref_CatalogItems>(
      clsid, CLSID_CatalogItems, CLSID_CatalogItem);
}
Ref<ICatalogItemTypesResultPortion> typesPortion(const Guid& clsid) {
  return portion<ICatalogItemTypesResultPortion, ICatalogItemTypes,
                 &ICatalogItemTypesResultPortion::putref_CatalogItemTypes>(clsid, CLSID_CatalogItemTypes,
                                                                           CLSID_CatalogItemType);
}
Ref<ICatalogRelationshipsResultPortion> relationshipsPortion(const Guid& clsid) {
  return portion<ICatalogRelationshipsResultPortion, ICatalogRelationships,
                 &ICatalogRelationshipsResultPortion::putref_CatalogRelationships>(clsid, CLSID_CatalogRelationships,
                                                                                   CLSID_CatalogRelationship);
}

// Uses three different ids, so that an exchange among them would show. They are borrowed from
// class ids, because uidOf turns one into the object that the setters take.
Ref<IDocMap> docMap(const Guid& clsid) {
  const auto map = made<IDocMap>(clsid);
  check(map->putref_ID(uidOf(CLSID_Feature).get()));
  check(map->putref_DocTypeID(uidOf(CLSID_DocType).get()));
  check(map->putref_DocPropID(uidOf(CLSID_DocProp).get()));
  check(map->put_XmlElementPath(BString(u"idinfo/title")));
  return map;
}
Ref<IDocProp> docProp(const Guid& clsid) {
  const auto property = made<IDocProp>(clsid);
  check(property->putref_ID(uidOf(CLSID_Feature).get()));
  check(property->put_Name(BString(u"Title")));
  check(property->put_FieldType(vornFieldTypeString));
  return property;
}
Ref<IDocType> docType(const Guid& clsid) {
  const auto type = made<IDocType>(clsid);
  check(type->putref_ID(uidOf(CLSID_Feature).get()));
  check(type->put_Name(BString(u"Metadata")));
  // The schema is XML inside a text, so it has to be escaped when the type is itself written as
  // XML.
  check(type->put_XmlSchema(BString(u"<schema/>")));
  check(type->putref_Stylesheets(texts(CLSID_StringArray).get()));
  return type;
}

// --- The sample builder of a class -----------------------------------------------------------------

template <auto make>
Ref<IUnknown> filled(const Guid& clsid) {
  // Decided while compiling: a builder that accepts a class id gets it, and another is called
  // without arguments. Each use of the template is a plain function with one signature, so
  // builders with different parameters and results fit into the same table.
  if constexpr (requires { make(clsid); })
    return make(clsid);
  else
    return make();
}
// Connects class ids with builders. A new class with properties worth filling needs an entry here;
// a collection also needs a useful sample of its element, since twoOf asks sampleOf for it. The
// order doesn't matter as long as no id occurs twice, because the first match wins.
constexpr struct {
  // A reference to the constant of the class id, which has to outlive the table.
  const Guid& clsid;
  Ref<IUnknown> (*make)(const Guid& clsid);
} kFilled[] = {
    {CLSID_Array, filled<objects>},
    {CLSID_ArrayOfFieldType, filled<fieldTypes>},
    {CLSID_AttachmentData, filled<attachmentData>},
    {CLSID_AttachmentDataArray, filled<twoOf<IAttachmentDataArray, CLSID_AttachmentData>>},
    {CLSID_AttachmentInfo, filled<attachmentInfo>},
    {CLSID_AttachmentInfoArray, filled<twoOf<IAttachmentInfoArray, CLSID_AttachmentInfo>>},
    {CLSID_CatalogItem, filled<catalogItem>},
    {CLSID_CatalogItemType, filled<catalogType<ICatalogItemType>>},
    {CLSID_CatalogItemTypes, filled<twoOf<ICatalogItemTypes, CLSID_CatalogItemType>>},
    {CLSID_CatalogItemTypesResultPortion, filled<typesPortion>},
    {CLSID_CatalogItems, filled<twoOf<ICatalogItems, CLSID_CatalogItem>>},
    {CLSID_CatalogItemsResultPortion, filled<itemsPortion>},
    {CLSID_CatalogRelationshipType, filled<catalogType<ICatalogRelationshipType>>},
    {CLSID_CatalogRelationshipTypes, filled<twoOf<ICatalogRelationshipTypes, CLSID_CatalogRelationshipType>>},
    {CLSID_CatalogRelationships, filled<twoOf<ICatalogRelationships, CLSID_CatalogRelationship>>},
    {CLSID_CatalogRelationshipsResultPortion, filled<relationshipsPortion>},
    {CLSID_CodedValueDomain, filled<sample::codes>},
    {CLSID_DBTableName, filled<dbTableName>},
    {CLSID_DocMap, filled<docMap>},
    {CLSID_DocMaps, filled<twoOf<IDocMaps, CLSID_DocMap>>},
    {CLSID_DocProp, filled<docProp>},
    {CLSID_DocProps, filled<twoOf<IDocProps, CLSID_DocProp>>},
    {CLSID_DocType, filled<docType>},
    {CLSID_DocTypes, filled<twoOf<IDocTypes, CLSID_DocType>>},
    {CLSID_DocumentationInfo, filled<linkedData<IDocumentationInfo>>},
    {CLSID_EditorTrackingInfo, filled<editorTracking>},
    {CLSID_FIDSet, filled<ids>},
    {CLSID_FeatureClassName, filled<nameInFeatureDataset<IFeatureClassName>>},
    {CLSID_FeatureDatasetName, filled<datasetName>},
    {CLSID_FeatureQueryName, filled<queryName>},
    {CLSID_Field, filled<sample::field>},
    {CLSID_FieldArray, filled<twoOf<IFieldArray, CLSID_Field>>},
    {CLSID_Fields, filled<sample::fields>},
    {CLSID_FilterDefs, filled<twoOf<IFilterDefs, CLSID_XMLFilterDef>>},
    {CLSID_GUIDSet, filled<globalIds>},
    {CLSID_GdbNode, filled<node>},
    {CLSID_GeometricNetworkName, filled<nameInFeatureDataset<IGeometricNetworkName>>},
    {CLSID_GeometryDef, filled<[] { return sample::geometryDef(3, 32632); }>},
    {CLSID_Index, filled<[] {
       // The lambda supplies arguments that the table can't pass on. It takes no class id, so
       // filled calls it without one.
       return sample::index(u"Names", {u"LAST", u"FIRST"});
     }>},
    {CLSID_Indexes, filled<indexes>},
    {CLSID_ItemInfo, filled<itemInfo>},
    {CLSID_ItemInfos, filled<twoOf<IItemInfos, CLSID_ItemInfo>>},
    {CLSID_MemoryRelationshipClassName, filled<memoryRelationshipName>},
    {CLSID_Multipoint, filled<corners>},
    {CLSID_Nodes, filled<twoOf<INodes, CLSID_GdbNode>>},
    {CLSID_OwnershipBasedAccessControl, filled<accessControl>},
    {CLSID_Point, filled<point>},
    {CLSID_Polygon, filled<corners>},
    {CLSID_Polyline, filled<corners>},
    {CLSID_PropertySet, filled<properties>},
    {CLSID_QueryFilter, filled<filter>},
    {CLSID_RangeDomain, filled<sample::range>},
    {CLSID_RasterData, filled<rasterData>},
    {CLSID_RasterValue, filled<rasterValue>},
    {CLSID_Record, filled<record>},
    {CLSID_RecordArray, filled<twoOf<IRecordArray, CLSID_Record>>},
    {CLSID_RecordSet, filled<recordSet>},
    {CLSID_GeometryResultOptions, filled<resultOptions>},
    {CLSID_RelQueryTableName, filled<joinName>},
    {CLSID_RelationshipClassName, filled<nameInFeatureDataset<IRelationshipClassName>>},
    {CLSID_RelationshipRule, filled<relationshipRule>},
    {CLSID_ReplicaDescription, filled<replicaDescription>},
    {CLSID_ReplicaDatasetRecord, filled<replicaDatasetRecord>},
    {CLSID_ReplicaRecord, filled<replicaRecord>},
    {CLSID_ResultPortionInfo, filled<portionInfo>},
    {CLSID_SpatialFilter, filled<filter>},
    {CLSID_StringArray, filled<texts>},
    {CLSID_StringList, filled<texts>},
    {CLSID_TableName, filled<datasetName>},
    {CLSID_TableQueryName, filled<queryName>},
    {CLSID_ThumbnailInfo, filled<linkedData<IThumbnailInfo>>},
    {CLSID_TopologyName, filled<nameInFeatureDataset<ITopologyName>>},
    {CLSID_TimeOffset, filled<timeOffset>},
    {CLSID_WorkspaceName, filled<serverWorkspaceName>},
    {CLSID_XmlPropertySet, filled<metadataDocument>},
    {CLSID_XMLCodedValue, filled<codedValue>},
    {CLSID_XMLFilterDef, filled<xmlFilter>},
    {CLSID_XMLIndex, filled<sample::xmlIndex>},
    {CLSID_XMLIndexTag, filled<[] { return sample::xmlTag(u"a<&>", 2); }>},
    {CLSID_XMLIndexTags, filled<[] {
       // Two tags, again with arguments fixed by a lambda without parameters.
       return sample::xmlTags({u"a", u"b"});
     }>},
};

}  // namespace

// Compares ids by value, one entry after the other. It calls itself indirectly through twoOf,
// which ends because the builders of the elements don't ask for a sample of their own collection.
Ref<IUnknown> sampleOf(const Guid& clsid) {
  for (const auto& each : kFilled)
    if (each.clsid == clsid) return each.make(clsid);
  // Reached by classes without an entry in the table.
  return elementSample(clsid);
}

// The samples come in the order of the class table and carry the class names as UTF-8.
std::vector<Sample> classSamples() {
  std::vector<Sample> all;
  forEachClass([&](const ClassRow& row) {
    // The object has to be built before it is known whether its class can be saved, because only
    // the object can be asked for its interfaces.
    auto object = sampleOf(row.clsid);
    // One of the two interfaces is enough. The object is moved into the list only after both
    // queries, since it is empty afterwards.
    if (query<IPersistStream>(object) || query<IXMLSerialize>(object))
      all.push_back({toUtf8(row.name), std::move(object)});
    // Returned for skipped classes too, so that the walk goes on to the next row.
    return true;
  });
  return all;
}

}  // namespace vorn
