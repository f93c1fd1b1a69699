/*
 * Finds the related rows of a group of sources in one search, holds them in a hash map by key, and
 * forms the pairs in memory. requestPairs turns the caller's field indexes into names, and
 * searchPairs takes the direction from the first source and builds the enumerator, whose
 * constructor runs the search. Next then walks the sources in order, and for each the list under
 * its key. A caller who searches later calls keepFilter between the two. The object events add and
 * remove rows in the same map, so they also move the position that Next uses.
 */
#include "relationships/pairs/simple_pairs.h"

#include <algorithm>
#include <unordered_map>

#include <vorn/events.h>
#include <vorn/row_pairs.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "framework/collections/elements.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// With five fields, the indexes 0 to 4 pass, while -1 and 5 throw before get_Field sees them.
std::u16string nameOfKeyAt(IRelationshipClass& relationshipClass, vornRelRole role, int32_t index) {
  const Ref<IFields> fields = ask(*tableAt(relationshipClass, role), &ITable::get_Fields);
  if (index < 0 || index >= ask(*fields, &IFields::get_FieldCount)) throw Failure(E_FAIL);
  Ref<IField> field;
  check(fields->get_Field(index, field.out()));
  return ask(*field, &IField::get_Name).str();
}

// The origin key names a field of the origin's table and the destination key one of the
// destination's, whichever side the sources are on.
KeyField requestedKey(const PairRequest& request, vornRelRole role) {
  return KeyField(*tableAt(*request.relationshipClass, role),
                  role == vornRelRoleOrigin ? request.originKey : request.destinationKey);
}
// The related key later turns values of both ends into RelationKeys, which must match each other
// in the map, so it has to know the source's key first.
KeyField relatedKey(const PairRequest& request, vornRelRole role, const KeyField& sourceKey) {
  KeyField key = requestedKey(request, role);
  key.relateTo(sourceKey);
  return key;
}

// Returns -1 for a row that has no ObjectID, or was read without it.
int64_t oidIfKnown(IRow& row) noexcept {
  int64_t oid = -1;
  return succeeded(row.get_OID(&oid)) ? oid : -1;
}

