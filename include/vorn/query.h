// Filters and query definitions: which rows and fields a search returns, and in which form.
#pragma once

#include <string>
#include <string_view>

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct ICursor;
struct IFIDSet;
struct IFilterDefs;
struct IGeometry;
struct IPropertySet;
struct ISpatialReference;
struct IStringArray;
struct ITimeOffset;

// Selects rows and fields (CLSID_QueryFilter). A new filter matches every row and fetches every field. The setters
// do not validate SQL: mistakes are reported by the search that uses the filter.
//
// Clauses that were loaded with a filter, a query name or a query description may come from somebody else. A search
// with them fails with E_ABORT if finding the next row takes more than a minute. Those that the host sets have no such
// limit, unless it sets one (IClauseTimeLimit). A limit does not end a single long SQL function; run clauses from
// strangers in a process of their own.
struct IQueryFilter : IUnknown {
  static constexpr Guid iid{"FDFEBD93-ED75-11D0-9A95-080009EC734B"};
  virtual HRESULT get_SubFields(BSTR* fields) noexcept = 0;
  // A comma-separated list of the fields to fetch; empty or "*" means all. Fields keep their indexes, and those
  // that are not fetched read as VT_EMPTY. Include the ObjectID if the rows are to be stored or deleted.
  virtual HRESULT put_SubFields(BSTR fields) noexcept = 0;
  // Appends a name to the list, unless it is already there or the list is "*". S_FALSE for an empty name.
  virtual HRESULT AddField(BSTR name) noexcept = 0;
  virtual HRESULT get_WhereClause(BSTR* clause) noexcept = 0;
  // A SQL condition without the word WHERE, such as Species = 'QURO' AND Planted < '1970-01-01'. An empty clause
  // matches every row. Comments and semicolons are rejected.
  // - String comparisons are case-sensitive, and so is LIKE. To ignore case, write UPPER(Name) LIKE 'OAK%'.
  //   This reads every row, even if the field has an index.
  // - Stored dates include the time, so equality needs it too: Planted = '1970-01-01 00:00:00'.
  // - Dates are compared as text, so one in another form, such as '01.02.2024', finds the wrong rows without an error.
  // - Times need their seconds. A fraction of a second must not end with a zero: 07:08:09.000 is later than 07:08:09,
  //   and 07:08:09.250 is later than 07:08:09.25, because times are compared as text.
  // - GUIDs need their braces.
  // - Dates, times and GUIDs that SQL or other programs write must have the forms that IWorkspace::ExecuteSQL lists.
  // - A Single has only about seven digits, so its 0.3 differs from the 0.3 in a clause. To find it, write a range:
  //   Acidity BETWEEN 0.299999 AND 0.300001.
  // - Timestamps with a UTC offset are compared as text. For the order in time, convert them to UTC:
  //   datetime(Taken) > '2024-05-06 10:30:00'.
  // - In the names of tables and fields in a subquery, only the case of ASCII letters is ignored.
  // - There are no parameters. Double every single quote in a string that you put into a clause.
  virtual HRESULT put_WhereClause(BSTR clause) noexcept = 0;
  virtual HRESULT get_OutputSpatialReference(BSTR fieldName, ISpatialReference** reference) noexcept = 0;
  // Makes searches project the shapes to this reference; null turns that off. With a reference, `fieldName` must
  // not be empty (E_INVALIDARG). A filter holds one output reference, whatever the field name.
  virtual HRESULT putref_OutputSpatialReference(BSTR fieldName, ISpatialReference* reference) noexcept = 0;
};
struct IQueryFilter2 : IQueryFilter {
  static constexpr Guid iid{"E5B21410-17A6-11D4-9F4B-00C04F79927C"};
  // The filter only stores this number: searches do not use it.
  virtual HRESULT get_Resolution(double* resolution) noexcept = 0;
  virtual HRESULT put_Resolution(double resolution) noexcept = 0;
};
struct IQueryFilter3 : IQueryFilter2 {
  static constexpr Guid iid{"F0326ED2-17D1-4D04-A4C2-FD7B22C2836F"};
  // Makes searches convert the values of timestamp fields to this UTC offset; null turns that off.
  virtual HRESULT get_OutputTimeOffset(ITimeOffset** offset) noexcept = 0;
  virtual HRESULT putref_OutputTimeOffset(ITimeOffset* offset) noexcept = 0;
};

