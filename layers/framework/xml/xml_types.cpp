// Maps the type names in XML documents to classes and to VARTYPEs.
#include <cstring>
#include <unordered_map>

#include <vorn/geometry_exchange.h>

#include "framework/xml/xml_names.h"
#include "platform/class_table.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

namespace vorn {
namespace {

struct SchemaType {
  VARTYPE vartype;
  const char* name;
};
// If several VARTYPEs share a name, the name is read as the first of them.
constexpr SchemaType kSchemaTypes[] = {
    {VT_BSTR, "string"},      {VT_I4, "int"},
    {VT_I2, "short"},         {VT_I8, "long"},
    {VT_R8, "double"},        {VT_R4, "float"},
    {VT_DATE, "dateTime"},    {VT_BOOL, "boolean"},
    {VT_UI1, "unsignedByte"}, {VT_ARRAY | VT_UI1, "base64Binary"},
    {VT_I1, "byte"},          {VT_UI2, "unsignedShort"},
    {VT_UI4, "unsignedInt"},  {VT_UI8, "unsignedLong"},
    {VT_INT, "int"},          {VT_UINT, "unsignedInt"},
    {VT_UNKNOWN, "anyType"},  // only for a null object; other objects write their own type
};

// A cache for each thread, so that reading a document takes no lock. The keys point into the libraries that
// define the classes.
struct XmlTypes {
  uint32_t changes = 0;
  std::unordered_map<std::u16string_view, Guid> classes;

  void refresh() {
    const uint32_t now = classTableChanges();
    if (now == changes) return;
    changes = 0;
    classes.clear();
    forEachClass([this](const ClassRow& row) {
      if (const char16_t* type = row.maker()->info.xmlType) classes.emplace(type, row.clsid);
      return true;
    });
    for (const auto& [type, name] : kXmlByteTypes)  // aliases for the geometry classes
      if (geometryClassId(type) != Guid{}) classes.emplace(name, geometryClassId(type));
    changes = now;
  }
};

}  // namespace

bool findXmlType(std::u16string_view typeName, Guid& clsid) noexcept {
  bool known = false;
  static_cast<void>(guard([&] {
    XmlTypes& types = ofThisThread<XmlTypes>();
    types.refresh();
    auto found = types.classes.find(typeName);
    // An array type without a class of its own is read by the generic Array class.
    constexpr std::u16string_view kList = u"ArrayOf";
    if (found == types.classes.end() && typeName.starts_with(kList)) found = types.classes.find(kList);
    known = found != types.classes.end();
    if (known) clsid = found->second;
  }));
  return known;
}

bool findXmlType(const char* name, Guid& clsid) noexcept {
  char16_t wide[128];
  size_t length = 0;
  for (; name[length]; ++length) {
    if (length == std::size(wide)) return false;
    wide[length] = static_cast<unsigned char>(name[length]);
  }
  return findXmlType(std::u16string_view(wide, length), clsid);
}

const char* xsdTypeOf(VARTYPE type) noexcept {
  for (const SchemaType& each : kSchemaTypes)
    if (each.vartype == type) return each.name;
  return nullptr;
}

VARTYPE vartypeOf(const char* xsdType) noexcept {
  for (const SchemaType& each : kSchemaTypes)
    if (std::strcmp(each.name, xsdType) == 0) return each.vartype;
  return VT_EMPTY;
}

}  // namespace vorn
