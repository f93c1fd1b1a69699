// The objects that the data elements of classes hold, and the options of their maker.
#include <vorn/collections.h>
#include <vorn/data_elements.h>

#include "core/elements/value_object.h"
#include "platform/members.h"

namespace vorn {

// Describes one field of a class. Properties that nobody sets keep the values given here, which
// describe an optional, editable integer field that accepts nulls.
class FieldInfo final : public ValueObject<FieldInfo, IFieldInfo> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldInfo, .name = u"FieldInfo", .xmlType = u"FieldInfo"};
  VORN_PROPERTY(BString, Name, name_, {})
  VORN_PROPERTY(BString, AliasName, aliasName_, {})
  VORN_PROPERTY(BString, ModelName, modelName_, {})
  VORN_PROPERTY(BString, DomainName, domainName_, {})
  VORN_PROPERTY(vornFieldType, Type, type_, vornFieldTypeInteger)
  VORN_PROPERTY(Variant, DefaultValue, defaultValue_, {})
  VORN_PROPERTY(VARIANT_BOOL, Required, required_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, Editable, editable_, VARIANT_TRUE)
  VORN_PROPERTY(VARIANT_BOOL, DomainFixed, domainFixed_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, IsNullable, isNullable_, VARIANT_TRUE)

  ValueProperties properties() {
    // The names in this list are separate from those of the properties: `Type` is listed as
    // FieldType. The order differs from the declarations too, with IsNullable directly after the
    // type.
    return {{u"Name", name_},
            {u"AliasName", aliasName_},
            {u"ModelName", modelName_},
            {u"FieldType", type_},
            {u"IsNullable", isNullable_},
            {u"Required", required_},
            {u"Editable", editable_},
            {u"DomainFixed", domainFixed_},
            {u"DomainName", domainName_},
            {u"DefaultValue", defaultValue_}};
  }
};

// What a subtype sets for one field. The maker creates one only for a field with a domain or a
// default value, so an empty `DomainName` next to a value means that the subtype has no domain
// there.
class SubtypeFieldInfo final : public ValueObject<SubtypeFieldInfo, ISubtypeFieldInfo> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_SubtypeFieldInfo, .name = u"SubtypeFieldInfo", .xmlType = u"SubtypeFieldInfo"};
  VORN_PROPERTY(BString, FieldName, fieldName_, {})
  VORN_PROPERTY(BString, DomainName, domainName_, {})
  VORN_PROPERTY(Variant, DefaultValue, defaultValue_, {})

  ValueProperties properties() {
    return {{u"FieldName", fieldName_}, {u"DomainName", domainName_}, {u"DefaultValue", defaultValue_}};
  }
};

// The code and the name belong to the first interface, the field infos to the second, so a caller
// with an `ISubtypeDescription` has to query for `ISubtypeFieldInfos` to reach them.
class SubtypeDescription final : public ValueObject<SubtypeDescription, ISubtypeDescription, ISubtypeFieldInfos> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_SubtypeDescription, .name = u"SubtypeDescription", .xmlType = u"SubtypeDescription"};
  // The maker leaves `SubtypeName` empty if the class has no subtypes, so an empty name doesn't
  // mean that the description is incomplete.
  VORN_PROPERTY(int32_t, SubtypeCode, code_, 0)
  VORN_PROPERTY(BString, SubtypeName, name_, {})
  VORN_OBJECT(IArray, FieldInfos, fieldInfos_)

  ValueProperties properties() {
    // The entry of the array also gives the type name of its items, which must match `xmlType` of
    // `SubtypeFieldInfo`.
    return {{u"SubtypeCode", code_}, {u"SubtypeName", name_}, {u"FieldInfos", u"SubtypeFieldInfo", fieldInfos_}};
  }
};

// A class's part in a topology, which the maker copies from the class. The topology is held by
// name only, so the description doesn't keep it open.
class TopologyMembership final : public ValueObject<TopologyMembership, ITopologyMembership> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_TopologyMembership, .name = u"TopologyMembership", .xmlType = u"TopologyMembership"};
  VORN_PROPERTY(BString, TopologyName, topologyName_, {})
  VORN_PROPERTY(double, Weight, weight_, 0)
  VORN_PROPERTY(int32_t, XYRank, xyRank_, 1)
  VORN_PROPERTY(int32_t, ZRank, zRank_, 1)

  ValueProperties properties() {
    return {{u"TopologyName", topologyName_}, {u"Weight", weight_}, {u"XYRank", xyRank_}, {u"ZRank", zRank_}};
  }
};

// The counterpart for a geometric network. Both kinds go into the same array of memberships, so a
// reader must query an item for its interface to tell which it is.
class NetworkMembership final : public ValueObject<NetworkMembership, INetworkMembership> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_NetworkMembership, .name = u"NetworkMembership", .xmlType = u"NetworkMembership"};
  VORN_PROPERTY(BString, NetworkName, networkName_, {})

  ValueProperties properties() { return {{u"NetworkName", networkName_}}; }
};

// Options are only read by the maker, so unlike the other classes here this one has no property
// list and no XML type.
class DataElementOptions final : public Implements<DataElementOptions, IDataElementOptions> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DataElementOptions, .name = u"DataElementOptions"};
  // These defaults equal those of `MakerOptions`, so that passing a new object describes a dataset
  // just as passing null does. Change them together.
  VORN_PROPERTY(VARIANT_BOOL, ExpandChildren, expandChildren_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, RetrieveFullProps, retrieveFullProps_, VARIANT_TRUE)
  VORN_PROPERTY(VARIANT_BOOL, RetrieveMetadata, retrieveMetadata_, VARIANT_FALSE)
};

}  // namespace vorn
