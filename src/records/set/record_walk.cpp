#include "records/set/record_walk.h"

#include <algorithm>

#include <vorn/geometry.h>

#include "core/tables/held_row.h"
#include "framework/cloning/cloning.h"
#include "records/set/record_set.h"
#include "records/set/record_set_cursors.h"

namespace vorn {
namespace {

// A host's record set is read through one of ours.
Ref<IRecordSet> ownRecordSetFor(IRecordSet& set, bool recycling) {
  if (implementationOf<RecordSet>(&set)) return &set;
  Ref<ICursor> cursor;
  check(set.Search(flag(recycling), cursor.out()));
  const auto reader = make<RecordSet, IRecordSetInitImpl>();
  check(reader->SetSourceCursor(cursor.get(), ask(set, &IRecordSet::get_Fields).get()));
  return query<IRecordSet>(reader);
}

}  // namespace

RecordWalk::RecordWalk(IRecordSet& set, WalkOptions options)
    : owner_(ownRecordSetFor(set, options.recycling)), set_(*implementationOf<RecordSet>(owner_.get())) {
  try {
    open(options);
  } catch (...) {
    cursor_ = nullptr;
    set_.state().cleanup.run();
    throw;
  }
}

RecordWalk::~RecordWalk() {
  cursor_ = nullptr;  // the cleanup may drop the table that it reads
  set_.state().cleanup.run();
}

void RecordWalk::open(WalkOptions options) {
  const RecordSetState& state = set_.state();
  const RecordSource& source = state.source;
  if (options.selection == FieldSelection::Subfields) source.addObjectIdToSubfields();
  enumerator_ = source.enumerator();
  extendedEnumerator_ = query<IEnumIdsAndRowsEx>(enumerator_);
  if (state.readsCallersCursor())
    cursor_ = source.cursor();
  else if (!enumerator_)
    cursor_ = openSearchCursor(set_, {.recycling = options.recycling, .transforms = options.transforms});

  output_ = selectOutputFields(source, cursor_.get(), options.selection);
  output_.fields = withOutputNames(state, output_.fields);
  shapeField_ = FieldRoles(*output_.fields).shape;
  values_.resize(output_.indexes.size());
  for (int32_t i = 0; options.projects && i < std::ssize(values_); ++i) {
    const Ref<IField> field = fieldAt(*output_.fields, i);
    if (ask(*field, &IField::get_Type) != vornFieldTypeGeometry) continue;
    const auto definition = ask(*field, &IField::get_GeometryDef);
    if (auto reference = definition ? referenceIn(*definition) : nullptr)
      references_.emplace_back(i, std::move(reference));
  }
}

// Only an enumerator sets `oid`, and only an enumerator may leave `row` null.
bool RecordWalk::fetch(Ref<IRow>& row, int64_t& oid) {
  if (extendedEnumerator_) return fetched(extendedEnumerator_->NextEx(&oid, row.out(), VARIANT_TRUE));
  if (enumerator_) return fetched(enumerator_->Next(&oid, row.out()));
  return fetchRow(*cursor_, row);
}

bool RecordWalk::next() {
  // A recycling cursor reuses a shape or blob only if nothing else refers to it.
  for (Variant& value : values_) value = Variant();
  Ref<IRow> row;
  int64_t oid = -1;
  if (!fetch(row, oid)) return false;
  if (row) {
    const RowPeek source(*row);
    std::ranges::transform(output_.indexes, values_.begin(), [&](int32_t index) { return source.value(index); });
  } else {
    std::ranges::fill(values_, Variant(oid));
  }
  projectShapes();
  if (const Ref<IIdCollector>& collector = set_.state().collector)
    if (enumerator_ || succeeded(row->get_OID(&oid))) check(collector->Add(oid));
  return true;
}

void RecordWalk::projectShapes() {
  for (const auto& [field, reference] : references_) {
    const auto shape = objectIn<IGeometry>(values_[field]);
    if (!shape || ask(*shape, &IGeometry::get_SpatialReference) == reference) continue;
    Ref<IGeometry> copy;
    check(copyObject(shape.get(), copy));
    check(copy->Project(reference.get()));
    values_[field] = copy;
  }
}

bool RecordWalk::isLimitExceeded() const {
  const auto limited = query<IRecordSetCursorImpl>(cursor_);
  return limited && ask(*limited, &IRecordSetCursorImpl::get_LimitExceeded);
}

}  // namespace vorn