class SimpleRelClassEnumRowPairsImpl final : public Implements<SimpleRelClassEnumRowPairsImpl, IRelClassEnumRowPairs,
                                                               ISimpleRelClassEnumRowPairsImpl, IObjectClassEvents> {
 public:
  static constexpr ClassInfo about{.name = u"SimpleRelClassEnumRowPairsImpl"};

  SimpleRelClassEnumRowPairsImpl(const PairRequest& request, vornRelRole role, std::vector<Ref<IUnknown>> sources)
      : relationshipClass_(request.relationshipClass),
        sourceKey_(requestedKey(request, role)),
        relatedKey_(relatedKey(request, oppositeOf(role), sourceKey_)),
        allRelated_(request.allRelated),
        sources_(std::move(sources)) {
    fetchRelatedRows(request.filter.get());
  }

  HRESULT Next(IRow** source, IRow** related) noexcept override {
    RETURN_IF_FAILED(clearOut(source, related));
    return guard([&] {
      for (;;) {
        if (currentRows_ && position_ < currentRows_->size()) {
          // The position moves before the rewind, and the caller's pointers are set after it. If
          // the rewind throws, they stay null and the next call goes on with the following row.
          const Ref<IRow>& next = (*currentRows_)[position_++];
          blobs_.rewind(*next);
          *source = Ref(current_).detach();
          *related = Ref(next).detach();
          return S_OK;
        }
        // Runs before the test for the end, so that the last source is let go and further calls
        // give S_FALSE again.
        leaveSource();
        if (nextSource_ == sources_.size()) return S_FALSE;
        // A source that is not a row gives E_FAIL once; the index has already moved, so the next
        // call continues behind it.
        current_ = queryOrThrow<IRow>(sources_[nextSource_++], E_FAIL);
        // Null when the source has no key or no related rows. The loop then passes on to the next
        // source, and no pair is returned for this one.
        currentRows_ = rowsOf(keyOfSource(*current_));
      }
    });
  }
  // The map stays as it is, so no new search is made and rows added or removed by the events since
  // then still count.
  HRESULT Reset() noexcept override {
    nextSource_ = 0;
    leaveSource();
    return S_OK;
  }

  // Makes no new search: the new sources are paired with the related rows already held, and one
  // whose key is not in the map gets no pairs. An empty array, or one whose first element is not a
  // row, gives S_FALSE and leaves the old sources in place. The later elements are checked only
  // when Next reaches them.
  HRESULT SetSourceObjects(IArray* sources) noexcept override {
    if (!sources) return E_INVALIDARG;
    return guard([&] {
      auto elements = elementsOf(*sources);
      if (elements.empty() || !query<IRow>(elements.front())) return S_FALSE;
      sources_ = std::move(elements);
      return Reset();
    });
  }
  HRESULT GetRelatedRows(IUnknown* source, ISet** related) noexcept override {
    if (!source) return E_INVALIDARG;
    return produce(related, [&]() -> std::optional<Ref<ISet>> {
      const auto row = query<IRow>(source);
      const Rows* rows = row ? rowsOf(keyOfSource(*row)) : nullptr;
      // A source without related rows gives no set at all, not an empty one.
      if (!rows) return std::nullopt;
      Ref<ISet> set;
      check(create(CLSID_Set, set));
      for (const Ref<IRow>& each : *rows) {
        blobs_.rewind(*each);
        check(set->Add(each.get()));
      }
      check(set->Reset());
      return set;
    });
  }

  // The row is added by its key alone; neither the filter nor the list of sources is consulted.
  HRESULT OnCreate(IObject* object) noexcept override {
    const auto row = query<IRow>(object);
    return row ? guard([&] { addRelated(row); }) : S_OK;
  }
  HRESULT OnDelete(IObject* object) noexcept override {
    const auto row = query<IRow>(object);
    return row ? guard([&] { return removeRelated(*row) ? S_OK : S_FALSE; }) : S_OK;
  }
  // A changed row stays in the list of the key it had when it was added.
  HRESULT OnChange(IObject*) noexcept override { return S_OK; }

 private:
  using Rows = std::vector<Ref<IRow>>;

  void fetchRelatedRows(IQueryFilter* filter) {
    // The key field has to be among the fetched ones, because addRelated reads it from each row to
    // find its list.
    const Ref<IQueryFilter> own = filterForPairs(filter, relatedKey_);
    KeySearch search(relatedKey_, sources_.size());
    for (const Ref<IUnknown>& source : sources_) {
      const Variant value = sourceKey_.valueIn(*queryOrThrow<IRow>(source, E_FAIL));
      // A value that cannot be a key is merely left out of the search. When Next reaches that
      // source, a null value means no pairs, while another unfit value gives E_FAIL in
      // keyOfSource.
      if (canBeKey(value)) search.add(value);
    }
    related_.reserve(sources_.size());
    const Ref<ICursor> cursor = search.open(own.get());
    for (Ref<IRow> row; fetchRow(*cursor, row);) addRelated(std::move(row));
  }

  std::optional<RelationKey> keyOfSource(IRow& source) const {
    const Variant value = sourceKey_.valueIn(source);
    if (!value.isNull() && !canBeKey(value)) throw Failure(E_FAIL);
    return relatedKey_.keyOf(value);
  }
  std::optional<RelationKey> keyOfRelated(IRow& related) const {
    return relatedKey_.usableKeyOf(relatedKey_.valueIn(related));
  }
  // The pointer stays valid while other keys are added, since an unordered_map does not move its
  // elements when it grows. Only erasing the entry ends it.
  const Rows* rowsOf(const std::optional<RelationKey>& key) const {
    const auto entry = key ? related_.find(*key) : related_.end();
    return entry == related_.end() ? nullptr : &entry->second;
  }

  void addRelated(Ref<IRow> row) {
    auto key = keyOfRelated(*row);
    if (!key) return;
    Rows& rows = related_[*std::move(key)];
    if (allRelated_) rows.reserve(4);  // saves the first two reallocations
    // If three rows share a key and allRelated_ is false, only the first one found is kept, and
    // the other two are dropped.
    if (allRelated_ || rows.empty()) rows.push_back(std::move(row));
  }
  // Without ObjectIDs to compare, a row can be recognized only if it is the sole row of its key.
  bool removeRelated(IRow& row) {
    const auto key = keyOfRelated(row);
    const auto entry = key ? related_.find(*key) : related_.end();
    if (entry == related_.end()) return false;
    Rows& rows = entry->second;
    const int64_t oid = oidIfKnown(row);
    const auto found = std::ranges::find_if(rows, [&](const Ref<IRow>& held) {
      const int64_t heldOid = oidIfKnown(*held);
      return oid == -1 || heldOid == -1 ? rows.size() == 1 : heldOid == oid;
    });
    if (found == rows.end()) return false;
    const bool isCurrent = &rows == currentRows_;
    // Keeps Next from skipping a row. With rows A, B and C and position 2, deleting A moves C to
    // index 1, so the position must become 1. Deleting C, at index 2, changes nothing, as it was
    // not returned yet.
    if (isCurrent && static_cast<size_t>(found - rows.begin()) < position_) --position_;
    rows.erase(found);
    if (!rows.empty()) return true;
    // Has to come before the erase, which destroys the list that currentRows_ points to.
    if (isCurrent) leaveSource();
    related_.erase(entry);
    return true;
  }

  // Leaves nextSource_ alone, so Next goes on with the following source; Reset sets it back
  // itself.
  void leaveSource() noexcept {
    current_ = nullptr;
    currentRows_ = nullptr;
    position_ = 0;
  }

  const Ref<IRelationshipClass> relationshipClass_;
  // The order matters: members are initialized as declared, and relatedKey_ is made from
  // sourceKey_.
  const KeyField sourceKey_, relatedKey_;
  const bool allRelated_;
  std::vector<Ref<IUnknown>> sources_;
  std::unordered_map<RelationKey, Rows, RelationKey::Hash> related_;  // each list is in the order of the search

  size_t nextSource_ = 0;
  Ref<IRow> current_;                  // the source whose pairs are being returned
  const Rows* currentRows_ = nullptr;  // its entry of related_, if it has one
  size_t position_ = 0;                // the index of its next related row
  RelatedBlobs blobs_;
};

}  // namespace

