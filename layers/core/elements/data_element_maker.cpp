// Describes open datasets through their public interfaces. An element keeps nothing of the dataset: it gets copies of
// the fields, domains and spatial references.
#include <vorn/class_membership.h>
#include <vorn/containers.h>
#include <vorn/dataset_registration.h>
#include <vorn/geometry.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/row_owner.h>
#include <vorn/topologies.h>
#include <vorn/validation.h>
#include <vorn/workspace.h>

#include "core/catalog/catalog.h"
#include "core/catalog/catalog_path.h"
#include "core/catalog/release_info.h"
#include "core/elements/element_parts.h"
#include "core/relationships/relationship_description.h"
#include "core/schema/field_lookup.h"
#include "framework/classes/uid_of.h"
#include "framework/text/text.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The element class for each type that can be described. A dataset of another type makes the whole
// description fail, also when it is only a child of the one asked for.
constexpr struct {
  vornDatasetType type;
  const Guid& clsid;
} kElementClasses[] = {
    {vornDTContainer, CLSID_WorkspaceDataElement},
    {vornDTFeatureDataset, CLSID_FeatureDatasetDataElement},
    {vornDTFeatureClass, CLSID_FeatureClassDataElement},
    {vornDTGeometricNetwork, CLSID_GeometricNetworkDataElement},
    {vornDTTopology, CLSID_TopologyDataElement},
    {vornDTTable, CLSID_TableDataElement},
    {vornDTRelationshipClass, CLSID_RelationshipClassDataElement},
    {vornDTCatalogDataset, CLSID_CatalogDataElement},
};

BString nameOfDataset(IUnknown* dataset) { return ask(*queryOrThrow<IDataset>(dataset), &IDataset::get_Name); }

// --- Where a dataset is ----------------------------------------------------------------------------

template <class I>
bool readContainer(IName& name, std::u16string& container) {
  // The result tells whether the name is of this kind, not whether a container was found. A class
  // outside any feature dataset gives true and leaves `container` empty.
  const auto typed = query<I>(&name);
  if (!typed) return false;
  if (const auto found = ask(*typed, &I::get_FeatureDatasetName))
    container = ask(*found, &IDatasetName::get_Name).view();
  return true;
}

// The path of the root folder, or of the feature dataset that contains the dataset.
std::u16string parentPathOf(IDataset& dataset) {
  // It stays empty for a dataset without a full name and for kinds that have no container, such as
  // tables. Those end up in the root folder.
  std::u16string container;
  if (const auto name = ask(dataset, &IDataset::get_FullName))
    static_cast<void>(
        readContainer<IFeatureClassName>(*name, container) || readContainer<IRelationshipClassName>(*name, container) ||
        readContainer<ITopologyName>(*name, container) || readContainer<IGeometricNetworkName>(*name, container));
  const auto root = GdbCatalogUtil::GetRootFolderPath();
  // A container named Roads gives "\Roads"; `MakePath` adds no second backslash after the root's.
  return container.empty() ? std::u16string(root) : MerivalUtil::MakePath(root, container);
}

// --- Relationship classes --------------------------------------------------------------------------

// The fields of the relationship table, without its ObjectID and its two foreign keys.
Ref<IFields> attributeFieldsOf(IDataset& dataset, const RelationshipClassArguments& arguments) {
  // A relationship class that isn't a table has no rows of its own, and so no attributes.
  const auto table = query<ITable>(&dataset);
  if (!table) return nullptr;
  const auto all = ask(*table, &IClass::get_Fields);
  const auto attributes = createOrThrow<IFieldsEdit>(CLSID_Fields);
  for (int32_t i = 0, count = ask(*all, &IFields::get_FieldCount); i < count; ++i) {
    const Ref<IField> field = fieldAt(*all, i);
    const BString name = ask(*field, &IField::get_Name);
    // Key names are compared without regard to case, as the field may be spelled differently from
    // the key.
    const auto isNamed = [&](const std::u16string& key) { return MerivalUtil::CompareFoldCase(name.view(), key) == 0; };
    if (ask(*field, &IField::get_Type) != vornFieldTypeOID && !isNamed(arguments.originForeignKey) &&
        !isNamed(arguments.destinationForeignKey))
      check(attributes->AddField(field.get()));
  }
  // Null stands for no attributes, so callers needn't tell an empty set from a missing one. The
  // deep copy separates the element from the field objects of the open class.
  if (ask(*attributes, &IFields::get_FieldCount) == 0) return nullptr;
  return deepCopyOf(Ref<IFields>(attributes.get()));
}

