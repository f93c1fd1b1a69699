// The types of schema caches: the interface of each table, the descriptors, and the factory.
#include <algorithm>
#include <iterator>

#include <vorn/class_ids.h>

#include "framework/collections/enumerators.h"
#include "names/caches/schema_cache.h"

namespace vorn::caches {
namespace {

// Gives each kind of schema table a cache class and creates these classes by type number.
// CreateCache looks the type up in kDescriptors, calls the create function found there, and passes
// the descriptor and the workspace to init. The cache classes contain little logic of their own:
// they name a column or list out parameters, and SchemaCache does the work. byName, byId and byKey
// answer from one row, while cursorWhere and cursorBy produce a cursor over a selection of rows.
// Tables whose rows are looked up by name derive from NamedCache, the others directly from
// CacheFor.
template <class I>
struct CacheFor : Implements<CacheFor<I>, I, Extends<SchemaCache>> {};

// --- Tables of named objects ---------------------------------------------------------------------

template <class I>
struct NamedCache : CacheFor<I> {
  bool isNamed() const noexcept override { return true; }
  // The this-> is required because the base class depends on I, so a plain storedName would not be
  // searched for there. The caches below are not templates and can call byName and byId directly.
  HRESULT GetQualifiedName(BSTR name, BSTR* qualified) noexcept override { return this->storedName(name, qualified); }
  HRESULT GetNameByID(int32_t id, BSTR* qualified) noexcept override { return this->nameOfId(id, qualified); }
};

// Turns -1 into an empty optional and 7 into 7, so that a negative dataset id reaches cursorWhere
// as no value, not as a number. The object class and relationship class caches use this for their
// dataset column; the other caches pass the id unchanged.
std::optional<int64_t> nullIfNegative(int32_t id) noexcept {
  return id < 0 ? std::nullopt : std::optional<int64_t>(id);
}

// Sets the wanted out parameters to what they hold if no row is found.
void setToNone(int32_t* id) noexcept {
  if (id) *id = -1;
}
// The type of the pointer chooses the overload: ids become -1, an extent becomes null.
void setToNone(IPolygon** extent) noexcept {
  if (extent) *extent = nullptr;
}
// Splits a call such as setToNone(id, datasetId, extent) into three calls with one pointer each.
// For int32_t* and IPolygon** the plain overloads above are preferred to this template. A pointer
// type without an overload of its own would select the template again and recurse without end, so
// add the overload before passing such a type.
template <class... Outs>
void setToNone(Outs... outs) noexcept {
  (setToNone(outs), ...);
}

struct FeatureDatasetCache final : NamedCache<IFeatureDatasetSchemaCacheImpl> {
  // The lookups are given no column names, here or in the other caches. An out parameter is tied
  // to its value by its position and type, so the order of the arguments must not be changed on
  // its own.
  HRESULT GetIDByName(BSTR name, int32_t* id, int32_t* srid) noexcept override { return byName(name, id, srid); }
  HRESULT GetFeatureDatasetByID(int32_t id, BSTR* name, int32_t* srid) noexcept override {
    return byId(id, name, srid);
  }
};

struct ObjectClassCache final : NamedCache<IObjectClassSchemaCacheImpl> {
  HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept override {
    // A negative datasetId is passed on as no value; see nullIfNegative.
    return cursorWhere(c_fnObjectClassesDatasetID, nullIfNegative(datasetId), cursor);
  }
  HRESULT GetObjectClassByName(BSTR name, int32_t* id, BSTR* alias, BSTR* model, VARIANT* clsid,
                               VARIANT* extensionClsid, VARIANT* extensionProperties, BSTR* subtypeField,
                               int32_t* datasetId) noexcept override {
    // The wrapper gives extensionProperties a type of its own, so the lookup can treat it
    // differently from the plain VARIANT pointers beside it. GetObjectClassByID must use the same
    // wrapper, or the two lookups would differ for the same row.
    return byName(name, id, alias, model, clsid, extensionClsid, out::MayStayUnwound{extensionProperties}, subtypeField,
                  datasetId);
  }
  HRESULT GetObjectClassByID(int32_t id, BSTR* name, BSTR* alias, BSTR* model, VARIANT* clsid, VARIANT* extensionClsid,
                             VARIANT* extensionProperties, BSTR* subtypeField, int32_t* datasetId) noexcept override {
    // The list is the one of GetObjectClassByName with name in the place of id, because the id is
    // now what is searched for.
    return byId(id, name, alias, model, clsid, extensionClsid, out::MayStayUnwound{extensionProperties}, subtypeField,
                datasetId);
  }
};

// A snapshot of one relationship class. The constructor copies the name and both class ids out of
// the row and keeps no reference to the rows, so the object does not depend on them afterwards.
class RelationshipClassInfoImpl final : public Implements<RelationshipClassInfoImpl, IRelationshipClassInfoImpl> {
 public:
  static constexpr ClassInfo about{.name = u"IRelationshipClassInfoImpl"};
  RelationshipClassInfoImpl(const CachedRows& rows, uint32_t row)
      : name_(rows.qualifiedName(row)),
        origin_(rows.integer(row, rows.column(c_fnRelationshipClassesOriginClassID))),
        destination_(rows.integer(row, rows.column(c_fnRelationshipClassesDestClassID))) {}

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_OriginClassID(int32_t* id) noexcept override { return answer(id, origin_); }
  HRESULT get_DestClassID(int32_t* id) noexcept override { return answer(id, destination_); }

