/*
 * Maintains an ordered list of fields and two parallel vectors, the field map and the value types,
 * which must have the same length as the list whenever a public method returns. Methods that
 * change the list first check that it is not fixed and that it would not get a second OID field.
 * They then update the vectors and drop both name indexes. The lookups rebuild an index from the
 * list when they find it empty. Loading and copying go through putAll, which replaces the whole
 * list or leaves it unchanged.
 */
#include "schema/fields/fields.h"

#include <algorithm>
#include <numeric>

#include <vorn/workspace.h>

#include "framework/collections/list_size.h"
#include "schema/fields/field.h"

namespace vorn {
namespace {

// Calls `use` with the field's unquoted name. The name is not copied if the field is one of ours.
template <class Use>
auto withNameOf(IField* field, Use&& use) {
  // The view points into the field, so `use` must not keep it beyond the call.
  if (const auto native = query<IFieldNative>(field)) return use(withoutQuotes(native->GetNameView()));
  BString name;
  // A failure throws, so callers need a guard around them.
  check(field->get_Name(name.out()));
  return use(withoutQuotes(name.view()));
}

bool isNamed(IField* field, std::u16string_view name) {
  return field &&
         withNameOf(field, [&](std::u16string_view each) { return MerivalUtil::CompareFoldCase2(each, name) == 0; });
}

// Returns the column part of a qualified name, or the whole name if it cannot be parsed.
std::u16string columnPart(ISQLSyntax& syntax, BSTR name) {
  // If the syntax splits "gis.roads.name" into its parts, only "name" is returned, without quotes.
  BString database, owner, table, column;
  const bool split = hasValue(syntax.ParseColumnName(name, database.out(), owner.out(), table.out(), column.out()));
  return std::u16string(withoutQuotes(split ? column.view() : view(name)));
}

// A null field, or one whose type cannot be read, does not count as an OID field.
bool isOid(IField* field) {
  vornFieldType type = vornFieldTypeInteger;
  return field && succeeded(field->get_Type(&type)) && type == vornFieldTypeOID;
}

uint32_t valueTypeOf(IField* field) {
  int32_t type = 0;
  // A VARTYPE has 16 bits, so the upper half is cut off. Null fields and failures give 0, which is
  // VT_EMPTY.
  return field && succeeded(field->get_VarType(&type)) ? type & 0xFFFF : 0;
}

}  // namespace

HRESULT FieldSet::get_Field(int32_t index, IField** field) noexcept {
  RETURN_IF_FAILED(clearOut(field));
  if (index < 0 || index >= std::ssize(fields_)) return E_INVALIDARG;
  // A valid position that is not filled yet has its own error, distinct from an index out of
  // range.
  return fields_[index] ? answer(field, fields_[index]) : error::FieldNotFound;
}

// A name that is not found is no error: the result is S_OK with the index -1.
HRESULT FieldSet::FindField(BSTR name, int32_t* index) noexcept {
  if (!name) return E_INVALIDARG;
  if (!index) return E_POINTER;
  *index = -1;
  return guard([&] {
    const std::u16string_view key = withoutQuotes(view(name));
    if (view(name).empty()) return;
    if (names_.empty()) {
      // The index is built in a local variable. An exception halfway leaves names_ empty, and the
      // next call builds it again instead of using a partial index.
      NameIndex names;
      for (int32_t i = 0; i < std::ssize(fields_); ++i)
        if (fields_[i]) withNameOf(fields_[i].get(), [&](std::u16string_view each) { names.add(each, i); });
      names_ = std::move(names);
    }
    *index = names_.find(key);
    // A field that is not fixed may have been renamed since the index was built. Its old name still finds it until the
    // list changes, if no field has that name now. Names that the index lacks may match with full case folding.
    if (*index >= 0 && (isFixed_ || isNamed(fields_[*index].get(), key))) return;
    const auto found = std::ranges::find_if(fields_, [&](const auto& field) { return isNamed(field.get(), key); });
    // Replaces an outdated entry. Suppose "A" leads to position 0, but that field is now called
    // "B" and field 2 is called "A": the search finds 2 and stores it. If nothing is found, *index
    // keeps the 0 from the index.
    if (found != fields_.end()) names_.put(key, *index = static_cast<int32_t>(found - fields_.begin()));
  });
}

// Aliases have no index, so each call searches the list and returns the first match. Fields whose
// alias cannot be read are skipped.
HRESULT FieldSet::FindFieldByAliasName(BSTR alias, int32_t* index) noexcept {
  if (!alias) return E_INVALIDARG;
  if (!index) return E_POINTER;
  *index = -1;
  if (view(alias).empty()) return S_OK;
  return guard([&] {
    for (int32_t i = 0; i < std::ssize(fields_) && *index < 0; ++i) {
      BString each;
      if (fields_[i] && hasValue(fields_[i]->get_AliasName(each.out())) &&
          MerivalUtil::CompareFoldCase(each.view(), view(alias)) == 0)
        *index = i;
    }
  });
}

// With a syntax, both the stored names and the requested one are reduced to their column part, so
// "roads.name" can find the field "name". Without one, whole names are compared.
HRESULT FieldSet::FindFieldWithSyntax(ISQLSyntax* syntax, BSTR name, int32_t* index) noexcept {
  if (!syntax) return FindField(name, index);
  if (!name) return E_INVALIDARG;
  if (!index) return E_POINTER;
  *index = -1;
  return guard([&] {
    if (view(name).empty()) return;
    if (columns_.empty()) {
      NameIndex columns;
      for (int32_t i = 0; i < std::ssize(fields_); ++i) {
        BString each;
        if (fields_[i] && hasValue(fields_[i]->get_Name(each.out()))) columns.add(columnPart(*syntax, each), i);
      }
      columns_ = std::move(columns);
    }
    *index = columns_.find(columnPart(*syntax, name));
  });
}

// --- Changing the list -------------------------------------------------------------------------------

HRESULT FieldSet::requireChangeable() const noexcept {
  if (!isFixed_) return S_OK;
  return refuse<IFieldsEdit>(E_ACCESSDENIED, u"The collection belongs to a table. Change a copy of it.");
}

// Also fixes the name and type of our own fields. FindField relies on this when it accepts an
// index hit in a fixed collection without comparing names again.
HRESULT FieldSet::FixFields() noexcept {
  for (const Ref<IField>& each : fields_)
    if (Field* const field = implementationOf<Field>(each.get())) field->fixNameAndType();
  isFixed_ = true;
  return S_OK;
}

void FieldSet::listChanged() noexcept {
  names_.clear();
  columns_.clear();
}

// Resets the field map to the identity and recomputes the value types.
void FieldSet::layOut() {
  // An individual field map is lost here. Callers that enlarge the list reserve memory in both
  // vectors beforehand, so that resizing them cannot fail.
  fieldMap_.resize(fields_.size());
  std::iota(fieldMap_.begin(), fieldMap_.end(), 0);
  valueTypes_.resize(fields_.size());
  std::ranges::transform(fields_, valueTypes_.begin(),
                         [](const Ref<IField>& field) { return valueTypeOf(field.get()); });
}

// The given position is left out of the search because its field is about to be replaced. One OID
// field can thus replace another at position 0, but cannot be put at position 3 beside it. Append
// passes -1 to leave out none.
bool FieldSet::isSecondOid(IField* field, int32_t position) const noexcept {
  if (!isOid(field)) return false;
  for (int32_t i = 0; i < std::ssize(fields_); ++i)
    if (i != position && isOid(fields_[i].get())) return true;
  return false;
}

HRESULT FieldSet::put_FieldCount(int32_t count) noexcept {
  if (count < 0) return E_INVALIDARG;
  // This also checks that the collection can be changed.
  RETURN_IF_FAILED(DeleteAllFields());
  const HRESULT result = guard([&] {
    check(resetList(fields_, count));
    // Each new position has no field, no mapping (-1) and no value type (0). putref_Field fills in
    // the field and its type but not the mapping, which ResetFieldMap can set to the identity.
    fieldMap_.assign(count, -1);
    valueTypes_.assign(count, 0);
  });
  // Empties all three vectors, so that their sizes agree after a failed allocation.
  if (failed(result)) static_cast<void>(DeleteAllFields());
  dirty_ = true;
  return result;
}

HRESULT FieldSet::putref_Field(int32_t index, IField* field) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  if (!field) return E_POINTER;
  if (index < 0 || index >= std::ssize(fields_)) return E_INVALIDARG;
  if (isSecondOid(field, index)) return refuse<IFieldsEdit>(error::SeveralOidFields);
  fields_[index] = field;
  valueTypes_[index] = valueTypeOf(field);
  dirty_ = true;
  listChanged();
  return S_OK;
}