Ref<IDataElement> describeRelationshipClass(IDataset& dataset, std::u16string_view parentPath) {
  // Collects the properties of the class as arguments and lets
  // `DERelationshipClassFromArgumentList` build the element from them. The rules aren't among the
  // arguments and are added afterwards.
  const auto related = queryOrThrow<IRelationshipClass>(&dataset);
  using I = IRelationshipClass;
  // Designated initializers must follow the order in which the members are declared. The two
  // members that depend on a condition are set below.
  RelationshipClassArguments arguments{
      .name = ask(dataset, &IDataset::get_Name).str(),
      .originClass = nameOfDataset(ask(*related, &I::get_OriginClass).get()).str(),
      .destinationClass = nameOfDataset(ask(*related, &I::get_DestinationClass).get()).str(),
      .forwardLabel = ask(*related, &I::get_ForwardPathLabel).str(),
      .backwardLabel = ask(*related, &I::get_BackwardPathLabel).str(),
      .cardinality = ask(*related, &I::get_Cardinality),
      .notification = ask(*related, &I::get_Notification),
      .isComposite = ask(*related, &I::get_IsComposite) != 0,
      .isAttributed = ask(*related, &I::get_IsAttributed) != 0,
      .originPrimaryKey = ask(*related, &I::get_OriginPrimaryKey).str(),
      .destinationPrimaryKey = ask(*related, &I::get_DestinationPrimaryKey).str(),
      .originForeignKey = ask(*related, &I::get_OriginForeignKey).str(),
      .destinationForeignKey = ask(*related, &I::get_DestinationForeignKey).str(),
  };
  // A class without the newer interface keeps the default of `relatesAttachments`.
  if (const auto attachments = query<IRelationshipClass3>(related))
    arguments.relatesAttachments = ask(*attachments, &IRelationshipClass3::get_RelatesAttachments) != 0;
  // This must come after the keys are filled in, because the foreign keys decide which fields are
  // left out.
  if (arguments.isAttributed) arguments.attributeFields = attributeFieldsOf(dataset, arguments);
  Ref<IDataElement> element;
  check(MerivalUtil::DERelationshipClassFromArgumentList(parentPath, arguments, element.out()));

  const auto rules = createOrThrow<IArray>(CLSID_Array);
  const auto stored = ask(*related, &I::get_RelationshipRules);
  // Each rule is copied, so later changes to the class's rules don't reach the element. Without
  // stored rules the array stays empty, but it is still put.
  for (Ref<IRule> rule; stored && fetched(stored->Next(rule.out()));) check(rules->Add(deepCopy(rule.get()).get()));
  check(queryOrThrow<IRelationshipDefinition>(element)->putref_RelationshipRules(rules.get()));
  return element;
}

// --- The parts of an element -----------------------------------------------------------------------

Guid guidOfUid(const Ref<IUID>& uid) {
  // A UID that offers no GUID gives the zero GUID instead of an error.
  const auto value = query<IUIDGuid>(uid);
  return value ? guidOf(value.get()) : Guid{};
}

// The memberships of a class in a topology and in a geometric network. Either may just have been deleted.
Ref<IArray> membershipsOf(IDataset& dataset) {
  const auto memberships = createOrThrow<IArray>(CLSID_Array);
  // The topology, the weight and the ranks all come from this one interface. A class without it
  // can't be in a topology and is passed over.
  if (const auto member = query<IClassStoreNoticeFilter>(&dataset)) {
    using I = IClassStoreNoticeFilter;
    if (const auto topology = ask(*member, &I::get_Topology)) {
      const auto membership = createOrThrow<ITopologyMembership>(CLSID_TopologyMembership);
      check(membership->put_TopologyName(nameOfDataset(topology.get())));
      check(membership->put_Weight(ask(*member, &I::get_Weight)));
      check(membership->put_XYRank(ask(*member, &I::get_XYRank)));
      check(membership->put_ZRank(ask(*member, &I::get_ZRank)));
      check(memberships->Add(membership.get()));
    }
  }
  // This is independent of the topology, so a class can have both memberships, with the one of the
  // topology first.
  if (const auto member = query<INetworkClass>(&dataset)) {
    if (const auto network = ask(*member, &INetworkClass::get_GeometricNetwork)) {
      const auto membership = createOrThrow<INetworkMembership>(CLSID_NetworkMembership);
      check(membership->put_NetworkName(nameOfDataset(network.get())));
      check(memberships->Add(membership.get()));
    }
  }
  return memberships;
}