 private:
  const std::u16string name_;
  const int32_t origin_, destination_;
};

// The elements are counted references, so a caller can go through the infos after
// GetRelationshipClassInfos has released its own.
class RelationshipClassInfoEnumImpl final
    : public enumerators::List<RelationshipClassInfoEnumImpl, IRelationshipClassInfoEnumImpl,
                               Ref<IRelationshipClassInfoImpl>> {
 public:
  static constexpr ClassInfo about{.name = u"RelationshipClassInfoEnumImpl"};
  using List::List;
};

// Finds the relationship classes in which the class takes part on either side. set_union needs
// both selections in ascending order and keeps that order in its result. Rows {2, 5} as origin and
// {5, 9} as destination give {2, 5, 9}: row 5, which relates the class to itself, appears once.
CachedRows::Selection relationshipsOf(CachedRows& rows, int32_t classId) {
  CachedRows::Selection either;
  std::ranges::set_union(rows.select(c_fnRelationshipClassesOriginClassID, classId),
                         rows.select(c_fnRelationshipClassesDestClassID, classId), std::back_inserter(either));
  return either;
}

struct RelationshipCache final : NamedCache<IRelationshipSchemaCacheImpl> {
  HRESULT GetRelationshipClassInfos(int32_t classId, IRelationshipClassInfoEnumImpl** infos) noexcept override {
    return produce(infos, [&] {
      // The selection holds row numbers, which have a meaning only for this CachedRows object. The
      // same reference is therefore used to select, to filter and to read.
      CachedRows& rows = currentRows();
      std::vector<Ref<IRelationshipClassInfoImpl>> found;
      // Rows that fail ownsName are left out of the enumeration. GetCursorByClassID starts from
      // the same selection but applies no such test in its function, so the two can differ in what
      // they list.
      for (const uint32_t row : relationshipsOf(rows, classId))
        if (rows.ownsName(row)) found.push_back(make<RelationshipClassInfoImpl, IRelationshipClassInfoImpl>(rows, row));
      return make<RelationshipClassInfoEnumImpl, IRelationshipClassInfoEnumImpl>(std::move(found));
    });
  }
  HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnRelationshipClassesDatasetID, nullIfNegative(datasetId), cursor);
  }
  HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept override {
    // cursorWhere compares a single column. A choice that involves two columns has to be computed
    // in a function, which cursorBy calls with the rows.
    return cursorBy(cursor, [&](CachedRows& rows) { return relationshipsOf(rows, classId); });
  }
  HRESULT GetRelationshipClass(BSTR name, int32_t* id, int32_t* originClassId, int32_t* destClassId, BSTR* forwardLabel,
                               BSTR* backwardLabel, int32_t* cardinality, int32_t* notification,
                               VARIANT_BOOL* isComposite, VARIANT_BOOL* isAttributed, BSTR* originPrimaryKey,
                               BSTR* destPrimaryKey, BSTR* originForeignKey, BSTR* destForeignKey,
                               int32_t* datasetId) noexcept override {
    // The four key names go through out::IfString while the two labels are passed plain, so the
    // lookup can tell them apart although all six are BSTR pointers. When a value is added, choose
    // the wrapper as well as the position.
    return byName(name, id, originClassId, destClassId, forwardLabel, backwardLabel, cardinality, notification,
                  isComposite, isAttributed, out::IfString{originPrimaryKey}, out::IfString{destPrimaryKey},
                  out::IfString{originForeignKey}, out::IfString{destForeignKey}, datasetId);
  }
};

