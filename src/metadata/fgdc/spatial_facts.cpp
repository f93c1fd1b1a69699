// Describes where a dataset is: its extents and its spatial reference.
#include <cmath>

#include <vorn/geometry.h>
#include <vorn/serialize.h>
#include <vorn/spatial_reference.h>
#include <vorn/streams.h>
#include <vorn/xml_streams.h>

#include "metadata/fgdc/writers.h"
#include "platform/or_throw.h"

namespace vorn::fgdc {
namespace {

const Property<IEnvelope> kNativeSides[] = {
    {"westBL", &IEnvelope::get_XMin},
    {"eastBL", &IEnvelope::get_XMax},
    {"southBL", &IEnvelope::get_YMin},
    {"northBL", &IEnvelope::get_YMax},
};

// The FGDC descriptions of a coordinate system that contradict each kind of system.
constexpr std::string_view kNotGeographic[] = {"Vorn/DataProperties/coordRef/projcsn", "spref/horizsys/planar",
                                               "spref/horizsys/local"};
// Planar itself is not listed, so its other children survive under a projected system, while a
// geographic one drops the whole element.
constexpr std::string_view kNotProjected[] = {"spref/horizsys/geograph", "spref/horizsys/local",
                                              "spref/horizsys/planar/gridsys", "spref/horizsys/planar/mapproj",
                                              "spref/horizsys/planar/localp"};

// Returns the boxes that searches use. If there is none, one is added in an extent of its own.
std::vector<XmlNode> searchBoxesOf(const Fact& fact) {
  // The attribute set on a new box below is what this query looks for, so a later call on the same
  // document finds that box instead of adding another.
  auto boxes = fact.document.select(u"dataIdInfo/dataExt/geoEle/GeoBndBox[@vornExtentType = 'search']");
  if (!boxes.empty()) return boxes;
  const Section info = fact.root().part("dataIdInfo");
  const Section box = info.at(info.element().addElement("dataExt")).part("geoEle/GeoBndBox");
  box.write("exTypeCode", u"1");
  box.element().setAttribute("vornExtentType", "search");
  return {box.element()};
}

// Skips a unit that cannot be read.
template <class System>
void writeUnit(const Section& section, std::u16string_view kind, System& system,
               HRESULT (System::*getter)(IUnit**) noexcept) {
  // The getters are chained, so a failure leaves csUnits as it was. For the kind "Angular", a unit
  // named Degree with the factor 0.0174532925 gives "Angular Unit: Degree (0.017453)".
  Ref<IUnit> unit;
  BString name;
  double factor = 0;
  if (hasValue((system.*getter)(unit.out())) && unit && hasValue(unit->get_Name(name.out())) &&
      hasValue(unit->get_ConversionFactor(&factor)))
    section.write("csUnits", std::u16string(kind) + u" Unit: " + name.str() + u" (" + textOf(factor) + u")");
}

BString serializedXmlOf(IUnknown& object) {
  const auto stream = createOrThrow<IXMLStream>(CLSID_XMLStream);
  const auto writer = createOrThrow<IXMLWriter>(CLSID_XMLWriter);
  check(writer->SetStream(queryOrThrow<IStream>(stream).get()));
  check(createOrThrow<IXMLSerializer>(CLSID_XMLSerializer)
            ->WriteObject(writer.get(), nullptr, nullptr, nullptr, nullptr, &object));
  // Empties what the writer may still buffer, since the text is read from the stream and not from
  // the writer.
  check(writer->Flush());
  return ask(*stream, &IXMLStream::get_Text);
}

// A system that no authority has given a code is identified by its name. A document may list several reference
// systems, and the synchronized one need not be the first, so the paths start at the root.
void writeIdentifier(const Section& root, ISpatialReference& reference, std::u16string name) {
  // Both stay empty for a reference without the authority interface, which leads to their
  // withdrawal below.
  BString codeSpace, version;
  if (const auto authority = query<ISpatialReferenceAuthority>(&reference)) {
    int32_t code = 0;
    tolerate(authority->get_CodeSpace(codeSpace.out()));
    tolerate(authority->get_Version(version.out()));
    tolerate(authority->get_Code(&code));
    name = textOf(code);
  }
  root.writeCode("refSysInfo/RefSystem/refSysID/identCode", name, "code");
  // An empty value withdraws the old fact, so that the version of a former system does not stay
  // beside the new code.
  for (const auto& [path, text] : {std::pair("refSysInfo/RefSystem/refSysID/idCodeSpace", codeSpace.view()),
                                   std::pair("refSysInfo/RefSystem/refSysID/idVersion", version.view())}) {
    if (text.empty())
      root.withdraw(path);
    else
      root.write(path, text);
  }
}

}  // namespace

void writeNativeExtent(const Fact& fact) {
  const auto extent = fact.object<IEnvelope>();
  const Section box = fact.root().part("Vorn/DataProperties/itemProps/nativeExtBox");
  box.write(kNativeSides, *extent);
  // A height of NaN stands for none and must not become text. Each bound is tested on its own, and
  // a height written for an earlier extent is withdrawn.
  for (const auto& [path, getter] : {std::pair("dataIdInfo/dataExt/vertEle/vertMinVal", &IEnvelope::get_ZMin),
                                     std::pair("dataIdInfo/dataExt/vertEle/vertMaxVal", &IEnvelope::get_ZMax)}) {
    if (const double height = ask(*extent, getter); std::isnan(height))
      fact.root().withdraw(path);
    else
      fact.root().write(path, textOf(height));
  }
  box.write("exTypeCode", u"1");
}

void writeGeographicExtent(const Fact& fact) {
  const auto extent = fact.object<IEnvelope>();
  const Ref<IPoint> low = ask(*extent, &IEnvelope::get_LowerLeft), high = ask(*extent, &IEnvelope::get_UpperRight);
  // Checked before anything is added, so an extent without corners leaves the document as it was.
  if (!low || !high) throw Failure(E_FAIL, u"The extent has no corners.");
  const std::pair<std::string_view, double> sides[] = {{"westBL", ask(*low, &IPoint::get_X)},
                                                       {"eastBL", ask(*high, &IPoint::get_X)},
                                                       {"northBL", ask(*high, &IPoint::get_Y)},
                                                       {"southBL", ask(*low, &IPoint::get_Y)}};
  for (const XmlNode box : searchBoxesOf(fact))
    for (const auto& [path, coordinate] : sides) fact.document.write(box, path, textOf(coordinate));
  // This has to follow the writes: a search box that was just added has no sides until then. The
  // query covers boxes of any origin, so one with only westBL and eastBL goes, even if a person
  // wrote it, while the dataExt around it remains.
  for (const XmlNode incomplete :
       fact.document.select(u"dataIdInfo/dataExt/geoEle/GeoBndBox[not(westBL and eastBL and northBL and southBL)]"))
    incomplete.remove();
}

void writeSpatialReference(const Fact& fact) {
  const auto reference = fact.object<ISpatialReference>();
  const auto projected = query<IProjectedCoordinateSystem>(reference);
  // A projected system is described through the geographic system under it; any other reference
  // has to be geographic itself. If neither holds, the throw comes before the first write.
  const auto geographic = query<IGeographicCoordinateSystem>(
      projected ? ask(*projected, &IProjectedCoordinateSystem::get_GeographicCoordinateSystem) : reference);
  if (!geographic) throw Failure(E_FAIL, u"The coordinate system is unknown.");

  const Section root = fact.root(), system = root.part("Vorn/DataProperties/coordRef");
  // Written as geogcsn and used again at the end as the identifier, by which time the name of a
  // projected system has replaced it, unless that is empty.
  BString name = ask(*geographic, &ISpatialReference::get_Name);
  system.write("type", projected ? u"Projected" : u"Geographic");
  system.write("geogcsn", name.view());
  writeUnit(system, u"Angular", *geographic, &IGeographicCoordinateSystem::get_AngularUnit);
  if (projected) {
    const BString projectedName = ask(*projected, &ISpatialReference::get_Name);
    system.write("projcsn", projectedName.view());
    if (!projectedName.empty()) name = projectedName;
    // Goes to the same csUnits element as the angular unit, so it has to come second for the
    // linear unit to be the one that remains.
    writeUnit(system, u"Linear", *projected, &IProjectedCoordinateSystem::get_LinearUnit);
    // Uses remove() and not withdraw(), because a description of the other kind would be false
    // whoever wrote it.
    for (const std::string_view path : kNotProjected) root.remove(path);
  } else {
    for (const std::string_view path : kNotGeographic) root.remove(path);
  }
  if (query<IXMLSerialize>(reference)) system.write("peXml", serializedXmlOf(*reference).view());
  writeIdentifier(root, *reference, name.str());
}

}  // namespace vorn::fgdc
