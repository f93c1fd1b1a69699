// What validation needs from a geometric network. A back end that has networks implements these interfaces.
#pragma once

#include <vorn/validation.h>

namespace vorn {

struct IFeature;

// The values of IFeatureClass::get_FeatureType for edges.
inline constexpr int32_t kSimpleEdgeFeatureType = 8;
inline constexpr int32_t kComplexEdgeFeatureType = 10;

struct IConnectivityRule : IRule {
  static constexpr Guid iid{"336A71D8-7C97-41D7-BFE3-DFC21BA6FE06"};
};

// Allows two kinds of edges to connect through certain kinds of junctions.
struct IEdgeConnectivityRule : IConnectivityRule {
  static constexpr Guid iid{"8C35074B-4854-45F2-8DB5-1510B254DA3D"};
  virtual HRESULT GetFromEdge(int32_t* classId, int32_t* subtypeCode) noexcept = 0;
  virtual HRESULT GetToEdge(int32_t* classId, int32_t* subtypeCode) noexcept = 0;
  virtual HRESULT get_JunctionCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_JunctionClassID(int32_t index, int32_t* classId) noexcept = 0;
  virtual HRESULT ContainsJunction(int32_t classId, int32_t subtypeCode, VARIANT_BOOL* contains) noexcept = 0;
};

// Allows a kind of edge to connect to a kind of junction.
struct IJunctionConnectivityRule : IConnectivityRule {
  static constexpr Guid iid{"3AFBADD5-8D6D-46E3-B14D-DEE04FF928E4"};
  virtual HRESULT GetEdge(int32_t* classId, int32_t* subtypeCode) noexcept = 0;
  virtual HRESULT GetJunction(int32_t* classId, int32_t* subtypeCode) noexcept = 0;
};

// The connectivity rules of a network. The same object implements INetworkRuleEdit and INetworkRuleSupport.
struct INetworkRules : IUnknown {
  static constexpr Guid iid{"4B7AD70D-2D61-49CF-A6A4-8C376E8959FA"};
  virtual HRESULT get_Rules(IEnumRule** rules) noexcept = 0;
  // May list more rules than those that name the subtype.
  virtual HRESULT get_RulesByClassAndSubtype(int32_t classId, int32_t subtypeCode, IEnumRule** rules) noexcept = 0;
  virtual HRESULT AddRule(IConnectivityRule* rule) noexcept = 0;
  virtual HRESULT DeleteRule(IConnectivityRule* rule) noexcept = 0;
};

struct INetworkRuleEdit : IUnknown {
  static constexpr Guid iid{"4C278FD3-7352-434E-8B12-F98A6F0F2AC4"};
  virtual HRESULT AlterRule(IConnectivityRule* rule) noexcept = 0;
};

struct INetworkRuleSupport : IUnknown {
  static constexpr Guid iid{"27711652-5459-40C7-B37C-CBCAA8241851"};
  // Writes the message only for an invalid feature.
  virtual HRESULT ValidateFeature(IFeature* feature, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT DeleteSubtypeRules(int32_t classId, int32_t subtypeCode) noexcept = 0;
};

// A feature class that can belong to a network.
struct INetworkFeatureClass : IUnknown {
  static constexpr Guid iid{"86E0E12D-438A-40F3-B306-64CDCEDE8084"};
  virtual HRESULT get_Network(INetworkRules** network) noexcept = 0;  // null if it belongs to none
};

}  // namespace vorn
