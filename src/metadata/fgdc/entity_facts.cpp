// Describes a table or feature class: its row count, its fields and its subtypes.
#include <vorn/schema.h>
#include <vorn/tables.h>

#include "core/schema/field_lookup.h"
#include "framework/text/text.h"
#include "framework/text/value_text.h"
#include "metadata/fgdc/writers.h"

namespace vorn::fgdc {
namespace {

// The documents have no names for the other types.
constexpr NamedValue kFieldTypes[] = {{vornFieldTypeSmallInteger, u"SmallInteger"},
                                      {vornFieldTypeInteger, u"Integer"},
                                      {vornFieldTypeSingle, u"Single"},
                                      {vornFieldTypeDouble, u"Double"},
                                      {vornFieldTypeString, u"String"},
                                      {vornFieldTypeDate, u"Date"},
                                      {vornFieldTypeOID, u"OID"},
                                      {vornFieldTypeGeometry, u"Geometry"},
                                      {vornFieldTypeBlob, u"Blob"},
                                      {vornFieldTypeRaster, u"Raster"},
                                      {vornFieldTypeGUID, u"GUID"},
                                      {vornFieldTypeGlobalID, u"GlobalID"},
                                      {vornFieldTypeXML, u"XML"},
                                      {vornFieldTypeBigInteger, u"BigInteger"}};
constexpr NamedValue kDomainTypes[] = {{1, u"Range"}, {2, u"Coded Value"}, {3, u"String"}};
constexpr NamedValue kMergePolicies[] = {{1, u"Sum values"}, {2, u"Area weighted"}, {3, u"Default value"}};
constexpr NamedValue kSplitPolicies[] = {{1, u"Geometry ratio"}, {2, u"Duplicate"}, {3, u"Default value"}};

// Each row ties an element to the getter that fills it, with a list of names where the getter
// returns a number. The label is added only if absent: reconcileAttributes() finds the field of an
// attribute by this label, so one that has matched needs no rewriting.
const Property<IField> kFieldProperties[] = {
    {"attrlabl", &IField::get_Name, vornXmlAddIfAbsent},
    {"attalias", &IField::get_AliasName},
    {"attrtype", &IField::get_Type, kFieldTypes},
    {"attwidth", &IField::get_Length},
    {"atprecis", &IField::get_Precision},
    {"attscale", &IField::get_Scale},
};

// All of these lie under "stflddd", so writeSubtypeFields() can withdraw a whole domain with that
// one path.
const Property<IDomain> kDomainProperties[] = {
    {"stflddd/domname", &IDomain::get_Name},
    {"stflddd/domdesc", &IDomain::get_Description},
    {"stflddd/domtype", &IDomain::get_Type, kDomainTypes},
    {"stflddd/mrgtype", &IDomain::get_MergePolicy, kMergePolicies},
    {"stflddd/splttype", &IDomain::get_SplitPolicy, kSplitPolicies},
    {"stflddd/domowner", &IDomain::get_Owner},
    {"stflddd/domfldtp", &IDomain::get_FieldType, kFieldTypes},
};

// The descriptions that system fields get until somebody writes better ones.
struct SystemField {
  std::u16string_view name;  // empty for the ObjectID field, which is recognized by its type
  std::u16string_view definition, values;
};
constexpr std::u16string_view kGeneratedMeasures = u"Positive real numbers that are automatically generated.";
// The row without a name is matched by field type and the others by name, because an ObjectID
// field may be called anything.
constexpr SystemField kSystemFields[] = {
    {{}, u"Internal feature number.", u"Sequential unique whole numbers that are automatically generated."},
    {u"Shape", u"Feature geometry.", u"Coordinates defining the features."},
    {u"Shape_Area", u"Area of feature in internal units squared.", kGeneratedMeasures},
    {u"Shape_Length", u"Length of feature in internal units.", kGeneratedMeasures},
};

void writeTypeAndCount(const Fact& fact, const Section& section, std::string_view typePath,
                       std::string_view countPath) {
  int64_t count = 0;
  // The feature class interface is tried first and decides both the type text and which count is
  // asked for; everything else is treated as a table. The type is already written when a failing
  // count throws.
  if (const auto features = query<IFeatureClass>(fact.object<IClass>())) {
    section.write(typePath, u"Feature Class");
    check(features->FeatureCount(nullptr, &count));
  } else {
    section.write(typePath, u"Table");
    check(fact.object<ITable>()->RowCount(nullptr, &count));
  }
  section.write(countPath, textOf(count));
}

// Writes one field into its "attr" element. The properties follow the schema, whereas the
// descriptions for system fields only fill gaps, so text that somebody has entered survives later
// runs.
void writeAttribute(const Section& attribute, IField& field) {
  attribute.write(kFieldProperties, field);
  const BString name = ask(field, &IField::get_Name);
  const bool isObjectId = ask(field, &IField::get_Type) == vornFieldTypeOID;
  for (const SystemField& system : kSystemFields) {
    // An empty system name asks whether this is the ObjectID field; any other is compared with the
    // field name without regard to case. "SHAPE_AREA" therefore gets the description of
    // Shape_Area.
    if (system.name.empty() ? !isObjectId : wcsicmp(system.name, name.view()) != 0) continue;
    attribute.write("attrdef", system.definition, vornXmlAddIfAbsent);
    attribute.write("attrdefs", u"Vorn", vornXmlAddIfAbsent);
    attribute.write("attrdomv/udom", system.values, vornXmlAddIfAbsent);
  }
}

// The "attr" elements that a document already has for a class.
struct ExistingAttributes {
  std::vector<XmlNode> ofField;  // by field index; null for a new field
  std::vector<XmlNode> inOrder;  // the same elements, in document order
  XmlNode end;                   // the node in front of which further attributes are added; null to append them
};

// Removes the attributes whose label names no field. An attribute without a label, or a second one with the same label,
// was added by a person: it stays, but does not stand for a field.
ExistingAttributes reconcileAttributes(const Section& details, IFields& fields) {
  // There is one slot for each field, null until an attribute claims it. Slots that are still null
  // at the end tell writeAttributes() which fields are new.
  ExistingAttributes existing{
      .ofField = std::vector<XmlNode>(ask(fields, &IFields::get_FieldCount)), .inOrder = {}, .end = {}};
  XmlNode last;
  for (const XmlNode attribute : elementsAt(details.element(), "attr")) {
    // This happens for each attribute before its label is looked at, so it also affects those that
    // a person has added.
    details.at(attribute).remove("atnumdec");
    if (const XmlNode label = attribute.child("attrlabl")) {
      const int32_t index = fieldIndexOf(fields, toUtf16(trimmed(label.text())));
      if (index < 0) {
        attribute.remove();
        continue;
      }
      // The first attribute with a label claims the slot. A later one with the same label finds it
      // taken and is kept out of both lists, so that inOrder holds each field at most once.
      if (XmlNode& own = existing.ofField.at(index); !own) existing.inOrder.push_back(own = attribute);
    }
    // Only attributes that stay get here. A removed one must not become the anchor, since nothing
    // could be added behind it.
    last = attribute;
  }
  // Further attributes go right behind the last one that stayed, or in front of the first subtype
  // if none did. Without a subtype either, the null node means appending.
  existing.end = last ? last.nextSibling() : details.element().child("subtype");
  return existing;
}

// Existing attributes keep their order, and a new one gets the position that its field has among the fields.
void writeAttributes(const Section& details, IFields& fields, int32_t mode) {
  // The mode only decides whether attributes that already exist are rewritten. Stale ones are
  // removed and missing ones added in any mode.
  const bool updatesExisting = mode == vornSyncWhenDue || mode == vornSyncAlways || mode == vornSyncOverwrite ||
                               mode == vornSyncOverwriteKeepTitle;
  const ExistingAttributes existing = reconcileAttributes(details, fields);
  size_t passed = 0;  // the number of earlier fields that had an attribute
  for (int32_t index = 0; index < std::ssize(existing.ofField); ++index) {
    const Ref<IField> field = fieldAt(fields, index);
    if (const XmlNode own = existing.ofField[index]) {
      ++passed;
      if (updatesExisting) writeAttribute(details.at(own), *field);
    } else {
      // Suppose the fields are A, B, C, D and the document holds C, A. After A one field has
      // passed, so B goes in front of the second existing element, giving C, B, A. After C two
      // have passed, which exhausts the list, and D goes to the end position: C, B, A, D.
      const XmlNode before = passed < existing.inOrder.size() ? existing.inOrder[passed] : existing.end;
      writeAttribute(details.at(details.element().addElement("attr", before)), *field);
    }
  }
}

// Lists the fields that have a default value or a domain in the subtype.
void writeSubtypeFields(const Section& subtype, IClassSubtypes& subtypes, int32_t code, IFields& fields) {
  KeyedSeries entries(subtype, "stfield", kSubtypeFieldKey);
  for (int32_t index = 0, count = ask(fields, &IFields::get_FieldCount); index < count; ++index) {
    const BString name = ask(*fieldAt(fields, index), &IField::get_Name);
    // Declared inside the loop so that a default from the previous field cannot linger.
    Variant value;
    check(subtypes.get_DefaultValue(code, name, value.out()));
    // Only an empty or null variant means that there is no default. A default of 0 or of an empty
    // string is a real one and gets written.
    const bool hasDefault = value.vt != VT_EMPTY && value.vt != VT_NULL;
    Ref<IDomain> domain;
    check(subtypes.get_Domain(code, name, domain.out()));
    if (!hasDefault && !domain) continue;

    const Section entry = entries.next(name.view());
    entry.write(kSubtypeFieldKey, name.view());
    // An entry may come from an earlier run in which the field had both parts. The part that it no
    // longer has must be withdrawn, or the document would keep describing it.
    if (hasDefault)
      entry.write("stflddv", textOf(value));
    else
      entry.withdraw("stflddv");
    if (domain)
      entry.write(kDomainProperties, *domain);
    else
      entry.withdraw("stflddd");
  }
  entries.finish();
}

void writeSubtypes(const Section& details, IClassSubtypes& subtypes, IFields& fields) {
  KeyedSeries entries(details, "subtype", kSubtypeKey);
  // A class without subtypes skips the loop but still reaches finish(), as does one whose list
  // turns out empty.
  if (ask(subtypes, &IClassSubtypes::get_HasSubtype)) {
    const auto list = query<IEnumSubtype>(ask(subtypes, &IClassSubtypes::get_Subtypes));
    if (!list) throw Failure(E_FAIL, u"The class does not list its subtypes.");
    int32_t code = 0;
    for (BString name; fetched(list->Next(&code, name.out()));) {
      // The numeric code is the key and not the name, so an entry can be found again after the
      // subtype has been renamed.
      const Section entry = entries.next(textOf(code));
      entry.write("stname", name.view());
      entry.write(kSubtypeKey, textOf(code));
      writeSubtypeFields(entry, subtypes, code, fields);
    }
  }
  entries.finish();
}

}  // namespace

// Opens the detailed section at the position given by the index of the fact, for tables and
// relationship classes alike. An object that is no dataset still gets its section, but without a
// name.
Section openDetails(const Fact& fact, IUnknown& object) {
  const Section details = fact.root().item("eainfo", "detailed", fact.index);
  if (const auto dataset = query<IDataset>(&object)) {
    const BString name = ask(*dataset, &IDataset::get_Name);
    details.setName(name.view());
    details.write("enttyp/enttypl", name.view());
  }
  return details;
}

// The short counterpart of openDetails(): an entry in the list of related items, again chosen by
// the index of the fact.
Section openBrief(const Fact& fact, IUnknown& object) {
  const Section brief = fact.root().item("Vorn/DataProperties/itemProps/relatedItems", "item", fact.index);
  if (const auto dataset = query<IDataset>(&object)) brief.write("itemName", ask(*dataset, &IDataset::get_Name).view());
  return brief;
}

void writeEntity(const Fact& fact) {
  const auto table = fact.object<IClass>();
  const Section details = openDetails(fact, *table);
  writeTypeAndCount(fact, details, "enttyp/enttypt", "enttyp/enttypc");
  const Ref<IFields> fields = ask(*table, &IClass::get_Fields);
  // Attributes come before subtypes. In a new document there is no subtype yet, so attributes are
  // appended and the subtypes follow them; in an existing one reconcileAttributes() uses the first
  // subtype as the boundary.
  writeAttributes(details, *fields, fact.mode);
  if (const auto subtypes = query<IClassSubtypes>(table)) writeSubtypes(details, *subtypes, *fields);
}

// Uses the same type and count logic as the full description, only with other paths. Fields and
// subtypes are left out.
void writeEntityBrief(const Fact& fact) {
  writeTypeAndCount(fact, openBrief(fact, *fact.object<IClass>()), "itemType", "objCount");
}

}  // namespace vorn::fgdc
