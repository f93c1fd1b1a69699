#include "rows/edit/feature_edit.h"

#include <algorithm>
#include <list>
#include <map>
#include <optional>
#include <utility>

#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/geometry_editing.h>
#include <vorn/relationships.h>
#include <vorn/row_owner.h>

#include "core/relationships/relationship_ends.h"
#include "core/tables/changed_shape.h"
#include "core/tables/held_row.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/elements.h"
#include "platform/or_throw.h"
#include "rows/edit/edited_rows.h"
#include "rows/feature/feature.h"
#include "rows/split/row_change.h"

namespace vorn {
namespace {

// Returns the vector or origin of an edit with the coordinate system in which it was applied. The parts of a composite
// feature need it, because their own system may be another one.
template <class Argument>
Ref<Argument> inSystem(const Ref<Argument>& argument, ISpatialReference* system) {
  if (!system || ask(*argument, &IGeometry::get_SpatialReference)) return argument;
  Ref<Argument> copy;
  check(copyObject(argument.get(), copy));
  check(copy->putref_SpatialReference(system));
  return copy;
}

// The three edits of a set. They have the same methods:
//
//   checkArguments  validates the caller's arguments
//   system          returns the coordinate system of the arguments, or null
//   change          changes one shape in memory
//   write           stores rows of one table whose shapes were changed in `system`
//   passOn          applies the same edit to a set through another feature
struct SetMove {
  using Editor = IFeatureEdit;
  IUnknown* vector;
  Ref<ILine> line = query<ILine>(vector);

  HRESULT checkArguments() const noexcept {
    if (!vector) return E_POINTER;
    return line ? S_OK : refuse<Editor>(E_INVALIDARG, u"The vector of a move must be a line.");
  }
  Ref<ISpatialReference> system() const { return ask(*line, &IGeometry::get_SpatialReference); }
  HRESULT change(ITransform2D& shape) const noexcept { return shape.Move(line.get()); }
  HRESULT write(ITable* table, ISet* rows, ISpatialReference* system) const {
    return queryOrThrow<ITableWrite>(table, E_FAIL)->MoveSet(rows, inSystem(line, system).get());
  }
  HRESULT passOn(Editor& editor, ISet* rows) const noexcept { return editor.MoveRowSet(rows, vector); }
};

struct SetRotation {
  using Editor = IFeatureEdit;
  IUnknown* origin;
  double angle;
  Ref<IPoint> point = query<IPoint>(origin);

  HRESULT checkArguments() const noexcept {
    if (!origin) return E_POINTER;
    return point ? S_OK : refuse<Editor>(E_INVALIDARG, u"The origin of a rotation must be a point.");
  }
  Ref<ISpatialReference> system() const { return ask(*point, &IGeometry::get_SpatialReference); }
  HRESULT change(ITransform2D& shape) const noexcept { return shape.Rotate(point.get(), angle); }
  HRESULT write(ITable* table, ISet* rows, ISpatialReference* system) const {
    return queryOrThrow<ITableWrite>(table, E_FAIL)->RotateSet(rows, inSystem(point, system).get(), angle);
  }
  HRESULT passOn(Editor& editor, ISet* rows) const noexcept { return editor.RotateRowSet(rows, origin, angle); }
};

struct SetTransformation {
  using Editor = IFeatureEditExImpl;
  static constexpr int32_t kForward = 0;
  IUnknown* transformation;

  HRESULT checkArguments() const noexcept { return transformation ? S_OK : E_POINTER; }
  Ref<ISpatialReference> system() const { return nullptr; }
  // The geometry lets an IGeometryTransformation apply itself.
  HRESULT change(ITransform2D& shape) const noexcept { return shape.Transform(kForward, transformation); }
  HRESULT write(ITable* table, ISet* rows, ISpatialReference*) const noexcept {
    const auto writer = query<ITableTransformWrite>(table);
    return writer ? writer->TransformSet(rows, transformation) : S_OK;
  }
  HRESULT passOn(Editor& editor, ISet* rows) const noexcept { return editor.TransformRowSet(rows, transformation); }
};

// The row objects of a set edit as they were before, which it restores unless the edit succeeds. The edits of other
// classes that belong to it hand over their rows when they succeed, because it may still roll them back.
class SavedRows {
 public:
  SavedRows() = default;
  SavedRows(const SavedRows&) = delete;
  ~SavedRows() {
    for (auto row = rows_.rbegin(); row != rows_.rend(); ++row) row->second.restore();
    innermost_ = outer_;
  }
  void add(Feature& row) { rows_.emplace_back(Ref<IFeature>(&static_cast<IFeature&>(row)), SavedRow(row)); }
  void onCommitted() noexcept {
    if (outer_)
      outer_->rows_.splice(outer_->rows_.end(), rows_);
    else
      rows_.clear();
  }