HRESULT FieldSet::putAll(std::vector<Ref<IField>> fields) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  if (std::ranges::count_if(fields, isOid, &Ref<IField>::get) > 1) return refuse<IFieldsEdit>(error::SeveralOidFields);
  return guard([&] {
    // Both allocations precede the move. If one fails, the old list is intact, and after them
    // layOut needs no more memory.
    fieldMap_.reserve(fields.size());
    valueTypes_.reserve(fields.size());
    fields_ = std::move(fields);
    layOut();
    listChanged();
    dirty_ = true;
  });
}

HRESULT FieldSet::append(IField* field) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  if (!field) return E_POINTER;
  if (isSecondOid(field, -1)) return refuse<IFieldsEdit>(error::SeveralOidFields);
  return guard([&] {
    // Reserve first, so that a failed allocation cannot leave the three vectors with different sizes.
    fieldMap_.reserve(fields_.size() + 1);
    valueTypes_.reserve(fields_.size() + 1);
    fields_.emplace_back(field);
    listChanged();
  });
}

HRESULT FieldSet::AddField(IField* field) noexcept {
  RETURN_IF_FAILED(append(field));
  // Cannot run out of memory, because append has reserved the space.
  layOut();
  return S_OK;
}

HRESULT FieldSet::DeleteField(IField* field) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  if (!field) return E_POINTER;
  // The same object must be in the list; an equal field does not count. Later fields move up by
  // one, and the field map becomes the identity again.
  const auto found = std::ranges::find(fields_, field, &Ref<IField>::get);
  if (found == fields_.end()) return E_FAIL;
  return guard([&] {
    fields_.erase(found);
    layOut();
    listChanged();
  });
}

