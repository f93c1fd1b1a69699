/*
 * Turns a workspace name into one connection string and back, carrying the workspace factory in
 * the string as an extra property beside the real connection properties.
 */
#include "core/replicas/replica_connection.h"

#include <vorn/class_ids.h>

#include "core/workspace/connection_properties.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::GDBReplicationUtil {
namespace {

constexpr char16_t kFactoryProperty[] = u"FACTORY";

}  // namespace

std::u16string GetConnectionInfo(IWorkspaceName& name) {
  const auto properties = ask(name, &IWorkspaceName::get_ConnectionProperties);
  const Variant factory(ask(name, &IWorkspaceName::get_WorkspaceFactoryProgID).view());
  check(properties->SetProperty(BString(kFactoryProperty), &factory));
  return toConnectionString(*properties);
}

Ref<IWorkspaceName> GetWorkspaceFromConnectionString(std::u16string_view text) {
  const auto properties = fromConnectionString(text);
  const std::u16string factory = stringProperty(*properties, kFactoryProperty);
  // FACTORY is taken out again, so that the name receives only connection properties; the factory
  // goes into its ProgID instead.
  if (!factory.empty()) check(properties->RemoveProperty(BString(kFactoryProperty)));
  const auto name = createOrThrow<IWorkspaceName>(CLSID_WorkspaceName);
  check(name->put_WorkspaceFactoryProgID(BString(factory.empty() ? u"vornStorage.LocalWorkspaceFactory" : factory)));
  check(name->put_ConnectionProperties(properties.get()));
  return name;
}

// Parsing and writing the string again is enough, because toConnectionString encrypts the
// password.
std::u16string EncryptConnectionInfo(std::u16string_view text) {
  return toConnectionString(*fromConnectionString(text));
}

// Replica 7 named "North" gives "North_Changes_7". The id keeps replicas of the same name apart.
std::u16string MakeReplicationChangesVersionName(int32_t replicaId, std::u16string_view replicaName) {
  return std::u16string(replicaName) + toUtf16("_Changes_" + std::to_string(replicaId));
}

}  // namespace vorn::GDBReplicationUtil