struct TopologyCache final : NamedCache<ITopologySchemaCacheImpl> {
  HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept override {
    // The id is passed as it is here, without nullIfNegative, so a negative id does not turn into
    // no value as it does for object classes.
    return cursorWhere(c_fnTopologiesDatasetID, datasetId, cursor);
  }
  HRESULT GetTopologyByID(int32_t id, BSTR* name, int32_t* datasetId, IPolygon** extent) noexcept override {
    // This must come before the lookup, since it would otherwise overwrite the values found. The
    // id is an input here, and name is left to byId.
    setToNone(datasetId, extent);
    return byId(id, name, datasetId, extent);
  }
  HRESULT GetTopologyByName(BSTR name, int32_t* id, int32_t* datasetId, IPolygon** extent) noexcept override {
    // In a search by name the id is a result too, so it is preset to -1 along with the others.
    setToNone(id, datasetId, extent);
    return byName(name, id, datasetId, extent);
  }
};

struct GeometricNetworksCache final : NamedCache<IGeometricNetworksSchemaCacheImpl> {
  HRESULT GetGeometricNetworkByName(BSTR name, int32_t* id, int32_t* networkType,
                                    int32_t* datasetId) noexcept override {
    // Nothing is preset in this cache, unlike in the topology cache. After a failed lookup the out
    // parameters hold whatever byName leaves in them.
    return byName(name, id, networkType, datasetId);
  }
  HRESULT GetGeometricNetworkByID(int32_t id, BSTR* name, int32_t* networkType, int32_t* datasetId) noexcept override {
    return byId(id, name, networkType, datasetId);
  }
  HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnGeomNetworksDatasetID, datasetId, cursor);
  }
};

struct NetworkDatasetCache final : NamedCache<INetworkDatasetSchemaCacheImpl> {
  HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnNetDatasetsDatasetID, datasetId, cursor);
  }
  HRESULT GetNetworkDatasetByID(int32_t id, BSTR* name, int32_t* datasetId,
                                INetworkDatasetDefinition** definition) noexcept override {
    // The definition is not preset: setToNone has no overload for its type, and byId alone decides
    // what it holds.
    setToNone(datasetId);
    return byId(id, name, datasetId, definition);
  }
  HRESULT GetNetworkDatasetByName(BSTR name, int32_t* id, int32_t* datasetId,
                                  INetworkDatasetDefinition** definition) noexcept override {
    setToNone(id, datasetId);
    return byName(name, id, datasetId, definition);
  }
};

struct NetworksCache final : NamedCache<INetworksSchemaCacheImpl> {
  HRESULT GetNetworkByName(BSTR name, int32_t* id, int32_t* networkType, int32_t* indexType,
                           int32_t* normalized) noexcept override {
    // The four numbers have the same type, so exchanging two of them would still compile and
    // return the wrong values.
    return byName(name, id, networkType, indexType, normalized);
  }
  HRESULT GetNetworkByID(int32_t id, BSTR* name, int32_t* networkType, int32_t* indexType,
                         int32_t* normalized) noexcept override {
    return byId(id, name, networkType, indexType, normalized);
  }
};