// Restricts a filter to the rows whose ObjectID is in the set. Null removes the restriction; an empty set matches
// no rows.
struct IQueryFilterFIDSet : IUnknown {
  static constexpr Guid iid{"4430BBBE-47B7-11D4-9F52-00C04F79927C"};
  virtual HRESULT get_FIDSet(IFIDSet** ids) noexcept = 0;
  virtual HRESULT putref_FIDSet(IFIDSet* ids) noexcept = 0;
};

// Limits the time of clauses that the host has not written itself. Implemented by filters, query definitions and query
// descriptions. A search fails with E_ABORT if finding the next row takes longer than this.
struct IClauseTimeLimit : IUnknown {
  static constexpr Guid iid{"5D0C1B4E-93F7-4A58-8E26-B1C7F04D9A63"};
  virtual HRESULT get_TimeLimit(int32_t* milliseconds) noexcept = 0;  // 0: none
  virtual HRESULT put_TimeLimit(int32_t milliseconds) noexcept = 0;
};

// More settings of the same filter object. The postfix clause follows the where clause and must begin with ORDER,
// GROUP or LIMIT, as in ORDER BY Height DESC. The prefix clause precedes the fields: DISTINCT or ALL.
//
// ORDER BY puts strings in the order of their characters' codes, so that "Łódź" follows "Zürich". CLSID_TableSort can
// sort them as the user's language does, after ITableSortImpl::put_AllowDatabaseSort(VARIANT_FALSE).
//
// While a table has pending edits, in a folder workspace or an edit session, these fail with error::NotSupported: GROUP
// BY, ORDER BY for anything but fields with numbers, strings or dates, with or without COLLATE CASE or NOCASE,
// expressions after LIMIT and OFFSET, and DISTINCT with an order by other fields, or for fields that hold objects.
struct IQueryFilterDefinition : IUnknown {
  static constexpr Guid iid{"90F3C7CA-30D5-454B-AB33-FB869991EDFE"};
  virtual HRESULT get_PostfixClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_PostfixClause(BSTR clause) noexcept = 0;
  virtual HRESULT get_FilterDefs(IFilterDefs** definitions) noexcept = 0;
  virtual HRESULT putref_FilterDefs(IFilterDefs* definitions) noexcept = 0;
};
struct IQueryFilterDefinition2 : IQueryFilterDefinition {
  static constexpr Guid iid{"45096447-06FF-4E5E-A260-9213E009AF29"};
  virtual HRESULT get_PrefixClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_PrefixClause(BSTR clause) noexcept = 0;
};
struct IQueryFilterDefinition3 : IQueryFilterDefinition2 {
  static constexpr Guid iid{"ADFE656B-A187-4CD2-ADD3-4F067F61D986"};
  // `offset` is the number of rows to skip, and `limit` the most to return. -1 means not set. In an edit session, if
  // few rows of a large table match a range such as Height > 40, ORDER BY Height finds a page of them much faster than
  // no order does, provided that the field has an index.
  virtual HRESULT GetOffsetAndLimit(int32_t* offset, int32_t* limit) noexcept = 0;
  virtual HRESULT SetOffsetAndLimit(int32_t offset, int32_t limit) noexcept = 0;
};

// Options for a host's own use. The filter only stores them.
struct IQueryFilterOptions : IUnknown {
  static constexpr Guid iid{"4A04EFE3-7383-48C4-AF08-E0A359A327CD"};
  virtual HRESULT get_Options(IPropertySet** options) noexcept = 0;
  virtual HRESULT putref_Options(IPropertySet* options) noexcept = 0;
};

