// The system tables, which describe the workspace's tables and domains. Clients can query them.
#pragma once

namespace vorn::storage {

inline constexpr char kSystemPrefix[] = "vorn_";

// In vorn_ObjectClasses, ID is the class id, and Version changes with every change of the table's schema. Table
// and field names are unique regardless of case.
inline constexpr char kSchemaTables[] = R"sql(
CREATE TABLE vorn_ObjectClasses (
  ID INTEGER PRIMARY KEY AUTOINCREMENT, DatabaseName TEXT, Owner TEXT, Name TEXT COLLATE NOCASE UNIQUE,
  AliasName TEXT, ModelName TEXT, CLSID TEXT, EXTCLSID TEXT, EXTPROPS BLOB, SubtypeField TEXT, DatasetID INTEGER,
  DefaultSubtype INTEGER, Version INTEGER);
CREATE TABLE vorn_FeatureClasses (
  ObjectClassID INTEGER PRIMARY KEY, FeatureType INTEGER, GeometryType INTEGER, ShapeField TEXT,
  GeomNetworkID INTEGER, GraphID INTEGER, GeometryDef BLOB);
CREATE TABLE vorn_FieldInfo (
  ClassID INTEGER, FieldName TEXT COLLATE NOCASE, AliasName TEXT, ModelName TEXT,
  DefaultDomainName TEXT, DefaultValueString TEXT, DefaultValueNumber NUMERIC,
  IsRequired SMALLINT, IsSubtypeFixed SMALLINT, IsEditable SMALLINT, IsNullable SMALLINT,
  Position INTEGER, Type INTEGER, Length INTEGER, Precision INTEGER, Scale INTEGER,
  UNIQUE (ClassID, FieldName));
CREATE TABLE vorn_Domains (
  ID INTEGER PRIMARY KEY AUTOINCREMENT, Owner TEXT, DomainName TEXT COLLATE NOCASE UNIQUE, Description TEXT,
  DomainType INTEGER, FieldType INTEGER, MergePolicy INTEGER, SplitPolicy INTEGER, Definition BLOB, Version INTEGER);
CREATE TABLE vorn_Subtypes (
  ID INTEGER PRIMARY KEY AUTOINCREMENT, ClassID INTEGER, SubtypeCode INTEGER, SubtypeName TEXT,
  UNIQUE (ClassID, SubtypeCode));
CREATE TABLE vorn_DefaultValues (
  ClassID INTEGER, FieldName TEXT COLLATE NOCASE, Subtype INTEGER, DefaultString TEXT, DefaultNumber NUMERIC,
  UNIQUE (ClassID, Subtype, FieldName));
CREATE TABLE vorn_ValidationRules (
  ID INTEGER PRIMARY KEY AUTOINCREMENT, RuleType INTEGER, ClassID INTEGER, RuleCategory INTEGER, HelpString TEXT);
CREATE TABLE vorn_AttributeRules (
  RuleID INTEGER, Subtype INTEGER, FieldName TEXT COLLATE NOCASE, DomainName TEXT COLLATE NOCASE);
CREATE INDEX vorn_RulesOfClass ON vorn_ValidationRules (ClassID);
CREATE INDEX vorn_RulesOfRule ON vorn_AttributeRules (RuleID)
)sql";

}  // namespace vorn::storage
