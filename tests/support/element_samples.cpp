#include "support/element_samples.h"

#include <vorn/collections.h>
#include <vorn/dataset_services.h>
#include <vorn/geometry.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/relationship_rule.h>
#include <vorn/replicas.h>

#include "core/relationships/relationship_description.h"
#include "platform/answer.h"
#include "schema/samples.h"
#include "support/class_samples.h"

namespace vorn {
namespace {

constexpr Guid kUuid{"6F9B2A51-7C0E-4D13-9A64-0B5E8F27C1D3"};

template <class... Objects>
Ref<IArray> arrayOf(const Objects&... objects) {
  const auto array = made<IArray>(CLSID_Array);
  (check(array->Add(objects.get())), ...);
  return array;
}
Ref<IStringArray> namesOf(std::initializer_list<const char16_t*> texts) {
  const auto names = made<IStringArray>(CLSID_StringArray);
  for (const char16_t* text : texts) check(names->Add(BString(text)));
  return names;
}

Ref<IFieldInfo> fieldInfo() {
  const auto info = made<IFieldInfo>(CLSID_FieldInfo);
  const Variant value(2.5);
  check(info->put_Name(BString(u"Größe")));
  check(info->put_AliasName(BString(u"Height & width")));
  check(info->put_ModelName(BString(u"Height")));
  check(info->put_DomainName(BString(u"Heights")));
  check(info->put_Type(vornFieldTypeDouble));
  check(info->put_DefaultValue(&value));
  check(info->put_Required(VARIANT_TRUE));
  check(info->put_Editable(VARIANT_FALSE));
  check(info->put_DomainFixed(VARIANT_TRUE));
  check(info->put_IsNullable(VARIANT_FALSE));
  return info;
}

Ref<ISubtypeFieldInfo> subtypeFieldInfo() {
  const auto info = made<ISubtypeFieldInfo>(CLSID_SubtypeFieldInfo);
  const Variant value(u"<oak>");
  check(info->put_FieldName(BString(u"Species")));
  check(info->put_DomainName(BString(u"Trees")));
  check(info->put_DefaultValue(&value));
  return info;
}

Ref<ISubtypeDescription> subtype() {
  const auto subtype = made<ISubtypeDescription>(CLSID_SubtypeDescription);
  check(subtype->put_SubtypeCode(3));
  check(subtype->put_SubtypeName(BString(u"Bäume")));
  check(query<ISubtypeFieldInfos>(subtype)->putref_FieldInfos(arrayOf(subtypeFieldInfo(), subtypeFieldInfo()).get()));
  return subtype;
}

Ref<ITopologyMembership> topologyMembership() {
  const auto membership = made<ITopologyMembership>(CLSID_TopologyMembership);
  check(membership->put_TopologyName(BString(u"Surface")));
  check(membership->put_Weight(0.1));
  check(membership->put_XYRank(2));
  check(membership->put_ZRank(3));
  return membership;
}

Ref<INetworkMembership> networkMembership() {
  const auto membership = made<INetworkMembership>(CLSID_NetworkMembership);
  check(membership->put_NetworkName(BString(u"Flow")));
  return membership;
}

// --- The interfaces of an element ------------------------------------------------------------------

void fill(IDataElement& element) {
  check(element.put_Name(BString(u"Straße")));
  check(element.put_CatalogPath(BString(u"\\Town\\Straße")));
  check(element.put_FullPropsRetrieved(VARIANT_TRUE));
  check(element.put_ChildrenExpanded(VARIANT_TRUE));
  check(element.putref_Children(arrayOf(made<IUnknown>(CLSID_TableDataElement)).get()));
  check(query<IMetadata>(&element)->SetMetadata(query<IPropertySet>(sampleOf(CLSID_XmlPropertySet)).get()));
}
void fill(IDatasetElement& element) { check(element.put_DatasetID(7)); }
void fill(IElementID& element) { check(element.put_ID(7)); }
void fill(IGeoDatasetElement& element) {
  const auto extent = made<IEnvelope>(CLSID_Envelope);
  const WKSEnvelope bounds{0.1, -2, 3e6, 4};
  check(extent->PutWKSCoords(&bounds));
  check(element.putref_Extent(extent.get()));
  const auto definition = sample::geometryDef(1, 32632);
  check(element.putref_SpatialReference(ask(*definition, &IGeometryDef::get_SpatialReference).get()));
}
void fill(IClassElement& element) {
  check(element.put_AliasName(BString(u"Streets")));
  check(element.put_ModelName(BString(u"Model")));
  check(element.put_CLSID(CLSID_Feature));
  check(element.put_EXTCLSID(kUuid));
  check(element.putref_ControllerMemberships(arrayOf(topologyMembership(), networkMembership()).get()));
}
void fill(IDETable& element) {
  check(element.put_HasOID(VARIANT_TRUE));
  check(element.put_OIDFieldName(BString(u"OBJECTID")));
  check(element.putref_Fields(sample::fields().get()));
}
void fill(IDETableInfo& element) {
  check(element.put_IsInfo(VARIANT_TRUE));
  check(element.putref_FieldInfos(arrayOf(fieldInfo(), made<IUnknown>(CLSID_FieldInfo)).get()));
}
void fill(IDataElementSubtypes& element) {
  check(element.put_SubtypeFieldName(BString(u"Kind")));
  check(element.put_DefaultSubtypeCode(3));
  check(element.putref_Subtypes(arrayOf(subtype(), made<IUnknown>(CLSID_SubtypeDescription)).get()));
}
void fill(IElementIdentity& element) { check(element.put_ItemUUID(kUuid)); }
void fill(IFeatureClassElement& element) {
  check(element.put_ShapeType(vornGeometryPolygon));
  check(element.put_FeatureType(11));
  check(element.put_ShapeFieldName(BString(u"Shape")));
}
void fill(IMeasuredElement& element) {
  check(element.put_AreaFieldName(BString(u"Shape_Area")));
  check(element.put_LengthFieldName(BString(u"Shape_Length")));
}
void fill(IRelationshipDefinition& element) {
  check(element.putref_RelationshipRules(arrayOf(sampleOf(CLSID_RelationshipRule)).get()));
}
void fill(ITopologyElement& element) { check(element.putref_FeatureClassNames(namesOf({u"Streets", u"Lanes"}).get())); }
void fill(ITopologyDefinition& element) { check(element.put_TopologyID(5)); }
void fill(IGeometricNetworkElement& element) { check(element.putref_FeatureClassNames(namesOf({u"Pipes"}).get())); }
void fill(INetworkDefinition& element) { check(element.put_NetworkID(6)); }
void fill(ICatalogElement& element) { check(element.put_HasAllTypes(1)); }
void fill(IWorkspaceElement& element) { check(element.SetRelease(3, 1, 2)); }
void fill(IDomainElement& element) { check(element.putref_Domain(sample::codes().get())); }
void fill(IReplicaElement& element) {
  check(element.putref_Record(query<IReplicaRecord>(sampleOf(CLSID_ReplicaRecord)).get()));
}
void fill(IReplicaDatasetElement& element) {
  check(element.putref_Record(query<IReplicaDatasetRecord>(sampleOf(CLSID_ReplicaDatasetRecord)).get()));
}
void fill(IWorkspaceExtensionElement& element) { check(element.put_ExtensionCLSID(kUuid)); }
void fill(IHistoricalMarkerElement& element) {
  const Variant time = Variant::ofDate(45366.5);
  check(element.put_TimeStamp(&time));
}

template <class... I>
void fillAll(const Ref<IUnknown>& element) {
  const auto fillIf = [](const auto& part) {
    if (part) fill(*part);
  };
  (fillIf(query<I>(element)), ...);
}

// A class with attributes, so that it has a table.
Ref<IUnknown> relationshipClass() {
  Ref<IDataElement> element;
  check(MerivalUtil::DERelationshipClassFromArgumentList(u"\\",
                                                         {.name = u"Owns",
                                                          .originClass = u"People",
                                                          .destinationClass = u"Houses",
                                                          .forwardLabel = u"owns",
                                                          .backwardLabel = u"is owned by",
                                                          .cardinality = vornRelCardinalityManyToMany,
                                                          .notification = vornRelNotificationBoth,
                                                          .isComposite = true,
                                                          .isAttributed = true,
                                                          .relatesAttachments = true,
                                                          .attributeFields = sample::fields(),
                                                          .originPrimaryKey = u"Person",
                                                          .destinationPrimaryKey = u"House",
                                                          .originForeignKey = u"Owner",
                                                          .destinationForeignKey = u"Owned"},
                                                         element.out()));
  return element;
}

}  // namespace

Ref<IUnknown> elementSample(const Guid& clsid) {
  if (clsid == CLSID_FieldInfo) return fieldInfo();
  if (clsid == CLSID_SubtypeFieldInfo) return subtypeFieldInfo();
  if (clsid == CLSID_SubtypeDescription) return subtype();
  if (clsid == CLSID_TopologyMembership) return topologyMembership();
  if (clsid == CLSID_NetworkMembership) return networkMembership();
  const auto element = clsid == CLSID_RelationshipClassDataElement ? relationshipClass() : create<IUnknown>(clsid);
  if (!query<IDataElement>(element)) return element;
  fillAll<IDataElement, IDatasetElement, IElementID, IGeoDatasetElement, IClassElement, IDETable, IDETableInfo,
          IDataElementSubtypes, IElementIdentity, IFeatureClassElement, IMeasuredElement, IRelationshipDefinition,
          ITopologyElement, ITopologyDefinition, IGeometricNetworkElement, INetworkDefinition, ICatalogElement,
          IWorkspaceElement, IDomainElement, IReplicaElement, IReplicaDatasetElement, IWorkspaceExtensionElement,
          IHistoricalMarkerElement>(element);
  return element;
}

}  // namespace vorn
