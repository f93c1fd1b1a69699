// Opens a workspace, as every host does.
#pragma once

#include <vorn/collections.h>

#include "../host.h"
#include "workspace.h"

// `settings` are those of libpq, such as "host=db.example.org dbname=town".
inline vorn::Ref<vorn::IWorkspace> openPostgres(const std::string& settings) {
  using namespace vorn;
  const auto properties = host::make<IPropertySet>(CLSID_PropertySet);
  const Variant value(std::filesystem::path(settings).u16string());
  host::check(properties->SetProperty(BString(u"SETTINGS"), &value));
  Ref<IWorkspace> workspace;
  host::check(host::make<IWorkspaceFactory>(postgres::CLSID_PostgresWorkspaceFactory)
                  ->Open(properties.get(), 0, workspace.out()));
  return workspace;
}
