// A relationship class that is not stored. It keeps the names of its key fields, not their indexes, because the
// classes may gain and lose fields. A key of a joined table is kept as a field of the table that it comes from, because
// its name in the join changes with the name of that table.
#include "relationships/memory/memory_relationship_class.h"

#include <vorn/errors.h>
#include <vorn/joined_tables.h>
#include <vorn/row_pairs.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/tables/wrappers.h"
#include "framework/collections/elements.h"
#include "joins/join/field_names.h"
#include "joins/table/base_tables.h"
#include "resources/texts.h"

namespace vorn {
namespace {

// A key of a plain table is known by `name` alone. A key of a joined table also has `base`, from
// which nameOf() works out the current name. `name` is still the answer when the class is no
// longer made of the base table.
struct Key {
  std::u16string name;    // as the class spelled it when this was made
  joins::BaseField base;  // of a key of a joined table; its table is null otherwise
};

// The name is worked out at each call and not stored back into the key, so it follows a join whose
// tables are renamed or replaced. A key without a base table, or whose base table has left the
// join, gives the name that keyNamed() recorded.
std::u16string nameOf(const Key& key, const Ref<IObjectClass>& objectClass) {
  const auto table = query<ITable>(objectClass);
  // ReplaceTables puts tables of another workspace into a joined table.
  if (!key.base.table || !joins::isMadeOf(table, *key.base.table)) return key.name;
  // A negative index means that the class is still made of the base table but has no field for
  // this key at present. The answer is then the name qualified with the base table, so that the
  // property getters and makeFullName() get a name and not an error.
  const int32_t field = joins::findBaseField(table, key.base);
  return field < 0 ? joins::QualifyFieldName(key.base.table.get(), key.base.name)
                   : ask(*fieldAt(*ask(*table, &ITable::get_Fields), field), &IField::get_Name).str();
}

// Looks the field up and reads its name back from the class, so the key holds the spelling of the
// class and not that of the caller. A field that does not exist makes Init fail, before any
// settings are replaced.
Key keyNamed(IObjectClass& objectClass, BSTR name) {
  int32_t index = -1;
  // The index is tested as well as the result, so a lookup that succeeds but leaves the index
  // negative is refused before fieldAt() uses it.
  if (!hasValue(objectClass.FindField(name, &index)) || index < 0)
    throw Failure(E_FAIL, u"There is no key field named " + std::u16string(view(name)));
  Key key{.name = ask(*fieldAt(*ask(objectClass, &IClass::get_Fields), index), &IField::get_Name).str(), .base = {}};
  // The base field is found while the index is known to be right. For a class that is not a joined
  // table, the base table stays null, and nameOf() then returns the recorded name.
  if (joinedTable(&objectClass)) key.base = joins::baseFieldOf(query<ITable>(&objectClass), index);
  return key;
}

// An empty value, unlike null, means that the key was not fetched or has not been set.
void requireKeyOrNull(const KeyField& field, IRow& row) {
  // guard() turns an exception from valueIn() into a result, so a value that cannot be read ends
  // in the same E_FAIL as one that cannot be a key. Null passes without the canBeKey() test.
  Variant key;
  if (!hasValue(guard([&] { key = field.valueIn(row); })) || (key.vt != VT_NULL && !canBeKey(key)))
    throw Failure(E_FAIL);
}

// Throws if the class does not support IDataset, so makeFullName() fails as a whole and returns no
// name that lacks an end.
Ref<IName> fullNameOfEnd(const Ref<IObjectClass>& objectClass) {
  return ask(*queryOrThrow<IDataset>(objectClass), &IDataset::get_FullName);
}

// For members that refuse a call but have an output: the output is cleared first, so the caller
// does not see an old value in it. If clearing fails, that error is returned in place of `result`.
template <class T>
HRESULT clearAndReturn(T* out, HRESULT result) noexcept {
  RETURN_IF_FAILED(clearOut(out));
  return result;
}

}  // namespace

// Answers the relationship class interfaces from settings_, which Init fills. Init has to come
// before the other calls, because both classes are null until then. Properties read the settings
// directly, except for key names, which nameOf() works out again each time. Navigation passes this
// object to shared helpers that find the key fields when they are needed. An object made by the
// factory keeps that factory alive and leaves its list when it is destroyed.
class MemoryRelationshipClass final
    : public Implements<MemoryRelationshipClass, IDataset, Also<IRelationshipClass, IRelationshipClass4>,
                        Also<IRelationshipClass2, IRelationshipClass4>, Also<IRelationshipClass3, IRelationshipClass4>,
                        IRelationshipClass4, IRelationshipClassObjectIds, IMemoryRelationshipClass> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_MemoryRelationshipClass, .name = u"MemoryRelationshipClass"};

  MemoryRelationshipClass() noexcept = default;
  explicit MemoryRelationshipClass(IMemoryRelationshipClassFactoryImpl& factory) noexcept : factory_(&factory) {}
  void FinalRelease() noexcept override {
    // Takes this object off the factory's list, so that OpenEx() no longer finds a class that is
    // going away. The result is ignored because S_FALSE is normal here: a class whose Init failed
    // was never added.
    if (factory_) static_cast<void>(factory_->Unregister(this));
  }

  // Builds the settings in a local object and moves them in when both keys and both labels have
  // been read. If a key field is missing or a label cannot be kept, the settings from before the
  // call remain.
  HRESULT Init(BSTR name, IObjectClass* originClass, BSTR originKey, IObjectClass* destinationClass,
               BSTR destinationKey, BSTR forwardPathLabel, BSTR backwardPathLabel,
               vornRelCardinality cardinality) noexcept override {
    // keyNamed() takes the classes by reference, so both pointers have to be tested before they
    // are dereferenced.
    if (!originClass || !destinationClass) return E_POINTER;
    return guard([&] {
      Settings settings{.name = std::u16string(view(name)),
                        .category = formatText(text::MemoryRelationshipCategory, {}),
                        .origin = originClass,
                        .destination = destinationClass,
                        .originKey = keyNamed(*originClass, originKey),
                        .destinationKey = keyNamed(*destinationClass, destinationKey),
                        .cardinality = cardinality};
      check(keep(settings.forwardLabel, forwardPathLabel));
      check(keep(settings.backwardLabel, backwardPathLabel));
      settings_ = std::move(settings);
      if (cardinality == vornRelCardinalityManyToMany)
        throw Failure(E_FAIL, u"A relationship class in memory cannot be many-to-many.");
    });
  }

  // --- IDataset ------------------------------------------------------------------------------------

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, settings_.name); }
  HRESULT get_FullName(IName** name) noexcept override {
    // The output is cleared before the name is built, so the caller holds no old pointer if
    // makeFullName() throws.
    RETURN_IF_FAILED(clearOut(name));
    return withoutReason(produce(name, [&] { return makeFullName(); }));
  }
  // The browse name is the dataset name itself. Rename() therefore changes both, and
  // put_BrowseName() refuses to set one without the other.
  HRESULT get_BrowseName(BSTR* name) noexcept override { return get_Name(name); }
  HRESULT put_BrowseName(BSTR) noexcept override { return E_FAIL; }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTRelationshipClass); }
  HRESULT get_Category(BSTR* category) noexcept override { return answer(category, settings_.category); }
  // The result is that of clearing the output, so a successful call gives no enumerator. Callers
  // have to test the pointer as well as the result. The same holds for get_Workspace().
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override { return clearOut(subsets); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return clearOut(workspace); }
  HRESULT get_PropertySet(IPropertySet** properties) noexcept override { return clearAndReturn(properties, E_NOTIMPL); }
  HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Copy(BSTR, IWorkspace*, IDataset** copy) noexcept override { return clearAndReturn(copy, E_FAIL); }
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }
  HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, true); }
  // Changes only the name in memory. The factory compares names through get_Name(), so after a
  // rename this object matches requests for the new name and no longer those for the old one.
  HRESULT Rename(BSTR name) noexcept override { return keep(settings_.name, name); }

  // --- Properties ----------------------------------------------------------------------------------

  HRESULT get_OriginPrimaryKey(BSTR* name) noexcept override {
    return produce(name, [&] { return nameOf(settings_.originKey, settings_.origin); });
  }
  // Init refuses many-to-many, so two keys are enough to relate the rows: the primary key of the
  // origin class and the foreign key in the destination class. This property and
  // get_DestinationForeignKey() have no field to name and are empty.
  HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept override { return answer(name, u""); }
  // The foreign key that refers to the origin is a field of the destination class. That is why
  // this reads destinationKey and looks it up in the destination.
  HRESULT get_OriginForeignKey(BSTR* name) noexcept override {
    return produce(name, [&] { return nameOf(settings_.destinationKey, settings_.destination); });
  }
  HRESULT get_DestinationForeignKey(BSTR* name) noexcept override { return answer(name, u""); }
  HRESULT get_RelationshipClassID(int32_t* id) noexcept override { return answer(id, -1); }
  HRESULT get_OriginClass(IObjectClass** origin) noexcept override { return answer(origin, settings_.origin); }
  HRESULT get_DestinationClass(IObjectClass** destination) noexcept override {
    return answer(destination, settings_.destination);
  }
  HRESULT get_ForwardPathLabel(BSTR* label) noexcept override { return answer(label, settings_.forwardLabel); }
  HRESULT get_BackwardPathLabel(BSTR* label) noexcept override { return answer(label, settings_.backwardLabel); }
  HRESULT get_Cardinality(int32_t* cardinality) noexcept override { return answer(cardinality, settings_.cardinality); }
  HRESULT get_Notification(int32_t* notification) noexcept override {
    return answer(notification, vornRelNotificationNone);
  }
  HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept override { return answer(attributed, false); }
  HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept override { return answer(composite, false); }
  HRESULT get_RelatesAttachments(VARIANT_BOOL* relates) noexcept override { return answer(relates, false); }

  // --- Navigation ----------------------------------------------------------------------------------

  HRESULT GetObjectsRelatedToObject(IObject* object, ISet** related) noexcept override {
    if (!object) return E_INVALIDARG;
    return produce(related, [&] {
      // The row may belong to either end, so its role decides which key field is checked. The
      // check comes before the query, so a row that was read without its key gives E_FAIL.
      // GetObjectsRelatedToObjectSet() does not make this check itself.
      requireKeyOrNull(keyFieldAt(*this, roleOfRow(*this, object)), *object);
      const Ref<IUnknown> objects[] = {object};
      return rowsRelatedTo(*this, objects);
    });
  }
  HRESULT GetObjectsRelatedToObjectSet(ISet* objects, ISet** related) noexcept override {
    if (!objects) return E_INVALIDARG;
    return produce(related, [&] { return rowsRelatedTo(*this, elementsOf(*objects)); });
  }
  HRESULT EnumRelatedPairs(ISet* sources, IRelClassEnumRowPairs** pairs) noexcept override {
    return EnumRelatedPairsEx(sources, nullptr, VARIANT_TRUE, pairs);
  }
  HRESULT EnumRelatedPairsEx(ISet* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                             IRelClassEnumRowPairs** pairs) noexcept override {
    return enumeratePairs(&PairFactory::CreateFromSet, sources, filter, allRelated, pairs);
  }
  HRESULT EnumRelatedPairsEx2(IArray* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                              IRelClassEnumRowPairs** pairs) noexcept override {
    return enumeratePairs(&PairFactory::CreateFromArray, sources, filter, allRelated, pairs);
  }
  HRESULT QueryRelatedUsingObjectIDs(IFIDSet* objectIds, vornRelRole role, BSTR subFields, VARIANT_BOOL recycling,
                                     ICursor** related) noexcept override {
    return MerivalUtil::QueryRelatedUsingObjectIDs(this, objectIds, role, subFields, recycling, related);
  }

  // --- What only a stored class supports -----------------------------------------------------------

  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override { return clearAndReturn(dataset, E_NOTIMPL); }
  HRESULT CreateRelationship(IObject*, IObject*, IRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRelationship(IObject*, IObject*, IRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRelationship(IObject*, IObject*) noexcept override { return E_NOTIMPL; }
  HRESULT GetRelationshipsForObject(IObject*, IEnumRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRelationshipsForObject(IObject*) noexcept override { return E_NOTIMPL; }
  HRESULT GetRelationshipsForObjectSet(ISet*, IEnumRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRelationshipsForObjectSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT get_RelationshipRules(IEnumRule** rules) noexcept override { return clearAndReturn(rules, E_NOTIMPL); }
  HRESULT AddRule(IRule*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRule(IRule*) noexcept override { return E_NOTIMPL; }
  // The null test comes first, so E_POINTER tells of a wrong call and NotSupported of a feature
  // that this class does not have.
  HRESULT get_SplitPolicy(int32_t* policy) noexcept override { return policy ? error::NotSupported : E_POINTER; }
  HRESULT put_SplitPolicy(int32_t) noexcept override { return error::NotSupported; }

 private:
  using PairFactory = ISimpleRelationshipClassEnumRowPairsFactoryImpl;

  // Shared by the set and array forms. `createFrom` is the member of PairFactory that takes the
  // type of `sources`, so the two have to be passed as a matching pair. The key fields are looked
  // up at each call, because an index kept from earlier could point to another field after the
  // classes gain or lose one.
  HRESULT enumeratePairs(auto createFrom, auto* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                         IRelClassEnumRowPairs** pairs) noexcept {
    if (!sources) return E_INVALIDARG;
    RETURN_IF_FAILED(clearOut(pairs));
    return guard([&] {
      Ref<PairFactory> factory;
      check(create(CLSID_SimpleRelationshipClassEnumRowPairsFactoryImpl, factory));
      // Unary * binds more tightly than .*, so this dereferences the factory and then selects the
      // member. The parentheses are needed because the call would otherwise bind to `createFrom`
      // first. The result of the call becomes the result of guard().
      return (*factory.*createFrom)(this, sources, keyFieldAt(*this, vornRelRoleOrigin).index(), -1,
                                    keyFieldAt(*this, vornRelRoleDestination).index(), -1, allRelated, filter, pairs);
    });
  }

  // Copies the settings into a new name object, from which an equal class can be opened later. Key
  // names are copied as text as they are now. If a table of a join is renamed afterwards, a name
  // made earlier still holds the old key name.
  Ref<IName> makeFullName() const {
    Ref<IDatasetName> name;
    check(create(CLSID_MemoryRelationshipClassName, name));
    check(name->put_Name(BString(settings_.name)));
    check(name->put_Category(BString(settings_.category)));
    check(queryOrThrow<IRelationshipClassName>(name)->put_Cardinality(settings_.cardinality));
    // The name, its cardinality and its two ends are set through different interfaces of one
    // object, so what is set through `ends` belongs to the same name that is returned below.
    const auto ends = queryOrThrow<IMemoryRelationshipClassName>(name);
    check(ends->putref_OriginClassName(fullNameOfEnd(settings_.origin).get()));
    check(ends->putref_DestinationClassName(fullNameOfEnd(settings_.destination).get()));
    check(ends->put_ForwardPathLabel(settings_.forwardLabel));
    check(ends->put_BackwardPathLabel(settings_.backwardLabel));
    check(ends->put_OriginPrimaryKey(BString(nameOf(settings_.originKey, settings_.origin))));
    // The key of the destination class is stored as the foreign key of the origin, as in
    // get_OriginForeignKey(). The name passes it back to the factory as the destination key, so
    // the two sides have to keep this pairing.
    check(ends->put_OriginForeignKey(BString(nameOf(settings_.destinationKey, settings_.destination))));
    return queryOrThrow<IName>(name);
  }

  // Kept as one struct so that Init can prepare a whole set and move it in. Each key belongs to
  // the class at the same end, and nameOf() has to be given the two together.
  struct Settings {
    std::u16string name, category;
    Ref<IObjectClass> origin, destination;
    Key originKey, destinationKey;
    BString forwardLabel, backwardLabel;  // null stays null, because the factory distinguishes it from empty
    int32_t cardinality = vornRelCardinalityOneToMany;
  } settings_;
  const Ref<IMemoryRelationshipClassFactoryImpl> factory_{};  // null for a class that was created by its class id
};

Ref<IMemoryRelationshipClass> newMemoryRelationshipClass(IMemoryRelationshipClassFactoryImpl& factory) {
  return make<MemoryRelationshipClass, IMemoryRelationshipClass>(factory);
}

}  // namespace vorn
