// The four tables of a catalog. Their names begin with the catalog's name; these are the ones of a workspace's own
// catalog, "GDB". All GUIDs are stored with braces and in upper case.
#pragma once

#include "core/workspace/table_definition.h"

namespace vorn {

inline constexpr char16_t kWorkspaceCatalog[] = u"GDB";

// One row for each item. Properties is 1 for visible items and 0 for hidden ones.
inline constexpr char16_t c_tnCatalogItems[] = u"GDB_Items";
inline constexpr char16_t c_fnCatalogItemsObjectID[] = u"ObjectID";
inline constexpr char16_t c_fnCatalogItemsUUID[] = u"UUID";
inline constexpr char16_t c_fnCatalogItemsType[] = u"Type";
inline constexpr char16_t c_fnCatalogItemsName[] = u"Name";
inline constexpr char16_t c_fnCatalogItemsPhysicalName[] = u"PhysicalName";  // in upper case
inline constexpr char16_t c_fnCatalogItemsPath[] = u"Path";
inline constexpr char16_t c_fnCatalogItemsDatasetSubtype1[] = u"DatasetSubtype1";
inline constexpr char16_t c_fnCatalogItemsDatasetSubtype2[] = u"DatasetSubtype2";
inline constexpr char16_t c_fnCatalogItemsDatasetInfo1[] = u"DatasetInfo1";
inline constexpr char16_t c_fnCatalogItemsDatasetInfo2[] = u"DatasetInfo2";
inline constexpr char16_t c_fnCatalogItemsURL[] = u"URL";
inline constexpr char16_t c_fnCatalogItemsProperties[] = u"Properties";
inline constexpr char16_t c_fnCatalogItemsShape[] = u"Shape";
inline constexpr char16_t c_fnCatalogItemsDefinition[] = u"Definition";
inline constexpr char16_t c_fnCatalogItemsDocumentation[] = u"Documentation";
inline constexpr char16_t c_fnCatalogItemsItemInfo[] = u"ItemInfo";
inline constexpr char16_t c_fnCatalogItemsItemContingentValues[] = u"ItemContingentValues";
namespace catalog_columns {
// The large columns are last, because reading a column is slow if a large one precedes it in the row.
inline constexpr ColumnDef kItems[] = {{c_fnCatalogItemsObjectID, vornFieldTypeOID},
                                       {c_fnCatalogItemsUUID, vornFieldTypeGlobalID},
                                       {c_fnCatalogItemsType, vornFieldTypeGUID},
                                       {c_fnCatalogItemsName, vornFieldTypeString},
                                       {c_fnCatalogItemsPhysicalName, vornFieldTypeString},
                                       {c_fnCatalogItemsPath, vornFieldTypeString},
                                       {c_fnCatalogItemsDatasetSubtype1, vornFieldTypeInteger},
                                       {c_fnCatalogItemsDatasetSubtype2, vornFieldTypeInteger},
                                       {c_fnCatalogItemsDatasetInfo1, vornFieldTypeString},
                                       {c_fnCatalogItemsDatasetInfo2, vornFieldTypeString},
                                       {c_fnCatalogItemsURL, vornFieldTypeString},
                                       {c_fnCatalogItemsProperties, vornFieldTypeInteger},
                                       {c_fnCatalogItemsShape, vornFieldTypeGeometry},
                                       {c_fnCatalogItemsDefinition, vornFieldTypeXML},
                                       {c_fnCatalogItemsDocumentation, vornFieldTypeXML},
                                       {c_fnCatalogItemsItemInfo, vornFieldTypeXML},
                                       {c_fnCatalogItemsItemContingentValues, vornFieldTypeBlob}};
// Of two indexes that fit a search, SQLite takes the one that was created last. For a search by type and name, that
// must be the one of names.
inline constexpr IndexDef kItemIndexes[] = {
    {c_fnCatalogItemsUUID}, {c_fnCatalogItemsType}, {c_fnCatalogItemsPath}, {c_fnCatalogItemsPhysicalName}};
}  // namespace catalog_columns
inline constexpr TableDef s_tblCatalogItems{catalog_columns::kItems, catalog_columns::kItemIndexes};

// One row for each item type. The ObjectID, UUID and Name columns have the same names in all four tables.
inline constexpr char16_t c_tnCatalogItemTypes[] = u"GDB_ItemTypes";
inline constexpr char16_t c_fnCatalogItemTypesUUID[] = u"UUID";
inline constexpr char16_t c_fnCatalogItemTypesName[] = u"Name";
inline constexpr char16_t c_fnCatalogItemTypesParentTypeID[] = u"ParentTypeID";
namespace catalog_columns {
inline constexpr ColumnDef kItemTypes[] = {{c_fnCatalogItemsObjectID, vornFieldTypeOID},
                                           {c_fnCatalogItemTypesUUID, vornFieldTypeGUID},
                                           {c_fnCatalogItemTypesName, vornFieldTypeString},
                                           {c_fnCatalogItemTypesParentTypeID, vornFieldTypeGUID}};
inline constexpr IndexDef kTypeIndexes[] = {{c_fnCatalogItemTypesUUID}};
}  // namespace catalog_columns
inline constexpr TableDef s_tblCatalogItemTypes{catalog_columns::kItemTypes, catalog_columns::kTypeIndexes};

// One row for each relationship between two items.
inline constexpr char16_t c_tnCatalogRelationships[] = u"GDB_ItemRelationships";
inline constexpr char16_t c_fnCatalogRelationshipsUUID[] = u"UUID";
inline constexpr char16_t c_fnCatalogRelationshipsType[] = u"Type";
inline constexpr char16_t c_fnCatalogRelationshipsOriginID[] = u"OriginID";
inline constexpr char16_t c_fnCatalogRelationshipsDestID[] = u"DestID";
inline constexpr char16_t c_fnCatalogRelationshipsProperties[] = u"Properties";  // as in the items
inline constexpr char16_t c_fnCatalogRelationshipsAttributes[] = u"Attributes";
namespace catalog_columns {
inline constexpr ColumnDef kRelationships[] = {
    {c_fnCatalogItemsObjectID, vornFieldTypeOID},          {c_fnCatalogRelationshipsUUID, vornFieldTypeGlobalID},
    {c_fnCatalogRelationshipsType, vornFieldTypeGUID},     {c_fnCatalogRelationshipsOriginID, vornFieldTypeGUID},
    {c_fnCatalogRelationshipsDestID, vornFieldTypeGUID},   {c_fnCatalogRelationshipsProperties, vornFieldTypeInteger},
    {c_fnCatalogRelationshipsAttributes, vornFieldTypeXML}};
inline constexpr IndexDef kRelationshipIndexes[] = {{c_fnCatalogRelationshipsUUID},
                                                    {c_fnCatalogRelationshipsOriginID, c_fnCatalogRelationshipsDestID},
                                                    {c_fnCatalogRelationshipsDestID}};
}  // namespace catalog_columns
inline constexpr TableDef s_tblCatalogRelationships{catalog_columns::kRelationships,
                                                    catalog_columns::kRelationshipIndexes};

// One row for each relationship type.
inline constexpr char16_t c_tnCatalogRelationshipTypes[] = u"GDB_ItemRelationshipTypes";
inline constexpr char16_t c_fnCatalogRelationshipTypesUUID[] = u"UUID";
inline constexpr char16_t c_fnCatalogRelationshipTypesName[] = u"Name";
inline constexpr char16_t c_fnCatalogRelationshipTypesForwardLabel[] = u"ForwardLabel";
inline constexpr char16_t c_fnCatalogRelationshipTypesBackwardLabel[] = u"BackwardLabel";
inline constexpr char16_t c_fnCatalogRelationshipTypesOriginItemTypeID[] = u"OriginItemTypeID";
inline constexpr char16_t c_fnCatalogRelationshipTypesDestItemTypeID[] = u"DestItemTypeID";
inline constexpr char16_t c_fnCatalogRelationshipTypesIsContainment[] = u"IsContainment";
namespace catalog_columns {
inline constexpr ColumnDef kRelationshipTypes[] = {{c_fnCatalogItemsObjectID, vornFieldTypeOID},
                                                   {c_fnCatalogRelationshipTypesUUID, vornFieldTypeGUID},
                                                   {c_fnCatalogRelationshipTypesName, vornFieldTypeString},
                                                   {c_fnCatalogRelationshipTypesForwardLabel, vornFieldTypeString},
                                                   {c_fnCatalogRelationshipTypesBackwardLabel, vornFieldTypeString},
                                                   {c_fnCatalogRelationshipTypesOriginItemTypeID, vornFieldTypeGUID},
                                                   {c_fnCatalogRelationshipTypesDestItemTypeID, vornFieldTypeGUID},
                                                   {c_fnCatalogRelationshipTypesIsContainment, vornFieldTypeInteger}};
}  // namespace catalog_columns
inline constexpr TableDef s_tblCatalogRelationshipTypes{catalog_columns::kRelationshipTypes,
                                                        catalog_columns::kTypeIndexes};

}  // namespace vorn
