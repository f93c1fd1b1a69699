// Describes the shapes of a feature class, and its part in a topology or a geometric network.
#include <vorn/class_membership.h>
#include <vorn/row_owner.h>
#include <vorn/schema.h>
#include <vorn/tables.h>
#include <vorn/validation.h>

#include "core/schema/field_lookup.h"
#include "metadata/fgdc/writers.h"

namespace vorn::fgdc {
namespace {

constexpr int32_t kAnnotation = 11, kCoverageAnnotation = 12, kDimension = 13;
// Types 12 and 13 have no row, so the text for efeatyp is empty for them.
constexpr NamedValue kFeatureTypes[] = {
    {1, u"Simple"}, {7, u"Simple Junction"}, {8, u"Simple Edge"}, {10, u"Complex Edge"}, {kAnnotation, u"Annotation"}};
constexpr NamedValue kNetworkRoles[] = {{vornNetworkRoleNone, u"None"}, {vornNetworkRoleSourceSink, u"Source Sink"}};

// The ISO 19115 topology levels of dataset types. Most of these types belong to other kinds of workspace.
constexpr char16_t kGeometryOnly[] = u"001", kPlanarGraph[] = u"003", kFullPlanarGraph[] = u"004",
                   kSurfaceGraph[] = u"005";
constexpr NamedValue kTopologyLevels[] = {
    {vornDTGeometricNetwork, kPlanarGraph},  {vornDTNetworkDataset, kPlanarGraph},
    {vornDTUtilityNetwork, kPlanarGraph},    {vornDTParcelFabric, kFullPlanarGraph},
    {vornDTParcelDataset, kFullPlanarGraph}, {vornDTTin, kSurfaceGraph},
    {vornDTTerrain, kSurfaceGraph}};

const Property<IClassStoreNoticeFilter> kTopologyProperties[] = {
    {"XYRank", &IClassStoreNoticeFilter::get_XYRank},
    {"ZRank", &IClassStoreNoticeFilter::get_ZRank},
    {"topoWeight", &IClassStoreNoticeFilter::get_Weight},
    {"validateEvents", &IClassStoreNoticeFilter::get_EventsValidate},
};

std::u16string_view topologyLevelOf(IDataset& dataset, bool isInTopology) {
  // A type without a row gives an empty level, which ends as 001 outside a topology and 004 inside
  // one. A planar graph keeps its 003 in both cases.
  const std::u16string_view level = nameOrEmpty(kTopologyLevels, ask(dataset, &IDataset::get_Type));
  if (isInTopology && level != kPlanarGraph) return kFullPlanarGraph;
  return level.empty() ? kGeometryOnly : level;
}

// Returns the ISO 19115 geometric object type, or an empty string.
std::u16string_view objectTypeOf(vornGeometryType shape, int32_t featureType) {
  // The order of the tests decides: the shape comes first, so the feature type counts only if the
  // shape is none of multipoint, polyline and polygon. A point shape with the type 13 gives 003,
  // since the test for dimensions precedes the one for points.
  if (shape == vornGeometryMultipoint) return u"001";
  if (shape == vornGeometryPolyline || shape == vornGeometryPolygon) return u"002";
  if (shape == vornGeometryLine || featureType == kDimension) return u"003";
  if (shape == vornGeometryPoint || featureType == kAnnotation || featureType == kCoverageAnnotation) return u"004";
  return shape == vornGeometryMultiPatch ? u"005" : u"";
}

// Both return null unless the class is a member.
Ref<INetworkClass> asNetworkMember(IFeatureClass& features) {
  // Having the interface does not prove membership; there must also be a network behind it.
  const auto member = query<INetworkClass>(&features);
  Ref<IUnknown> network;
  return member && hasValue(member->get_GeometricNetwork(network.out())) && network ? member : nullptr;
}
Ref<IClassStoreNoticeFilter> asTopologyMember(IFeatureClass& features) {
  const auto member = query<IClassStoreNoticeFilter>(&features);
  return member && ask(*member, &IClassStoreNoticeFilter::get_IsInTopology) ? member : nullptr;
}

bool hasIndexOn(IFeatureClass& features, BSTR fieldName) {
  Ref<IEnumIndex> indexes;
  check(ask(features, &IClass::get_Indexes)->FindIndexesByFieldName(fieldName, indexes.out()));
  Ref<IIndex> index;
  return indexes && fetched(indexes->Next(index.out())) && index;
}

Ref<IGeometryDef> geometryDefOf(IFeatureClass& features, BSTR shapeField) {
  const Ref<IField> field = fieldNamed(*ask(features, &IClass::get_Fields), view(shapeField));
  // A missing field and a field without a geometry definition end in the same failure.
  const Ref<IGeometryDef> definition = field ? ask(*field, &IField::get_GeometryDef) : nullptr;
  if (!definition) throw Failure(E_FAIL, u"The feature class has no shape field.");
  return definition;
}

void writeTopologyDetails(const Section& term, IClassStoreNoticeFilter& member, int32_t classId) {
  term.write(kTopologyProperties, member);
  const auto topology = query<ITopologyRuleContainer>(ask(member, &IClassStoreNoticeFilter::get_Topology));
  if (!topology) throw Failure(E_FAIL, u"The topology of the feature class is missing.");
  Ref<IEnumRule> rules;
  check(topology->get_RulesByClass(classId, rules.out()));
  // The rules may be null, in which case the loop is skipped and finish() withdraws the old ones.
  if (rules) check(rules->Reset());
  // Existing entries are reused in order: with three entries and two rules, the first two are
  // rewritten and the third is withdrawn.
  Series entries(term, "partTopoRules");
  for (Ref<IRule> rule; rules && fetched(rules->Next(rule.out()));)
    entries.next().write("topoRuleID", textOf(ask(*rule, &IRule::get_ID)));
  entries.finish();
}

}  // namespace

void writeFeatureClass(const Fact& fact) {
  const auto features = fact.object<IFeatureClass>();
  const Section root = fact.root();
  // Index 0 starts the description anew and clears both lists, with whatever a person added there.
  // Later classes have to come in ascending order, since item() throws if an index leaves a gap.
  if (fact.index == 0) {
    root.remove("spdoinfo/ptvctinf");
    root.remove("spatRepInfo/VectSpatRep");
  }
  const Section objects = root.item("spatRepInfo/VectSpatRep", "geometObjs", fact.index);
  const Section term = root.item("spdoinfo/ptvctinf", "vornterm", fact.index);
  const auto dataset = query<IDataset>(features);
  // A class that is not a dataset gets neither a name nor, further down, a topology level.
  if (dataset) {
    const BString name = ask(*dataset, &IDataset::get_Name);
    objects.setName(name.view());
    term.setName(name.view());
  }

  const int32_t featureType = ask(*features, &IFeatureClass::get_FeatureType);
  term.write("efeatyp", nameOrEmpty(kFeatureTypes, featureType));
  const vornGeometryType shape = ask(*features, &IFeatureClass::get_ShapeType);
  // Written as the number of the enum, unlike efeatyp, which gets a name.
  term.writeCode("efeageom", textOf(int32_t{shape}), "code");

  // A network member is not asked about a topology, so at most one of the two is set. Either one
  // makes vorntopo TRUE, but only a topology affects the topology level and adds the details at
  // the end.
  const auto inNetwork = asNetworkMember(*features);
  const auto inTopology = inNetwork ? nullptr : asTopologyMember(*features);
  term.write("vorntopo", textOf(flag(inNetwork || inTopology)));
  // The path has no index, so each class that is a dataset writes to the same level element.
  if (dataset) root.writeCode("spatRepInfo/VectSpatRep/topLvl/TopoLevCd", topologyLevelOf(*dataset, bool(inTopology)));
  objects.writeCode("geoObjTyp/GeoObjTypCd", objectTypeOf(shape, featureType));

  // One count serves both elements, so they agree even if rows are added meanwhile.
  int64_t count = 0;
  check(features->FeatureCount(nullptr, &count));
  term.write("efeacnt", textOf(count));
  objects.write("geoObjCnt", textOf(count));

  const BString shapeField = ask(*features, &IFeatureClass::get_ShapeFieldName);
  term.write("spindex", textOf(flag(hasIndexOn(*features, shapeField))));
  term.write("linrefer", textOf(ask(*geometryDefOf(*features, shapeField), &IGeometryDef::get_HasM)));

  // Without a role that can be read, no netwrole is written.
  if (int32_t role = 0; inNetwork && hasValue(inNetwork->get_NetworkRole(&role)))
    term.write("netwrole", nameOrEmpty(kNetworkRoles, role));
  if (inTopology) writeTopologyDetails(term, *inTopology, ask(*features, &IObjectClass::get_ObjectClassID));
}

}  // namespace vorn::fgdc