struct ExtensionDatasetCache final : NamedCache<IExtensionDatasetSchemaCacheImpl> {
  HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnExtensionDatasetsDatasetID, datasetId, cursor);
  }
  HRESULT GetExtensionDatasetByID(int32_t id, BSTR* name, int32_t* datasetId, IUnknown* definition) noexcept override {
    setToNone(datasetId);
    // Here definition is an object supplied by the caller, not the address of a pointer to return.
    // The wrapper marks it as the target into which the stored definition is loaded.
    return byId(id, name, datasetId, out::LoadedInto{definition});
  }
  HRESULT GetExtensionDatasetByName(BSTR name, int32_t* id, int32_t* datasetId,
                                    IUnknown* definition) noexcept override {
    // The definition object belongs to the caller and is not touched by the presetting.
    setToNone(id, datasetId);
    return byName(name, id, datasetId, out::LoadedInto{definition});
  }
};

// --- Other tables --------------------------------------------------------------------------------

struct FeatureClassCache final : CacheFor<IFeatureClassSchemaCacheImpl> {
  HRESULT GetCursorByGeomNetworkID(int32_t networkId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnFeatureClassesGeomNetworkID, networkId, cursor);
  }
  HRESULT GetFeatureClass(int32_t classId, int32_t* featureType, int32_t* geometryType, BSTR* shapeField,
                          int32_t* networkId, int32_t* graphId) noexcept override {
    // byKey is not told which column to search. That is the key in this cache's row of
    // kDescriptors, here c_fnFeatureClassesObjectClassID, so classId must be the id of an object
    // class.
    return byKey(classId, featureType, geometryType, shapeField, networkId, graphId);
  }
};

// The descriptor of this table has no key column, so the cache offers cursors but no lookup of a
// single row.
struct FieldInfoCache final : CacheFor<IFieldInfoSchemaCacheImpl> {
  HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnFieldInfoClassID, classId, cursor);
  }
  HRESULT GetCursorByDomainName(BSTR domainName, ISchemaCacheCursorImpl** cursor) noexcept override {
    // The column holds text, so the BSTR is passed as a string view and not as a number.
    return cursorWhere(c_fnFieldInfoDefaultDomainName, view(domainName), cursor);
  }
};

struct ValidationRulesCache final : CacheFor<IValidationRulesSchemaCacheImpl> {
  HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnValidationRulesClassID, classId, cursor);
  }
  HRESULT GetValidationRule(int32_t ruleId, int32_t* ruleType, int32_t* classId, int32_t* category,
                            BSTR* helpString) noexcept override {
    // The rule's own id is the key, and the class id is one of the results. The cursor above goes
    // the other way, from a class to its rules.
    return byKey(ruleId, ruleType, classId, category, helpString);
  }
};

struct RelationshipRulesCache final : CacheFor<IRelationshipRulesSchemaCacheImpl> {
  HRESULT GetRelationshipRule(int32_t ruleId, int32_t* originSubtype, int32_t* originMin, int32_t* originMax,
                              int32_t* destSubtype, int32_t* destMin, int32_t* destMax) noexcept override {
    // The subtype and the limits of the origin come before those of the destination. All six are
    // int32_t pointers, so the compiler would not notice an exchange.
    return byKey(ruleId, originSubtype, originMin, originMax, destSubtype, destMin, destMax);
  }
};

struct TopologyClassCache final : CacheFor<ITopologyClassSchemaCacheImpl> {
  HRESULT GetCursorByTopologyID(int32_t topologyId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnTopoClassesTopologyID, topologyId, cursor);
  }
  HRESULT GetTopologyClass(int32_t classId, int32_t* topologyId, double* weight, int32_t* xyRank,
                           int32_t* zRank) noexcept override {
    // The key is the class id, although the table is also searched by topology. Several classes
    // can share a topology, so that search returns a cursor.
    return byKey(classId, topologyId, weight, xyRank, zRank);
  }
};

struct TopologyRulesCache final : CacheFor<ITopologyRulesSchemaCacheImpl> {
  HRESULT GetTopologyRule(int32_t ruleId, int32_t* ruleType, int32_t* originClassId, int32_t* originSubtype,
                          VARIANT_BOOL* allOriginSubtypes, int32_t* destClassId, int32_t* destSubtype,
                          VARIANT_BOOL* allDestSubtypes, BSTR* name, BSTR* guid) noexcept override {
    // The two flags use out::IsOne, while flags such as isComposite of a relationship class are
    // passed plain. The wrapper selects a different conversion, so it must stay with these two.
    return byKey(ruleId, ruleType, originClassId, originSubtype, out::IsOne{allOriginSubtypes}, destClassId,
                 destSubtype, out::IsOne{allDestSubtypes}, name, guid);
  }
};

