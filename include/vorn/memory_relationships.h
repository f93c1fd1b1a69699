// Relationship classes that exist only in memory. They relate two classes, even of different workspaces, by one key
// field of each. They navigate, but neither create nor delete relationships, and have no rules.
//
// The keys may have different types. They are then equal in both directions, or in none:
//
// - A number equals a string that stands for it: 5 equals "5", "05" and "5.0", and the 0.3 of a Single equals "0.3".
// - A Single has only about seven digits, so its 0.3 is not the 0.3 of a Double.
// - A GUID equals its string in any case.
// - A date equals its string in the form in which the database stores it, such as "2024-05-31" for a day. The string
//   for a date and time may omit the time 00:00:00.
// - A day equals the date with the time 00:00:00.
#pragma once

#include <vorn/relationships.h>

namespace vorn {

struct IEnumDatasetName;
struct IName;

// Sets up a CLSID_MemoryRelationshipClass.
struct IMemoryRelationshipClass : IUnknown {
  static constexpr Guid iid{"60A325D2-D9C3-11D3-A154-0000F8775BF9"};
  // May be called again. Returns E_POINTER for a null class and E_FAIL for a missing key field, and then changes
  // nothing. Many-to-many returns E_FAIL too, but only after everything has been stored.
  virtual HRESULT Init(BSTR name, IObjectClass* originClass, BSTR originKey, IObjectClass* destinationClass,
                       BSTR destinationKey, BSTR forwardPathLabel, BSTR backwardPathLabel,
                       vornRelCardinality cardinality) noexcept = 0;
};

// Each thread has one CLSID_MemoryRelationshipClassFactory. It knows the classes that it made, but does not own them.
struct IMemoryRelationshipClassFactory : IUnknown {
  static constexpr Guid iid{"9AAE7F41-E171-4BBA-9D77-AB6A02309116"};
  // Returns the open class that has exactly these settings, or a new one. The keys must be spelled as their fields are
  // for an open class to match. Fails like IMemoryRelationshipClass::Init.
  virtual HRESULT Open(BSTR name, IObjectClass* originClass, BSTR originKey, IObjectClass* destinationClass,
                       BSTR destinationKey, BSTR forwardPathLabel, BSTR backwardPathLabel,
                       vornRelCardinality cardinality, IRelationshipClass** relationshipClass) noexcept = 0;
};

struct IMemoryRelationshipClassFactoryImpl : IUnknown {
  static constexpr Guid iid{"D67AB3C5-C711-4D45-9354-DAE5991D0D14"};
  // Called by a class that is being destroyed. Returns S_FALSE if the class is not registered.
  virtual HRESULT Unregister(IRelationshipClass* relationshipClass) noexcept = 0;
  // Like Open. `listed` applies only if a new class is made, and decides whether the next method returns it.
  virtual HRESULT OpenEx(BSTR name, IObjectClass* originClass, BSTR originKey, IObjectClass* destinationClass,
                         BSTR destinationKey, BSTR forwardPathLabel, BSTR backwardPathLabel,
                         vornRelCardinality cardinality, VARIANT_BOOL listed,
                         IRelationshipClass** relationshipClass) noexcept = 0;
  // Returns the names of the listed classes in which `objectClass` has this role, and whose ends are both of its
  // version.
  virtual HRESULT GetRelationshipClassNames(IObjectClass* objectClass, vornRelRole role,
                                            IEnumDatasetName** names) noexcept = 0;
};

// Implemented by CLSID_MemoryRelationshipClassName. Its IName::Open asks the factory for the class; it returns S_FALSE
// if either class name is missing or does not open.
struct IMemoryRelationshipClassName : IUnknown {
  static constexpr Guid iid{"91DBC553-EB2D-11D3-9F84-00C04F6BC886"};
  virtual HRESULT get_OriginClassName(IName** name) noexcept = 0;
  virtual HRESULT putref_OriginClassName(IName* name) noexcept = 0;
  virtual HRESULT get_DestinationClassName(IName** name) noexcept = 0;
  virtual HRESULT putref_DestinationClassName(IName* name) noexcept = 0;
  virtual HRESULT get_ForwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT put_ForwardPathLabel(BSTR label) noexcept = 0;
  virtual HRESULT get_BackwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT put_BackwardPathLabel(BSTR label) noexcept = 0;
  // The key field of the origin class.
  virtual HRESULT get_OriginPrimaryKey(BSTR* field) noexcept = 0;
  virtual HRESULT put_OriginPrimaryKey(BSTR field) noexcept = 0;
  // The key field of the destination class.
  virtual HRESULT get_OriginForeignKey(BSTR* field) noexcept = 0;
  virtual HRESULT put_OriginForeignKey(BSTR field) noexcept = 0;
};

}  // namespace vorn
