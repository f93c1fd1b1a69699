// A host that uses the library only through its exports, ids and vtable slots. It includes none of our
// headers, so it fails when the binary interface changes by accident.
#include <dlfcn.h>

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <initializer_list>

namespace {

int failures = 0;
// Counts a failure and goes on, so one run reports as much as possible. The condition is evaluated
// once, which matters because most conditions here make the call they test.
#define EXPECT(condition) \
  if (!(condition)) std::printf("line %d: %s\n", __LINE__, #condition), ++failures

// Sixteen bytes laid out like a GUID: 4 + 2 + 2 + 8. It is passed by address to the library.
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
constexpr Id kFieldArray{0xB5F25AB2, 0x67A1, 0x4F32, {0xB6, 0xE2, 0x14, 0xB1, 0x86, 0xC5, 0x16, 0x8C}};
constexpr Id kFieldCollection{0x114BCBB1, 0x071F, 0x48D6, {0xA3, 0xCB, 0xB8, 0xB8, 0xF8, 0xC4, 0x3F, 0x6C}};
constexpr Id kErrorManagerClass{0x8768D0C9, 0x2423, 0x11D3, {0x80, 0xB2, 0x00, 0xC0, 0x4F, 0x68, 0x62, 0x38}};
constexpr Id kErrorManager{0x7173AE81, 0x241B, 0x11D3, {0x80, 0xB2, 0x00, 0xC0, 0x4F, 0x68, 0x62, 0x38}};
constexpr Id kErrorCollection{0x66353C17, 0xDF5D, 0x11D3, {0x9F, 0xA0, 0x00, 0xC0, 0x4F, 0x6B, 0xDF, 0x0C}};
constexpr Id kPropertySet{0x588E5A11, 0xD09B, 0x11D1, {0xAA, 0x7C, 0x00, 0xC0, 0x4F, 0xA3, 0x3A, 0x15}};

// The layout of a VARIANT on a 64-bit platform: 8 bytes for type and reserved words, then 16 for
// the value. The pair of pointers gives the union its full size.
struct Value {
  uint16_t type, reserved[3];
  union {
    int32_t number;
    void* pair[2];
  };
};
static_assert(sizeof(Value) == 24);

// The layout of a BSTR: the length in bytes, the characters and a terminating zero.
struct NameText {
  // Four characters of two bytes, without the terminating zero. Callers pass the address of the
  // text, and the length is found in the four bytes before it.
  uint32_t bytes = 8;
  char16_t text[5] = u"Name";
};

template <class Result = int32_t, class... Arguments>
Result call(void* object, int slot, Arguments... arguments) {
  // An object begins with a pointer to its table of functions. Slots 0 to 2 are QueryInterface,
  // AddRef and Release, so an interface's own methods start at 3. The argument types are deduced
  // from the call and must match the real signature, which is why null pointers are cast.
  void* const* const slots = *static_cast<void***>(object);
  return reinterpret_cast<Result (*)(void*, Arguments...)>(slots[slot])(object, arguments...);
}
void release(void* object) { call<uint32_t>(object, 2); }

// Filled by loadFunctions after every load, because addresses from a closed library are no longer
// valid.
int32_t (*getClassObject)(const Id*, const Id*, void**);
int32_t (*canUnload)();
int32_t (*getErrorInfo)(uint32_t, void**);
int32_t (*createAny)(const Id*, void*, uint32_t, const Id*, void**);
void (*freeText)(char16_t*);

void loadFunctions(void* library) {
  const auto load = [&]<class Function>(const char* name, Function*& function) {
    function = reinterpret_cast<Function*>(dlsym(library, name));
    EXPECT(function);
  };
  load("DllGetClassObject", getClassObject);
  load("DllCanUnloadNow", canUnload);
  load("GetErrorInfo", getErrorInfo);
  load("QxCreateInstance", createAny);
  load("SysFreeString", freeText);
  int32_t (*function)();
  // For these two names it is enough that the export exists. The two below are also called and
  // must return 0.
  for (const char* name : {"vornDllRegisterServer", "vornDllUnregisterServer"}) load(name, function);
  for (const char* name : {"DllRegisterServer", "DllUnregisterServer"}) {
    load(name, function);
    EXPECT(function && function() == 0);
  }
}

// Goes the way of a COM client: class object first, then CreateInstance in slot 3 with no outer
// object. The factory is released at once, and the caller owns the one reference to the result.
void* create(const Id& classId, const Id& interfaceId) {
  void *factory = nullptr, *object = nullptr;
  EXPECT(getClassObject(&classId, &kClassFactory, &factory) == 0);
  EXPECT(call(factory, 3, static_cast<void*>(nullptr), &interfaceId, &object) == 0);
  release(factory);
  return object;
}

bool takeText(char16_t* text, const char16_t* expected, uint32_t length) {
  uint32_t bytes = 0;
  std::memcpy(&bytes, reinterpret_cast<char*>(text) - 4, 4);
  // Compares two bytes more than the length to include the terminating zero: for "Name" the length
  // is 8 and 10 bytes are compared. The text is freed whether it matches or not.
  const bool same = bytes == 2 * length && std::memcmp(text, expected, bytes + 2) == 0;
  freeText(text);
  return same;
}

void useFields() {
  void* field = create(kField, kFieldEdit);
  // The result 1 is S_FALSE: a living object keeps the library from being unloaded.
  EXPECT(canUnload() == 1);
  NameText name;
  EXPECT(call(field, 19, &name.text[0]) == 0);
  char16_t* text = nullptr;
  EXPECT(call(field, 3, &text) == 0 && takeText(text, u"Name", 4));

  int32_t number = 0;
  int16_t flag = 0;
  EXPECT(call(field, 23, 1) == 0);  // the integer field type
  EXPECT(call(field, 5, &number) == 0 && number == 1);
  EXPECT(call(field, 13, &number) == 0 && number == 3);  // VT_I4
  // True is -1 in a VARIANT_BOOL, not 1.
  EXPECT(call(field, 11, &flag) == 0 && flag == -1);
  Value value{3, {}, {42}}, held{};
  EXPECT(call(field, 22, &value) == 0);
  EXPECT(call(field, 7, &held) == 0 && held.type == 3 && held.number == 42);
  EXPECT(call(field, 17, &value, &flag) == 0 && flag == -1);
  // A null output pointer must be answered with E_POINTER and not with a crash.
  EXPECT(static_cast<uint32_t>(call(field, 3, static_cast<void*>(nullptr))) == 0x80004003);

  void *fields = create(kFields, kFieldsEdit), *found = nullptr;
  EXPECT(call(fields, 10, field) == 0);
  EXPECT(call(fields, 3, &number) == 0 && number == 1);
  EXPECT(call(fields, 5, &name.text[0], &number) == 0 && number == 0);
  // The same pointer comes back, not a copy, and with a reference of its own that has to be
  // released.
  EXPECT(call(fields, 4, 0, &found) == 0 && found == field);
  release(found);
  release(fields);

  void* array = create(kFieldArray, kFieldCollection);
  EXPECT(call(array, 7, field) == 0);
  // Inserts an empty entry at the front, which moves the field to index 1. Removing index 0 below
  // brings it back to 0.
  EXPECT(call(array, 8, 0, static_cast<void*>(nullptr)) == 0);
  EXPECT(call(array, 3, &number) == 0 && number == 2);
  EXPECT(call(array, 4, 1, &found) == 0 && found == field);
  release(found);
  EXPECT(call(array, 5, 0) == 0);
  EXPECT(call(array, 4, 0, &found) == 0 && found == field);
  release(found);
  EXPECT(call(array, 6) == 0);
  EXPECT(call(array, 3, &number) == 0 && number == 0);
  release(array);
  release(field);
}

void useErrors() {
  // The manager is a per-thread singleton, released once only its factory holds it.
  void *manager = create(kErrorManagerClass, kErrorManager), *again = create(kErrorManagerClass, kErrorManager);
  EXPECT(manager == again);
  release(again);

  const auto fieldExists = static_cast<int32_t>(0x80040654);
  char16_t* text = nullptr;
  EXPECT(call(manager, 3, fieldExists, &text) == 0 && takeText(text, u"The Field already exists.", 25));
  NameText name;
  // The call returns the code it was given, so a method can report an error and return it in one
  // step.
  EXPECT(call(manager, 4, fieldExists, &kFields, &name.text[0]) == fieldExists);
  void *error = nullptr, *chain = nullptr;
  uint32_t count = 0;
  // Fetching the error object also takes it away from the thread, so the caller must release it.
  EXPECT(getErrorInfo(0, &error) == 0);
  EXPECT(call(error, 0, &kErrorCollection, &chain) == 0);
  EXPECT(call(chain, 3, &count) == 0 && count == 1);
  // The name is appended in brackets: 25 characters of message and 7 for " [Name]" make 32.
  EXPECT(call(chain, 4, 0, &text) == 0 && takeText(text, u"The Field already exists. [Name]", 32));
  release(chain);
  release(error);
  EXPECT(call(manager, 5, fieldExists, static_cast<void*>(nullptr), &name.text[0], &kFields, &name.text[0]) ==
         fieldExists);
  // Clears the error set just before, so the next query finds none and returns 1, which is
  // S_FALSE.
  EXPECT(call(manager, 6) == 0);
  EXPECT(getErrorInfo(0, &error) == 1);

  EXPECT(canUnload() == 1);
  release(manager);
}

// Like a host's global variable that holds an object until the process ends.
struct Holder {
  void* object = nullptr;
  // Runs after main has returned. The library must still be loaded and able to destroy the object
  // at that time.
  ~Holder() {
    if (object) release(object);
  }
} heldAtExit;

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) return 2;
  // The second pass shows that the library works again after a full unload. A failure ends the
  // loop early.
  for (int times = 0; times < 2 && !failures; ++times) {
    void* library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    if (!library) return std::printf("%s\n", dlerror()), 1;
    loadFunctions(library);
    if (failures) break;
    EXPECT(canUnload() == 0);
    // Points to a known address, so the check below can tell that a failed request left the output
    // alone.
    void *untouched = &failures, *properties = nullptr;
    EXPECT(static_cast<uint32_t>(getClassObject(&kUnknown, &kClassFactory, &untouched)) == 0x80040111);
    EXPECT(untouched == &failures);
    useFields();
    useErrors();
    EXPECT(createAny(&kPropertySet, nullptr, 23, &kUnknown, &properties) == 0);
    // The property set is still alive, but it does not count as an object of this library, so
    // unloading is allowed.
    EXPECT(canUnload() == 0);
    EXPECT(dlclose(library) == 0);
    // With RTLD_NOLOAD the call only finds a library that is still in memory. A null result proves
    // that dlclose really removed it.
    EXPECT(!dlopen(arguments[1], RTLD_NOW | RTLD_NOLOAD));
    release(properties);  // belongs to a lower layer's library, which stays loaded
  }
  if (failures) return 1;
  // Loads the library once more and leaves it open on purpose, so that the global holder can
  // release its field during the exit of the process.
  loadFunctions(dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL));
  heldAtExit.object = create(kField, kFieldEdit);
  return failures ? 1 : 0;
}
