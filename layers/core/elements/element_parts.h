// The parts of which the data elements consist. Each is an entry of a class's interface list.
#pragma once

#include <vorn/collections.h>
#include <vorn/data_elements.h>
#include <vorn/dataset_services.h>
#include <vorn/geometry.h>

#include "core/elements/value_object.h"
#include "platform/members.h"

namespace vorn {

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

    ValueProperties entryProperties() {
      return {{u"CatalogPath", catalogPath_},
              {u"Name", name_},
              ValueProperty(u"ChildrenExpanded", childrenExpanded_).keptApart(),
              {u"FullPropsRetrieved", fullPropsRetrieved_},
              ValueProperty(u"MetadataRetrieved", metadataRetrieved_).keptApart(),
              ValueProperty(u"Metadata", u"XmlPropertySet", metadata_).keptApart(),
              ValueProperty(u"Children", u"DataElement", children_).keptApart()};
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

    ValueProperties entryProperties() { return {{u"DatasetID", datasetId_}}; }
  };
};

struct GeoDatasetPart {
  using Interface = IGeoDatasetElement;
  template <class Self>
  struct Body : Face<Self, IGeoDatasetElement> {
    VORN_OBJECT(IEnvelope, Extent, extent_)
    VORN_OBJECT(ISpatialReference, SpatialReference, spatialReference_)

    ValueProperties entryProperties() {
      return {{u"Extent", u"Envelope", extent_}, {u"SpatialReference", u"SpatialReference", spatialReference_}};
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

    ValueProperties entryProperties() {
      return {{u"AliasName", aliasName_},
              {u"ModelName", modelName_},
              {u"CLSID", clsid_},
              {u"EXTCLSID", extensionClsid_},
              {u"ControllerMemberships", u"ControllerMembership", memberships_}};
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

    ValueProperties entryProperties() {
      return {{u"HasOID", hasOid_},
              {u"OIDFieldName", oidFieldName_},
              {u"IsInfo", isInfo_},
              {u"Fields", u"Fields", fields_},
              {u"FieldInfos", u"FieldInfo", fieldInfos_},
              {u"SubtypeFieldName", subtypeFieldName_},
              {u"DefaultSubtypeCode", defaultSubtypeCode_},
              {u"Subtypes", u"SubtypeDescription", subtypes_},
              {u"ItemUUID", itemUuid_}};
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

    ValueProperties entryProperties() {
      return {{u"FeatureType", featureType_},
              {u"ShapeType", shapeType_},
              {u"ShapeFieldName", shapeFieldName_},
              {u"AreaFieldName", areaFieldName_},
              {u"LengthFieldName", lengthFieldName_}};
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