// The `fillPart` overloads each copy the properties of one element interface from the dataset.
// `fillParts` picks them by the interface's type, so a new part needs an overload and a place in
// the list in `describeDataset`. What a dataset can't tell is skipped, and the element keeps its
// default.
void fillPart(IClassElement& element, IDataset& dataset) {
  const auto table = queryOrThrow<IClass>(&dataset);
  if (const auto objectClass = query<IObjectClass>(table))
    check(element.put_AliasName(ask(*objectClass, &IObjectClass::get_AliasName)));
  if (const auto model = query<IModelInfo>(table))
    check(element.put_ModelName(ask(*model, &IModelInfo::get_ModelName)));
  check(element.put_CLSID(guidOfUid(ask(*table, &IClass::get_CLSID))));
  check(element.put_EXTCLSID(guidOfUid(ask(*table, &IClass::get_EXTCLSID))));
  check(element.putref_ControllerMemberships(membershipsOf(dataset).get()));
}

void fillPart(IDETable& element, IDataset& dataset) {
  const auto table = queryOrThrow<IClass>(&dataset);
  check(element.put_HasOID(ask(*table, &IClass::get_HasOID)));
  check(element.put_OIDFieldName(ask(*table, &IClass::get_OIDFieldName)));
  // The element gets its own fields, so editing them doesn't touch the open table.
  check(element.putref_Fields(deepCopyOf(ask(*table, &IClass::get_Fields)).get()));
}

// Lists the fields that have a domain or a default value in the subtype.
Ref<IArray> subtypeFieldsOf(IClassSubtypes& subtypes, IFields& fields, int32_t code) {
  const auto infos = createOrThrow<IArray>(CLSID_Array);
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i) {
    const BString name = ask(*fieldAt(fields, i), &IField::get_Name);
    Ref<IDomain> domain;
    Variant value;
    check(subtypes.get_Domain(code, name, domain.out()));
    check(subtypes.get_DefaultValue(code, name, value.out()));
    // A field is left out only if it has neither. One with a domain but no default is listed with
    // an empty value, and one with a default but no domain with an empty domain name.
    if (!domain && value.vt == VT_EMPTY) continue;
    const auto info = createOrThrow<ISubtypeFieldInfo>(CLSID_SubtypeFieldInfo);
    check(info->put_FieldName(name));
    if (domain) check(info->put_DomainName(ask(*domain, &IDomain::get_Name)));
    check(info->put_DefaultValue(&value));
    check(infos->Add(info.get()));
  }
  return infos;
}

void fillPart(IDataElementSubtypes& element, IDataset& dataset) {
  const auto described = createOrThrow<IArray>(CLSID_Array);
  if (const auto subtypes = query<IClassSubtypes>(&dataset)) {
    // The enumeration is read whether or not the class has subtypes. If it has none, an entry that
    // is listed still gives its code and its fields' domains and defaults, but its name and the
    // default code are left out.
    const bool hasSubtypes = ask(*subtypes, &IClassSubtypes::get_HasSubtype) != 0;
    const auto fields = ask(*queryOrThrow<IClass>(&dataset), &IClass::get_Fields);
    const auto listed = query<IEnumSubtype>(ask(*subtypes, &IClassSubtypes::get_Subtypes));
    int32_t code = 0;
    // `Next` writes the code and the name together, so both belong to the same subtype within the
    // loop.
    for (BString name; listed && fetched(listed->Next(&code, name.out()));) {
      const auto subtype = createOrThrow<ISubtypeDescription>(CLSID_SubtypeDescription);
      check(subtype->put_SubtypeCode(code));
      if (hasSubtypes) check(subtype->put_SubtypeName(name));
      check(queryOrThrow<ISubtypeFieldInfos>(subtype)->putref_FieldInfos(
          subtypeFieldsOf(*subtypes, *fields, code).get()));
      check(described->Add(subtype.get()));
    }
    check(element.put_SubtypeFieldName(ask(*subtypes, &IClassSubtypes::get_SubtypeFieldName)));
    if (hasSubtypes) check(element.put_DefaultSubtypeCode(ask(*subtypes, &IClassSubtypes::get_DefaultSubtypeCode)));
  }
  // The array is put even if the class knows no subtypes, so a reader finds an empty list and not
  // null.
  check(element.putref_Subtypes(described.get()));
}

