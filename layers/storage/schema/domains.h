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

class Domains {
 public:
  Domains(Connection& connection, IWorkspace& workspace) noexcept : connection_(connection), workspace_(workspace) {}
  ~Domains();

  // Null: there is none. All who ask get one object, as the file has it now.
  Ref<IDomain> find(std::u16string_view name);
  std::vector<Ref<IDomain>> all();

  int32_t add(IDomain& domain);
  void alter(IDomain& domain);  // found by its name
  void remove(std::u16string_view name);
  // Adds those of the fields that aren't there yet.
  void addFrom(IField& field);
  void addFrom(IFields& fields);

 private:
  struct Known {
    Ref<IDomain> domain;
    int64_t version;
  };
  void write(IDomain& domain, int64_t id);

  Connection& connection_;
  IWorkspace& workspace_;
  std::map<std::u16string, Known, FoldCaseLess> known_;
};

}  // namespace vorn::storage
