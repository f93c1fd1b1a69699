// Builds the description from which IWorkspaceDescribedDatasets creates a relationship class.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/schema.h>

namespace vorn {

// The members mean the same as in RelationshipClassDefinition, but the classes are given by name.
struct RelationshipClassArguments {
  std::u16string name{};
  std::u16string originClass{};
  std::u16string destinationClass{};
  std::u16string forwardLabel{};
  std::u16string backwardLabel{};
  int32_t cardinality = vornRelCardinalityOneToMany;
  int32_t notification = vornRelNotificationNone;
  bool isComposite = false;
  bool isAttributed = false;
  bool relatesAttachments = false;
  Ref<IFields> attributeFields{};
  std::u16string originPrimaryKey{};
  std::u16string destinationPrimaryKey{};
  std::u16string originForeignKey{};
  std::u16string destinationForeignKey{};
};

namespace MerivalUtil {
// `parentPath` is the catalog path of the class's container. The arguments are checked when the class is created.
HRESULT DERelationshipClassFromArgumentList(std::u16string_view parentPath, const RelationshipClassArguments& arguments,
                                            IDataElement** description) noexcept;
}  // namespace MerivalUtil

}  // namespace vorn
