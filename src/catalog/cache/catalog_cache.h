// The catalog's tables in memory.
#pragma once

namespace vorn::catalog {

class CatalogState;

class CatalogCache {
 public:
  explicit CatalogCache(CatalogState& catalog) noexcept : catalog_(catalog) {}

 private:
  [[maybe_unused]] CatalogState& catalog_;
};

}  // namespace vorn::catalog
