// Holds the attribute rules of one class, and checks rows against these and the class's other rules. The class's table
// owns the validator, and forwards its validation interfaces to it.
#include <optional>

#include <vorn/selections.h>

#include "core/errors.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/tables/searches.h"
#include "core/workspace/schema_readers.h"
#include "framework/collections/enumerators.h"
#include "rows/validation/described_rules.h"
#include "rows/validation/network_rules.h"
#include "rows/validation/row_check.h"
#include "rows/validation/rule_tables.h"
#include "rows/validation/validation_log.h"
#include "schema/domains/attribute_rule.h"

namespace vorn {
namespace {

// Rules of these two types are kept by the network and never enter the validator's own rule set,
// so each method that takes a rule has to branch on this first.
bool isConnectivityRule(int32_t type) { return type == vornRTEdgeConnectivity || type == vornRTJunctionConnectivity; }

// Takes the list by value, so the enumerator has its own list and a client can add or delete rules
// while it walks through it.
Ref<IEnumRule> enumerateRules(validation::RuleList rules) {
  return make<SimpleEnumerator2<IEnumRule>, IEnumRule>(std::move(rules));
}

// Returns a copy of the filter, or a new one, that fetches every field. A field that is not fetched cannot be checked.
Ref<IQueryFilter> withAllFields(IQueryFilter* filter) {
  // Working on a copy leaves the caller's filter with its own field list.
  Ref<IQueryFilter> copy = selections::copyOfFilter(filter);
  check(copy->put_SubFields(BString(u"*")));
  return copy;
}

// `valid` must not be null; `message` may be. The text is set just for an invalid row, and detach
// hands its ownership to the caller, which is why the verdict cannot be const.
void giveVerdict(validation::Verdict& verdict, BSTR* message, VARIANT_BOOL* valid) noexcept {
  *valid = flag(verdict.isValid);
  if (message && !verdict.isValid) *message = verdict.message.detach();
}

}  // namespace

// Keeps the attribute rules in memory, while relationship and connectivity rules are looked up
// anew for each query. The public methods are noexcept and return an HRESULT; the private helpers
// throw, so they have to be called inside attempt, produce or guard. Stored attribute rules are
// changed in the workspace first and in memory afterwards, so a failed write leaves the memory as
// it was.
class ObjectClassValidator final : public Implements<ObjectClassValidator, Also<IValidation, IValidation2>,
                                                     IValidation2, IValidationImpl, IAttributeRuleLookup> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassValidator, .name = u"ObjectClassValidator"};

  // --- Loading -------------------------------------------------------------------------------------

  HRESULT Init(IWorkspace* workspace, ITable* table, int32_t classId) noexcept override {
    if (!workspace || !table) return E_POINTER;
    return attempt<IValidation>([&] { load({workspace, table, classId}); });
  }

  HRESULT Refresh() noexcept override {
    // Before Init there is nothing to read again, and that counts as success.
    if (!owner_.table) return S_OK;
    return attempt<IValidation>([&] { load(owner_); });
  }

  // --- Queries -------------------------------------------------------------------------------------

  HRESULT get_Rules(IEnumRule** rules) noexcept override {
    return produce<IValidation>(rules, [&] { return enumerateRules(findRules(std::nullopt)); });
  }
  HRESULT get_RulesBySubtypeCode(int32_t code, IEnumRule** rules) noexcept override {
    return produce<IValidation>(rules, [&] { return enumerateRules(findRules(code)); });
  }
  // Yields at most one attribute rule per subtype. An empty name gives an empty list here, while
  // GetAttributeRule rejects it.
  HRESULT get_RulesByField(BSTR fieldName, IEnumRule** rules) noexcept override {
    return produce<IValidation>(rules, [&] {
      validation::RuleList found;
      if (!view(fieldName).empty())
        for (const auto& [subtype, fields] : rules_.subtypes())
          if (const auto rule = findFieldRule(subtype, fieldName)) found.push_back(rule);
      return enumerateRules(std::move(found));
    });
  }

  HRESULT GetAttributeRule(int32_t subtypeCode, BSTR fieldName, IAttributeRule** rule) noexcept override {
    return produce(rule, [&] {
      if (view(fieldName).empty()) throw Failure(E_INVALIDARG);
      const auto found = findFieldRule(subtypeCode, fieldName);
      // A missing rule is an ordinary outcome, passed to produce as nullopt, and not an exception
      // like the empty name above.
      return found ? std::optional(found) : std::nullopt;
    });
  }

  HRESULT get_ClassRules(IEnumRule** rules) noexcept override {
    RETURN_IF_FAILED(clearOut(rules));
    // The class rules come from the table's own IValidationImpl, which is also the last source
    // that load turns to.
    return attempt<IValidation>([&] { return owner().tableAs<IValidationImpl>()->get_ClassRules(rules); });
  }

  HRESULT ReservedCheck(int32_t, int32_t, int32_t, VARIANT_BOOL* result) noexcept override {
    RETURN_IF_FAILED(clearOut(result));
    return E_NOTIMPL;
  }

  // --- Stored changes ------------------------------------------------------------------------------

  HRESULT AddRule(IRule* rule) noexcept override {
    if (!rule) return E_POINTER;
    return attempt<IValidation>([&] {
      const int32_t type = ask(*rule, &IRule::get_Type);
      // The rule set stays untouched, since findRules asks the network for these rules each time.
      if (isConnectivityRule(type)) return network(E_FAIL)->AddRule(queryOrThrow<IConnectivityRule>(rule).get());
      if (type != vornRTAttribute) throw Failure(E_INVALIDARG, u"A rule of this type cannot be added to a class.");
      const auto given = queryOrThrow<IAttributeRule>(rule, E_FAIL);
      // A client may use its object for the next rule, too. That of a host may check more than the domain.
      const auto added = implementationOf<AttributeRule>(given.get()) ? validation::copyOfRule(*given) : given;
      if (usesCatalog()) {
        validation::addDescribedRule(owner(), *added);
      } else {
        validation::storeRuleRows(owner(), *added);
        // The client's object gets the id of the stored copy, because findPlace compares ids when
        // that object is later passed to DeleteRule. A rule that belongs to another class keeps
        // its id. A failure here is ignored, as the rule is already stored.
        if (!hasOtherOwner(*given, identity(owner_))) static_cast<void>(given->put_ID(ask(*added, &IRule::get_ID)));
      }
      rules_.add(*added);
      return S_OK;
    });
  }

  HRESULT DeleteRule(IRule* rule) noexcept override {
    if (!rule) return E_POINTER;
    return attempt<IValidation>([&] {
      const int32_t type = ask(*rule, &IRule::get_Type);
      if (type == vornRTRelationship)
        throw Failure(E_INVALIDARG, u"A relationship rule is deleted through its relationship class.");
      if (isConnectivityRule(type)) return network(E_FAIL)->DeleteRule(queryOrThrow<IConnectivityRule>(rule).get());
      if (usesCatalog()) {
        // Rules in the catalog have no id, so subtype and field alone tell which one is meant.
        const auto deleted = queryOrThrow<IAttributeRule>(rule);
        validation::deleteDescribedRule(owner(), *deleted);
        rules_.remove(validation::placeOf(*deleted));
      } else {
        deleteFromRuleTables(*rule);
      }
      // The deleted rule no longer belongs to this class, so its owner is cleared, unless the
      // object belongs to a different class and was merely used to name the rule.
      if (!hasOtherOwner(*rule, identity(owner_))) setRuleOwner(*rule, {});
      return S_OK;
    });
  }

  // Accepts connectivity rules and nothing else; an attribute rule fails with RuleNotAlterable.
  // Nothing changes in memory, since the network keeps the rule.
  HRESULT AlterRule(IRule* rule) noexcept override {
    if (!rule) return E_POINTER;
    return attempt<IValidation2>([&] {
      if (!isConnectivityRule(ask(*rule, &IRule::get_Type))) throw Failure(error::RuleNotAlterable);
      return queryOrThrow<INetworkRuleEdit>(network(error::NoConnectivityRules))
          ->AlterRule(queryOrThrow<IConnectivityRule>(rule).get());
    });
  }

  HRESULT DeleteSubtypeRules(int32_t subtypeCode) noexcept override {
    return attempt<IValidation>([&] {
      std::vector<int32_t> ids;
      // The ids have to be collected before removeSubtype drops the rules. A negative id marks a
      // rule that is not stored, so it has no row to delete.
      for (const auto& [field, rule] : rules_.rulesOf(subtypeCode))
        if (const int32_t id = ask(*rule, &IRule::get_ID); id >= 0) ids.push_back(id);
      if (usesCatalog())
        validation::deleteDescribedRules(owner(), subtypeCode);
      else if (!ids.empty())
        validation::deleteRuleRows(owner(), ids);
      rules_.removeSubtype(subtypeCode);
      // usesCatalog has already thrown if the validator was not initialized, so owner_ can be used
      // directly from here on. A class outside a network is finished at this point.
      const auto network = validation::networkOf(owner_);
      if (!network) return S_OK;
      const int32_t classId = ask(*owner_.tableAs<IFeatureClass>(), &IFeatureClass::get_FeatureClassID);
      return queryOrThrow<INetworkRuleSupport>(network)->DeleteSubtypeRules(classId, subtypeCode);
    });
  }

  // --- Changes in memory ---------------------------------------------------------------------------

  HRESULT AddAttributeRule(IAttributeRule* rule) noexcept override {
    // This method and the next two change the rules in memory and write nothing. The next
    // successful load replaces the whole set, and with it these changes.
    return rule ? guard([&] { rules_.add(*rule); }) : E_POINTER;
  }
  HRESULT ReplaceFieldRule(IAttributeRule* rule) noexcept override {
    if (!rule) return E_POINTER;
    return guard([&] {
      const Ref<IAttributeRule> held(rule);  // it may be the rule that is removed
      rules_.remove({0, validation::placeOf(*held).field});
      rules_.add(*held);
    });
  }
  HRESULT RemoveFieldRule(BSTR fieldName) noexcept override {
    if (view(fieldName).empty()) return E_INVALIDARG;
    return guard([&] { rules_.remove({0, std::u16string(view(fieldName))}); });
  }

  // --- One row -------------------------------------------------------------------------------------

  HRESULT ValidateRow(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept override {
    // Cleared before the other arguments are checked, so the caller never finds an old pointer in
    // it after an error.
    if (message) *message = nullptr;
    if (!valid || !row) return E_POINTER;
    return attempt<IValidation>([&] {
      validation::Verdict verdict = validation::RowCheck(owner(), rules_).evaluate(*row);
      giveVerdict(verdict, message, valid);
    });
  }

  HRESULT ValidateField(IRow* row, BSTR fieldName, BSTR* message, VARIANT_BOOL* valid) noexcept override {
    if (message) *message = nullptr;
    // The answer starts as valid, and the early returns below leave it so. A caller must look at
    // the HRESULT before trusting it.
    RETURN_IF_FAILED(answer(valid, true));
    if (view(fieldName).empty()) return E_INVALIDARG;
    if (!row) return E_POINTER;
    return attempt<IValidation>([&] {
      validation::Verdict verdict;
      const HRESULT result = validation::evaluateField(owner(), rules_, *row, fieldName, verdict);
      giveVerdict(verdict, message, valid);
      // The result of the check is passed on as it is, so a success code other than S_OK also
      // reaches the caller, together with the verdict.
      return result;
    });
  }

  HRESULT GetBrokenRules(IRow* row, IEnumRule** rules) noexcept override {
    return produce<IValidation>(rules, [&] {
      if (!row) throw Failure(E_POINTER);
      const int32_t subtype = validation::subtypeCodeOf(*row);
      // The subtype is read from the row once and used for both kinds of rule. The broken
      // relationship rules are appended after the attribute rules.
      validation::RuleList broken = validation::brokenAttributeRules(rules_, *row, subtype);
      validation::RelationshipCheck(owner()).appendBrokenRules(*row, subtype, broken);
      return enumerateRules(std::move(broken));
    });
  }

  HRESULT GetBrokenFieldRules(IRow* row, BSTR fieldName, IEnumRule** rules) noexcept override {
    return produce<IValidation>(rules, [&] {
      if (view(fieldName).empty()) throw Failure(E_INVALIDARG);
      if (!row) throw Failure(E_POINTER);
      return enumerateRules(validation::brokenAttributeRules(rules_, *row, validation::subtypeCodeOf(*row)));
    });
  }

  // --- Many rows -----------------------------------------------------------------------------------

  HRESULT Validate(IQueryFilter* filter, IWorkspace* container, ISelectionSet** invalid) noexcept override {
    RETURN_IF_FAILED(clearOut(invalid));
    return attempt<IValidation>([&] {
      Ref<ICursor> rows;
      check(owner().table->Search(withAllFields(filter).get(), VARIANT_TRUE, rows.out()));
      selectInvalidRows(*rows, container, invalid);
    });
  }

  HRESULT ValidateSelection(ISelectionSet* selection, IWorkspace* container,
                            ISelectionSet** invalid) noexcept override {
    RETURN_IF_FAILED(clearOut(invalid));
    if (!selection) return E_POINTER;
    return attempt<IValidation>([&] {
      // Checked before any row is read, so a selection on another class fails without opening a
      // block in the log.
      requireOwnClass(ask(*selection, &ISelectionSet::get_Target).get());
      Ref<ICursor> rows;
      check(selection->Search(withAllFields(nullptr).get(), VARIANT_TRUE, rows.out()));
      selectInvalidRows(*rows, container, invalid);
    });
  }

  HRESULT ValidateSet(ISet* rows, ISet** invalid) noexcept override {
    return produce<IValidation>(invalid, [&] {
      if (!rows) throw Failure(E_POINTER);
      Ref<ISet> found;
      check(create(CLSID_Set, found));
      // The set keeps its own position, so without this the walk could begin in the middle. The
      // result is reset below for the same reason, after the Adds.
      check(rows->Reset());
      // Returns null at the end of the set, which ends the loop in validateRows. A member that is
      // no row, or a row of another class, throws and ends the whole check.
      const auto next = [&] {
        Ref<IUnknown> member;
        if (!fetched(rows->Next(member.out()))) return Ref<IRow>();
        auto row = queryOrThrow<IRow>(member);
        requireOwnClass(classOfRow(member.get()).get());
        return row;
      };
      validateRows(next, [&](IRow& row, int64_t) { check(found->Add(&row)); });
      check(found->Reset());
      return found;
    });
  }

  HRESULT ResetLog() noexcept override {
    log_.reset();
    return S_OK;
  }

 private:
  // Methods that need the table go through this, so that a call before Init fails with a clear
  // error instead of using a null table.
  const validation::ValidatedClass& owner() const {
    if (!owner_.table) throw Failure(E_UNEXPECTED, u"The validator has not been initialized.");
    return owner_;
  }
  // The rules of this class mean nothing for the rows of another one.
  void requireOwnClass(IUnknown* other) const {
    if (!isSameClass(other, owner().table)) throw Failure(E_INVALIDARG, u"The rows belong to another class.");
  }
  bool usesCatalog() const { return schema_readers::usesCatalog(owner().workspace); }
  // The caller chooses the error for a class without a network: AlterRule reports
  // NoConnectivityRules, while AddRule and DeleteRule report E_FAIL.
  Ref<INetworkRules> network(HRESULT missing) const {
    auto network = validation::networkOf(owner_);
    if (!network) throw Failure(missing, u"The class belongs to no network with connectivity rules.");
    return network;
  }

  // Workspace and class id together tell whether a rule belongs to this class; the id alone could
  // occur in another workspace.
  static RuleOwner identity(const validation::ValidatedClass& owner) { return {owner.workspace, owner.id}; }

  // If this throws, the validator keeps its rules: without them, every row would be valid.
  void load(const validation::ValidatedClass& owner) {
    // The rules are gathered in a local set, and the members are assigned at the end, after
    // everything that reads from the workspace.
    validation::RuleSet rules(identity(owner));
    Ref<IUnknown> subtypes;
    // The sources are tried in a fixed order: the cached rules, the catalog's description, the
    // rule tables by SQL, and last the class rules of the table. If no subtypes can be fetched,
    // the first three are skipped.
    const bool mayBeStored = fetched(owner.tableAs<IClassSubtypes>()->get_Subtypes(subtypes.out()));
    if (mayBeStored && validation::loadCachedRules(owner, rules)) {
      // There is nothing else to read.
    } else if (mayBeStored && schema_readers::usesCatalog(owner.workspace)) {
      validation::loadDescribedRules(owner, rules);
    } else if (mayBeStored && query<IWorkspaceTableNaming>(owner.workspace)) {
      validation::loadRulesBySql(owner, rules);
    } else {
      for (const auto& rule :
           validation::listRules(ask(*owner.tableAs<IValidationImpl>(), &IValidationImpl::get_ClassRules)))
        if (const auto attributeRule = query<IAttributeRule>(rule)) rules.add(*attributeRule);
    }
    // Refresh passes owner_ itself, so this may be a self-assignment.
    owner_ = owner;
    rules_ = std::move(rules);
  }

  // Returns the rules of one subtype, or of all.
  validation::RuleList findRules(std::optional<int32_t> subtype) const {
    validation::RuleList found;
    for (const auto& [code, fields] : rules_.subtypes())
      if (!subtype || code == *subtype)
        for (const auto& [field, rule] : fields) found.push_back(rule);
    // Without a table there is no class to ask about, so before Init the result holds just the
    // rules in memory.
    if (owner_.table) {
      validation::appendRelationshipRules(owner_, subtype, found);
      validation::appendConnectivityRules(owner_, subtype, found);
    }
    return found;
  }

  // The name may be qualified. Returns null if there is no such rule.
  Ref<IAttributeRule> findFieldRule(int32_t subtype, BSTR fieldName) const {
    // The name is tried as given first, so the parser is needed only after a miss. A name such as
    // OWNER.PIPES.WIDTH misses, is split by the workspace's syntax, and is looked up again as
    // WIDTH.
    if (auto rule = rules_.find(subtype, view(fieldName))) return rule;
    const auto syntax = query<ISQLSyntax>(owner_.workspace);
    // Parsing cannot help if the subtype has no rules at all, so that case ends here too.
    if (!syntax || rules_.rulesOf(subtype).empty()) return nullptr;
    BString database, tableOwner, table, column;
    check(syntax->ParseColumnName(fieldName, database.out(), tableOwner.out(), table.out(), column.out()));
    return column.empty() ? nullptr : rules_.find(subtype, column.view());
  }

  // Finds the rule by its id. All rules that are not stored have the same id, and the rules of another workspace have
  // the ids of others here, so the place must match too. Only a stored rule can be named by its id alone.
  std::optional<validation::RulePlace> findPlace(IRule& rule, int32_t id) const {
    const auto named = query<IAttributeRule>(&rule);
    auto place = named ? validation::placeOf(*named) : validation::RulePlace();
    // With a field or without a stored id, place and id must both match. A rule with id 12 at {2,
    // WIDTH} is not found if the rule held there has id 15; one with id -1 is found if the held
    // rule also has -1.
    if (id < 0 || !place.field.empty()) {
      const auto held = rules_.find(place.subtype, place.field);
      return held && ask(*held, &IRule::get_ID) == id ? std::optional(std::move(place)) : std::nullopt;
    }
    // Reached by a rule that has an id but names no field. The place returned is that of the held
    // rule, so the caller can go on as if the rule had named it.
    for (const auto& [subtype, fields] : rules_.subtypes())
      for (const auto& [field, held] : fields)
        if (ask(*held, &IRule::get_ID) == id) return validation::RulePlace{subtype, field};
    return std::nullopt;
  }

  void deleteFromRuleTables(IRule& rule) {
    const int32_t id = ask(rule, &IRule::get_ID);
    const auto place = findPlace(rule, id);
    if (!place) throw Failure(E_FAIL, u"The class has no such rule.");
    // All checks come before the first deletion, so a rejected rule stays both in the tables and
    // in memory.
    const Ref<IField> field = fieldNamed(*ask(*owner_.table, &IClass::get_Fields), place->field);
    if (!field) throw Failure(E_FAIL, u"The class has no field " + place->field + u".");
    if (ask(*field, &IField::get_DomainFixed)) throw Failure(E_FAIL, u"The domain of " + place->field + u" is fixed.");
    // A rule that was never stored has a negative id and is removed from memory alone.
    if (id >= 0) validation::deleteRuleRows(owner_, {&id, 1});
    rules_.remove(*place);
  }

  // Checks the rows that `next` returns, up to the first null, and writes one block of the log.
  template <class Next, class OnInvalid>
  void validateRows(Next&& next, OnInvalid&& onInvalid) {
    validation::RowCheck rowCheck(owner(), rules_);
    BString className;
    // The name serves as the heading of the log block, so failing to get it must not stop the
    // validation.
    if (const auto dataset = query<IDataset>(owner_.table)) static_cast<void>(dataset->get_Name(className.out()));
    int64_t validated = 0, invalid = 0;
    log_.beginBlock(className.view());
    try {
      while (const Ref<IRow> row = next()) {
        // Counted before the check, so a row whose evaluation throws is included. If the first of
        // three rows is invalid and the third throws, the block ends with 3 validated and 1
        // invalid.
        ++validated;
        const validation::Verdict verdict = rowCheck.evaluate(*row);
        if (verdict.isValid) continue;
        ++invalid;
        const int64_t oid = ask(*row, &IRow::get_OID);
        onInvalid(*row, oid);
        // An invalid row without a message is counted and reported to onInvalid, but gets no line
        // of its own.
        if (verdict.message) log_.addInvalidRow(oid, verdict.message.view());
      }
    } catch (...) {
      // Closes the block with the counts so far before the exception goes on, so that the next
      // block does not begin inside this one.
      log_.endBlock(validated, invalid);
      throw;
    }
    log_.endBlock(validated, invalid);
  }

  // The ids are added in one call, because a selection in row mode reads the row for every Add.
  void selectInvalidRows(ICursor& rows, IWorkspace* container, ISelectionSet** invalid) {
    // The selection is created before the first row is read, so that the ids found up to a failure
    // have somewhere to go.
    check(owner().table->Select(nullptr, vornSelectionTypeRowsOrIDs, vornSelectionOptionNone, container, invalid));
    std::vector<int64_t> oids;
    // An empty list makes no call and counts as success.
    const auto addFound = [&] { return oids.empty() ? S_OK : (*invalid)->AddList(std::ssize(oids), oids.data()); };
    const auto next = [&] {
      Ref<IRow> row;
      return fetchRow(rows, row) ? std::move(row) : nullptr;
    };
    try {
      validateRows(next, [&](IRow&, int64_t oid) { oids.push_back(oid); });
    } catch (...) {
      // Keeps the invalid rows found before the failure. The result is ignored because the
      // exception already under way is the one to report.
      static_cast<void>(addFound());
      throw;
    }
    check(addFound());
  }

  // A null table means that Init has not succeeded yet.
  validation::ValidatedClass owner_;
  // Holds attribute rules only, by subtype and then by field.
  validation::RuleSet rules_;
  // Shared by the three methods that validate many rows; each run writes one block, until ResetLog
  // starts afresh.
  validation::ValidationLog log_;
};

}  // namespace vorn
