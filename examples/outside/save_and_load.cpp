// Describes a field of a table, saves it as XML, as JSON and in a stream, and loads each copy again.
#include <cstdio>
#include <cstdlib>

#include <vorn/persistence.h>
#include <vorn/schema.h>
#include <vorn/streams.h>

using namespace vorn;

void check(HRESULT result) {
  if (succeeded(result)) return;
  std::fprintf(stderr, "Failed with 0x%08X\n", static_cast<unsigned>(result));
  std::exit(1);
}

// Ends the program with code 1 if the copy differs, so a later format is not tried after an
// earlier one has failed. A failure of IsEqual itself ends it through check.
void compare(const char* form, const Ref<IFieldEdit>& field, const Ref<IUnknown>& copy) {
  VARIANT_BOOL equal = VARIANT_FALSE;
  check(query<IClone>(field)->IsEqual(query<IClone>(copy).get(), &equal));
  std::printf("The copy from %s is %s.\n", form, equal ? "equal" : "different");
  if (!equal) std::exit(1);
}

int main() {
  Ref<IFieldEdit> field;
  check(create(CLSID_Field, field));
  check(field->put_Name(BString(u"Height")));
  check(field->put_Type(vornFieldTypeDouble));

  std::string xml;
  Ref<IUnknown> fromXml;
  check(saveXml(field.get(), u"Field", nullptr, xml));
  check(loadXml(xml, nullptr, fromXml));
  compare("XML", field, fromXml);

  std::u16string json;
  Ref<IUnknown> fromJson;
  check(saveJson(field.get(), nullptr, json));
  // Unlike loadXml, which hands back a new object, loadJson fills one that exists already, so an
  // empty field is created first.
  check(create(CLSID_Field, fromJson));
  check(loadJson(json, nullptr, fromJson.get()));
  compare("JSON", field, fromJson);

  Ref<IStream> stream;
  void* fromStream = nullptr;
  check(create(CLSID_MemoryStream, stream));
  check(SaveObject(field.get(), stream.get(), false));
  // Saving leaves the position behind the written bytes. Without this step, LoadObject would start
  // reading at the end.
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  check(LoadObject(&fromStream, IUnknown::iid, stream.get()));
  // The raw pointer already carries a reference. adopt takes it over, so that it is released once.
  compare("the stream", field, Ref<IUnknown>::adopt(static_cast<IUnknown*>(fromStream)));
}
