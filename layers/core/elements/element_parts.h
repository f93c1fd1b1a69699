// The parts of which the data elements consist. Each is an entry of a class's interface list.
#pragma once

#include <vorn/collections.h>
#include <vorn/data_elements.h>
#include <vorn/dataset_services.h>
#include <vorn/geometry.h>

#include "core/elements/value_object.h"
#include "core/schema/geometry_types.h"
#include "platform/members.h"

namespace vorn {

// What a catalog keeps apart from the definition of an item is left out of that definition, unless it is being copied.
inline bool writesContents(const DocumentPlace& place) {
  const auto isSet = [&](const char16_t* flag) {
    VARIANT_BOOL value = VARIANT_FALSE;
    return hasValue(place.xml()->GetFlag(BString(flag), &value)) && value;
  };
  return !isSet(u"DuzizidudodCatalog") || isSet(u"ForClone");
}

struct ElementPart {
  using Interface = IDataElement;
  template <class Self>
  struct Body : Face<Self, IDataElement>, Face<Self, IMetadata> {
    VORN_PROPERTY(BString, Name, name_, {})
    VORN_PROPERTY(BString, CatalogPath, catalogPath_, {})
    VORN_OBJECT(IArray, Children, children_)
    VORN_PROPERTY(VARIANT_BOOL, ChildrenExpanded, childrenExpanded_, VARIANT_FALSE)
    VORN_PROPERTY(VARIANT_BOOL, MetadataRetrieved, metadataRetrieved_, VARIANT_FALSE)
    VORN_PROPERTY(VARIANT_BOOL, FullPropsRetrieved, fullPropsRetrieved_, VARIANT_FALSE)

    HRESULT GetMetadata(IPropertySet** metadata) noexcept override { return answer(metadata, metadata_); }
    HRESULT SetMetadata(IPropertySet* metadata) noexcept override {
      metadataRetrieved_ = flag(metadata != nullptr);
      return store(metadata_, metadata);
    }
    HRESULT SynchronizeMetadata(int32_t, int32_t) noexcept override { return E_NOTIMPL; }

    static ValueProperties<Self> entryProperties() {
      const auto writes = [](const Self&, const DocumentPlace& place) { return writesContents(place); };
      using Property = ValueProperty<Self>;
      return {{u"CatalogPath", &Body::catalogPath_},
              {u"Name", &Body::name_},
              Property(u"ChildrenExpanded", &Body::childrenExpanded_).when(writes),
              {u"FullPropsRetrieved", &Body::fullPropsRetrieved_},
              Property(u"MetadataRetrieved", &Body::metadataRetrieved_).when(writes),
              Property(u"Metadata", u"XmlPropertySet", &Body::metadata_).when(writes),
              Property(u"Children", u"DataElement", &Body::children_).when(writes)};
    }

   private:
    Ref<IPropertySet> metadata_;
  };
};

// The class supplies `datasetType`.
struct DatasetPart {
  using Interface = IDatasetElement;
  template <class Self>
  struct Body : Face<Self, IDatasetElement> {
    HRESULT get_DatasetType(vornDatasetType* type) noexcept override { return answer(type, Self::datasetType); }
    VORN_PROPERTY(int32_t, DatasetID, datasetId_, -1)

    static ValueProperties<Self> entryProperties() { return {{u"DatasetID", &Body::datasetId_}}; }
  };
};

struct GeoDatasetPart {
  using Interface = IGeoDatasetElement;
  template <class Self>
  struct Body : Face<Self, IGeoDatasetElement> {
    VORN_OBJECT(IEnvelope, Extent, extent_)
    VORN_OBJECT(ISpatialReference, SpatialReference, spatialReference_)

    static ValueProperties<Self> entryProperties() {
      return {{u"Extent", u"Envelope", &Body::extent_},
              {u"SpatialReference", u"SpatialReference", &Body::spatialReference_}};
    }
  };
};

struct ClassPart {
  using Interface = IClassElement;
  template <class Self>
  struct Body : Face<Self, IClassElement> {
    VORN_PROPERTY(BString, AliasName, aliasName_, {})
    VORN_PROPERTY(BString, ModelName, modelName_, {})
    VORN_PROPERTY(Guid, CLSID, clsid_, {})
    VORN_PROPERTY(Guid, EXTCLSID, extensionClsid_, {})
    VORN_OBJECT(IArray, ControllerMemberships, memberships_)

