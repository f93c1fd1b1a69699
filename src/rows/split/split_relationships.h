// Carries the relationships of a feature over to the pieces of its split; see vornRelationshipSplitPolicy. Functions
// that are not noexcept throw Failure.
#pragma once

#include <span>
#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>
#include <vorn/relationships.h>
#include <vorn/split_policies.h>
#include <vorn/tables.h>

namespace vorn {

class Feature;

// A relationship that was removed from a feature.
struct DetachedRelationship {
  Ref<IRelationshipClass> relationshipClass;
  Ref<IObject> related;
  bool isOrigin;  // the end at which the feature stood
  int32_t policy;
  Ref<IRowBuffer> attributes;  // a copy of the relationship's row; null if the class has no table
};

// What a split does with the feature that it divides.
enum class SplitSource { Kept, Deleted };

// Removes the feature's relationships, except those with vornRSPIgnore. One whose foreign key cannot be null is listed
// but stays in place, so the feature must not be deleted before the pieces are related. After a failure, `detached`
// holds those that were removed until then.
void detachRelationships(IFeature& feature, SplitSource source, std::vector<DetachedRelationship>& detached);

// Forgets the relationships with vornRSPDelete, which are needed only to take a failed split back.
void dropDeletedRelationships(std::vector<DetachedRelationship>& detached);

// Creates the relationship again for this feature, whatever its policy.
void reattachRelationship(const DetachedRelationship& relationship, IObject& feature);

// Relates the pieces by the policies. They must be stored, and be of a class of this shape type.
void distributeRelationships(std::span<const DetachedRelationship> relationships, std::span<const Ref<IFeature>> pieces,
                             vornGeometryType shapeType);

// Returns the shape type of the feature's class. Throws error::SplitNotSupported unless it is polyline or polygon.
vornGeometryType splittableShapeType(Feature& feature);

// The whole bodies of the methods of IFeatureEditImpl. The records are IFeatureRelationshipInfo objects.
HRESULT collectRelationships(Feature& feature, ISet** records) noexcept;
HRESULT restoreRelationships(Feature& feature, ISet* features, ISet* records) noexcept;

}  // namespace vorn
