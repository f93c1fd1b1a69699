// The workspace factory, by which hosts and saved names reach a database of the server.
#pragma once

#include <vorn/workspace.h>

namespace postgres {

inline constexpr vorn::Guid CLSID_PostgresWorkspaceFactory{"6E1F4B7A-2C53-4D0E-9B58-1A7C93D2E640"};

// Makes the factory known in this process. Call it before a saved name is opened.
//
// IWorkspaceFactory::Open needs one property, "SETTINGS": the connection settings of libpq, such as
// "host=db.example.org dbname=town".
vorn::HRESULT registerWorkspaceFactory() noexcept;

}  // namespace postgres