void RelatedBlobs::rewind(IRow& related) {
  // The blob fields are looked up again only when a row brings another fields object than the one
  // before, so rows that share theirs cost one comparison.
  if (Ref<IFields> fields = ask(related, &IRow::get_Fields); fields != fields_) {
    blobs_.clear();
    for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i)
      if (ask(*fieldAt(*fields, i), &IField::get_Type) == vornFieldTypeBlob) blobs_.push_back(i);
    fields_ = std::move(fields);
  }
  Variant value;
  // A blob that is null, cannot be read or cannot seek is passed over, and the error information
  // of the thread is left as it was.
  for (const int32_t field : blobs_)
    if (hasValue(keepingErrorInfo([&] { return related.get_Value(field, value.out()); })))
      if (const auto stream = objectIn<IStream>(value))  // a host's stream may be unable to seek
        static_cast<void>(keepingErrorInfo([&] { return stream->Seek(0, SeekFrom::Start, nullptr); }));
}

PairRequest requestPairs(IRelationshipClass* relationshipClass, int32_t originKey, int32_t destinationKey,
                         VARIANT_BOOL allRelated, IQueryFilter* filter) {
  if (!relationshipClass) throw Failure(E_INVALIDARG);
  // Any value but zero counts as true, so a caller's 1 works as well as VARIANT_TRUE, which is -1.
  return {relationshipClass, nameOfKeyAt(*relationshipClass, vornRelRoleOrigin, originKey),
          nameOfKeyAt(*relationshipClass, vornRelRoleDestination, destinationKey), allRelated != VARIANT_FALSE, filter};
}

void keepFilter(PairRequest& request, IUnknown* firstSource) {
  if (!request.filter) return;
  // This is the role of the source, so the filter gets the key of the opposite end: for an origin
  // row, the destination key.
  const vornRelRole role = roleOfRow(*request.relationshipClass, firstSource);
  request.filter = filterForPairs(request.filter.get(), requestedKey(request, oppositeOf(role)));
}

Ref<IRelClassEnumRowPairs> searchPairs(const PairRequest& request, std::vector<Ref<IUnknown>> sources) {
  // The next line reads the first source, which an empty list does not have.
  if (sources.empty()) throw Failure(E_FAIL);
  const vornRelRole role = roleOfRow(*request.relationshipClass, sources.front().get());
  return make<SimpleRelClassEnumRowPairsImpl, IRelClassEnumRowPairs>(request, role, std::move(sources));
}

class SimpleRelationshipClassEnumRowPairsFactoryImpl final
    : public Implements<SimpleRelationshipClassEnumRowPairsFactoryImpl,
                        ISimpleRelationshipClassEnumRowPairsFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SimpleRelationshipClassEnumRowPairsFactoryImpl,
                                   .name = u"SimpleRelationshipClassEnumRowPairsFactoryImpl"};

  HRESULT CreateFromArray(IRelationshipClass* relationshipClass, IArray* sources, int32_t originKey, int32_t,
                          int32_t destinationKey, int32_t, VARIANT_BOOL allRelated, IQueryFilter* filter,
                          IRelClassEnumRowPairs** pairs) noexcept override {
    return createFrom(sources, pairs, relationshipClass, originKey, destinationKey, allRelated, filter);
  }
  HRESULT CreateFromSet(IRelationshipClass* relationshipClass, ISet* sources, int32_t originKey, int32_t,
                        int32_t destinationKey, int32_t, VARIANT_BOOL allRelated, IQueryFilter* filter,
                        IRelClassEnumRowPairs** pairs) noexcept override {
    return createFrom(sources, pairs, relationshipClass, originKey, destinationKey, allRelated, filter);
  }

 private:
  // Passes `request` on to requestPairs.
  static HRESULT createFrom(auto* sources, IRelClassEnumRowPairs** pairs, auto... request) noexcept {
    return produce(pairs, [&] {
      if (!sources) throw Failure(E_INVALIDARG);
      // keepFilter is not needed, because the search runs before this call returns and the caller
      // cannot change the filter in between.
      return searchPairs(requestPairs(request...), elementsOf(*sources));
    });
  }
};

}  // namespace vorn
