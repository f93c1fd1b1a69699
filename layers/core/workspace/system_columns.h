// The columns of the system tables. The storage layer creates the tables from these lists, and the schema caches
// read them by the same lists. A cache returns a row's values in the order given here.
#pragma once

#include <cstdint>

#include <vorn/system_tables.h>

namespace vorn::system_columns {

// The enumeration is unscoped so that the lists below can write Key or Text without a prefix.
enum Type : uint8_t {
  Integer,
  BigInteger,  // such as the ObjectID of a client's row
  Optional,    // an integer for which null means "none"; the caches return that as -1
  Key,         // the row's ObjectID, which is never reused
  ClassKey,    // the row's ObjectID, which is the id of the class that the row describes
  Flag,
  Number,
  Text,
  Name,  // a string that SQL compares without regard to case
  Date,
  Blob,
};

// An entry with only a name is an Integer: {c_fnFeatureClassesFeatureType} relies on this default.
// A column in which null means "none" must say Optional, or the caches are not told to return -1
// for it.
struct Column {
  const char16_t* name;
  Type type = Integer;
};

// The place in a list is the index into a cached row: here the name is 3 and the SRID is 4. A
// column inserted before them would shift both.
inline constexpr Column kFeatureDatasets[] = {{c_fnFeatureDatasetsID, Key},
                                              {c_fnFeatureDatasetsDatabaseName, Text},
                                              {c_fnFeatureDatasetsOwner, Text},
                                              {c_fnFeatureDatasetsName, Name},
                                              {c_fnFeatureDatasetsSRID, Optional}};
// The dataset id, at index 10, is null for a class outside any dataset. SchemaRow::number gives 0
// for that null in a queried row, but -1 in a cached row, where the cache has already replaced it.
inline constexpr Column kObjectClasses[] = {{c_fnObjectClassesID, Key},
                                            {c_fnObjectClassesDatabaseName, Text},
                                            {c_fnObjectClassesOwner, Text},
                                            {c_fnObjectClassesName, Name},
                                            {c_fnObjectClassesAliasName, Text},
                                            {c_fnObjectClassesModelName, Text},
                                            {c_fnObjectClassesCLSID, Text},
                                            {c_fnObjectClassesEXTCLSID, Text},
                                            {c_fnObjectClassesEXTPROPS, Blob},
                                            {c_fnObjectClassesSubtypeField, Text},
                                            {c_fnObjectClassesDatasetID, Optional}};
// These rows extend those of kObjectClasses and have no id of their own: the ClassKey is the
// class's id. Both network columns are Optional, since a class need not belong to a network.
inline constexpr Column kFeatureClasses[] = {{c_fnFeatureClassesObjectClassID, ClassKey},
                                             {c_fnFeatureClassesFeatureType},
                                             {c_fnFeatureClassesGeometryType},
                                             {c_fnFeatureClassesShapeField, Text},
                                             {c_fnFeatureClassesGeomNetworkID, Optional},
                                             {c_fnFeatureClassesGraphID, Optional}};
// No column is a Key: a row is found by its class id and field name. The default value has two
// columns, one for text and one for numbers.
inline constexpr Column kFieldInfo[] = {{c_fnFieldInfoClassID},
                                        {c_fnFieldInfoFieldName, Name},
                                        {c_fnFieldInfoAliasName, Text},
                                        {c_fnFieldInfoModelName, Text},
                                        {c_fnFieldInfoDefaultDomainName, Text},
                                        {c_fnFieldInfoDefaultValueString, Text},
                                        {c_fnFieldInfoDefaultValueNumber, Number},
                                        {c_fnFieldInfoIsRequired, Flag},
                                        {c_fnFieldInfoIsSubtypeFixed, Flag},
                                        {c_fnFieldInfoIsEditable, Flag}};
// The id belongs to the row, while the subtype code is a separate value that goes with the class
// id. The two must not be exchanged.
inline constexpr Column kSubtypes[] = {
    {c_fnSubtypesID, Key}, {c_fnSubtypesClassID}, {c_fnSubtypesSubtypeCode}, {c_fnSubtypesSubtypeName, Text}};
// Adds the subtype to what kFieldInfo uses to find a field, so one field can have a default for
// each subtype. The value is again split into text and number.
inline constexpr Column kDefaultValues[] = {{c_fnDefaultValuesClassID},
                                            {c_fnDefaultValuesFieldName, Name},
                                            {c_fnDefaultValuesSubtype},
                                            {c_fnDefaultValuesDefaultString, Text},
                                            {c_fnDefaultValuesDefaultNumber, Number}};
// The two lists that follow refer to a domain by this id, but kFieldInfo and kAttributeRules refer
// to it by name. A renamed domain therefore concerns those tables too.
inline constexpr Column kDomains[] = {
    {c_fnDomainsID, Key},    {c_fnDomainsOwner, Text}, {c_fnDomainsDomainName, Name}, {c_fnDomainsDescription, Text},
    {c_fnDomainsDomainType}, {c_fnDomainsFieldType},   {c_fnDomainsMergePolicy},      {c_fnDomainsSplitPolicy}};
// Both limits are Numbers whatever the field type is; that type is in kDomains.
inline constexpr Column kRangeDomains[] = {
    {c_fnRangeDomainsDomainID}, {c_fnRangeDomainsMinValue, Number}, {c_fnRangeDomainsMaxValue, Number}};
// The coded values share one Blob, so a WHERE clause can select the domain but not a single code.
inline constexpr Column kCodedValueDomains[] = {{c_fnCodedValueDomainsDomainID},
                                                {c_fnCodedValueDomainsCodedValues, Blob}};
// Each end has a class id and two key columns, and the keys are Text, not ids. Of the 17 columns
// only the dataset id, at index 16, is Optional, for a relationship class outside any dataset.
inline constexpr Column kRelationshipClasses[] = {{c_fnRelationshipClassesID, Key},
                                                  {c_fnRelationshipClassesDatabaseName, Text},
                                                  {c_fnRelationshipClassesOwner, Text},
                                                  {c_fnRelationshipClassesName, Name},
                                                  {c_fnRelationshipClassesOriginClassID},
                                                  {c_fnRelationshipClassesDestClassID},
                                                  {c_fnRelationshipClassesForwardLabel, Text},
                                                  {c_fnRelationshipClassesBackwardLabel, Text},
                                                  {c_fnRelationshipClassesCardinality},
                                                  {c_fnRelationshipClassesNotification},
                                                  {c_fnRelationshipClassesIsComposite, Flag},
                                                  {c_fnRelationshipClassesIsAttributed, Flag},
                                                  {c_fnRelationshipClassesOriginPrimaryKey, Text},
                                                  {c_fnRelationshipClassesDestPrimaryKey, Text},
                                                  {c_fnRelationshipClassesOriginForeignKey, Text},
                                                  {c_fnRelationshipClassesDestForeignKey, Text},
                                                  {c_fnRelationshipClassesDatasetID, Optional}};
// The only rule table with a Key. The next five lists begin with a plain integer rule id instead,
// and add what is special to their kind of rule.
inline constexpr Column kValidationRules[] = {{c_fnValidationRulesID, Key},
                                              {c_fnValidationRulesRuleType},
                                              {c_fnValidationRulesClassID},
                                              {c_fnValidationRulesRuleCategory},
                                              {c_fnValidationRulesHelpString, Text}};
// Both names are of type Name, so a search for a field or a domain ignores case here.
inline constexpr Column kAttributeRules[] = {{c_fnAttributeRulesRuleID},
                                             {c_fnAttributeRulesSubtype},
                                             {c_fnAttributeRulesFieldName, Name},
                                             {c_fnAttributeRulesDomainName, Name}};
// The origin's subtype and limits are at 1 to 3 and the destination's at 4 to 6. There is no class
// id here; kValidationRules has one for a rule.
inline constexpr Column kRelationshipRules[] = {
    {c_fnRelationshipRulesRuleID},        {c_fnRelationshipRulesOriginSubtype}, {c_fnRelationshipRulesOriginMinCard},
    {c_fnRelationshipRulesOriginMaxCard}, {c_fnRelationshipRulesDestSubtype},   {c_fnRelationshipRulesDestMinCard},
    {c_fnRelationshipRulesDestMaxCard}};
// A flag beside each subtype says whether all subtypes are meant. The subtype columns are plain
// integers, so null is not available for that.
inline constexpr Column kTopoRules[] = {
    {c_fnTopoRulesRuleID},        {c_fnTopoRulesTopologyRuleType},        {c_fnTopoRulesOriginClassID},
    {c_fnTopoRulesOriginSubtype}, {c_fnTopoRulesAllOriginSubtypes, Flag}, {c_fnTopoRulesDestClassID},
    {c_fnTopoRulesDestSubtype},   {c_fnTopoRulesAllDestSubtypes, Flag},   {c_fnTopoRulesName, Text},
    {c_fnTopoRulesGUID, Text}};
// The class and subtype of both ends are columns that SQL can test, but the junctions are together
// in one Blob that must be read and unpacked.
inline constexpr Column kEdgeConnRules[] = {{c_fnEdgeConnRulesRuleID},      {c_fnEdgeConnRulesFromClassID},
                                            {c_fnEdgeConnRulesFromSubtype}, {c_fnEdgeConnRulesToClassID},
                                            {c_fnEdgeConnRulesToSubtype},   {c_fnEdgeConnRulesJunctions, Blob}};
// The edge has indexes 1 to 4 and the junction 5 to 8, each as class, subtype, minimum and
// maximum. The flag for the default is last, at 9.
inline constexpr Column kJnConnRules[] = {{c_fnJnConnRulesRuleID},          {c_fnJnConnRulesEdgeClassID},
                                          {c_fnJnConnRulesEdgeSubtype},     {c_fnJnConnRulesEdgeMinCard},
                                          {c_fnJnConnRulesEdgeMaxCard},     {c_fnJnConnRulesJunctionClassID},
                                          {c_fnJnConnRulesJunctionSubtype}, {c_fnJnConnRulesJunctionMinCard},
                                          {c_fnJnConnRulesJunctionMaxCard}, {c_fnJnConnRulesIsDefault, Flag}};
// The columns have the same order and types as those of kNetDatasets, with the properties at index
// 5.
inline constexpr Column kTopologies[] = {
    {c_fnTopologiesID, Key},    {c_fnTopologiesDatabaseName, Text},  {c_fnTopologiesOwner, Text},
    {c_fnTopologiesName, Name}, {c_fnTopologiesDatasetID, Optional}, {c_fnTopologiesProperties, Blob}};
// Joins a class to a topology by two plain ids. The weight is a Number and may have a fraction,
// while the two ranks are integers.
inline constexpr Column kTopoClasses[] = {{c_fnTopoClassesClassID},
                                          {c_fnTopoClassesTopologyID},
                                          {c_fnTopoClassesWeight, Number},
                                          {c_fnTopoClassesXYRank},
                                          {c_fnTopoClassesZRank}};
// The network type and the dataset id are both Optional, so a -1 in a cached row means "none" at
// index 4 as well as at 5.
inline constexpr Column kGeomNetworks[] = {
    {c_fnGeomNetworksID, Key},    {c_fnGeomNetworksDatabaseName, Text},    {c_fnGeomNetworksOwner, Text},
    {c_fnGeomNetworksName, Name}, {c_fnGeomNetworksNetworkType, Optional}, {c_fnGeomNetworksDatasetID, Optional}};
// Has no dataset id, unlike kGeomNetworks. The last three columns are all Optional.
inline constexpr Column kNetworks[] = {{c_fnNetworksID, Key},
                                       {c_fnNetworksDatabaseName, Text},
                                       {c_fnNetworksOwner, Text},
                                       {c_fnNetworksName, Name},
                                       {c_fnNetworksNetworkType, Optional},
                                       {c_fnNetworksIndexType, Optional},
                                       {c_fnNetworksNormalized, Optional}};
// The table and field names are Text here, not Name as in kFieldInfo, so SQL is not told to ignore
// their case.
inline constexpr Column kNetWeightAsocs[] = {{c_fnNetWeightAsocsNetworkID},
                                             {c_fnNetWeightAsocsWeightID},
                                             {c_fnNetWeightAsocsTableName, Text},
                                             {c_fnNetWeightAsocsFieldName, Text}};
// The schema caches pair this list with c_tnExtensionDatasets, so each name here has to be a
// column of that table too.
inline constexpr Column kNetDatasets[] = {
    {c_fnNetDatasetsID, Key},    {c_fnNetDatasetsDatabaseName, Text},  {c_fnNetDatasetsOwner, Text},
    {c_fnNetDatasetsName, Name}, {c_fnNetDatasetsDatasetID, Optional}, {c_fnNetDatasetsProperties, Blob}};
// The first six columns match kNetDatasets in order and type, so indexes 0 to 5 can be read alike.
// Only this list has the dataset type, at 6.
inline constexpr Column kExtensionDatasets[] = {{c_fnExtensionDatasetsID, Key},
                                                {c_fnExtensionDatasetsDatabaseName, Text},
                                                {c_fnExtensionDatasetsOwner, Text},
                                                {c_fnExtensionDatasetsName, Name},
                                                {c_fnExtensionDatasetsDatasetID, Optional},
                                                {c_fnExtensionDatasetsProperties, Blob},
                                                {c_fnExtensionDatasetsDatasetType}};
// The class id is a plain Integer and not a ClassKey as in kFeatureClasses, so it is not the row's
// ObjectID.
inline constexpr Column kRasterCatalogs[] = {{c_fnRasterCatalogsObjectClassID},
                                             {c_fnRasterCatalogsRasterField, Text},
                                             {c_fnRasterCatalogsIsRasterDataset, Flag}};
// The cache entry for this table has an empty column list and does not use these columns.
inline constexpr Column kReplicas[] = {{c_fnReplicasID, Key}, {c_fnReplicasName, Name}};
// The row has an id of its own besides the replica's. A search for a replica must use the second
// column, not the Key.
inline constexpr Column kReplicasEx[] = {
    {c_fnReplicasExID, Key}, {c_fnReplicasExReplicaID}, {c_fnReplicasExProperties, Blob}};
// Each dataset table numbers its own rows, so a dataset id means something only together with the
// dataset type.
inline constexpr Column kReplicaDatasets[] = {
    {c_fnReplicaDatasetsID, Key},   {c_fnReplicaDatasetsReplicaID},         {c_fnReplicaDatasetsDatasetType},
    {c_fnReplicaDatasetsDatasetID}, {c_fnReplicaDatasetsParentOwner, Text}, {c_fnReplicaDatasetsParentDB, Text}};
// No schema cache covers the log, nor the tables of the three lists after it, so these are read by
// queries.
inline constexpr Column kReplicaLog[] = {{c_fnReplicaLogID, Key},      {c_fnReplicaLogReplicaID},
                                         {c_fnReplicaLogEvent},        {c_fnReplicaLogErrorCode},
                                         {c_fnReplicaLogDate, Date},   {c_fnReplicaLogSourceBeginGen},
                                         {c_fnReplicaLogSourceEndGen}, {c_fnReplicaLogTargetGen}};
// The ObjectID can need more than 32 bits. SchemaRow::number converts to a 32-bit integer, so it
// cannot return an id above 2147483647.
inline constexpr Column kReplicaChanges[] = {{c_fnReplicaChangesOID, BigInteger}, {c_fnReplicaChangesState}};
// Refers to a dataset by database, owner, name and type instead of an id.
inline constexpr Column kUserMetadata[] = {{c_fnUserMetadataID, Key},     {c_fnUserMetadataDatabaseName, Text},
                                           {c_fnUserMetadataOwner, Text}, {c_fnUserMetadataName, Name},
                                           {c_fnUserMetadataDatasetType}, {c_fnUserMetadataProperties, Blob}};
// CreateReleaseInfo inserts by position, without column names. Another order would store the minor
// number as the major one, and a fourth column would not match its three values.
inline constexpr Column kRelease[] = {{c_fnReleaseMajor}, {c_fnReleaseMinor}, {c_fnReleaseBugfix}};

}  // namespace vorn::system_columns