struct IQueryFilterImpl : IUnknown {
  static constexpr Guid iid{"04D0FBBB-C064-4982-8DFE-CB52FA777CA4"};
  virtual HRESULT get_InternalFlag(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_InternalFlag(VARIANT_BOOL value) noexcept = 0;
};

// A condition that a where clause cannot express. The workspace translates it to SQL. This library's workspaces
// evaluate only IXMLFilterDef; a search with another definition fails with error::NotSupported.
struct IFilterDef : IUnknown {
  static constexpr Guid iid{"8B67E76A-B7F8-4CDB-ACA2-B647581BD9EA"};
};

// An XPath expression on an XML column. It matches no document that is malformed or has external or long entities.
struct IXMLFilterDef : IUnknown {
  static constexpr Guid iid{"0B308561-D65C-4256-9BF9-4363F7997F3B"};
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_Expression(BSTR* expression) noexcept = 0;
  virtual HRESULT put_Expression(BSTR expression) noexcept = 0;
};

// A field and the values that it may have. The caller implements the list of values.
struct IFilterValues : IUnknown {
  static constexpr Guid iid{"03130222-5E58-4155-A618-C40B62A7B195"};
};
struct IFieldValuesFilterDef : IUnknown {
  static constexpr Guid iid{"F2DD7058-F32E-4592-990A-D3616071470D"};
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_Values(IFilterValues** values) noexcept = 0;
  virtual HRESULT putref_Values(IFilterValues* values) noexcept = 0;
};

// A recursive common table expression. The filter only stores the strings, the number and the list; the workspace
// interprets them.
struct IRecursiveCTEFilterDef : IUnknown {
  static constexpr Guid iid{"189365FC-5E7A-11EA-BC55-0242AC130003"};
  virtual HRESULT SetList(int32_t count, IStringArray* list) noexcept = 0;
  virtual HRESULT GetList(int32_t* count, IStringArray** list) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text3(BSTR text) noexcept = 0;
  virtual HRESULT get_Text3(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text4(BSTR text) noexcept = 0;
  virtual HRESULT get_Text4(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text5(BSTR text) noexcept = 0;
  virtual HRESULT get_Text5(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text6(BSTR text) noexcept = 0;
  virtual HRESULT get_Text6(BSTR* text) noexcept = 0;
  virtual HRESULT put_Number(int32_t number) noexcept = 0;
  virtual HRESULT get_Number(int32_t* number) noexcept = 0;
};

// A query over one or more tables of a workspace, which creates it with IWorkspaceOpen::CreateQueryDefinition. The
// rules for its texts and its rows are at the top of query_definitions.h.
struct IQueryDefinition : IUnknown {
  static constexpr Guid iid{"97103D51-3A9E-11D1-8816-0000F877762D"};
  virtual HRESULT get_Tables(BSTR* tables) noexcept = 0;
  // What follows FROM in SQL, such as "Trees, Species" or "Trees LEFT JOIN Species ON Trees.Species = Species.Code".
  virtual HRESULT put_Tables(BSTR tables) noexcept = 0;
  virtual HRESULT get_SubFields(BSTR* fields) noexcept = 0;
  virtual HRESULT put_SubFields(BSTR fields) noexcept = 0;  // a comma-separated list; "*" means all
  virtual HRESULT get_WhereClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_WhereClause(BSTR clause) noexcept = 0;
  virtual HRESULT Evaluate(ICursor** cursor) noexcept = 0;  // runs the query
};
// The clauses are those of IQueryFilterDefinition2.
struct IQueryDefinition2 : IQueryDefinition {
  static constexpr Guid iid{"D825C680-72A9-4870-B71C-E3DA72A00EEE"};
  virtual HRESULT get_PrefixClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_PrefixClause(BSTR clause) noexcept = 0;
  virtual HRESULT get_PostfixClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_PostfixClause(BSTR clause) noexcept = 0;
};

// Describes a search in SQL-like form, for logs and display. The result is not meant to be executed.
struct IQueryFilterText : IUnknown {
  static constexpr Guid iid{"0EF1A662-05B4-43C4-B081-1C5214ACBFD7"};
  // The arguments describe the query that the filter is applied to. If `tables` is empty, only the conditions that
  // are not SQL are shown.
  virtual std::u16string GetDisplayText(std::u16string_view tables, std::u16string_view subFields,
                                        std::u16string_view whereClause) noexcept = 0;
  virtual std::u16string GetQueryDefDisplayText(IQueryDefinition* definition) noexcept = 0;
};

enum vornSpatialRelEnum : int32_t {
  vornSpatialRelUndefined = 0,  // no spatial condition
  vornSpatialRelIntersects = 1,
  vornSpatialRelEnvelopeIntersects = 2,
  vornSpatialRelIndexIntersects = 3,
  vornSpatialRelTouches = 4,
  vornSpatialRelOverlaps = 5,
  vornSpatialRelCrosses = 6,
  vornSpatialRelWithin = 7,    // the shape lies within the filter's geometry
  vornSpatialRelContains = 8,  // the shape contains the filter's geometry
  vornSpatialRelRelation = 9,  // matches the pattern in SpatialRelDescription
};
enum vornSearchOrder : int32_t { vornSearchOrderSpatial = 0, vornSearchOrderAttribute = 1 };

// A query filter with a spatial condition (CLSID_SpatialFilter). A row must satisfy both that condition and the
// where clause. The condition needs a geometry AND a relation: a new filter has vornSpatialRelUndefined, and
// ignores its geometry until put_SpatialRel is called.
//
// A geometry of another system is projected to that of the class, and cut at the edge of its map. So it does not find
// what the class stores beyond that edge, such as a longitude beyond 180 degrees, or an x beyond 20,037,509 metres in
// Web Mercator. In a projected class, a point exactly on the edge of the map touches a filter around it, rather than
// being within it.
//
// Longitudes do not go on across the 180th meridian: a window from 170 to -170 covers the rest of the earth, and not
// the part around Fiji. For that, use a polygon with two rings, from 170 to 180 and from -180 to -170.
//
// Searches compare exact coordinates, and ignore the XY tolerance. Since coordinates are rounded to a grid, a valve on
// a slanted pipe usually lies a little beside it, and the two do not intersect. To find the pipe, search a small area
// around the valve.
struct ISpatialFilter : IQueryFilter {
  static constexpr Guid iid{"FDFEBD94-ED75-11D0-9A95-080009EC734B"};
  virtual HRESULT get_SearchOrder(vornSearchOrder* order) noexcept = 0;
  // A performance hint. vornSearchOrderAttribute evaluates the where clause first and skips the spatial index. That is
  // much faster if an index finds few rows for the clause, and the area is large.
  virtual HRESULT put_SearchOrder(vornSearchOrder order) noexcept = 0;
  virtual HRESULT get_SpatialRel(vornSpatialRelEnum* relation) noexcept = 0;
  // The value is not checked. A number that vornSpatialRelEnum does not list matches no row.
  virtual HRESULT put_SpatialRel(vornSpatialRelEnum relation) noexcept = 0;
  virtual HRESULT get_Geometry(IGeometry** geometry) noexcept = 0;
  // Null removes the spatial condition. Searches do not modify the geometry: they project a copy if necessary. A
  // geometry without a spatial reference is assumed to be in the output reference, or else in the class's.
  // If the geometry and the class are in different systems, the result may be wrong for rows where either projection
  // breaks down: about 80 degrees or more from the meridian of a UTM zone, or for an azimuthal system such as
  // EPSG:3035, along its opposite meridian and around its antipode.
  virtual HRESULT putref_Geometry(IGeometry* geometry) noexcept = 0;
  // Like putref_Geometry. `owns` is only stored for get_FilterOwnsGeometry; the filter always holds a reference.
  virtual HRESULT SetGeometryEx(IGeometry* geometry, VARIANT_BOOL owns) noexcept = 0;
  virtual HRESULT get_FilterOwnsGeometry(VARIANT_BOOL* owns) noexcept = 0;
  virtual HRESULT get_GeometryField(BSTR* name) noexcept = 0;
  virtual HRESULT put_GeometryField(BSTR name) noexcept = 0;  // empty means the class's shape field
  virtual HRESULT get_SpatialRelDescription(BSTR* description) noexcept = 0;
  // The pattern for vornSpatialRelRelation; see IRelationalOperator::Relation.
  virtual HRESULT put_SpatialRelDescription(BSTR description) noexcept = 0;
};

}  // namespace vorn
