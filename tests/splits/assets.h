// A stored feature class whose features the tests split.
#pragma once

#include <vorn/feature_edits.h>
#include <vorn/split_policies.h>

#include "geometry/shapes.h"
#include "relationships/relations.h"

namespace vorn::stored {

// Provides the store, the split call and the relationships that the split tests share. Assets
// makes a feature class in a workspace of its own, and a test adds a feature to it, passes that to
// split and then reads sizes, costs or other values back in the order of the ids. Links adds a
// second table and a relationship class to the workspace of an existing Assets, for tests that
// watch what a split does to related rows. Failures in the setup go through check, while the
// result code of a split is returned for the test to judge.
enum class SplitKind { Replacing, Keeping, KeepingWithZs, ByClassMode };

// Holds the features that the split created. The source is not among them, even when it keeps a
// piece.
struct SplitResult {
  HRESULT code;
  std::vector<Ref<IFeature>> created{};
};

// Calls the edit method that belongs to the kind. Replacing deletes the source and creates a
// feature for each piece; the other kinds leave one piece with the source.
inline SplitResult split(const Ref<IFeature>& feature, const Ref<IGeometry>& splitter,
                         SplitKind kind = SplitKind::Keeping) {
  Ref<ISet> set;
  const auto edit = query<IFeatureEdit3>(feature);
  SplitResult result{kind == SplitKind::Replacing ? edit->Split(splitter.get(), set.out())
                     : kind == SplitKind::Keeping ? edit->SplitWithAttributes(splitter.get(), set.out())
                     : kind == SplitKind::ByClassMode
                         ? edit->SplitByClassMode(splitter.get(), set.out())
                         : query<IFeatureEdit3D>(feature)->SplitWithAttributes3D(splitter.get(), set.out())};
  // Checks at each call that a set comes back exactly when the split returns S_OK. After a refusal
  // the set is null and `created` stays empty.
  EXPECT_EQ(set != nullptr, result.code == S_OK);
  for (const auto& each : itemsOf(set)) result.created.push_back(query<IFeature>(each));
  return result;
}

// Strings get a list with the single code "a", other types a range from -1000 to 1000. The policy
// belongs to the domain, so a field follows it only through the domain it is given.
inline Ref<IDomain> newPolicyDomain(const char16_t* name, vornFieldType type, vornSplitPolicy policy) {
  const auto domain = type == vornFieldTypeString ? newCodes(name, {u"a"}) : newRange(name, -1000, 1000, type);
  check(domain->put_SplitPolicy(policy));
  return domain;
}
// Each field gets a domain of its own with the same name, so a policy set for one field does not
// reach another.
inline Ref<IFieldEdit> newPolicyField(const char16_t* name, vornFieldType type, vornSplitPolicy policy) {
  const auto field = newField(name, type);
  check(field->putref_Domain(newPolicyDomain(name, type, policy).get()));
  return field;
}

inline Ref<IGeometry> shapeOf(const Ref<IRow>& row) { return ask(*query<IFeature>(row), &IFeature::get_Shape); }
// The area of a polygon, or the length of a line.
inline double sizeOf(const Ref<IGeometry>& geometry) {
  // Only shapes that offer IArea are measured by area. The length is the one on the map, without
  // heights.
  return query<IArea>(geometry) ? get(geometry, &IArea::get_Area) : get(geometry, &ICurve::get_Length);
}

// The defaults give a flat polyline class without a coordinate system, and a default `extension`
// means that the class has none.
struct AssetsOptions {
  vornGeometryType type = vornGeometryPolyline;
  bool hasZ = false, hasM = false;
  Ref<ISpatialReference> reference{};
  Guid extension{};
};

// The feature class "Assets", in a workspace of its own. Cost has the ratio policy.
struct Assets {
  // Must follow the order of the fields in the constructor, as must the value list in add.
  enum : int32_t { kOid, kShape, kGlobalId, kCost, kName, kOwner };

  explicit Assets(const AssetsOptions& options = {}) {
    const auto shapeField = newShapeField(u"Shape", options.type, options.reference);
    // Edits the definition that the shape field already holds, so this has to happen before the
    // table is created.
    const auto definition = query<IGeometryDefEdit>(ask(*shapeField, &IField::get_GeometryDef));
    check(definition->put_HasZ(flag(options.hasZ)));
    check(definition->put_HasM(flag(options.hasM)));
    const auto fields =
        newFields({newField(u"OBJECTID", vornFieldTypeOID), shapeField, newField(u"GlobalID", vornFieldTypeGlobalID),
                   newPolicyField(u"Cost", vornFieldTypeDouble, vornSPTGeometryRatio),
                   newField(u"Name", vornFieldTypeString, 20), newField(u"OwnerID", vornFieldTypeInteger)});
    const auto extension = options.extension == Guid{} ? nullptr : create<IUID>(CLSID_UID);
    if (extension) check(query<IUIDGuid>(extension)->SetGuid(options.extension, 0));
    // Goes through CreateTable with a shape field among the fields, and the rows are later read as
    // features.
    check(query<IWorkspaceOpen>(workspace)->CreateTable(BString(u"Assets"), fields.get(), nullptr, extension.get(),
                                                        nullptr, table.out()));
  }

