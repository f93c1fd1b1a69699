/*
 * Keeps an ordered list of indexes and offers search, editing, cloning, comparison and persistence
 * on it. All of these work on indexes_, whose slots may be null, so the searches test a slot
 * before using it. Cloning and loading build a separate list and move it in as the last step,
 * which leaves the current list intact if anything fails on the way. The document form has its own
 * reader and writer, each with one branch for JSON and one for XML.
 */
#include "schema/indexes/indexes.h"

#include <algorithm>

#include <vorn/collections.h>

#include "framework/collections/enumerators.h"
#include "framework/collections/list_size.h"
#include "framework/text/text.h"
#include "platform/or_throw.h"
#include "platform/values/text_literal.h"

namespace vorn {

HRESULT IndexSet::get_Index(int32_t position, IIndex** index) noexcept {
  RETURN_IF_FAILED(clearOut(index));
  if (!has(position)) return E_INVALIDARG;
  // An empty slot is reported as E_FAIL, which sets it apart from a position outside the list.
  return indexes_[position] ? answer(index, indexes_[position]) : E_FAIL;
}

// Gives the first match, ignoring case, or -1 with a success code if there is none. An index whose
// name cannot be read is passed over and does not fail the search. With a null slot followed by A
// and a, searching for a gives 1.
HRESULT IndexSet::FindIndex(BSTR name, int32_t* position) noexcept {
  if (!name || !position) return E_POINTER;
  return produce(position, [&] {
    const auto found = std::ranges::find_if(indexes_, [&](const Ref<IIndex>& index) {
      BString each;
      return index && hasValue(index->get_Name(each.out())) &&
             MerivalUtil::CompareFoldCase(each.view(), view(name)) == 0;
    });
    return found == indexes_.end() ? -1 : found - indexes_.begin();
  });
}

// Enumerates the matching indexes in reverse order.
HRESULT IndexSet::FindIndexesByFieldName(BSTR fieldName, IEnumIndex** indexes) noexcept {
  return produce(indexes, [&] {
    std::vector<Ref<IIndex>> covering;
    // If the indexes at 0 and 2 contain the field, the enumerator gives 2 and then 0.
    for (auto index = indexes_.rbegin(); index != indexes_.rend(); ++index) {
      if (!*index) continue;
      const auto fields = ask(**index, &IIndex::get_Fields);
      // Null slots are skipped, but an index without a field collection fails the whole call.
      if (!fields) throw Failure(E_FAIL);
      int32_t position = -1;
      check(fields->FindField(fieldName, &position));
      // The field may stand anywhere in the index, not only first.
      if (position >= 0) covering.push_back(*index);
    }
    return make<SimpleEnumerator2<IEnumIndex>, IEnumIndex>(std::move(covering));
  });
}

HRESULT IndexSet::put_IndexCount(int32_t count) noexcept {
  if (count < 0) return E_INVALIDARG;
  return resetList(indexes_, count);
}

// Replaces the content of an existing slot and never lengthens the list, so the slot must exist
// already. Since null is refused, a slot cannot be emptied this way.
HRESULT IndexSet::putref_Index(int32_t position, IIndex* index) noexcept {
  if (!index) return E_POINTER;
  if (!has(position)) return E_INVALIDARG;
  indexes_[position] = index;
  return S_OK;
}

HRESULT IndexSet::AddIndex(IIndex* index) noexcept {
  if (!index) return E_POINTER;
  // Growing the list can throw, which guard turns into a result code. Duplicates are not looked
  // for.
  return guard([&] { indexes_.emplace_back(index); });
}

// Removes the first entry that is the given object or equal to it. If an equal index stands before
// the given object, that earlier one goes. Later entries move down by one position.
HRESULT IndexSet::DeleteIndex(IIndex* index) noexcept {
  const auto found = std::ranges::find_if(indexes_, [&](const Ref<IIndex>& each) {
    return each && (each.get() == index || equalObjects(index, each.get()));
  });
  if (found == indexes_.end()) return E_FAIL;
  indexes_.erase(found);
  return S_OK;
}

HRESULT IndexSet::DeleteAllIndexes() noexcept {
  indexes_.clear();
  return S_OK;
}

HRESULT IndexSet::copyTo(IndexSet& target) noexcept {
  return guard([&] {
    std::vector<Ref<IIndex>> copies;
    // A null slot is copied as a null slot. A null copy of an existing index means that cloning
    // failed.
    for (const Ref<IIndex>& index : indexes_)
      if (!copies.emplace_back(cloneOf(index)) && index) throw Failure(E_FAIL);
    target.indexes_ = std::move(copies);
  });
}

// Order and length count, so A, B differs from B, A.
bool IndexSet::isEqual(IndexSet& other) noexcept {
  return std::ranges::equal(indexes_, other.indexes_,
                            [](const Ref<IIndex>& a, const Ref<IIndex>& b) { return equalObjects(a.get(), b.get()); });
}

// --- Persisted forms -----------------------------------------------------------------------------------

const StreamForm<IndexSet> IndexSet::streamForm({1}, {&IndexSet::indexes_});

const DocumentForm<IndexSet> IndexSet::documentForm = {
    {u"IndexArray", u"indexArray", std::mem_fn(&IndexSet::writeElements), std::mem_fn(&IndexSet::readElements)},
};

HRESULT IndexSet::writeElements(const DocumentPlace& place, const ElementName& name) const noexcept {
  // A JSON object in the place selects the JSON branch; otherwise the list is written as an array
  // object.
  if (place.json()) {
    Ref<IJSONArray> elements;
    RETURN_IF_FAILED(place.json()->PutNewArray(name.json, elements.out()));
    if (!elements) return E_POINTER;
    for (const Ref<IIndex>& index : indexes_) {
      // The check below lets null slots through, so they are passed on and the later indexes keep
      // their positions.
      const auto writer = query<IJSONObjectSerialize>(index);
      if (index && !writer) return E_NOINTERFACE;  // an XML index has no JSON format
      RETURN_IF_FAILED(elements->AddSerializable(place.options(), writer.get()));
    }
    return S_OK;
  }
  Ref<IArray> elements;
  RETURN_IF_FAILED(create(CLSID_Array, elements));
  RETURN_IF_FAILED(query<IArrayElementType>(elements)->put_TypeName(u"Index"_bstr));
  for (const Ref<IIndex>& index : indexes_) RETURN_IF_FAILED(elements->Add(index.get()));
  return place.put(name, elements.get());
}

HRESULT IndexSet::readElements(const DocumentPlace& place, const ElementName& name) noexcept {
  return guard([&] {
    std::vector<Ref<IIndex>> loaded;
    int32_t count = 0;
    if (place.json()) {
      Ref<IJSONArray> elements;
      VARIANT_BOOL found = VARIANT_FALSE;
      check(place.json()->TryGetAsArray(name.json, elements.out(), &found));
      // A missing JSON array is no error and leaves the current list as it is. The other branch
      // fails if it gets no array.
      if (!elements) return;
      check(elements->get_Count(&count));
      for (int32_t i = 0; i < count; ++i) {
        Ref<IJSONObject> element;
        check(elements->GetAsObject(i, element.out()));
        // The slot is added before the element is tested, so a null element keeps its place as a
        // null slot. The reference holds only until the list grows again in the next round.
        Ref<IIndex>& index = loaded.emplace_back();
        if (!element) continue;
        // JSON elements are always read into this class, whereas the elements of the other branch
        // arrive as finished objects and need only support IIndex.
        index = createOrThrow<IIndex>(CLSID_Index);
        check(queryOrThrow<IJSONObjectSerialize>(index)->DeserializeJSONObject(place.options(), element.get()));
      }
    } else {
      Ref<IUnknown> object;
      bool found = false;
      check(place.get(name, u"ArrayOfIndex", object, found));
      const auto elements = query<IArray>(object);
      if (!elements) throw Failure(E_INVALIDARG);
      check(elements->get_Count(&count));
      for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> element;
        check(elements->get_Element(i, element.out()));
        // A null element becomes a null slot, but an object that is not an index fails the load.
        if (!loaded.emplace_back(query<IIndex>(element)) && element) throw Failure(E_NOINTERFACE);
      }
    }
    // Reached only when every element has been read, so a partly read list never replaces the
    // current one.
    indexes_ = std::move(loaded);
  });
}

}  // namespace vorn
