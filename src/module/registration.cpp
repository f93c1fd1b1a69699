// The registry keys of a class, under HKEY_CLASSES_ROOT:
//
//   vornDuzIzidudod.Field      the version-independent ProgID, with the subkeys CLSID and CurVer
//   vornDuzIzidudod.Field.1    the versioned ProgID, with the subkey CLSID
//   CLSID\{...}                both ProgIDs, the library, the type library, the categories
#include "module/registration.h"

#include <dlfcn.h>

#include <filesystem>

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "framework/text/text.h"
#include "module/class_table.h"
#include "platform/failure.h"
#include "platform/system/registry.h"

namespace vorn {
namespace {

constexpr std::u16string_view kPrefix = u"vornDuzIzidudod";
constexpr std::u16string_view kTypeLibrary = u"{4531FBF8-7249-463A-9DD3-E619473577CA}";
constexpr Guid CATID_Programmable{"40FC6ED5-2438-11CF-A3DB-080036F12502"};
// The class whose errors are registered as being described by our lookup service.
constexpr Guid kErrorSource{"734E5661-C75F-11D2-AAEA-00C04FA37585"};

std::u16string root(std::u16string_view key) { return std::u16string(HKEY_CLASSES_ROOT).append(key); }
std::u16string classKey(const Guid& clsid) { return root(u"CLSID\\") + FormatGuidString(clsid); }

std::u16string libraryPath() {
  Dl_info library;
  if (!dladdr(reinterpret_cast<void*>(&registerObjectMap), &library)) throw Failure(error::ResourceMissing);
  // The file's own name may be a link to the current version, which must not be resolved.
  const auto path = std::filesystem::absolute(library.dli_fname);
  return toUtf16((std::filesystem::canonical(path.parent_path()) / path.filename()).string());
}

struct Names {
  explicit Names(std::u16string_view prefix, const ClassRow& row)
      : unversioned(std::u16string(prefix) + u'.' + row.name), versioned(unversioned + u".1") {}
  std::u16string unversioned, versioned;
};

std::vector<std::u16string> categoryKeys(const ClassRow& row) {
  std::vector<std::u16string> keys;
  for (const Guid* category : {&CATID_Programmable, row.category})
    if (category) keys.push_back(classKey(row.clsid) + u"\\Implemented Categories\\" + FormatGuidString(*category));
  return keys;
}

// Removes the class under the ProgID prefix that it was registered with. Returns S_OK if it is not registered.
HRESULT unregisterClass(Registry& registry, const ClassRow& row) {
  for (const std::u16string& category : categoryKeys(row)) registry.remove(category);
  const std::u16string key = classKey(row.clsid);
  const auto* progId = std::get_if<std::u16string>(registry.find(key + u"\\ProgID"));
  if (!progId) return S_OK;
  const std::u16string registered = *progId;
  const size_t dot = registered.find(u'.');
  if (dot == registered.npos) return S_OK;
  const Names names(std::u16string_view(registered).substr(0, dot), row);
  for (const std::u16string& each : {key, root(names.unversioned), root(names.versioned)})
    if (!registry.remove(each)) return error::ResourceMissing;
  return S_OK;
}

void registerClass(Registry& registry, const ClassRow& row, const std::u16string& library) {
  static_cast<void>(unregisterClass(registry, row));
  const Names names(kPrefix, row);
  const std::u16string clsid = FormatGuidString(row.clsid), key = classKey(row.clsid);

  registry.set(root(names.unversioned), {}, names.unversioned);
  registry.set(root(names.unversioned) + u"\\CLSID", {}, clsid);
  registry.set(root(names.unversioned) + u"\\CurVer", {}, names.versioned);
  registry.set(root(names.versioned), {}, names.unversioned);
  registry.set(root(names.versioned) + u"\\CLSID", {}, clsid);

  constexpr std::u16string_view threading[] = {u"Apartment", u"Free", u"Both"};
  registry.set(key, {}, names.unversioned);
  registry.set(key + u"\\InprocServer32", {}, library);
  registry.set(key + u"\\InprocServer32", u"ThreadingModel",
               std::u16string(threading[static_cast<size_t>(row.threading)]));
  registry.set(key + u"\\VersionIndependentProgID", {}, names.unversioned);
  registry.set(key + u"\\ProgID", {}, names.versioned);
  registry.set(key + u"\\TypeLib", {}, std::u16string(kTypeLibrary));
  for (const std::u16string& category : categoryKeys(row)) registry.create(category);
}

}  // namespace

HRESULT registerObjectMap() noexcept {
  const HRESULT result = changeRegistry([](Registry& registry) {
    const std::u16string library = libraryPath();
    for (const ClassRow& row : objectMap().rows()) registerClass(registry, row, library);
    registry.set(classKey(kErrorSource) + u"\\ExtendedErrors\\" + FormatGuidString(CLSID_DuzIzidudodELS), {},
                 u"DuzIzidudod Error Lookup Service");
    return S_OK;
  });
  return succeeded(result) || result == E_OUTOFMEMORY ? result : error::ResourceMissing;
}

// The lookup service stays registered, because other libraries use it too.
HRESULT unregisterObjectMap() noexcept {
  const HRESULT result = changeRegistry([](Registry& registry) {
    for (const ClassRow& row : objectMap().rows()) RETURN_IF_FAILED(unregisterClass(registry, row));
    return S_OK;
  });
  return succeeded(result) || result == E_OUTOFMEMORY ? result : error::ResourceMissing;
}

}  // namespace vorn
