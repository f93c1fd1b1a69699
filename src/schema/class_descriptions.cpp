// The defaults of new tables and feature classes.
#include <vorn/class_descriptions.h>
#include <vorn/collections.h>
#include <vorn/tables.h>

#include "core/schema/required_fields.h"
#include "framework/classes/uid_of.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "resources/texts.h"

namespace vorn {
namespace {

// Wraps the class id of a row class in a UID object, because callers of get_InstanceCLSID receive
// an IUID and not a raw Guid.
HRESULT returnAsUid(IUID** out, const Guid& clsid) noexcept {
  return produce(out, [&] { return uidOf(clsid); });
}

}  // namespace

// Gives the defaults for a plain table. The getters for the name and the row class ask the private
// virtual methods nameId and rowClass, so a derived description changes those answers without
// overriding the getters themselves.
class ObjectClassDescription
    : public Implements<ObjectClassDescription, IObjectClassDescription, IVORNDefaultObjectClassDescription> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassDescription, .name = u"ObjectClassDescription"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, loadString(nameId())); }
  HRESULT get_AliasName(BSTR* alias) noexcept override { return get_ModelName(alias); }
  HRESULT get_ModelName(BSTR* name) noexcept override { return answer(name, u""); }
  HRESULT get_DefaultFlag(VARIANT_BOOL* flag) noexcept override { return answer(flag, false); }
  HRESULT get_InstanceCLSID(IUID** clsid) noexcept override { return returnAsUid(clsid, rowClass()); }
  // The reference handed out is null, as these defaults name no extension class.
  // FeatureClassDescription inherits this answer.
  HRESULT get_ClassExtensionCLSID(IUID** clsid) noexcept override { return answer(clsid, Ref<IUID>()); }
  HRESULT get_RequiredFields(IFields** fields) noexcept override {
    return FdaCoreUtil::GetRequiredFields(vornGeometryNull, fields);
  }

 private:
  virtual uint32_t nameId() const noexcept { return text::ObjectClassName; }
  virtual const Guid& rowClass() const noexcept { return CLSID_Object; }
};

// Inherits the getters of ObjectClassDescription and replaces only what differs for features: the
// name text, the row class and the required fields. It adds the feature type and the shape field
// name.
class FeatureClassDescription final
    : public Implements<FeatureClassDescription, IFeatureClassDescription, Extends<ObjectClassDescription>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureClassDescription, .name = u"FeatureClassDescription"};

  HRESULT get_FeatureType(uint32_t* type) noexcept override { return answer(type, kSimpleFeatureType); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, kDefaultShapeField); }
  // Asks for the fields with polygon as the geometry type, where the base passes the null
  // geometry.
  HRESULT get_RequiredFields(IFields** fields) noexcept override {
    return FdaCoreUtil::GetRequiredFields(vornGeometryPolygon, fields);
  }

 private:
  uint32_t nameId() const noexcept override { return text::FeatureClassName; }
  const Guid& rowClass() const noexcept override { return CLSID_Feature; }
};

}  // namespace vorn