struct DefaultValuesCache final : CacheFor<IDefaultValuesSchemaCacheImpl> {
  HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorWhere(c_fnDefaultValuesClassID, classId, cursor);
  }
};

// Keeps the rows of a selection that also belong to the network. As set_intersection requires, the
// selection must be in ascending order, and it must come from the same rows object. A selection
// {1, 4, 6} and network rows {4, 6, 8} give {4, 6}; without a common row the result is empty.
CachedRows::Selection inNetwork(CachedRows& rows, const CachedRows::Selection& selection, int32_t networkId) {
  CachedRows::Selection both;
  std::ranges::set_intersection(selection, rows.select(c_fnNetWeightAsocsNetworkID, networkId),
                                std::back_inserter(both));
  return both;
}

struct NetWeightAssociationsCache final : CacheFor<INetWeightAssociationsSchemaCacheImpl> {
  HRESULT GetCursorByTableName(BSTR tableName, int32_t networkId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorBy(cursor, [&](CachedRows& rows) {
      // An empty table name selects nothing. The search is skipped, so rows stored with an empty
      // name are not returned for it.
      if (view(tableName).empty()) return Selection();
      return inNetwork(rows, rows.select(c_fnNetWeightAsocsTableName, view(tableName)), networkId);
    });
  }
  HRESULT GetCursorByWeightID(int32_t weightId, int32_t networkId, ISchemaCacheCursorImpl** cursor) noexcept override {
    return cursorBy(cursor, [&](CachedRows& rows) {
      // The weight alone is not enough, because the caller asks for its associations within one
      // network. The second condition is applied to the row numbers, as for table names.
      return inNetwork(rows, rows.select(c_fnNetWeightAsocsWeightID, weightId), networkId);
    });
  }
};

struct RasterCatalogsCache final : CacheFor<IRasterCatalogsSchemaCacheImpl> {
  HRESULT GetRasterCatalog(int32_t classId, BSTR* rasterField, VARIANT_BOOL* isRasterDataset) noexcept override {
    // The key is the id of the object class, since a raster catalog is found through its class.
    return byKey(classId, rasterField, isRasterDataset);
  }
};

struct AttributeRulesCache final : CacheFor<IAttributeRulesSchemaCacheImpl> {
  HRESULT GetAttributeRule(int32_t ruleId, int32_t* subtype, BSTR* fieldName, BSTR* domainName) noexcept override {
    return byKey(ruleId, subtype, fieldName, domainName);
  }
  HRESULT GetCursorByDomainName(BSTR domainName, ISchemaCacheCursorImpl** cursor) noexcept override {
    // This selects by the domain's name, whereas GetAttributeRule searches by rule id and returns
    // the name as a result.
    return cursorWhere(c_fnAttributeRulesDomainName, view(domainName), cursor);
  }
};

struct EdgeConnRulesCache final : CacheFor<IEdgeConnRulesSchemaCacheImpl> {
  HRESULT GetEdgeConnRule(int32_t ruleId, int32_t* fromClassId, int32_t* fromSubtype, int32_t* toClassId,
                          int32_t* toSubtype, VARIANT* junctions) noexcept override {
    // The from side precedes the to side. The junctions are returned as one VARIANT, not as
    // separate parameters.
    return byKey(ruleId, fromClassId, fromSubtype, toClassId, toSubtype, junctions);
  }
};

struct JnConnRulesCache final : CacheFor<IJnConnRulesSchemaCacheImpl> {
  HRESULT GetJnConnRule(int32_t ruleId, int32_t* edgeClassId, int32_t* edgeSubtype, int32_t* edgeMin, int32_t* edgeMax,
                        int32_t* junctionClassId, int32_t* junctionSubtype, int32_t* junctionMin, int32_t* junctionMax,
                        VARIANT_BOOL* isDefault) noexcept override {
    // The column of isDefault is declared optional in kDescriptors, the only one marked so there.
    // The edge values come before the junction values, with class, subtype, minimum and maximum in
    // the same order for both.
    return byKey(ruleId, edgeClassId, edgeSubtype, edgeMin, edgeMax, junctionClassId, junctionSubtype, junctionMin,
                 junctionMax, isDefault);
  }
};

