// The tables in which a workspace describes its own. They can be read as any other table.
#pragma once

namespace vorn::storage {

inline constexpr char kSystemPrefix[] = "vorn_";

// ID is the class id. Names and columns are unique without regard to case. Version is another number
// after every change of the table's schema.
inline constexpr char kSchemaTables[] = R"sql(
CREATE TABLE vorn_ObjectClasses (
  ID INTEGER PRIMARY KEY AUTOINCREMENT, DatabaseName TEXT, Owner TEXT, Name TEXT COLLATE NOCASE UNIQUE,
  AliasName TEXT, ModelName TEXT, CLSID TEXT, EXTCLSID TEXT, EXTPROPS BLOB, SubtypeField TEXT, DatasetID INTEGER,
  Version INTEGER);
CREATE TABLE vorn_FeatureClasses (
  ObjectClassID INTEGER PRIMARY KEY, FeatureType INTEGER, GeometryType INTEGER, ShapeField TEXT,
  GeomNetworkID INTEGER, GraphID INTEGER, GeometryDef BLOB);
CREATE TABLE vorn_FieldInfo (
  ClassID INTEGER, FieldName TEXT COLLATE NOCASE, AliasName TEXT, ModelName TEXT,
  DefaultDomainName TEXT, DefaultValueString TEXT, DefaultValueNumber NUMERIC,
  IsRequired SMALLINT, IsSubtypeFixed SMALLINT, IsEditable SMALLINT, IsNullable SMALLINT,
  Position INTEGER, Type INTEGER, Length INTEGER, Precision INTEGER, Scale INTEGER,
  UNIQUE (ClassID, FieldName))
)sql";

}  // namespace vorn::storage