 private:
  static inline thread_local SavedRows* innermost_ = nullptr;

  SavedRows* const outer_ = std::exchange(innermost_, this);
  std::list<std::pair<Ref<IFeature>, SavedRow>> rows_;
};

// The set that an edit passes from class to class until it is empty. The caller's set loses its members only once the
// edit has succeeded.
class WorkingSet {
 public:
  explicit WorkingSet(ISet& given) : given_(given), members_(elementsOf(given)) {
    for (const Ref<IUnknown>& member : members_) check(rows_->Add(member.get()));
  }
  ISet& rows() noexcept { return *rows_; }
  void onCommitted() noexcept {
    for (const Ref<IUnknown>& member : members_) {
      VARIANT_BOOL isLeft = VARIANT_FALSE;
      if (succeeded(rows_->Find(member.get(), &isLeft)) && !isLeft) static_cast<void>(given_.Remove(member.get()));
    }
    static_cast<void>(given_.Reset());
  }

 private:
  ISet& given_;
  const Ref<ISet> rows_ = createOrThrow<ISet>(CLSID_Set);
  const std::vector<Ref<IUnknown>> members_;
};

bool hasParts(ITable* wholes) {
  const auto wholeClass = query<IObjectClass>(wholes);
  return wholeClass && std::ranges::any_of(relationshipClassesOf(*wholeClass, vornRelRoleOrigin), [](const auto& each) {
           return ask(*each, &IRelationshipClass::get_IsComposite) != VARIANT_FALSE;
         });
}

// Sets the feature's shape and leaves it in its coordinate system. A search may have chosen that for the feature, whose
// next edit must then be applied in it too. putref_Shape projects the shape to the system of the class.
void replaceShape(IFeature& feature, const Ref<IGeometry>& shape) {
  const auto system = shape ? ask(*shape, &IGeometry::get_SpatialReference) : nullptr;
  check(putOwnShape(feature, shape.get()));
  if (system) check(shape->Project(system.get()));
}

// Stores the unsaved shapes of composite features, so that their parts follow them to the place where the edit starts.
// Parts with unsaved shapes have their own.
void storeUnsavedWholes(ISet& rows, SavedRows& before) {
  std::vector<Feature*> unsaved;
  const auto set = createOrThrow<ISet>(CLSID_Set);
  for (const Ref<IUnknown>& member : elementsOf(rows)) {
    Feature* const row = implementationOfRow(member.get());
    if (!row || row->isNew() || row->isDeleted() || !hasChangedShape(static_cast<IFeature&>(*row))) continue;
    check(set->Add(member.get()));
    unsaved.push_back(row);
  }
  if (unsaved.empty()) return;
  const EditedRows unmoved(*set);
  std::map<ITable*, bool> areWholes;
  for (Feature* const row : unsaved) {
    const auto [table, isNew] = areWholes.try_emplace(row->owner().get());
    if (isNew) table->second = hasParts(table->first);
    if (!table->second) continue;
    before.add(*row);
    RowStore::readAgainForEdit({&row, 1});
    IFeature& feature = *row;
    // A copy, because storing a shape clears its change mark, which the restored row would need.
    replaceShape(feature, ask(feature, &IFeature::get_ShapeCopy));
    check(row->StoreRow(VARIANT_TRUE));
  }
}

// The rows that an edit has changed, by the coordinate system in which it was applied. That may be null.
class ChangedRows {
 public:
  struct Group {
    Ref<ISpatialReference> system;
    Ref<ISet> rows;
  };

  void add(IUnknown* row, const Ref<ISpatialReference>& system) {
    auto group = std::ranges::find_if(groups_, [&](const Group& each) {
      return each.system == system || equalObjects(each.system.get(), system.get());
    });
    if (group == groups_.end()) group = groups_.insert(group, {system, createOrThrow<ISet>(CLSID_Set)});
    check(group->rows->Add(row));
  }
  const std::vector<Group>& groups() const noexcept { return groups_; }

