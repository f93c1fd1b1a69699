// How every component is used: created by class id, queried for its interfaces, copied, and asked why a call failed.
#include <vorn/collection_classes.h>
#include <vorn/errors.h>

#include "host.h"

using namespace vorn;
using host::as, host::check, host::expect, host::make;

int main() {
  // Ref releases the object when it goes out of scope.
  const Ref<IFieldEdit> height = make<IFieldEdit>(CLSID_Field);
  check(height->put_Name(BString(u"Height")));
  check(height->put_Type(vornFieldTypeDouble));

  // An object has several interfaces. `query` returns null for one that it does not implement.
  const Ref<IClone> original = query<IClone>(height);
  expect(original && !query<ITable>(height), "A field can be copied, and is not a table.");
  Ref<IClone> copy;
  VARIANT_BOOL equal = VARIANT_FALSE;
  check(original->Clone(copy.out()));
  check(original->IsEqual(copy.get(), &equal));
  std::printf("The copy is %s\n", equal ? "equal" : "different");
  expect(equal, "A copy should equal its original.");

  // Collections count from 0, and share their elements with the caller.
  const auto fields = make<IFieldArray>(CLSID_FieldArray);
  check(fields->Add(height.get()));
  check(fields->Add(as<IField>(copy).get()));
  check(as<IFieldEdit>(copy)->put_Name(BString(u"Width")));
  int32_t count = 0;
  check(fields->get_Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    BString name;
    check(fields->get_Element(i, field.out()));
    check(field->get_Name(name.out()));
    std::printf("Field %d is %s\n", i, host::utf8(name.view()).c_str());
  }

  // `check` throws an exception with the code of a failure, and with its description. If you don't catch it, the
  // program ends with this message.
  const auto id = make<IFieldEdit>(CLSID_Field);
  check(id->put_Type(vornFieldTypeOID));
  HRESULT code = S_OK;
  try {
    check(id->put_IsNullable(VARIANT_TRUE));
  } catch (const host::Error& error) {
    std::printf("Making an ObjectID nullable: %s\n", error.what());
    code = error.code;
  }
  expect(code == error::FieldNotNullable, "The call should fail.");
}