void fillPart(IFeatureClassElement& element, IDataset& dataset) {
  const auto featureClass = queryOrThrow<IFeatureClass>(&dataset);
  check(element.put_ShapeType(ask(*featureClass, &IFeatureClass::get_ShapeType)));
  check(element.put_FeatureType(ask(*featureClass, &IFeatureClass::get_FeatureType)));
  check(element.put_ShapeFieldName(ask(*featureClass, &IFeatureClass::get_ShapeFieldName)));
}

void fillPart(IMeasuredElement& element, IDataset& dataset) {
  const auto featureClass = queryOrThrow<IFeatureClass>(&dataset);
  // Either field can be missing, and then its name isn't put.
  if (const auto area = ask(*featureClass, &IFeatureClass::get_AreaField))
    check(element.put_AreaFieldName(ask(*area, &IField::get_Name)));
  if (const auto length = ask(*featureClass, &IFeatureClass::get_LengthField))
    check(element.put_LengthFieldName(ask(*length, &IField::get_Name)));
}

void fillPart(IDatasetElement& element, IDataset& dataset) {
  if (const auto registration = query<IDatasetRegistration>(&dataset))
    check(element.put_DatasetID(ask(*registration, &IDatasetRegistration::get_RegistrationID)));
}

void fillPart(IGeoDatasetElement& element, IDataset& dataset) {
  const auto placed = query<IGeoDataset>(&dataset);
  // Plain tables have neither extent nor spatial reference, and aren't an error.
  if (!placed) return;
  // Both objects are copied, as the dataset may go on changing its own.
  check(element.putref_Extent(deepCopyOf(ask(*placed, &IGeoDataset::get_Extent)).get()));
  check(element.putref_SpatialReference(deepCopyOf(ask(*placed, &IGeoDataset::get_SpatialReference)).get()));
}

// Topologies and geometric networks both list their classes through this interface, so they share
// the function. Only the names are kept, in the order of the container.
Ref<IStringArray> classNamesIn(IDataset& group) {
  const auto names = createOrThrow<IStringArray>(CLSID_StringArray);
  const auto classes = queryOrThrow<IFeatureClassContainer>(&group);
  for (int32_t i = 0, count = ask(*classes, &IFeatureClassContainer::get_ClassCount); i < count; ++i) {
    Ref<IFeatureClass> member;
    check(classes->get_Class(i, member.out()));
    check(names->Add(nameOfDataset(member.get())));
  }
  return names;
}

void fillPart(ITopologyElement& element, IDataset& dataset) {
  check(element.putref_FeatureClassNames(classNamesIn(dataset).get()));
}
void fillPart(ITopologyDefinition& element, IDataset& dataset) {
  // A topology has an ID of its own, which comes from another interface than the `DatasetID`.
  if (const auto identity = query<ITopologyIdentity>(&dataset))
    check(element.put_TopologyID(ask(*identity, &ITopologyIdentity::get_ID)));
}
void fillPart(IGeometricNetworkElement& element, IDataset& dataset) {
  check(element.putref_FeatureClassNames(classNamesIn(dataset).get()));
}
void fillPart(INetworkDefinition& element, IDataset& dataset) {
  // A network's ID is its registration ID, the same value that `DatasetID` gets.
  if (const auto registration = query<IDatasetRegistration>(&dataset))
    check(element.put_NetworkID(ask(*registration, &IDatasetRegistration::get_RegistrationID)));
}

void fillPart(IWorkspaceElement& element, IDataset& dataset) {
  // Only a workspace with a catalog has a release.
  constexpr auto release = GdbCatalogUtil::kCatalogRelease;
  // The release is the constant that `CreateReleaseInfo` writes, not one read from the workspace.
  // Without a catalog it isn't put.
  if (GdbCatalogUtil::IsCatalogSchema(query<IWorkspace>(&dataset).get()))
    check(element.SetRelease(release.major, release.minor, release.bugfix));
}

template <class... I>
void fillParts(IDataElement& element, IDataset& dataset) {
  // An interface that the element lacks comes as null and is skipped. The fold then goes on with
  // the next one, in the order of the template arguments.
  const auto fillOne = [&](const auto& part) {
    if (part) fillPart(*part, dataset);
  };
  (fillOne(query<I>(&element)), ...);
}

// --- Elements --------------------------------------------------------------------------------------

struct MakerOptions {
  explicit MakerOptions(IDataElementOptions* options) {
    // Null options leave the defaults below: all properties, but no children and no metadata.
    if (!options) return;
    withChildren = ask(*options, &IDataElementOptions::get_ExpandChildren) != 0;
    isFull = ask(*options, &IDataElementOptions::get_RetrieveFullProps) != 0;
    withMetadata = ask(*options, &IDataElementOptions::get_RetrieveMetadata) != 0;
  }
  bool withChildren = false, isFull = true, withMetadata = false;
};

