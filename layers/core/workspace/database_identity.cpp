/*
 * Copies out of a workspace what tells its database from others, and later compares two such
 * copies without the workspaces. Values that the constructor does not get stay empty or null, and
 * isSameAs then decides by what is left, from the factory class down to the path.
 */
#include "core/workspace/database_identity.h"

#include <vorn/workspace_connections.h>

#include "core/errors.h"
#include "core/workspace/connection_properties.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"

namespace vorn {

DatabaseIdentity::DatabaseIdentity(IWorkspace& workspace) : factoryClass_(MerivalUtil::factoryClassOf(&workspace)) {
  BString path;
  Ref<IPropertySet> connection;
  if (hasValue(keepingErrorInfo([&] { return workspace.get_PathName(path.out()); }))) path_ = path.view();
  if (hasValue(keepingErrorInfo([&] { return workspace.get_ConnectionProperties(connection.out()); })) && connection)
    connection_ = copyOfProperties(*connection);
  static_cast<void>(hasValue(keepingErrorInfo([&] { return workspace.get_WorkspaceFactory(factory_.out()); })));
}

bool DatabaseIdentity::isSameAs(const DatabaseIdentity& other) const {
  if (factoryClass_ != other.factoryClass_) return false;
  const bool haveConnections = connection_ && other.connection_;
  // Either side's factory would do, because the factory classes are equal by now.
  if (const auto comparison = haveConnections ? query<IConnectionCompare>(factory_) : nullptr) {
    VARIANT_BOOL database = VARIANT_FALSE, user = VARIANT_FALSE, version = VARIANT_FALSE;
    check(comparison->CompareConnections(connection_.get(), other.connection_.get(), &database, &user, &version));
    return database && version;
  }
  // If only one side has connection properties, the path decides alone. Two empty paths prove
  // nothing, so they do not match.
  return path_ == other.path_ &&
         (haveConnections ? equalObjects(connection_.get(), other.connection_.get()) : !path_.empty());
}

}  // namespace vorn
