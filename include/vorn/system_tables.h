// The names by which the library opens a workspace's system tables and their fields. A table may have another
// name in SQL: ask IWorkspaceTableNaming::GetSystemTableName. The schema caches (schema_caches.h) have the same fields.
//
// Ids, codes, types and flags are integers; names, labels, class ids, GUIDs and other texts are strings. In addition:
//   doubles  the default numbers, MinValue, MaxValue, and the Weight of a topology's class
//   blobs    Properties, EXTPROPS, CodedValues and Junctions
//   a date   LogDate
#pragma once

namespace vorn {

// One row for each feature dataset.
inline constexpr char16_t c_tnFeatureDatasets[] = u"GDB_FeatureDatasets";
inline constexpr char16_t c_fnFeatureDatasetsID[] = u"ID";
inline constexpr char16_t c_fnFeatureDatasetsDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnFeatureDatasetsOwner[] = u"Owner";
inline constexpr char16_t c_fnFeatureDatasetsName[] = u"Name";
inline constexpr char16_t c_fnFeatureDatasetsSRID[] = u"SRID";

// One row for each table and feature class. DatasetID is null outside a feature dataset.
inline constexpr char16_t c_tnObjectClasses[] = u"GDB_ObjectClasses";
inline constexpr char16_t c_fnObjectClassesID[] = u"ID";
inline constexpr char16_t c_fnObjectClassesDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnObjectClassesOwner[] = u"Owner";
inline constexpr char16_t c_fnObjectClassesName[] = u"Name";
inline constexpr char16_t c_fnObjectClassesAliasName[] = u"AliasName";
inline constexpr char16_t c_fnObjectClassesModelName[] = u"ModelName";
inline constexpr char16_t c_fnObjectClassesCLSID[] = u"CLSID";
inline constexpr char16_t c_fnObjectClassesEXTCLSID[] = u"EXTCLSID";
inline constexpr char16_t c_fnObjectClassesEXTPROPS[] = u"EXTPROPS";
inline constexpr char16_t c_fnObjectClassesSubtypeField[] = u"SubtypeField";
inline constexpr char16_t c_fnObjectClassesDatasetID[] = u"DatasetID";

// The additional properties of feature classes.
inline constexpr char16_t c_tnFeatureClasses[] = u"GDB_FeatureClasses";
inline constexpr char16_t c_fnFeatureClassesObjectClassID[] = u"ObjectClassID";
inline constexpr char16_t c_fnFeatureClassesFeatureType[] = u"FeatureType";
inline constexpr char16_t c_fnFeatureClassesGeometryType[] = u"GeometryType";
inline constexpr char16_t c_fnFeatureClassesShapeField[] = u"ShapeField";
inline constexpr char16_t c_fnFeatureClassesGeomNetworkID[] = u"GeomNetworkID";
inline constexpr char16_t c_fnFeatureClassesGraphID[] = u"GraphID";

// One row for each field of each class.
inline constexpr char16_t c_tnFieldInfo[] = u"GDB_FieldInfo";
inline constexpr char16_t c_fnFieldInfoClassID[] = u"ClassID";
inline constexpr char16_t c_fnFieldInfoFieldName[] = u"FieldName";
inline constexpr char16_t c_fnFieldInfoAliasName[] = u"AliasName";
inline constexpr char16_t c_fnFieldInfoModelName[] = u"ModelName";
inline constexpr char16_t c_fnFieldInfoDefaultDomainName[] = u"DefaultDomainName";
inline constexpr char16_t c_fnFieldInfoDefaultValueString[] = u"DefaultValueString";
inline constexpr char16_t c_fnFieldInfoDefaultValueNumber[] = u"DefaultValueNumber";
inline constexpr char16_t c_fnFieldInfoIsRequired[] = u"IsRequired";
inline constexpr char16_t c_fnFieldInfoIsSubtypeFixed[] = u"IsSubtypeFixed";
inline constexpr char16_t c_fnFieldInfoIsEditable[] = u"IsEditable";

// One row for each subtype of each class.
inline constexpr char16_t c_tnSubtypes[] = u"GDB_Subtypes";
inline constexpr char16_t c_fnSubtypesID[] = u"ID";
inline constexpr char16_t c_fnSubtypesClassID[] = u"ClassID";
inline constexpr char16_t c_fnSubtypesSubtypeCode[] = u"SubtypeCode";
inline constexpr char16_t c_fnSubtypesSubtypeName[] = u"SubtypeName";

// The default values that subtypes give to fields.
inline constexpr char16_t c_tnDefaultValues[] = u"GDB_DefaultValues";
inline constexpr char16_t c_fnDefaultValuesClassID[] = u"ClassID";
inline constexpr char16_t c_fnDefaultValuesFieldName[] = u"FieldName";
inline constexpr char16_t c_fnDefaultValuesSubtype[] = u"Subtype";
inline constexpr char16_t c_fnDefaultValuesDefaultString[] = u"DefaultString";
inline constexpr char16_t c_fnDefaultValuesDefaultNumber[] = u"DefaultNumber";

// One row for each domain.
inline constexpr char16_t c_tnDomains[] = u"GDB_Domains";
inline constexpr char16_t c_fnDomainsID[] = u"ID";
inline constexpr char16_t c_fnDomainsOwner[] = u"Owner";
inline constexpr char16_t c_fnDomainsDomainName[] = u"DomainName";
inline constexpr char16_t c_fnDomainsDescription[] = u"Description";
inline constexpr char16_t c_fnDomainsDomainType[] = u"DomainType";
inline constexpr char16_t c_fnDomainsFieldType[] = u"FieldType";
inline constexpr char16_t c_fnDomainsMergePolicy[] = u"MergePolicy";
inline constexpr char16_t c_fnDomainsSplitPolicy[] = u"SplitPolicy";

// The bounds of range domains.
inline constexpr char16_t c_tnRangeDomains[] = u"GDB_RangeDomains";
inline constexpr char16_t c_fnRangeDomainsDomainID[] = u"DomainID";
inline constexpr char16_t c_fnRangeDomainsMinValue[] = u"MinValue";
inline constexpr char16_t c_fnRangeDomainsMaxValue[] = u"MaxValue";

// The codes of coded value domains.
inline constexpr char16_t c_tnCodedValueDomains[] = u"GDB_CodedValueDomains";
inline constexpr char16_t c_fnCodedValueDomainsDomainID[] = u"DomainID";
inline constexpr char16_t c_fnCodedValueDomainsCodedValues[] = u"CodedValues";

// One row for each relationship class.
inline constexpr char16_t c_tnRelationshipClasses[] = u"GDB_RelationshipClasses";
inline constexpr char16_t c_fnRelationshipClassesID[] = u"ID";
inline constexpr char16_t c_fnRelationshipClassesDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnRelationshipClassesOwner[] = u"Owner";
inline constexpr char16_t c_fnRelationshipClassesName[] = u"Name";
inline constexpr char16_t c_fnRelationshipClassesOriginClassID[] = u"OriginClassID";
inline constexpr char16_t c_fnRelationshipClassesDestClassID[] = u"DestClassID";
inline constexpr char16_t c_fnRelationshipClassesForwardLabel[] = u"ForwardLabel";
inline constexpr char16_t c_fnRelationshipClassesBackwardLabel[] = u"BackwardLabel";
inline constexpr char16_t c_fnRelationshipClassesCardinality[] = u"Cardinality";
inline constexpr char16_t c_fnRelationshipClassesNotification[] = u"Notification";
inline constexpr char16_t c_fnRelationshipClassesIsComposite[] = u"IsComposite";
inline constexpr char16_t c_fnRelationshipClassesIsAttributed[] = u"IsAttributed";
inline constexpr char16_t c_fnRelationshipClassesOriginPrimaryKey[] = u"OriginPrimaryKey";
inline constexpr char16_t c_fnRelationshipClassesDestPrimaryKey[] = u"DestPrimaryKey";
inline constexpr char16_t c_fnRelationshipClassesOriginForeignKey[] = u"OriginForeignKey";
inline constexpr char16_t c_fnRelationshipClassesDestForeignKey[] = u"DestForeignKey";
inline constexpr char16_t c_fnRelationshipClassesDatasetID[] = u"DatasetID";

// One row for each validation rule of any kind.
inline constexpr char16_t c_tnValidationRules[] = u"GDB_ValidationRules";
inline constexpr char16_t c_fnValidationRulesID[] = u"ID";
inline constexpr char16_t c_fnValidationRulesRuleType[] = u"RuleType";
inline constexpr char16_t c_fnValidationRulesClassID[] = u"ClassID";
inline constexpr char16_t c_fnValidationRulesRuleCategory[] = u"RuleCategory";
inline constexpr char16_t c_fnValidationRulesHelpString[] = u"HelpString";

// The additional properties of attribute rules.
inline constexpr char16_t c_tnAttributeRules[] = u"GDB_AttributeRules";
inline constexpr char16_t c_fnAttributeRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnAttributeRulesSubtype[] = u"Subtype";
inline constexpr char16_t c_fnAttributeRulesFieldName[] = u"FieldName";
inline constexpr char16_t c_fnAttributeRulesDomainName[] = u"DomainName";

// The additional properties of relationship rules.
inline constexpr char16_t c_tnRelationshipRules[] = u"GDB_RelationshipRules";
inline constexpr char16_t c_fnRelationshipRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnRelationshipRulesOriginSubtype[] = u"OriginSubtype";
inline constexpr char16_t c_fnRelationshipRulesOriginMinCard[] = u"OriginMinCard";
inline constexpr char16_t c_fnRelationshipRulesOriginMaxCard[] = u"OriginMaxCard";
inline constexpr char16_t c_fnRelationshipRulesDestSubtype[] = u"DestSubtype";
inline constexpr char16_t c_fnRelationshipRulesDestMinCard[] = u"DestMinCard";
inline constexpr char16_t c_fnRelationshipRulesDestMaxCard[] = u"DestMaxCard";

// The additional properties of topology rules.
inline constexpr char16_t c_tnTopoRules[] = u"GDB_TopoRules";
inline constexpr char16_t c_fnTopoRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnTopoRulesOriginClassID[] = u"OriginClassID";
inline constexpr char16_t c_fnTopoRulesOriginSubtype[] = u"OriginSubtype";
inline constexpr char16_t c_fnTopoRulesAllOriginSubtypes[] = u"AllOriginSubtypes";
inline constexpr char16_t c_fnTopoRulesDestClassID[] = u"DestClassID";
inline constexpr char16_t c_fnTopoRulesDestSubtype[] = u"DestSubtype";
inline constexpr char16_t c_fnTopoRulesAllDestSubtypes[] = u"AllDestSubtypes";
inline constexpr char16_t c_fnTopoRulesTopologyRuleType[] = u"TopologyRuleType";
inline constexpr char16_t c_fnTopoRulesName[] = u"Name";
inline constexpr char16_t c_fnTopoRulesGUID[] = u"GUID";

// The additional properties of edge connectivity rules.
inline constexpr char16_t c_tnEdgeConnRules[] = u"GDB_EdgeConnRules";
inline constexpr char16_t c_fnEdgeConnRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnEdgeConnRulesFromClassID[] = u"FromClassID";
inline constexpr char16_t c_fnEdgeConnRulesFromSubtype[] = u"FromSubtype";
inline constexpr char16_t c_fnEdgeConnRulesToClassID[] = u"ToClassID";
inline constexpr char16_t c_fnEdgeConnRulesToSubtype[] = u"ToSubtype";
inline constexpr char16_t c_fnEdgeConnRulesJunctions[] = u"Junctions";

// The additional properties of junction connectivity rules.
inline constexpr char16_t c_tnJnConnRules[] = u"GDB_JnConnRules";
inline constexpr char16_t c_fnJnConnRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnJnConnRulesEdgeClassID[] = u"EdgeClassID";
inline constexpr char16_t c_fnJnConnRulesEdgeSubtype[] = u"EdgeSubtype";
inline constexpr char16_t c_fnJnConnRulesEdgeMinCard[] = u"EdgeMinCard";
inline constexpr char16_t c_fnJnConnRulesEdgeMaxCard[] = u"EdgeMaxCard";
inline constexpr char16_t c_fnJnConnRulesJunctionClassID[] = u"JunctionClassID";
inline constexpr char16_t c_fnJnConnRulesJunctionSubtype[] = u"JunctionSubtype";
inline constexpr char16_t c_fnJnConnRulesJunctionMinCard[] = u"JunctionMinCard";
inline constexpr char16_t c_fnJnConnRulesJunctionMaxCard[] = u"JunctionMaxCard";
inline constexpr char16_t c_fnJnConnRulesIsDefault[] = u"IsDefault";

// One row for each topology.
inline constexpr char16_t c_tnTopologies[] = u"GDB_Topologies";
inline constexpr char16_t c_fnTopologiesID[] = u"ID";
inline constexpr char16_t c_fnTopologiesDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnTopologiesOwner[] = u"Owner";
inline constexpr char16_t c_fnTopologiesName[] = u"Name";
inline constexpr char16_t c_fnTopologiesDatasetID[] = u"DatasetID";
inline constexpr char16_t c_fnTopologiesProperties[] = u"Properties";

// The feature classes that take part in topologies.
inline constexpr char16_t c_tnTopoClasses[] = u"GDB_TopoClasses";
inline constexpr char16_t c_fnTopoClassesClassID[] = u"ClassID";
inline constexpr char16_t c_fnTopoClassesTopologyID[] = u"TopologyID";
inline constexpr char16_t c_fnTopoClassesWeight[] = u"Weight";
inline constexpr char16_t c_fnTopoClassesXYRank[] = u"XYRank";
inline constexpr char16_t c_fnTopoClassesZRank[] = u"ZRank";

// One row for each geometric network.
inline constexpr char16_t c_tnGeomNetworks[] = u"GDB_GeomNetworks";
inline constexpr char16_t c_fnGeomNetworksID[] = u"ID";
inline constexpr char16_t c_fnGeomNetworksDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnGeomNetworksOwner[] = u"Owner";
inline constexpr char16_t c_fnGeomNetworksName[] = u"Name";
inline constexpr char16_t c_fnGeomNetworksNetworkType[] = u"NetworkType";
inline constexpr char16_t c_fnGeomNetworksDatasetID[] = u"DatasetID";

// One row for each logical network.
inline constexpr char16_t c_tnNetworks[] = u"GDB_Networks";
inline constexpr char16_t c_fnNetworksID[] = u"ID";
inline constexpr char16_t c_fnNetworksDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnNetworksOwner[] = u"Owner";
inline constexpr char16_t c_fnNetworksName[] = u"Name";
inline constexpr char16_t c_fnNetworksNetworkType[] = u"NetworkType";
inline constexpr char16_t c_fnNetworksIndexType[] = u"IndexType";
inline constexpr char16_t c_fnNetworksNormalized[] = u"Normalized";

// The fields that supply the weights of networks.
inline constexpr char16_t c_tnNetWeightAsocs[] = u"GDB_NetWeightAsocs";
inline constexpr char16_t c_fnNetWeightAsocsNetworkID[] = u"NetworkID";
inline constexpr char16_t c_fnNetWeightAsocsWeightID[] = u"WeightID";
inline constexpr char16_t c_fnNetWeightAsocsTableName[] = u"TableName";
inline constexpr char16_t c_fnNetWeightAsocsFieldName[] = u"FieldName";

// One row for each network dataset.
inline constexpr char16_t c_tnNetDatasets[] = u"GDB_NetDatasets";
inline constexpr char16_t c_fnNetDatasetsID[] = u"ID";
inline constexpr char16_t c_fnNetDatasetsDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnNetDatasetsOwner[] = u"Owner";
inline constexpr char16_t c_fnNetDatasetsName[] = u"Name";
inline constexpr char16_t c_fnNetDatasetsDatasetID[] = u"DatasetID";
inline constexpr char16_t c_fnNetDatasetsProperties[] = u"Properties";

// One row for each dataset that a workspace extension owns.
inline constexpr char16_t c_tnExtensionDatasets[] = u"GDB_ExtensionDatasets";
inline constexpr char16_t c_fnExtensionDatasetsID[] = u"ID";
inline constexpr char16_t c_fnExtensionDatasetsDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnExtensionDatasetsOwner[] = u"Owner";
inline constexpr char16_t c_fnExtensionDatasetsName[] = u"Name";
inline constexpr char16_t c_fnExtensionDatasetsDatasetType[] = u"DatasetType";
inline constexpr char16_t c_fnExtensionDatasetsDatasetID[] = u"DatasetID";
inline constexpr char16_t c_fnExtensionDatasetsProperties[] = u"Properties";

// The additional properties of raster catalogs.
inline constexpr char16_t c_tnRasterCatalogs[] = u"GDB_RasterCatalogs";
inline constexpr char16_t c_fnRasterCatalogsObjectClassID[] = u"ObjectClassID";
inline constexpr char16_t c_fnRasterCatalogsRasterField[] = u"RasterField";
inline constexpr char16_t c_fnRasterCatalogsIsRasterDataset[] = u"IsRasterDataset";

// One row for each replica.
inline constexpr char16_t c_tnReplicas[] = u"GDB_Replicas";
inline constexpr char16_t c_fnReplicasID[] = u"ID";
inline constexpr char16_t c_fnReplicasName[] = u"Name";

// The additional properties of replicas.
inline constexpr char16_t c_tnReplicasEx[] = u"GDB_ReplicasEx";
inline constexpr char16_t c_fnReplicasExID[] = u"ID";
inline constexpr char16_t c_fnReplicasExReplicaID[] = u"ReplicaID";
inline constexpr char16_t c_fnReplicasExProperties[] = u"Properties";

// The datasets that take part in replicas.
inline constexpr char16_t c_tnReplicaDatasets[] = u"GDB_ReplicaDatasets";
inline constexpr char16_t c_fnReplicaDatasetsID[] = u"ID";
inline constexpr char16_t c_fnReplicaDatasetsReplicaID[] = u"ReplicaID";
inline constexpr char16_t c_fnReplicaDatasetsDatasetType[] = u"DatasetType";
inline constexpr char16_t c_fnReplicaDatasetsDatasetID[] = u"DatasetID";
inline constexpr char16_t c_fnReplicaDatasetsParentOwner[] = u"ParentOwner";
inline constexpr char16_t c_fnReplicaDatasetsParentDB[] = u"ParentDB";

// One row for each event of each replica.
inline constexpr char16_t c_tnReplicaLog[] = u"GDB_ReplicaLog";
inline constexpr char16_t c_fnReplicaLogID[] = u"ID";
inline constexpr char16_t c_fnReplicaLogReplicaID[] = u"ReplicaID";
inline constexpr char16_t c_fnReplicaLogEvent[] = u"Event";
inline constexpr char16_t c_fnReplicaLogErrorCode[] = u"ErrorCode";
inline constexpr char16_t c_fnReplicaLogDate[] = u"LogDate";
inline constexpr char16_t c_fnReplicaLogSourceBeginGen[] = u"SourceBeginGen";
inline constexpr char16_t c_fnReplicaLogSourceEndGen[] = u"SourceEndGen";
inline constexpr char16_t c_fnReplicaLogTargetGen[] = u"TargetGen";

// The rows that synchronizing a replica has changed.
inline constexpr char16_t c_tnReplicaChanges[] = u"GDB_ReplicaChanges";
inline constexpr char16_t c_fnReplicaChangesOID[] = u"ObjectID";
inline constexpr char16_t c_fnReplicaChangesState[] = u"State";

// The metadata of datasets. Properties holds a property set in its stream form.
inline constexpr char16_t c_tnUserMetadata[] = u"GDB_UserMetadata";
inline constexpr char16_t c_fnUserMetadataID[] = u"ID";
inline constexpr char16_t c_fnUserMetadataDatabaseName[] = u"DatabaseName";
inline constexpr char16_t c_fnUserMetadataOwner[] = u"Owner";
inline constexpr char16_t c_fnUserMetadataName[] = u"Name";
inline constexpr char16_t c_fnUserMetadataDatasetType[] = u"DatasetType";
inline constexpr char16_t c_fnUserMetadataProperties[] = u"Properties";

// One row, with the release of a workspace that has no catalog.
inline constexpr char16_t c_tnRelease[] = u"GDB_Release";
inline constexpr char16_t c_fnReleaseMajor[] = u"Major";
inline constexpr char16_t c_fnReleaseMinor[] = u"Minor";
inline constexpr char16_t c_fnReleaseBugfix[] = u"Bugfix";

// An optional field of any table, which holds the validation status of each row.
inline constexpr char16_t c_fnValidationStatus[] = u"ValidationStatus";

}  // namespace vorn