  // The feature costs 100.
  Ref<IFeature> add(const Ref<IGeometry>& geometry) const {
    // Empty entries stand for the id, the shared slot of GlobalID and, at the end, OwnerID is left
    // out. With a cost of 100, the cost of a piece is its share in percent: 3 of 10 metres cost
    // 30.
    return read(insert(table, {{}, geometry, {}, 100.0, u"Main"}));
  }
  // Fetches the row anew by its id, to see what was stored.
  Ref<IFeature> read(int64_t oid) const { return query<IFeature>(getRow(table, oid)); }
  // Each returns a value for every stored feature, in the order of their ObjectIDs.
  std::vector<double> sizes() const {
    return each([](const Ref<IRow>& row) { return sizeOf(shapeOf(row)); });
  }
  std::vector<double> costs() const {
    return each([](const Ref<IRow>& row) { return valueOf(row, kCost).dblVal; });
  }
  template <class Read>
  std::vector<std::invoke_result_t<Read, Ref<IRow>>> each(Read&& readValue) const {
    std::vector<std::invoke_result_t<Read, Ref<IRow>>> values;
    // New features get higher ids than the source, so a source that kept a piece comes first in
    // the result.
    for (const Ref<IRow>& row : rowsOf(table, ordered(u"", u"ORDER BY OBJECTID"))) values.push_back(readValue(row));
    return values;
  }

  // Comes before the workspace, whose file it holds, and is destroyed after it.
  Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<ITable> table;
};

// The table "Visits" and the relationship class "Links" between it and the assets. If the class is attributed, it has
// the integer attribute Weight.
struct Links {
  enum : int32_t { kOid, kGlobalId, kLabel, kAsset };
  // The defaults describe a simple one-to-many class with the assets as its origin.
  struct Options {
    bool isOrigin = true;  // the end at which the assets stand
    bool isAttributed = false;
    bool isComposite = false;
    int32_t cardinality = vornRelCardinalityOneToMany;
  };

  // Builds on the workspace of the given assets, which owns the folder and so has to outlive this
  // object.
  Links(const Assets& assets, const Options& options) : options(options) {
    others =
        newTable(assets.workspace, u"Visits",
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"GlobalID", vornFieldTypeGlobalID),
                            newField(u"Label", vornFieldTypeInteger), newField(u"AssetID", vornFieldTypeInteger)}));
    // In a simple class the foreign key is a field of the destination: AssetID in Visits if the
    // assets are the origin, OwnerID in Assets if they are the destination.
    RelationshipClassArguments arguments{.name = u"Links",
                                         .cardinality = options.cardinality,
                                         .isComposite = options.isComposite,
                                         .isAttributed = options.isAttributed,
                                         .originPrimaryKey = u"OBJECTID",
                                         .originForeignKey = options.isOrigin ? u"AssetID" : u"OwnerID"};
    // An attributed class also needs a key for the destination. TargetID is a field of neither
    // table.
    if (options.isAttributed) {
      arguments.attributeFields = newFields({newField(u"Weight", vornFieldTypeInteger)});
      arguments.destinationPrimaryKey = u"OBJECTID";
      arguments.destinationForeignKey = u"TargetID";
    }
    relation =
        options.isOrigin ? newRelation(assets.table, others, arguments) : newRelation(others, assets.table, arguments);
  }

  Ref<IObject> addOther(int32_t label) const { return objectAt(others, insert(others, {{}, {}, label})); }
  // Takes the asset first whichever end it stands at, and swaps the two for CreateRelationship,
  // which wants the origin first.
  void relate(const Ref<IObject>& asset, const Ref<IObject>& other, int32_t weight = 0) const {
    Ref<IRelationship> link;
    check(options.isOrigin ? relation->CreateRelationship(asset.get(), other.get(), link.out())
                           : relation->CreateRelationship(other.get(), asset.get(), link.out()));
    if (!options.isAttributed) return;
    // The relationship of an attributed class is also a row, and the class a table, so the weight
    // is written like any other value. Without attributes the weight is ignored.
    setValue(query<IRow>(link), indexOf(query<ITable>(relation), u"Weight"), weight);
    check(query<IRow>(link)->Store());
  }
  void setPolicy(int32_t policy) const { check(query<IRelationshipClass4>(relation)->put_SplitPolicy(policy)); }

  const Options options;
  Ref<ITable> others;
  Ref<IRelationshipClass> relation;
};

}  // namespace vorn::stored
