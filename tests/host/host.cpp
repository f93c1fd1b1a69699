// A host that knows the library by nothing but its exports, ids and slots: it includes no header of
// ours. What it meets is the binary interface that hosts out there were compiled against.
#include <dlfcn.h>

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <initializer_list>

namespace {

int failures = 0;
#define EXPECT(condition) \
  if (!(condition)) std::printf("line %d: %s\n", __LINE__, #condition), ++failures

struct Id {
  uint32_t first;
  uint16_t second, third;
  uint8_t rest[8];
};
constexpr Id kUnknown{0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr Id kClassFactory{1, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr Id kField{0xF94F7534, 0x9FDF, 0x11D0, {0xBE, 0xC7, 0x00, 0x80, 0x5F, 0x7C, 0x42, 0x68}};
constexpr Id kFieldEdit{0x300AA631, 0xB207, 0x11D0, {0xBE, 0xCA, 0x00, 0x80, 0x5F, 0x7C, 0x42, 0x68}};
constexpr Id kFields{0xF94F7535, 0x9FDF, 0x11D0, {0xBE, 0xC7, 0x00, 0x80, 0x5F, 0x7C, 0x42, 0x68}};
constexpr Id kFieldsEdit{0x6B2072E4, 0x23F7, 0x11D1, {0x89, 0xD8, 0x00, 0x60, 0x97, 0xAF, 0xF4, 0x4E}};
constexpr Id kErrorManager{0x8768D0C9, 0x2423, 0x11D3, {0x80, 0xB2, 0x00, 0xC0, 0x4F, 0x68, 0x62, 0x38}};

struct Value {
  uint16_t type, reserved[3];
  union {
    int32_t number;
    void* pair[2];
  };
};
static_assert(sizeof(Value) == 24);

// A text as the library wants it: the length in bytes, the text, a zero.
struct NameText {
  uint32_t bytes = 8;
  char16_t text[5] = u"Name";
};

template <class Result = int32_t, class... Arguments>
Result call(void* object, int slot, Arguments... arguments) {
  void* const* const slots = *static_cast<void***>(object);
  return reinterpret_cast<Result (*)(void*, Arguments...)>(slots[slot])(object, arguments...);
}
void release(void* object) { call<uint32_t>(object, 2); }

void useLibrary(void* library) {
  const auto exported = [&]<class Function>(const char* name, Function*& function) {
    function = reinterpret_cast<Function*>(dlsym(library, name));
    EXPECT(function);
  };
  int32_t (*canUnload)(), (*ignored)();
  int32_t (*getClassObject)(const Id*, const Id*, void**);
  void (*freeText)(char16_t*);
  exported("DllCanUnloadNow", canUnload);
  exported("DllGetClassObject", getClassObject);
  for (const char* name : {"vornDllRegisterServer", "vornDllUnregisterServer"}) exported(name, ignored);
  for (const char* name : {"DllRegisterServer", "DllUnregisterServer"}) {
    exported(name, ignored);
    EXPECT(ignored() == 0);
  }
  exported("_ZN4vorn13SysFreeStringEPDs", freeText);
  if (failures) return;

  EXPECT(canUnload() == 0);
  void* untouched = &failures;
  EXPECT(static_cast<uint32_t>(getClassObject(&kUnknown, &kClassFactory, &untouched)) == 0x80040111);
  EXPECT(untouched == &failures);

  const auto create = [&](const Id& classId, const Id& interfaceId) {
    void *factory = nullptr, *object = nullptr;
    EXPECT(getClassObject(&classId, &kClassFactory, &factory) == 0);
    EXPECT(call(factory, 3, static_cast<void*>(nullptr), &interfaceId, &object) == 0);
    release(factory);
    return object;
  };
  void* field = create(kField, kFieldEdit);
  EXPECT(canUnload() == 1);

  NameText name;
  EXPECT(call(field, 19, &name.text[0]) == 0);
  char16_t* text = nullptr;
  EXPECT(call(field, 3, &text) == 0);
  uint32_t bytes = 0;
  std::memcpy(&bytes, reinterpret_cast<char*>(text) - 4, 4);
  EXPECT(bytes == 8 && std::memcmp(text, name.text, 10) == 0);
  freeText(text);

  int32_t number = 0;
  int16_t flag = 0;
  EXPECT(call(field, 23, 1) == 0);  // an integer
  EXPECT(call(field, 5, &number) == 0 && number == 1);
  EXPECT(call(field, 13, &number) == 0 && number == 3);  // whose values are of type 3
  EXPECT(call(field, 11, &flag) == 0 && flag == -1);
  Value value{3, {}, {42}}, held{};
  EXPECT(call(field, 22, &value) == 0);
  EXPECT(call(field, 7, &held) == 0 && held.type == 3 && held.number == 42);
  EXPECT(call(field, 17, &value, &flag) == 0 && flag == -1);
  EXPECT(static_cast<uint32_t>(call(field, 3, static_cast<void*>(nullptr))) == 0x80004003);

  void *fields = create(kFields, kFieldsEdit), *found = nullptr;
  EXPECT(call(fields, 10, field) == 0);
  EXPECT(call(fields, 3, &number) == 0 && number == 1);
  EXPECT(call(fields, 5, &name.text[0], &number) == 0 && number == 0);
  EXPECT(call(fields, 4, 0, &found) == 0 && found == field);
  release(found);
  release(fields);
  release(field);

  // One object a thread, which goes when only its factory holds it.
  void *manager = create(kErrorManager, kUnknown), *again = create(kErrorManager, kUnknown);
  EXPECT(manager == again);
  release(manager);
  EXPECT(canUnload() == 1);
  release(again);
  EXPECT(canUnload() == 0);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) return 2;
  for (int times = 0; times < 2 && !failures; ++times) {
    void* library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    if (!library) return std::printf("%s\n", dlerror()), 1;
    useLibrary(library);
    EXPECT(dlclose(library) == 0);
    EXPECT(!dlopen(arguments[1], RTLD_NOW | RTLD_NOLOAD));
  }
  return failures ? 1 : 0;
}