HRESULT FieldSet::DeleteAllFields() noexcept {
  RETURN_IF_FAILED(requireChangeable());
  fields_.clear();
  fieldMap_.clear();
  valueTypes_.clear();
  listChanged();
  return S_OK;
}

// Returns the vector's own memory, not a copy. The caller must not free it, and a change to the
// list can make the pointer invalid.
HRESULT FieldSet::get_FieldMap(int32_t** map) noexcept {
  if (!map) return E_POINTER;
  *map = fieldMap_.empty() ? nullptr : fieldMap_.data();
  return S_OK;
}

HRESULT FieldSet::get_ValueTypes(uint32_t** types) noexcept {
  if (!types) return E_POINTER;
  *types = valueTypes_.empty() ? nullptr : valueTypes_.data();
  return S_OK;
}

HRESULT FieldSet::ResetFieldMap() noexcept {
  RETURN_IF_FAILED(requireChangeable());
  std::iota(fieldMap_.begin(), fieldMap_.end(), 0);
  return S_OK;
}

// --- Copy and comparison -----------------------------------------------------------------------------

HRESULT FieldSet::copyTo(FieldSet& target) noexcept {
  // The fixed state is not copied, so the copy of a table's fixed collection can be changed.
  return guard([&] {
    std::vector<Ref<IField>> copies;
    // An empty position stays empty in the copy. A field that yields no clone makes the whole copy
    // fail before the target is touched.
    for (const Ref<IField>& field : fields_)
      if (!copies.emplace_back(cloneOf(field)) && field) throw Failure(E_FAIL);
    // Copied in advance because this allocation can fail. It is assigned after putAll, which would
    // otherwise overwrite it with the identity.
    std::vector<int32_t> map = fieldMap_;
    check(target.putAll(std::move(copies)));
    target.fieldMap_ = std::move(map);
  });
}

bool FieldSet::isEqual(FieldSet& other) noexcept {
  return std::ranges::equal(
             fields_, other.fields_,
             [](const Ref<IField>& a, const Ref<IField>& b) { return equalObjects(a.get(), b.get()); }) &&
         fieldMap_ == other.fieldMap_ && valueTypes_ == other.valueTypes_;
}

}  // namespace vorn
