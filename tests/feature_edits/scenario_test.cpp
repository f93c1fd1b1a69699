// A user validates a network of pipes, splits and moves features, and takes all edits back.
#include <gmock/gmock.h>

#include <vorn/feature_geometries.h>

#include "splits/assets.h"
#include "validation/pipes.h"

namespace vorn::stored {
namespace {

using testing::HasSubstr;

// Runs a whole editing session over pipes with shapes and costs, using the rules and subtypes that
// the base class helps to set up.
class EditingScenario : public PipesTest {
 protected:
  // The positions continue after the material and have to match the order in which the constructor
  // adds the fields.
  enum { kShape = kMaterial + 1, kCost };

  // Replaces the table of pipes by a feature class that also has a cost.
  EditingScenario() {
    // The old table has to go first, because the new one takes its name. The subtypes went with it
    // and are added again at the end.
    check(query<IDataset>(pipes)->Delete());
    const auto fields = query<IFieldsEdit>(pipeFields());
    check(fields->AddField(newShapeField(u"Shape", vornGeometryPolyline).get()));
    // The cost is divided in proportion to the length when a pipe is split.
    check(fields->AddField(newPolicyField(u"Cost", vornFieldTypeDouble, vornSPTGeometryRatio).get()));
    pipes = newTable(workspace, u"Pipes", fields);
    addSubtypes(pipes, u"Main", u"Service");
  }

  Ref<ITable> newTableWith(const char16_t* name, const Ref<IFieldEdit>& field) const {
    return newTable(workspace, name, newFields({newField(u"OBJECTID", vornFieldTypeOID), field}));
  }

