// Opens joined tables, and returns an open one again if the settings are the same.
#include <vorn/errors.h>
#include <vorn/joined_tables.h>
#include <vorn/names.h>
#include <vorn/relationships.h>

#include "core/errors.h"
#include "core/tables/searches.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/open_objects.h"
#include "framework/streams/stream.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// What makes two joins the same for the factory. The source selection is not part of it, so a
// request that differs only in its selection gets the open table. The pointers are borrowed from
// the arguments and locals of OpenEx.
struct Options {
  IRelationshipClass* relationshipClass;
  VARIANT_BOOL forward;
  IQueryFilter* sourceFilter;
  BSTR targetColumns;
  VARIANT_BOOL doNotPush;
  VARIANT_BOOL leftOuter;
};

// Separate objects can describe the same relation. If the classes, the four keys and the
// cardinality agree, they count as one and share a joined table.
bool isSameRelation(IRelationshipClass& open, IRelationshipClass& wanted) {
  if (sameObject(&open, &wanted)) return true;
  const auto hasSame = [&](auto getter) {
    const auto held = ask(open, getter), other = ask(wanted, getter);
    // The type that the getter yields selects the comparison: classes by object identity, keys by
    // their text, and the cardinality by value.
    if constexpr (std::is_same_v<decltype(held), const Ref<IObjectClass>>)
      return sameObject(held.get(), other.get());
    else if constexpr (std::is_same_v<decltype(held), const BString>)
      return !held == !other && held.view() == other.view();
    else
      return held == other;
  };
  return hasSame(&IRelationshipClass::get_OriginClass) && hasSame(&IRelationshipClass::get_DestinationClass) &&
         hasSame(&IRelationshipClass::get_OriginPrimaryKey) &&
         hasSame(&IRelationshipClass::get_DestinationPrimaryKey) &&
         hasSame(&IRelationshipClass::get_OriginForeignKey) &&
         hasSame(&IRelationshipClass::get_DestinationForeignKey) && hasSame(&IRelationshipClass::get_Cardinality);
}

Ref<IStream> savedFormOf(IQueryFilter& filter) {
  Ref<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  // VARIANT_FALSE keeps the filter's dirty flag, since this copy serves only for comparison and is
  // not a real save.
  check(queryOrThrow<IPersistStream>(&filter)->Save(stream.get(), VARIANT_FALSE));
  return stream;
}

// IClone::IsEqual ignores clauses and filter definitions, and the saved form the time offset.
bool isSameFilter(IQueryFilter* open, IQueryFilter* wanted) {
  bool isEqual = false;
  check(compareObjects(wanted, open, isEqual));
  // Dereferencing `wanted` relies on compareObjects reporting a null and a non-null filter as
  // different. Two null filters are equal without a saved form.
  return isEqual && (!open || equalObjects(savedFormOf(*open).get(), savedFormOf(*wanted).get()));
}

bool compareSettings(IRelQueryTable& open, const Options& wanted) {
  if (!isSameRelation(*ask(open, &IRelQueryTable::get_RelationshipClass), *wanted.relationshipClass)) return false;
  // The direction and the options are read back from the full name of the open table. Without a
  // name it counts as different.
  Ref<IName> fullName;
  if (!hasValue(queryOrThrow<IDataset>(&open)->get_FullName(fullName.out()))) return false;
  const auto name = queryOrThrow<IRelQueryTableName>(fullName);
  return ask(*name, &IRelQueryTableName::get_ForwardDirection) == wanted.forward &&
         ask(*name, &IRelQueryTableName::get_DoNotPushJoinToDB) == wanted.doNotPush &&
         ask(*name, &IRelQueryTableName::get_LeftOuterJoin) == wanted.leftOuter &&
         ask(*name, &IRelQueryTableName::get_TargetColumns).view() == view(wanted.targetColumns) &&
         isSameFilter(ask(*name, &IRelQueryTableName::get_SourceQueryFilter).get(), wanted.sourceFilter);
}