 private:
  std::vector<Group> groups_;
};

// The coordinate system of the feature's shape, or of its class if `shape` is null.
Ref<ISpatialReference> systemOf(IFeature& feature, IGeometry* shape) {
  if (shape) return ask(*shape, &IGeometry::get_SpatialReference);
  const auto featureClass = query<IGeoDataset>(ask(feature, &IFeature::get_Table));
  return featureClass ? ask(*featureClass, &IGeoDataset::get_SpatialReference) : nullptr;
}

// Changes the shapes in memory. `area` may be null.
template <class Edit>
ChangedRows changeShapes(ISet& features, const Edit& edit, IRedrawArea* area, SavedRows& before) {
  ChangedRows changed;
  const Ref<ISpatialReference> system = edit.system();
  const std::vector<Ref<IUnknown>> members = elementsOf(features);
  std::vector<Feature*> rows;
  for (const Ref<IUnknown>& member : members)
    if (Feature* const own = implementationOfRow(member.get())) rows.push_back(own);
  for (Feature* const row : rows) before.add(*row);
  RowStore::readAgainForEdit(rows);
  for (const Ref<IUnknown>& member : members) {
    const auto feature = query<IFeature>(member);
    if (!feature) throw Failure(error::FeatureNotFound, u"The set contains a row that is not a feature.");
    const auto shape = ask(*feature, &IFeature::get_ShapeCopy);
    const auto own = systemOf(*feature, shape.get());
    changed.add(member.get(), system ? system : own);
    if (!shape) continue;
    if (area) static_cast<void>(area->AddGeometry(shape.get()));
    const auto movable = query<ITransform2D>(shape);
    const bool isForeign = system && own && own != system && !equalObjects(own.get(), system.get());
    if (isForeign) check(shape->Project(system.get()));
    check(movable ? edit.change(*movable) : E_NOINTERFACE);
    if (isForeign) check(shape->Project(own.get()));
    replaceShape(*feature, shape);
    if (area) static_cast<void>(area->AddGeometry(shape.get()));
  }
  return changed;
}

// Each feature that receives the set removes the rows of its own class from it.
template <class Edit>
HRESULT passOnRemainingRows(ISet* rows, const Edit& edit) noexcept {
  if (!rows) return E_POINTER;
  return attempt<typename Edit::Editor>([&] {
    check(rows->Reset());
    for (Ref<IUnknown> member; fetched(rows->Next(member.out())) && member;)
      if (const auto editor = query<typename Edit::Editor>(member)) check(edit.passOn(*editor, rows));
  });
}

// Ends the set edit if `end` is true, even after a failure. Returns the first failure.
HRESULT finishSetEdit(IRowImpl& row, VARIANT_BOOL end, HRESULT result) noexcept {
  const HRESULT ended = end ? row.EndSetEdit() : S_OK;
  RETURN_IF_FAILED(result);
  return failed(ended) ? ended : S_OK;
}

}  // namespace

// Removes the members of this row's table from `rows`, and returns those that are not deleted.
Ref<ISet> FeatureEdit::extractRowsOfClass(ISet& rows) {
  const Ref<ITable>& owner = record().owner();
  Ref<ISet> found;
  check(create(CLSID_Set, found));
  Ref<ITable> compared = owner;  // the table of the previous row
  bool isOwn = true;
  for (const Ref<IUnknown>& member : elementsOf(rows)) {
    Ref<ITable> table;
    if (const auto buffer = query<IBufferTargetClass>(member))
      table = ask(*buffer, &IBufferTargetClass::get_TargetClass);
    else if (const auto other = query<IRow>(member))
      table = ask(*other, &IRow::get_Table);
    if (!table) throw Failure(E_FAIL, u"The set contains an object that is not a row of a table.");
    if (table != compared) isOwn = isSameClass(table.get(), owner.get());
    compared = std::move(table);
    if (!isOwn) continue;
    if (!isDeleted(member.get())) check(found->Add(member.get()));
    check(rows.Remove(member.get()));
  }
  return found;
}

HRESULT FeatureEdit::DeleteRowSet(ISet* rows) noexcept {
  if (!rows) return E_POINTER;
  return attempt<IRowEdit>([&] {
    const auto table = queryOrThrow<ITableWrite>(record().owner(), E_FAIL);
    WorkingSet working(*rows);
    const auto own = extractRowsOfClass(working.rows());
    const std::vector<Ref<IUnknown>> deleted = elementsOf(*own);  // first, because it can fail
    check(table->DeleteSet(own.get()));
    for (const Ref<IUnknown>& member : deleted)
      if (const auto row = query<IRowImpl>(member)) check(row->MarkDeleted());
    working.onCommitted();
  });
}

// A failing delegate yields null and S_OK.
HRESULT FeatureEdit::DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept {
  if (!delegate) return E_POINTER;
  RETURN_IF_FAILED(clearOut(result));
  static_cast<void>(delegate->Query(row(), value, result));
  return S_OK;
}

// --- Moving, rotating and transforming ---------------------------------------------------------------

template <class Edit>
HRESULT FeatureEdit::editSet(ISet* rows, const Edit& edit) noexcept {
  if (!record().owner()) return E_FAIL;
  if (!rows) return E_POINTER;
  RETURN_IF_FAILED(edit.checkArguments());
  const Ref<IFeature> self(row());  // the set may hold the only other reference
  SavedRows before;                 // restores the row objects after a rollback
  std::optional<WorkingSet> working;
  VARIANT_BOOL started = VARIANT_FALSE;
  const HRESULT edited = attempt<typename Edit::Editor>([&] {
    working.emplace(*rows);
    check(entry<RowStore>().BeginSetEdit(rows, &started));
    AtomicChange change(workspaceOfTable(record().owner().get()).get());
    storeUnsavedWholes(*rows, before);
    const EditedRows editedRows(*rows);
    const auto own = extractRowsOfClass(working->rows());
    const ChangedRows changed =
        changeShapes(*own, edit, ask(entry<IFeatureDraw>(), &IFeatureDraw::get_RedrawArea).get(), before);
    for (const auto& [system, group] : changed.groups())
      check(edit.write(record().owner().get(), group.get(), system.get()));
    check(passOnRemainingRows(&working->rows(), edit));
    change.commit();
  });
  RETURN_IF_FAILED(finishSetEdit(entry<RowStore>(), started, edited));  // this may be what commits
  before.onCommitted();
  working->onCommitted();
  return S_OK;
}

HRESULT FeatureEdit::MoveRowSet(ISet* rows, IUnknown* vector) noexcept { return editSet(rows, SetMove{vector}); }
HRESULT FeatureEdit::RotateRowSet(ISet* rows, IUnknown* origin, double angle) noexcept {
  return editSet(rows, SetRotation{origin, angle});
}
HRESULT FeatureEdit::TransformRowSet(ISet* rows, IUnknown* transformation) noexcept {
  return editSet(rows, SetTransformation{transformation});
}

HRESULT FeatureEditSteps::MoveRemainingRows(ISet* rows, IUnknown* vector, VARIANT_BOOL end) noexcept {
  return finishSetEdit(entry<RowStore>(), end, passOnRemainingRows(rows, SetMove{vector}));
}
HRESULT FeatureEditSteps::RotateRemainingRows(ISet* rows, IUnknown* origin, double angle, VARIANT_BOOL end) noexcept {
  return finishSetEdit(entry<RowStore>(), end, passOnRemainingRows(rows, SetRotation{origin, angle}));
}
HRESULT FeatureEditSteps::TransformRemainingRows(ISet* rows, IUnknown* transformation, VARIANT_BOOL end) noexcept {
  return finishSetEdit(entry<RowStore>(), end, passOnRemainingRows(rows, SetTransformation{transformation}));
}

HRESULT FeatureEditSteps::BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept {
  return entry<RowStore>().BeginSetEdit(rows, started);
}

HRESULT FeatureEditSteps::BeginCheckedSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept {
  RETURN_IF_FAILED(clearOut(started));
  VARIANT_BOOL match = VARIANT_FALSE;
  RETURN_IF_FAILED(RowSetMatchesClass(rows, &match));
  return match ? BeginSetEdit(rows, started) : refuse<IFeature>(error::SpatialReferencesDiffer);
}

}  // namespace vorn
