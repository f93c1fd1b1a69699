// What every component is built from: asking for interfaces, creating by class id, streams,
// error information and connection points. Operations stand in slot order; the order is the ABI.
#pragma once

#include <vorn/guid.h>
#include <vorn/results.h>
#include <vorn/types.h>

namespace vorn {

struct IUnknown {
  static constexpr Guid iid{"00000000-0000-0000-C000-000000000046"};
  virtual HRESULT QueryInterface(const Guid& iid, void** out) noexcept = 0;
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

// Class context "all": the only one that callers pass.
inline constexpr uint32_t kAnyContext = 23;

// Creates an object of any loaded library by class id. REGDB_E_CLASSNOTREG for an id that none of them
// knows, CLASS_E_CLASSNOTAVAILABLE for a class that is listed but not built.
HRESULT QxCreateInstance(const Guid& clsid, IUnknown* outer, uint32_t context, const Guid& iid, void** out) noexcept;

// --- Identity and persistence ---------------------------------------------------------------

struct IClassID : IUnknown {
  static constexpr Guid iid{"9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC"};
  virtual HRESULT GetCLSID(Guid* clsid) noexcept = 0;
  virtual HRESULT GetProgID(BSTR* progId) noexcept = 0;
};

struct IClone : IUnknown {
  static constexpr Guid iid{"9BFF8AEB-E415-11D0-943C-080009EEBECB"};
  virtual HRESULT Clone(IClone** clone) noexcept = 0;
  virtual HRESULT Assign(IClone* source) noexcept = 0;
  virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept = 0;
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

struct IPersistStream : IPersist {
  static constexpr Guid iid{"00000109-0000-0000-C000-000000000046"};
  virtual HRESULT IsDirty() noexcept = 0;
  virtual HRESULT Load(IStream* stream) noexcept = 0;
  virtual HRESULT Save(IStream* stream, int32_t clearDirty) noexcept = 0;
  virtual HRESULT GetSizeMax(uint64_t* size) noexcept = 0;
};

struct IPersistStreamInit : IPersistStream {
  static constexpr Guid iid{"7FD52380-4E07-101B-AE2D-08002B2EC713"};
  virtual HRESULT InitNew() noexcept = 0;  // in place of Load, for an object that has no stream yet
};

// --- Error information, one slot a thread ----------------------------------------------------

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

HRESULT CreateErrorInfo(ICreateErrorInfo** out) noexcept;
HRESULT SetErrorInfo(uint32_t reserved, IErrorInfo* info) noexcept;  // null clears
HRESULT GetErrorInfo(uint32_t reserved, IErrorInfo** out) noexcept;  // hands over and clears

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
