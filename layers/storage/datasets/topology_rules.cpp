// The rules that are recorded for the classes of a topology.
#include <vorn/system_tables.h>
#include <vorn/validation.h>

#include "framework/collections/enumerators.h"
#include "storage/datasets/topology.h"

namespace vorn::storage {
namespace {

// A read-only rule. It owns its id and name, so it stays usable after the statement that read it
// has ended, and its setters answer NotSupported.
class StoredTopologyRule final : public Implements<StoredTopologyRule, IRule> {
 public:
  static constexpr ClassInfo about{.name = u"StoredTopologyRule"};
  StoredTopologyRule(int32_t id, std::u16string name) : id_(id), name_(std::move(name)) {}

  HRESULT get_Category(int32_t* category) noexcept override { return answer(category, -1); }
  HRESULT put_Category(int32_t) noexcept override { return refuse<IRule>(error::NotSupported); }
  HRESULT get_HelpString(BSTR* text) noexcept override { return answer(text, name_); }
  HRESULT put_HelpString(BSTR) noexcept override { return refuse<IRule>(error::NotSupported); }
  HRESULT get_ID(int32_t* id) noexcept override { return answer(id, id_); }
  HRESULT put_ID(int32_t) noexcept override { return refuse<IRule>(error::NotSupported); }
  HRESULT get_Type(int32_t* type) noexcept override { return answer(type, kSpatialRule); }

 private:
  static constexpr int32_t kSpatialRule = 4;

  const int32_t id_;
  const std::u16string name_;
};

}  // namespace

// A class that is not a member gets an empty enumerator, not an error. The rules are collected
// first, so a client that enumerates them slowly keeps no statement open.
HRESULT Topology::get_RulesByClass(int32_t classId, IEnumRule** rules) noexcept {
  return produce<ITopologyRuleContainer>(rules, [&] {
    // Holds one state of the database for the member list, the test for the table and the query.
    const Statement snapshot = connection().readSnapshot();
    std::vector<Ref<IRule>> found;
    // The rule table is an ordinary table, which a client may have dropped.
    if (std::ranges::count(members(), classId, &ListedClass::id) && isNameTaken(connection(), c_tnTopoRules)) {
      // The id is bound once and compared with both ends. A rule from class 5 to class 5 is
      // therefore returned once for class 5, not twice.
      Statement row = connection().prepare(
          "SELECT RuleID, Name FROM GDB_TopoRules WHERE ? IN (OriginClassID, DestClassID) ORDER BY RuleID", classId);
      while (row.step())
        found.push_back(make<StoredTopologyRule, IRule>(static_cast<int32_t>(row.integer(0)), row.text(1)));
    }
    return make<SimpleEnumerator2<IEnumRule>, IEnumRule>(std::move(found));
  });
}

}  // namespace vorn::storage