struct SubtypesCache final : CacheFor<ISubtypesSchemaCacheImpl> {
  HRESULT GetSubtype(int32_t classId, int32_t* id, int32_t* code, BSTR* name) noexcept override {
    // The search uses the class id, and id is a result. A caller therefore cannot ask for a
    // subtype by its code here.
    return byKey(classId, id, code, name);
  }
};

struct DomainsCache final : CacheFor<IDomainsSchemaCacheImpl> {
  HRESULT GetDomain(int32_t domainId, BSTR* owner, BSTR* name, BSTR* description, int32_t* domainType,
                    int32_t* fieldType, int32_t* mergePolicy, int32_t* splitPolicy) noexcept override {
    // Owner and name are returned as two separate values. The cache is not a NamedCache, so it has
    // no lookup by name.
    return byKey(domainId, owner, name, description, domainType, fieldType, mergePolicy, splitPolicy);
  }
};

struct RangeDomainsCache final : CacheFor<IRangeDomainsSchemaCacheImpl> {
  HRESULT GetRangeDomain(int32_t domainId, VARIANT* minValue, VARIANT* maxValue) noexcept override {
    // The key is the id of the domain, so the number that finds a domain in DomainsCache finds its
    // limits here.
    return byKey(domainId, minValue, maxValue);
  }
};

struct CodedValueDomainsCache final : CacheFor<ICodedValueDomainsSchemaCacheImpl> {
  HRESULT GetCodedValueDomain(int32_t domainId, VARIANT* codedValues) noexcept override {
    // All coded values of a domain come in one VARIANT, found by the same domain id as in
    // DomainsCache.
    return byKey(domainId, codedValues);
  }
};

struct ReplicasCache final : CacheFor<IReplicasSchemaCacheImpl> {
  // The interface declares a GetCursor of its own, which this override answers with the base
  // class's implementation. The qualification is needed: a plain GetCursor would call this
  // function again without end.
  HRESULT GetCursor(ISchemaCacheCursorImpl** cursor) noexcept override { return SchemaCache::GetCursor(cursor); }
};

struct ReplicaDatasetsCache final : CacheFor<IReplicaDatasetsSchemaCacheImpl> {
  HRESULT GetCursorByReplicaID(int32_t replicaId, ISchemaCacheCursorImpl** cursor) noexcept override {
    // Searches for the datasets of one replica. The table has no key column in its descriptor.
    return cursorWhere(c_fnReplicaDatasetsReplicaID, replicaId, cursor);
  }
};

struct ReplicasExCache final : CacheFor<IReplicasExSchemaCacheImpl> {
  // The qualified call is needed for the same reason as in ReplicasCache. The table itself may be
  // absent, as its descriptor says.
  HRESULT GetCursor(ISchemaCacheCursorImpl** cursor) noexcept override { return SchemaCache::GetCursor(cursor); }
};

// --- Descriptors ---------------------------------------------------------------------------------

template <class Cache>
SchemaCache* newCache() {
  // Gives the cache constructors a common signature that fits into a constant table. The returned
  // object is not yet initialized and carries a reference that the caller must take over.
  return new Cache;
}

