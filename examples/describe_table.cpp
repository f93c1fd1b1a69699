// Creates a table with domains, subtypes and default values, and prints its description.
#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::utf8;

// Builds a table whose fields carry domains and whose subtypes carry defaults, then opens it by
// name and reads this description back through the interfaces. A domain is one object with several
// interfaces: named sets what all domains share and returns the same object, so calls can be
// nested, while codes and bounds go through the specific interface. createPipes has to finish
// before main opens the table, and main ends by checking the number of fields and subtypes.
static Ref<IDomain> named(const Ref<IDomain>& domain, const char16_t* name, vornFieldType type) {
  check(domain->put_Name(BString(name)));
  check(domain->put_FieldType(type));
  return domain;
}

static void createPipes(const Ref<IWorkspace>& workspace) {
  // A domain lists or limits the values of a field.
  const auto material = town::newField(u"Material", vornFieldTypeString);
  const auto codes = make<ICodedValueDomain>(CLSID_CodedValueDomain);
  // The bounds are integers, like the Diameter field they limit.
  const Variant polyethylene(u"PE"), steel(u"ST"), smallest(20), largest(1200);
  check(codes->AddCode(&polyethylene, BString(u"Polyethylene")));
  check(codes->AddCode(&steel, BString(u"Steel")));
  check(material->putref_Domain(named(as<IDomain>(codes), u"Materials", vornFieldTypeString).get()));

  const auto diameter = town::newField(u"Diameter", vornFieldTypeInteger);
  const auto range = named(make<IDomain>(CLSID_RangeDomain), u"Diameters", vornFieldTypeInteger);
  check(as<IRangeDomain>(range)->put_MinValue(&smallest));
  check(as<IRangeDomain>(range)->put_MaxValue(&largest));
  check(diameter->putref_Domain(range.get()));

  // Subtypes are kinds of rows, each with its own default values.
  const auto pipes =
      town::newTable(workspace, u"Pipes", {town::newField(u"Kind", vornFieldTypeInteger), material, diameter});
  const auto subtypes = as<IClassSubtypes>(pipes);
  // Both defaults lie within the domain's range of 20 to 1200.
  const Variant wide(600), narrow(50);
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(1, BString(u"Main")));
  check(subtypes->AddSubtype(2, BString(u"Service pipe")));
  // A default belongs to a subtype and a field together, so the same field starts at 600 for code
  // 1 and at 50 for code 2.
  check(subtypes->put_DefaultValue(1, BString(u"Diameter"), &wide));
  check(subtypes->put_DefaultValue(2, BString(u"Diameter"), &narrow));
}

int main() {
  const auto workspace = town::newWorkspace("build/describe_table.db");
  createPipes(workspace);
  const auto pipes = town::openTable(workspace, u"Pipes");

  Ref<IFields> fields;
  int32_t count = 0;
  check(pipes->get_Fields(fields.out()));
  check(fields->get_FieldCount(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    Ref<IDomain> domain;
    BString name, domainName;
    check(fields->get_Field(i, field.out()));
    check(field->get_Name(name.out()));
    check(field->get_Domain(domain.out()));
    // Not every field has a domain. Without one, the name stays empty and the second column is
    // blank.
    if (domain) check(domain->get_Name(domainName.out()));
    std::printf("%-10s %s\n", utf8(name.view()).c_str(), utf8(domainName.view()).c_str());
  }

  Ref<IUnknown> list;
  check(as<IClassSubtypes>(pipes)->get_Subtypes(list.out()));
  const auto subtypes = as<IEnumSubtype>(list);
  int32_t code = 0, listed = 0;
  // The loop ends when Next has no further subtype. Each pass gives a code and a name, and the
  // code is the key for the default value below.
  for (BString name; fetched(subtypes->Next(&code, name.out())); ++listed) {
    Variant diameter;
    check(as<IClassSubtypes>(pipes)->get_DefaultValue(code, BString(u"Diameter"), diameter.out()));
    std::printf("Kind %d is a %s, usually of %s mm\n", code, utf8(name.view()).c_str(), textOf(diameter).c_str());
  }
  // createPipes passes three fields; the fourth is the object id that newTable adds.
  host::expect(count == 4 && listed == 2, "The table should have four fields and two subtypes.");
}