// An open table that cannot be compared, as after its tables were dropped, must not keep others from being opened.
bool hasSettings(IRelQueryTable& open, const Options& wanted) {
  // Stays false if the comparison throws, so that such a table is passed over and a new one is
  // opened. Only a lack of memory is passed on.
  bool isEqual = false;
  const HRESULT result = keepingErrorInfo([&] { return guard([&] { isEqual = compareSettings(open, wanted); }); });
  if (result == E_OUTOFMEMORY) check(result);
  return isEqual;
}

}  // namespace

// Lists the open tables so that requests with equal settings share one. OpenEx searches the list
// before it creates a table, and a table takes itself off through Remove when it is released.
class RelQueryTableFactory final
    : public Implements<RelQueryTableFactory, IRelQueryTableFactory, IRelQueryTableFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelQueryTableFactory, .name = u"RelQueryTableFactory"};

  HRESULT Open(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
               ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
               VARIANT_BOOL leftOuterJoin, IRelQueryTable** table) noexcept override {
    return OpenEx(relationshipClass, forward, sourceFilter, sourceSelection, targetColumns, doNotPushJoinToDB,
                  VARIANT_FALSE, leftOuterJoin, table);
  }

  HRESULT OpenEx(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
                 ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
                 VARIANT_BOOL mustUseDatabaseJoin, VARIANT_BOOL leftOuterJoin,
                 IRelQueryTable** table) noexcept override {
    if (!relationshipClass) return refuse<IRelQueryTableFactory>(table, E_POINTER);
    // The flags contradict each other, so this is refused before any open table is compared.
    if (doNotPushJoinToDB && mustUseDatabaseJoin) return refuse<IRelQueryTableFactory>(table, E_INVALIDARG);
    return produce<IRelQueryTableFactory>(table, [&] {
      const Ref<IQueryFilter> filter = selections::keptFilter(sourceFilter);
      // flag brings the truth values to one form, because compareSettings compares them with ==. A
      // caller's 1 becomes VARIANT_TRUE, which is -1, and so equals the value from the name.
      const Options wanted{relationshipClass, flag(forward),           filter.get(),
                           targetColumns,     flag(doNotPushJoinToDB), flag(leftOuterJoin)};
      const auto equal = tables_.findAll([&](IRelQueryTable& open, auto) { return hasSettings(open, wanted); });
      if (!equal.empty()) {
        // An open table that is joined in memory is not switched to the database. The request
        // fails instead of adding a second table with the same settings.
        const auto found = queryOrThrow<IRelQueryTableImpl>(equal.front());
        if (mustUseDatabaseJoin && !ask(*found, &IRelQueryTableImpl::get_IsDatabaseJoin))
          throw Failure(error::NoDatabaseJoin);
        return equal.front();
      }
      const auto made = createOrThrow<IRelQueryTableImpl>(CLSID_RelQueryTable);
      // Init comes first, so that a table that cannot be set up never enters the list.
      // putref_Factory then gives the table the reference through which it removes itself, and
      // which keeps this factory alive as long as the table.
      check(made->Init(relationshipClass, forward, filter.get(), sourceSelection, targetColumns, doNotPushJoinToDB,
                       mustUseDatabaseJoin, leftOuterJoin));
      auto opened = queryOrThrow<IRelQueryTable>(made);
      tables_.add(opened.get());
      check(made->putref_Factory(this));
      return opened;
    });
  }

  // S_FALSE is a success code, so removing a table that is not listed is no error.
  HRESULT Remove(IRelQueryTable* table) noexcept override { return tables_.remove(table) ? S_OK : S_FALSE; }

 private:
  // Tables leave this list in their FinalRelease, so an entry must not keep its table alive.
  OpenObjects<IRelQueryTable> tables_;
};

}  // namespace vorn
