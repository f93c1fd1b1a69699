/*
 * Implements how an index is named, copied, compared, described and persisted. The name is either
 * explicit or derived from the fields, and nameSet_ tells which. get_Name resolves the two cases,
 * so copying and comparing call it instead of reading the stored text. The fields may be null, and
 * the code that walks them treats that as having none.
 */
#include "schema/indexes/index.h"

#include <vorn/collections.h>

#include "platform/or_throw.h"

namespace vorn {
namespace {

// Errors from the collection are thrown, so callers must run this inside guard, directly or
// through describe.
template <class Use>
void forEachField(IFields* fields, Use&& use) {
  int32_t count = 0;
  if (fields) check(fields->get_FieldCount(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    check(fields->get_Field(i, field.out()));
    use(field.get());
  }
}

}  // namespace

HRESULT Index::get_Name(BSTR* name) noexcept {
  RETURN_IF_FAILED(clearOut(name));
  // The flag decides, not the text, so an explicit empty name is returned as it is.
  if (nameSet_) return answer(name, name_);
  if (!fields_) return E_FAIL;
  return guard([&] {
    // Fields A and B give FDO_A_B. A collection with no fields gives FDO_, while a missing
    // collection has already failed above.
    std::u16string derived = u"FDO";
    forEachField(fields_.get(), [&](IField* field) {
      BString each;
      check(field->get_Name(each.out()));
      (derived += u'_') += each.view();
    });
    return answer(name, derived == u"FDO" ? u"FDO_" : derived);
  });
}

HRESULT Index::put_Name(BSTR name) noexcept {
  // The flag is raised only after the text has been stored. If storing fails, a derived name stays
  // derived.
  RETURN_IF_FAILED(keep(name_, name));
  return set(nameSet_, true);
}

// If the name or the fields were never set, the target keeps its own. A derived name becomes the target's
// explicit name.
HRESULT Index::copyTo(Index& target) {
  Ref<IFields> fields;
  // The fields are cloned into a local first, so a failed clone leaves the target untouched.
  if (fields_) RETURN_IF_FAILED(copyObject(fields_.get(), fields));
  BString name;
  // get_Name fails when neither a name nor fields are set, and that failure is what lets the
  // target keep its own name.
  if (hasValue(get_Name(name.out())) && !name.empty()) RETURN_IF_FAILED(target.put_Name(name));
  if (fields) target.fields_ = std::move(fields);
  target.isAscending_ = isAscending_;
  return target.set(target.isUnique_, isUnique_);
}

// Compares the names as get_Name gives them, ignoring case, so an explicit fdo_a can match a name
// derived from field A. An index that has no name to give equals nothing, not even another new
// index.
bool Index::isEqual(Index& other) {
  BString name, otherName;
  return hasValue(get_Name(name.out())) && hasValue(other.get_Name(otherName.out())) &&
         MerivalUtil::CompareFoldCase(name.view(), otherName.view()) == 0 &&
         equalObjects(fields_.get(), other.fields_.get()) && isUnique_ == other.isUnique_ &&
         isAscending_ == other.isAscending_;
}

HRESULT Index::Describe(BSTR property, VARIANT* value) noexcept {
  static constexpr Property<Index> kProperties[] = {
      {u"Name", [](Index& self) { return Variant(self.name_); }},
      {u"IsUnique", [](Index& self) { return Variant(self.isUnique_); }},
      {u"IsAscending", [](Index& self) { return Variant(self.isAscending_); }},
      {u"Fields",
       [](Index& self) {
         // The array is created even if there are no fields, so the property is then an empty
         // array, not null.
         const auto fields = createOrThrow<IArray>(CLSID_Array);
         forEachField(self.fields_.get(), [&](IField* field) { check(fields->Add(field)); });
         return Variant(fields);
       }},
  };
  return describe<Index>(*this, kProperties, property, value);
}

// --- Persisted forms -----------------------------------------------------------------------------------

const StreamForm<Index> Index::streamForm({1}, {
                                                   &Index::name_,
                                                   &Index::nameSet_,
                                                   &Index::isUnique_,
                                                   &Index::isAscending_,
                                                   &Index::fields_,
                                               });

// The name is written only if it was set explicitly. Reading goes through put_Name, which raises
// nameSet_, so writing a derived name would freeze it and later field changes would no longer show
// in it.
const DocumentForm<Index> Index::documentForm = {
    DocumentForm<Index>::Element(u"Name", u"name", &Index::name_, &Index::put_Name).when([](auto& self, auto&) {
      return self.nameSet_;
    }),
    {u"IsUnique", u"isUnique", &Index::isUnique_, &Index::put_IsUnique},
    {u"IsAscending", u"isAscending", &Index::isAscending_, &Index::put_IsAscending},
    {u"Fields", u"jsonFields", u"Fields", &Index::fields_, &Index::putref_Fields},
};

}  // namespace vorn
