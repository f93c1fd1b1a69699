// The base of every component: querying interfaces, creating objects by class id, streams, error information and
// connection points. Methods are declared in slot order, and that order is the ABI.
//
// These conventions hold for all headers of this directory, unless a comment says otherwise.
//
// Results
//   A method returns an HRESULT and never throws. A negative result is a failure: test it with failed() or
//   succeeded(). S_FALSE is a success that means "nothing", "no" or "the end". A Next method therefore has three
//   outcomes: S_OK with an item, S_FALSE at the end, and a failure. A loop on `Next(...) == S_OK` mistakes a
//   failure for the end and silently loses items; use a helper such as `fetched` in examples/host.h.
//   The comments name the errors that a caller can act on, not all of them. Methods named ReservedN only hold
//   a slot; do not call them.
//
// Ownership
//   The caller owns every out value: it releases an interface with Release, a BSTR with SysFreeString, a VARIANT
//   with VariantClear and a SAFEARRAY with SafeArrayDestroy. Ref, BString and Variant (ref.h) do this. A method
//   overwrites an out value without releasing it, so pass an empty one; their out() provides that.
//   Arguments stay with the caller. A put_ method copies its value. A putref_ method keeps a reference to the
//   object itself, so later changes to that object are visible to both sides. Likewise, a getter usually returns
//   the object that is held, not a copy.
//   Objects delete themselves in their last Release, so interfaces have no virtual destructors. Switch off
//   -Wnon-virtual-dtor where you implement one.
//
// Arguments
//   Out pointers must not be null (usually E_POINTER). A BSTR stores its length before its first character, so
//   make one with BString or SysAllocString, and never cast a literal. Most methods treat a null BSTR as empty.
//   Pass only VARIANT_TRUE (-1) or VARIANT_FALSE as a VARIANT_BOOL: some setters treat 1 as false.
//   Indexes start at 0.
//
// Out values after a failure
//   Do not use them. Most methods clear them (null, 0 or VT_EMPTY), but some leave them untouched, so initialize
//   them before the call.
//
// Error information
//   Many failures, including those of the database, also set a description, which GetErrorInfo returns. Others,
//   such as a null pointer or a bad index, often return only a code and leave the error information as it was.
//   A success does not reliably clear it either. So read it right after a failure, and discard it with
//   SetErrorInfo(0, nullptr) when you ignore one; otherwise it may seem to describe a later failure.
//
// Threads
//   Creating objects and counting references are thread-safe, and each thread has its own error information.
//   Other methods are not synchronized, not even getters: use an object from one thread at a time.
//   A workspace, with its tables, cursors and rows, belongs to the thread that opened it. To work in parallel,
//   open the file once in each thread. While that thread uses the workspace, no other thread may release the last
//   reference to one of these objects. So if your garbage collector runs on a thread of its own, let it collect the
//   references in a list, and release them in the workspace's thread.
//   Stop your threads before `main` returns. Static destructors may release objects, but not use them.
#pragma once

#include <vorn/guid.h>
#include <vorn/results.h>
#include <vorn/types.h>

namespace vorn {

struct IUnknown {
  static constexpr Guid iid{"00000000-0000-0000-C000-000000000046"};
  virtual HRESULT QueryInterface(const Guid& iid, void** out) noexcept = 0;  // E_NOINTERFACE if not implemented
  virtual uint32_t AddRef() noexcept = 0;
  virtual uint32_t Release() noexcept = 0;

