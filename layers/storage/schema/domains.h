// The domains that a workspace stores, by name.
#pragma once

#include <map>
#include <string>
#include <vector>

#include <vorn/ref.h>
#include <vorn/schema.h>

#include "framework/text/text.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

// Returns 0 if there is no domain of that name.
int64_t findDomain(Connection& connection, std::u16string_view name);

// A field that has the domain, for all rows or for those of a subtype.
struct DomainUse {
  int32_t classId;
  std::u16string className, field;
};
std::vector<DomainUse> usesOfDomain(Connection& connection, std::u16string_view name);

class Domains {
 public:
  Domains(Connection& connection, IWorkspace& workspace) noexcept : connection_(connection), workspace_(workspace) {}
  ~Domains();

  // Returns null if there is no such domain. All callers share one object for each name, which is reloaded if the
  // stored domain has changed.
  Ref<IDomain> find(std::u16string_view name);
  // The same for a name that was read from the row with this id. Throws a DamagedObject if the name finds no domain,
  // because another program has replaced it with null or invalid text.
  Ref<IDomain> requireNamed(std::u16string_view name, int64_t id);
  std::vector<Ref<IDomain>> all();

  int32_t add(IDomain& domain);
  void alter(IDomain& domain);  // replaces the stored domain of the same name
  void remove(std::u16string_view name);
  // Adds the fields' domains, except those that are already stored.
  void addFrom(IField& field);
  void addFrom(IFields& fields);

 private:
  struct Cached {
    Ref<IDomain> domain;
    int64_t version;  // the Version column when the object was loaded
  };
  void write(IDomain& domain, int64_t id);

  Connection& connection_;
  IWorkspace& workspace_;
  // These objects have a non-owning pointer to the workspace, which the destructor clears.
  std::map<std::u16string, Cached, FoldCaseLess> cache_;
};

}  // namespace vorn::storage