// Declared ahead because it and `describeContents` call each other, one level of the tree at a
// time.
Ref<IDataElement> describeDataset(IDataset& dataset, std::u16string_view parentPath, const MakerOptions& options);

Ref<IArray> describeContents(IDataset& dataset, std::u16string_view path, const MakerOptions& options) {
  const auto children = createOrThrow<IArray>(CLSID_Array);
  // A dataset that gives no enumeration gets an empty array.
  const auto contents = ask(dataset, &IDataset::get_Subsets);
  // The path of this dataset is the parent path of its children. The options go down unchanged, so
  // expanding a workspace also expands its feature datasets.
  for (Ref<IDataset> each; contents && fetched(contents->Next(each.out()));)
    check(children->Add(describeDataset(*each, path, options).get()));
  return children;
}

Ref<IDataElement> describeDataset(IDataset& dataset, std::u16string_view parentPath, const MakerOptions& options) {
  const vornDatasetType type = ask(dataset, &IDataset::get_Type);
  const auto* found = std::ranges::find(kElementClasses, type, [](const auto& each) { return each.type; });
  // The name is read before the type is checked, so that the failure can say which dataset it was.
  const BString name = ask(dataset, &IDataset::get_Name);
  if (found == std::end(kElementClasses)) throw Failure(error::DatasetTypeUnsupported, name.str());
  // A workspace is the root whatever its name is, so its children get paths such as "\Roads". A
  // class Streets in that feature dataset then gets "\Roads\Streets".
  const std::u16string path = type == vornDTContainer ? std::u16string(GdbCatalogUtil::GetRootFolderPath())
                                                      : MerivalUtil::MakePath(parentPath, name.view());

  Ref<IDataElement> element;
  // Only a full description reads the related classes. Otherwise a relationship class takes the
  // other branch, and gets just a name, a path and the flag like the rest.
  if (type == vornDTRelationshipClass && options.isFull) {
    element = describeRelationshipClass(dataset, parentPath);
  } else {
    element = createOrThrow<IDataElement>(found->clsid);
    check(element->put_Name(name));
    check(element->put_CatalogPath(BString(path)));
    check(element->put_FullPropsRetrieved(flag(options.isFull)));
  }
  // The list names the interfaces of all kinds of elements, and each element takes those it has.
  // The relationship class built above passes through here too.
  if (options.isFull)
    fillParts<IDatasetElement, IClassElement, IDETable, IDataElementSubtypes, IFeatureClassElement, IMeasuredElement,
              IGeoDatasetElement, ITopologyElement, ITopologyDefinition, IGeometricNetworkElement, INetworkDefinition,
              IWorkspaceElement>(*element, dataset);
  // Metadata doesn't depend on `isFull`, so it can be had with a brief description as well.
  if (const auto documented = query<IMetadata>(&dataset); documented && options.withMetadata)
    if (const auto metadata = ask(*documented, &IMetadata::GetMetadata))
      check(queryOrThrow<IMetadata>(element)->SetMetadata(metadata.get()));
  // Only these two types are expanded. For the others `ChildrenExpanded` isn't put, so a reader
  // can tell children that weren't asked for from a container that is empty.
  if (options.withChildren && (type == vornDTContainer || type == vornDTFeatureDataset)) {
    check(element->putref_Children(describeContents(dataset, path, options).get()));
    check(element->put_ChildrenExpanded(VARIANT_TRUE));
  }
  return element;
}

}  // namespace

// Finds where the dataset is, then describes it and whatever the options ask for below it. The
// work is done by the functions above, which report errors by throwing.
class DataElementMaker final : public Implements<DataElementMaker, IDataElementMaker> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DataElementMaker, .name = u"DataElementMaker"};

  HRESULT CreateDataElement(IDataset* dataset, IDataElementOptions* options, IDataElement** element) noexcept override {
    return produce<IDataElementMaker>(element, [&] {
      // This is checked before the dataset is dereferenced, and inside the lambda, so that
      // `produce` can turn the failure into a result. The method itself must not throw.
      if (!dataset) throw Failure(E_POINTER);
      // The temporary path and options live until the call returns, which keeps the view of the
      // path valid through the whole recursion.
      return describeDataset(*dataset, parentPathOf(*dataset), MakerOptions(options));
    });
  }
};

}  // namespace vorn