    static ValueProperties<Self> entryProperties() {
      return {{u"AliasName", &Body::aliasName_},
              {u"ModelName", &Body::modelName_},
              {u"CLSID", &Body::clsid_},
              {u"EXTCLSID", &Body::extensionClsid_},
              {u"ControllerMemberships", u"ControllerMembership", &Body::memberships_}};
    }
  };
};

struct TablePart {
  using Interface = IDETable;
  template <class Self>
  struct Body : Face<Self, IDETable>,
                Face<Self, IDETableInfo>,
                Face<Self, IDataElementSubtypes>,
                Face<Self, IElementIdentity> {
    VORN_PROPERTY(VARIANT_BOOL, HasOID, hasOid_, VARIANT_FALSE)
    VORN_PROPERTY(BString, OIDFieldName, oidFieldName_, {})
    VORN_OBJECT(IFields, Fields, fields_)
    VORN_PROPERTY(VARIANT_BOOL, IsInfo, isInfo_, VARIANT_FALSE)
    VORN_OBJECT(IArray, FieldInfos, fieldInfos_)
    VORN_OBJECT(IArray, Subtypes, subtypes_)
    VORN_PROPERTY(BString, SubtypeFieldName, subtypeFieldName_, {})
    VORN_PROPERTY(int32_t, DefaultSubtypeCode, defaultSubtypeCode_, 0)
    VORN_PROPERTY(Guid, ItemUUID, itemUuid_, {})

    static ValueProperties<Self> entryProperties() {
      return {{u"HasOID", &Body::hasOid_},
              {u"OIDFieldName", &Body::oidFieldName_},
              {u"IsInfo", &Body::isInfo_},
              {u"Fields", u"Fields", &Body::fields_},
              {u"FieldInfos", u"FieldInfo", &Body::fieldInfos_},
              {u"SubtypeFieldName", &Body::subtypeFieldName_},
              {u"DefaultSubtypeCode", &Body::defaultSubtypeCode_},
              {u"Subtypes", u"SubtypeDescription", &Body::subtypes_},
              {u"ItemUUID", &Body::itemUuid_}};
    }
  };
};

struct FeatureClassPart {
  using Interface = IFeatureClassElement;
  template <class Self>
  struct Body : Face<Self, IFeatureClassElement>, Face<Self, IMeasuredElement> {
    VORN_PROPERTY(vornGeometryType, ShapeType, shapeType_, vornGeometryAny)  // documents omit this value
    VORN_PROPERTY(int32_t, FeatureType, featureType_, -1)
    VORN_PROPERTY(BString, ShapeFieldName, shapeFieldName_, {})
    VORN_PROPERTY(BString, AreaFieldName, areaFieldName_, {})
    VORN_PROPERTY(BString, LengthFieldName, lengthFieldName_, {})

    static ValueProperties<Self> entryProperties() {
      return {{u"FeatureType", &Body::featureType_},
              {u"ShapeType", kGeometryTypeNames, &Body::shapeType_},
              {u"ShapeFieldName", &Body::shapeFieldName_},
              {u"AreaFieldName", &Body::areaFieldName_},
              {u"LengthFieldName", &Body::lengthFieldName_}};
    }
  };
};

// The classes derive from these lists of parts.
template <class Self, class... More>
using ElementObject = ValueObject<Self, ElementPart, Also<IMetadata, IMetadata>, More...>;
template <class Self, class... More>
using DatasetElementObject = ElementObject<Self, DatasetPart, More...>;
template <class Self, class... More>
using TableElementObject = DatasetElementObject<Self, ClassPart, TablePart, Also<IDETableInfo, IDETableInfo>,
                                                Also<IDataElementSubtypes, IDataElementSubtypes>,
                                                Also<IElementIdentity, IElementIdentity>, More...>;

}  // namespace vorn