// One row for each cache type: the type, the create function, the key column for lookups of a
// single row, and a result code. Rows without a key belong to caches that offer only cursors;
// adding a byKey or byId lookup to one of those requires a key here. Later members are set by
// name, and such a row names all its members because C++ does not allow both styles in one
// initializer. A type must not occur twice, since the search stops at the first match.
constexpr CacheDescriptor kDescriptors[] = {
    {vornSCFeatureDatasets, newCache<FeatureDatasetCache>, c_fnFeatureDatasetsID, E_FAIL},
    {vornSCObjectClasses, newCache<ObjectClassCache>, c_fnObjectClassesID, E_FAIL},
    {vornSCFeatureClasses, newCache<FeatureClassCache>, c_fnFeatureClassesObjectClassID},
    {vornSCFieldInfo, newCache<FieldInfoCache>},
    {vornSCRelationshipClasses, newCache<RelationshipCache>, c_fnRelationshipClassesID, E_FAIL},
    {vornSCValidationRules, newCache<ValidationRulesCache>, c_fnValidationRulesID},
    {vornSCRelationshipRules, newCache<RelationshipRulesCache>, c_fnRelationshipRulesRuleID},
    {vornSCTopologies, newCache<TopologyCache>, c_fnTopologiesID},
    {vornSCTopologyClasses, newCache<TopologyClassCache>, c_fnTopoClassesClassID},
    {vornSCTopologyRules, newCache<TopologyRulesCache>, c_fnTopoRulesRuleID},
    {vornSCDefaultValues, newCache<DefaultValuesCache>},
    {vornSCGeometricNetworks, newCache<GeometricNetworksCache>, c_fnGeomNetworksID, E_FAIL},
    {vornSCNetWeightAssociations, newCache<NetWeightAssociationsCache>},
    {vornSCRasterCatalogs, newCache<RasterCatalogsCache>, c_fnRasterCatalogsObjectClassID},
    {vornSCAttributeRules, newCache<AttributeRulesCache>, c_fnAttributeRulesRuleID},
    {vornSCEdgeConnRules, newCache<EdgeConnRulesCache>, c_fnEdgeConnRulesRuleID},
    {.type = vornSCJnConnRules,
     .create = newCache<JnConnRulesCache>,
     .key = c_fnJnConnRulesRuleID,
     .optionalColumn = c_fnJnConnRulesIsDefault},
    {vornSCSubtypes, newCache<SubtypesCache>, c_fnSubtypesClassID},
    {vornSCDomains, newCache<DomainsCache>, c_fnDomainsID},
    {vornSCRangeDomains, newCache<RangeDomainsCache>, c_fnRangeDomainsDomainID},
    {vornSCCodedValueDomains, newCache<CodedValueDomainsCache>, c_fnCodedValueDomainsDomainID},
    {vornSCReplicas, newCache<ReplicasCache>},
    {vornSCReplicaDatasets, newCache<ReplicaDatasetsCache>},
    {.type = vornSCReplicasEx, .create = newCache<ReplicasExCache>, .isTableOptional = true},
    {vornSCNetworkDatasets, newCache<NetworkDatasetCache>, c_fnNetDatasetsID},
    {vornSCNetworks, newCache<NetworksCache>, c_fnNetworksID, E_FAIL},
    {vornSCExtensionDatasets, newCache<ExtensionDatasetCache>, c_fnExtensionDatasetsID},
};

}  // namespace
}  // namespace vorn::caches

namespace vorn {

// Creates a new cache on every successful call and remembers none of them, so sharing a cache is
// up to the caller.
class SchemaCacheFactoryImpl final : public Implements<SchemaCacheFactoryImpl, ISchemaCacheFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SchemaCacheFactoryImpl, .name = u"SchemaCacheFactoryImpl"};

  HRESULT CreateCache(IWorkspace* workspace, int32_t type, ISchemaCacheImpl** cache) noexcept override {
    if (!workspace) return E_POINTER;
    return produce(cache, [&] {
      const auto* descriptor = std::ranges::find(caches::kDescriptors, type, &caches::CacheDescriptor::type);
      // The method is noexcept, so this exception must not leave the function passed to produce,
      // which reports it as a result. An unknown type therefore gives E_FAIL.
      if (descriptor == std::end(caches::kDescriptors)) throw Failure(E_FAIL);
      // adopt takes over the reference that the new object starts with and does not add another,
      // which would keep the cache alive forever.
      auto created = Ref<caches::SchemaCache>::adopt(descriptor->create());
      // init runs when the Ref already owns the object, so the cache is released if init throws.
      // The descriptor lies in a constant table and stays valid for as long as the cache may refer
      // to it.
      created->init(*descriptor, *workspace);
      return created;
    });
  }
};

}  // namespace vorn