  static std::vector<Points> shapesOf(const Ref<ITable>& table) {
    const auto binding = create<IEnumGeometryBind>(CLSID_EnumFeatureGeometry);
    // The order by object ID makes the lists comparable before and after the edits.
    check(binding->BindGeometrySource(ordered(u"", u"ORDER BY OBJECTID").get(), table.get()));
    std::vector<Points> shapes;
    for (const auto& each : itemsOf(query<IEnumGeometry>(binding))) shapes.push_back(pointsOf(each));
    return shapes;
  }
  double costOf(int64_t pipe) const { return valueOf(getRow(pipes, pipe), kCost).dblVal; }
};

TEST_F(EditingScenario, ValidateSplitMoveCutAndUndo) {
  {
    // Pipe 1 is valid. Pipe 2 is a main made of wood, which the rule added below does not allow.
    // Pipe 4 differs from the valid ones by its value of 50 instead of 5. So 2 and 4 are the
    // invalid ones.
    insert(pipes, {{}, int32_t{kMain}, 5, u"iron", line({{0, 0}, {10, 0}}), 100.0});
    insert(pipes, {{}, int32_t{kMain}, 5, u"wood", line({{0, 1}, {10, 1}}), 40.0});
    insert(pipes, {{}, int32_t{kService}, 5, u"wood", line({{0, 2}, {10, 2}}), 40.0});  // the rule is only for mains
    insert(pipes, {{}, int32_t{kService}, 50, u"iron", line({{0, 3}, {10, 3}}), 40.0});
    insert(newTableWith(u"Parcels", newShapeField(u"Shape", vornGeometryPolygon)), {{}, polygon(square(0, 0, 10))});
    const auto inspections = newTableWith(u"Inspections", newField(u"PipeID", vornFieldTypeInteger));
    // Inspections 1 and 2 belong to pipe 1, and inspection 3 belongs to pipe 2.
    for (const int32_t pipe : {1, 1, 2}) insert(inspections, {{}, pipe});
    newRelation(pipes, inspections,
                {.name = u"Checks", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"PipeID"});
    addRule(kMain, u"Material", u"Metals");
  }
  reopen();
  EXPECT_EQ(invalidIds(pipes), (Oids{2, 4}));
  EXPECT_THAT(fileContent(logPath()),
              testing::AllOf(HasSubstr("Class name - Pipes:"), HasSubstr("Material"),
                             HasSubstr(" 4 Features were validated \n 2 Features are invalid")));

  const auto parcels = openTable(workspace, u"Parcels");
  const auto checks = openRelation(workspace, u"Checks");
  // Keeps the shapes from before the session, which the undo has to bring back exactly.
  const auto pipeShapes = shapesOf(pipes), parcelShapes = shapesOf(parcels);
  const auto session = query<IWorkspaceEdit>(workspace);
  check(session->StartEditing());

  // Every piece is a new feature, so the inspections have to move.
  check(session->StartEditOperation());
  // The cut at x 3 gives pieces of length 3 and 7, so the cost of 100 becomes 30 and 70. The
  // longer piece gets both inspections.
  const auto pieces = split(query<IFeature>(getRow(pipes, 1)), point(3, 0), SplitKind::Replacing).created;
  check(session->StopEditOperation());
  ASSERT_EQ(pieces.size(), 2u) << lastError();
  EXPECT_DOUBLE_EQ(costOf(oidOf(pieces[0])), 30);
  EXPECT_DOUBLE_EQ(costOf(oidOf(pieces[1])), 70);
  EXPECT_EQ(relatedIds(checks, pieces[0]), Oids{});
  EXPECT_EQ(relatedIds(checks, pieces[1]), (Oids{1, 2}));

  // The set mixes rows of two tables, and a single call on one of the pieces moves them all.
  const auto moved = setOf(Rows{pieces[0], getRow(parcels, 1), pieces[1]});
  check(session->StartEditOperation());
  ASSERT_EQ(query<IFeatureEdit>(pieces[0])->MoveRowSet(moved.get(), vectorOf(100, 50).get()), S_OK) << lastError();
  check(session->StopEditOperation());

  check(session->StartEditOperation());
  // The parcel now reaches from x 100 to 110 and from y 50 to 60, and the line at x 104 crosses it
  // completely. The parts measure 6 by 10 and 4 by 10. The larger one keeps the ID 1.
  ASSERT_EQ(split(query<IFeature>(getRow(parcels, 1)), line({{104, 0}, {104, 99}})).code, S_OK) << lastError();
  check(session->StopEditOperation());
  // Pipe 1 is gone, so the list begins with pipe 2. The pieces have newer IDs and come last, moved
  // by (100, 50).
  EXPECT_EQ(shapesOf(pipes),
            (std::vector<Points>{
                pipeShapes[1], pipeShapes[2], pipeShapes[3], {{100, 50}, {103, 50}}, {{103, 50}, {110, 50}}}));
  EXPECT_EQ(shapesOf(parcels).size(), 2u);
  EXPECT_EQ(sizeOf(shapeOf(getRow(parcels, 1))), 60);
  EXPECT_EQ(sizeOf(shapeOf(getRow(parcels, 2))), 40);
  EXPECT_EQ(invalidIds(pipes), (Oids{2, 4}));

  // Takes back the cut, the move and the split, in this order.
  for (int operation = 0; operation < 3; ++operation) ASSERT_EQ(session->UndoEditOperation(), S_OK) << lastError();
  check(session->StopEditing(VARIANT_TRUE));
  // A second workspace on the same file shows what was really saved.
  const auto file = openWorkspace(folder.file());
  EXPECT_EQ(shapesOf(openTable(file, u"Pipes")), pipeShapes);
  EXPECT_EQ(shapesOf(openTable(file, u"Parcels")), parcelShapes);
  // The envelope covers the original places of the four pipes, while the moved pieces lay beyond x
  // 100. Pipe 1 is back under its old ID, with its full cost and its inspections.
  EXPECT_EQ(count(pipes, lying(vornSpatialRelIntersects, envelope(-1, -1, 11, 11))), 4);
  EXPECT_EQ(costOf(1), 100);
  EXPECT_EQ(relatedIds(checks, getRow(pipes, 1)), (Oids{1, 2}));
  EXPECT_EQ(relatedIds(checks, getRow(pipes, 2)), Oids{3});
}

}  // namespace
}  // namespace vorn::stored
