/*
 * Binds enumerators of feature geometries to tables and selections and checks their shapes, count,
 * clones, equality and state after a failed binding. The fixture fills a class with points whose x
 * equals their object ID, so a list of x coordinates tells which rows came back. Its helper binds
 * through one interface and returns the other one for reading. Reading goes on from the current
 * position to the end, so an enumerator has to be reset before it can be read again.
 */
#include <vorn/feature_geometries.h>
#include <vorn/selections.h>

#include "feature_edits/edited_classes.h"

namespace vorn::stored {
namespace {

using Xs = std::vector<int64_t>;

class GeometryEnumeratorTest : public EditedClassesTest {
 protected:
  // The wells are a member with an initializer, so the table exists before this body runs. The
  // rows get the IDs 1, 2 and 3 in this order.
  GeometryEnumeratorTest() {
    for (const double x : {1, 2, 3}) place(wells, point(x, 0));
  }
  // Returns the enumerator even if the binding is expected to fail, so that tests can work with an
  // unbound one.
  static Ref<IEnumGeometry> bound(IUnknown* source, const Ref<IQueryFilter>& filter = {}, HRESULT expected = S_OK) {
    const auto binding = create<IEnumGeometryBind>(CLSID_EnumFeatureGeometry);
    EXPECT_EQ(binding->BindGeometrySource(filter.get(), source), expected) << lastError();
    return query<IEnumGeometry>(binding);
  }
  // Reads the coordinates only at the end, so that a recycled shape would show.
  static Xs remainingXs(const Ref<IEnumGeometry>& shapes) {
    Xs xs;
    // A row without a shape yields a null item, noted as -1, which is not the x of any well.
    for (const auto& shape : itemsOf(shapes)) xs.push_back(shape ? static_cast<int64_t>(pointsOf(shape)[0].X) : -1);
    return xs;
  }
  static Ref<ISelectionSet> select(const Ref<ITable>& table, const char16_t* clause) {
    Ref<ISelectionSet> selection;
    check(table->Select(where(clause).get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
    return selection;
  }
  const Ref<ITable> wells = features(u"Wells", vornGeometryPoint);
};

TEST_F(GeometryEnumeratorTest, FiltersTheShapesButNotTheCount) {
  // Row 4 has no shape but passes the filter, so the table yields 2, 3 and -1, while its count of
  // 4 ignores the filter. The selection holds rows 1 and 2: the filter leaves 2, and the count
  // stays 2.
  place(wells, nullptr);
  const struct {
    Ref<IUnknown> source;
    Xs xs;
    int32_t count;
  } cases[] = {{wells, {2, 3, -1}, 4}, {select(wells, u"OBJECTID < 3"), {2}, 2}};
  for (const auto& each : cases) {
    const auto shapes = bound(each.source.get(), where(u"OBJECTID > 1"));
    EXPECT_EQ(ask(*shapes, &IEnumGeometry::get_Count), each.count);
    EXPECT_EQ(remainingXs(shapes), each.xs);
    // The clone is made from an enumerator that is at its end, yet it starts from the beginning.
    // Reading it does not rewind the original, as the next line shows.
    EXPECT_EQ(remainingXs(query<IEnumGeometry>(ask(*query<IClone>(shapes), &IClone::Clone))), each.xs);
    EXPECT_EQ(remainingXs(shapes), Xs{});
    EXPECT_EQ(shapes->Reset(), S_OK);
    EXPECT_EQ(remainingXs(shapes), each.xs);
  }
}

TEST_F(GeometryEnumeratorTest, AFailedBindingLeavesNoCursor) {
  const auto notes = table(u"Notes");
  const std::pair<Ref<IUnknown>, const char16_t*> cases[] = {
      {nullptr, u""}, {notes, u""}, {select(notes, u""), u""}, {wells, u"Missing = 1"}};
  for (const auto& [source, clause] : cases) {
    // The enumerator is first bound successfully. If the failed binding kept the old cursor, Next
    // would still return the first well.
    const auto shapes = bound(wells.get());
    EXPECT_LT(query<IEnumGeometryBind>(shapes)->BindGeometrySource(where(clause).get(), source.get()), 0);
    Ref<IGeometry> shape;
    EXPECT_EQ(shapes->Next(shape.out()), E_FAIL);
  }
}

TEST_F(GeometryEnumeratorTest, IsEqualForTheSameSourceAndAnEqualFilter) {
  const auto equal = [](const Ref<IEnumGeometry>& a, const Ref<IEnumGeometry>& b) {
    return ask(query<IClone>(a), &IClone::IsEqual, query<IClone>(b).get());
  };
  const auto all = bound(wells.get()), some = bound(wells.get(), where(u"OBJECTID > 1"));
  // An enumerator without a source is not even equal to itself.
  const auto unbound = bound(nullptr, {}, E_FAIL);
  EXPECT_TRUE(equal(all, bound(wells.get())));
  // The two filters are different objects with the same clause, so they are compared by content.
  EXPECT_TRUE(equal(some, bound(wells.get(), where(u"OBJECTID > 1"))));
  EXPECT_FALSE(equal(some, bound(wells.get(), where(u"OBJECTID > 2"))));
  EXPECT_FALSE(equal(all, some) || equal(some, all) || equal(all, unbound) || equal(unbound, unbound));
  EXPECT_FALSE(equal(all, bound(features(u"Poles", vornGeometryPoint).get())));

  // Assigning passes on both the source and the filter: the unbound enumerator now yields 2 and 3.
  // A point can be cloned too, but it is no enumerator and is refused.
  EXPECT_EQ(query<IClone>(unbound)->Assign(query<IClone>(some).get()), S_OK);
  EXPECT_EQ(remainingXs(unbound), (Xs{2, 3}));
  EXPECT_EQ(query<IClone>(all)->Assign(query<IClone>(point(0, 0)).get()), E_INVALIDARG);
}

TEST_F(GeometryEnumeratorTest, AnAnnotationFeatureServesAsTheRowOfAClass) {
  const auto labels = table(u"Labels", newShapeField(u"Shape", vornGeometryPoint), &CLSID_CoverageAnnotationFeature);
  const auto label = query<ICoverageAnnotationFeature>(place(labels, point(1, 0)));
  ASSERT_TRUE(label);
  const Ref<IUnknown> element = point(0, 0);
  EXPECT_EQ(label->putref_Element(element.get()), S_OK);
  // The move by 4 takes the label from x 1 to 5. The enumerator reads it from the table, so the
  // move has been stored.
  EXPECT_EQ(query<IFeatureEdit>(label)->MoveRowSet(setOf(std::array{label}).get(), vectorOf(4, 0).get()), S_OK);
  EXPECT_EQ(remainingXs(bound(labels.get())), Xs{5});
  // The element is the same object as before the move.
  EXPECT_EQ(ask(*label, &ICoverageAnnotationFeature::get_Element), element);
  EXPECT_EQ(label->putref_Element(nullptr), S_OK);
  EXPECT_FALSE(ask(*label, &ICoverageAnnotationFeature::get_Element));
}

}  // namespace
}  // namespace vorn::stored