 protected:
  ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
  static constexpr Guid iid{"00000001-0000-0000-C000-000000000046"};
  virtual HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept = 0;
  virtual HRESULT LockServer(int32_t lock) noexcept = 0;
};

// The context to pass to QxCreateInstance.
inline constexpr uint32_t kAnyContext = 23;

// Creates an object of any loaded library by class id. `outer` is null unless the object is to be aggregated.
// Returns REGDB_E_CLASSNOTREG for an unknown id. create() in ref.h is the typed form.
extern "C" HRESULT QxCreateInstance(const Guid& clsid, IUnknown* outer, uint32_t context, const Guid& iid,
                                    void** out) noexcept;

// Lets a host supply classes of its own, for the whole process: from then on, QxCreateInstance creates the class with
// this factory, and so does everything in the library that creates or loads an object by its class id. A workspace
// factory must be registered before a saved name can open its workspaces. Keeps a reference to the factory, which any
// thread may call. Registering a factory does not keep libduzizidudod.so from being unloaded.
//
// Fails with CO_E_OBJISREG if the class id has a factory already, which may be the library's own. Unregister the
// factory before its code is unloaded; REGDB_E_CLASSNOTREG if none was registered for the class id.
extern "C" HRESULT QxRegisterClassFactory(const Guid& clsid, IClassFactory* factory) noexcept;
extern "C" HRESULT QxUnregisterClassFactory(const Guid& clsid) noexcept;

// Component categories are lists of classes for one purpose; class_ids.h has their ids. QxRegisterClassInCategory adds
// a class until it is unregistered. It fails with REGDB_E_CLASSNOTREG unless QxRegisterClassFactory has registered the
// class. QxGetClassOfCategory returns the class at an index, or S_FALSE after the last one. Classes of hosts come last,
// in the order in which they were added.
extern "C" HRESULT QxRegisterClassInCategory(const Guid& clsid, const Guid& category) noexcept;
extern "C" HRESULT QxGetClassOfCategory(const Guid& category, int32_t index, Guid* clsid) noexcept;

// --- Identity and persistence ---------------------------------------------------------------

struct IClassID : IUnknown {
  static constexpr Guid iid{"9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC"};
  virtual HRESULT GetCLSID(Guid* clsid) noexcept = 0;
  virtual HRESULT GetProgID(BSTR* progId) noexcept = 0;
};

// Copies and compares objects. Read the outcome of a comparison from its out value: for "different", some classes
// return S_FALSE and others S_OK.
struct IClone : IUnknown {
  static constexpr Guid iid{"9BFF8AEB-E415-11D0-943C-080009EEBECB"};
  // Returns a new object of the same class. Most parts are copied, but a few are shared with the original: a
  // field's domain, a geometry's spatial reference and a spatial filter's geometry.
  virtual HRESULT Clone(IClone** clone) noexcept = 0;
  // Copies `source` into this object. Fails if `source` is null or of an incompatible class. For fields, indexes
  // and filters, some properties that `source` never set keep their value here; Clone gives an exact copy.
  virtual HRESULT Assign(IClone* source) noexcept = 0;
  virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept = 0;          // compares contents
  virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept = 0;  // whether it is the same object
};

struct StreamStatistics {
  BSTR name;
  uint32_t type;
  uint64_t size;
  uint64_t times[3];
  uint32_t mode;
  uint32_t locks;
  Guid clsid;
  uint32_t state;
  uint32_t reserved;
};

struct ISequentialStream : IUnknown {
  static constexpr Guid iid{"0C733A30-2A1C-11CE-ADE5-00AA0044773D"};
  virtual HRESULT Read(void* data, uint32_t size, uint32_t* read) noexcept = 0;
  virtual HRESULT Write(const void* data, uint32_t size, uint32_t* written) noexcept = 0;
};

enum class SeekFrom : uint32_t { Start = 0, Current = 1, End = 2 };

// The library's own streams (streams.h) return E_NOTIMPL from Revert, LockRegion, UnlockRegion and Clone.
struct IStream : ISequentialStream {
  static constexpr Guid iid{"0000000C-0000-0000-C000-000000000046"};
  virtual HRESULT Seek(int64_t move, SeekFrom from, uint64_t* position) noexcept = 0;
  virtual HRESULT SetSize(uint64_t size) noexcept = 0;
  virtual HRESULT CopyTo(IStream* target, uint64_t size, uint64_t* read, uint64_t* written) noexcept = 0;
  virtual HRESULT Commit(uint32_t flags) noexcept = 0;
  virtual HRESULT Revert() noexcept = 0;
  virtual HRESULT LockRegion(uint64_t offset, uint64_t size, uint32_t type) noexcept = 0;
  virtual HRESULT UnlockRegion(uint64_t offset, uint64_t size, uint32_t type) noexcept = 0;
  virtual HRESULT Stat(StreamStatistics* statistics, uint32_t flags) noexcept = 0;
  virtual HRESULT Clone(IStream** clone) noexcept = 0;
};

struct IPersist : IUnknown {
  static constexpr Guid iid{"0000010C-0000-0000-C000-000000000046"};
  virtual HRESULT GetClassID(Guid* clsid) noexcept = 0;
};

// Saves an object to a binary stream and loads it again. Save does not write the object's own class id: to load,
// create an object of the class that GetClassID returned. SaveObject and LoadObject (persistence.h) do both.
struct IPersistStream : IPersist {
  static constexpr Guid iid{"00000109-0000-0000-C000-000000000046"};
  // Returns S_OK if the object has unsaved changes, and S_FALSE if not. Geometries and filters do not track
  // changes and always return S_OK.
  virtual HRESULT IsDirty() noexcept = 0;
  // Reads from the current position. Fails if the data is truncated (STG_E_READFAULT), invalid or of a newer
  // version. The object may then be partly loaded and should be discarded.
  virtual HRESULT Load(IStream* stream) noexcept = 0;
  // Writes at the current position. A nonzero `clearDirty` marks the object as saved.
  virtual HRESULT Save(IStream* stream, int32_t clearDirty) noexcept = 0;
  virtual HRESULT GetSizeMax(uint64_t* size) noexcept = 0;  // most classes return E_NOTIMPL or 0
};

struct IPersistStreamInit : IPersistStream {
  static constexpr Guid iid{"7FD52380-4E07-101B-AE2D-08002B2EC713"};
  virtual HRESULT InitNew() noexcept = 0;  // called instead of Load for an object that has no stream
};

// --- Error information, one object for each thread -----------------------------------------------

struct ISupportErrorInfo : IUnknown {
  static constexpr Guid iid{"DF0B3D60-548F-101B-8E65-08002B2BD119"};
  virtual HRESULT InterfaceSupportsErrorInfo(const Guid& iid) noexcept = 0;
};

struct IErrorInfo : IUnknown {
  static constexpr Guid iid{"1CF2B120-547D-101B-8E65-08002B2BD119"};
  virtual HRESULT GetGUID(Guid* id) noexcept = 0;
  virtual HRESULT GetSource(BSTR* source) noexcept = 0;
  virtual HRESULT GetDescription(BSTR* description) noexcept = 0;
  virtual HRESULT GetHelpFile(BSTR* file) noexcept = 0;
  virtual HRESULT GetHelpContext(uint32_t* context) noexcept = 0;
};

struct ICreateErrorInfo : IUnknown {
  static constexpr Guid iid{"22F03340-547D-101B-8E65-08002B2BD119"};
  virtual HRESULT SetGUID(const Guid& id) noexcept = 0;
  virtual HRESULT SetSource(const char16_t* source) noexcept = 0;
  virtual HRESULT SetDescription(const char16_t* description) noexcept = 0;
  virtual HRESULT SetHelpFile(const char16_t* file) noexcept = 0;
  virtual HRESULT SetHelpContext(uint32_t context) noexcept = 0;
};

extern "C" {

HRESULT CreateErrorInfo(ICreateErrorInfo** out) noexcept;
HRESULT SetErrorInfo(uint32_t reserved, IErrorInfo* info) noexcept;  // null clears

// Takes it from the thread; S_FALSE and null if none.
HRESULT GetErrorInfo(uint32_t reserved, IErrorInfo** out) noexcept;

}  // extern "C"

// --- Connection points ------------------------------------------------------------------------

struct IConnectionPoint;

struct CONNECTDATA {
  IUnknown* sink;
  uint32_t cookie;
};

struct IEnumConnections : IUnknown {
  static constexpr Guid iid{"B196B287-BAB4-101A-B69C-00AA00341D07"};
  virtual HRESULT Next(uint32_t count, CONNECTDATA* connections, uint32_t* fetched) noexcept = 0;
  virtual HRESULT Skip(uint32_t count) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Clone(IEnumConnections** clone) noexcept = 0;
};

struct IEnumConnectionPoints : IUnknown {
  static constexpr Guid iid{"B196B285-BAB4-101A-B69C-00AA00341D07"};
  virtual HRESULT Next(uint32_t count, IConnectionPoint** points, uint32_t* fetched) noexcept = 0;
  virtual HRESULT Skip(uint32_t count) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Clone(IEnumConnectionPoints** clone) noexcept = 0;
};

struct IConnectionPointContainer : IUnknown {
  static constexpr Guid iid{"B196B284-BAB4-101A-B69C-00AA00341D07"};
  virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) noexcept = 0;
  virtual HRESULT FindConnectionPoint(const Guid& iid, IConnectionPoint** point) noexcept = 0;
};

struct IConnectionPoint : IUnknown {
  static constexpr Guid iid{"B196B286-BAB4-101A-B69C-00AA00341D07"};
  virtual HRESULT GetConnectionInterface(Guid* iid) noexcept = 0;
  virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) noexcept = 0;
  virtual HRESULT Advise(IUnknown* sink, uint32_t* cookie) noexcept = 0;
  virtual HRESULT Unadvise(uint32_t cookie) noexcept = 0;
  virtual HRESULT EnumConnections(IEnumConnections** connections) noexcept = 0;
};

struct IEnumVARIANT : IUnknown {
  static constexpr Guid iid{"00020404-0000-0000-C000-000000000046"};
  virtual HRESULT Next(uint32_t count, VARIANT* values, uint32_t* fetched) noexcept = 0;
  virtual HRESULT Skip(uint32_t count) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Clone(IEnumVARIANT** clone) noexcept = 0;
};

}  // namespace vorn
