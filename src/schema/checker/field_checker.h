// Checks and fixes field and table names for the workspace that will store them.
//
// field_checker_names.cpp handles single names. field_checker_conventions.cpp handles the naming
// conventions of the different kinds of workspace.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include <vorn/field_checker.h>
#include <vorn/schema.h>
#include <vorn/sql_dictionary.h>
#include <vorn/workspace.h>

#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Holds the rules of one target workspace and applies them to names. For a field name, evaluate
// returns the first fault it finds and fix repairs it; the fix that takes a Draft does both for a
// whole column. Table names go through evaluateTableName, which can return several faults at once.
class FieldChecker final : public Implements<FieldChecker, IFieldChecker, IFieldCheckerImpl, IFieldCheckerCustomizer> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldChecker, .name = u"FieldChecker"};
  FieldChecker();

  HRESULT Validate(IFields* fields, IEnumFieldError** errors, IFields** fixedFields) noexcept override;
  HRESULT ValidateTableName(BSTR name, BSTR* fixedName, uint32_t* errors) noexcept override;
  HRESULT ValidateField(int32_t index, IFields* fields, IEnumFieldError** errors,
                        IFields** fixedFields) noexcept override;
  HRESULT get_ValidateWorkspace(IWorkspace** workspace) noexcept override { return answer(workspace, workspace_); }
  HRESULT putref_ValidateWorkspace(IWorkspace* workspace) noexcept override;
  HRESULT get_InputWorkspace(IWorkspace** workspace) noexcept override { return answer(workspace, inputWorkspace_); }
  HRESULT putref_InputWorkspace(IWorkspace* workspace) noexcept override;
  HRESULT get_RuleSource(ISqlKeywordDictionary** dictionary) noexcept override {
    return answer(dictionary, dictionary_);
  }
  HRESULT putref_RuleSource(ISqlKeywordDictionary* dictionary) noexcept override;

  HRESULT CheckName(BSTR name, int32_t index, IFields* fields) noexcept override;

  HRESULT get_UseCustomCharacters(VARIANT_BOOL* use) noexcept override { return answer(use, usesCustomSet_); }
  HRESULT put_UseCustomCharacters(VARIANT_BOOL use) noexcept override;
  // Null means that no character is listed. The set is stored at once, but isBad reads it only
  // while custom characters are in use, so the setters can be called in either order.
  HRESULT put_CustomInvalidCharacters(const char16_t* characters) noexcept override {
    return guard([&] { customSet_.invalid = characters ? characters : u""; });
  }
  HRESULT put_CustomInvalidStartingCharacters(const char16_t* characters) noexcept override {
    return guard([&] { customSet_.invalidAtStart = characters ? characters : u""; });
  }

 private:
  // The first character of a name is checked against invalidAtStart alone, so a character that is
  // barred everywhere must be in both sets.
  struct CharacterSet {
    std::u16string invalid, invalidAtStart;
  };
  using Names = std::unordered_set<std::u16string, FoldCaseHash, FoldCaseEqual>;

  // A working copy of the caller's fields. finish() applies the new names.
  struct Draft {
    struct Column {
      // Null for an empty position of the collection.
      Ref<IFieldEdit> field;
      std::u16string name;
      std::u16string queryName;  // empty if it is the same as the name
      bool changed = false;

      void rename(std::u16string_view newName);
      bool isNamed(std::u16string_view other) const noexcept;
      bool isOfType(vornFieldType type) const noexcept;
    };
    explicit Draft(IFields* original);
    Names namesBesides(const Column& column) const;
    Ref<IFields> finish() const;

    Ref<IFields> fields;
    std::vector<Column> columns;
  };

  // --- One name
  vornFieldNameErrorType evaluate(std::u16string_view name, const Names& taken) const;
  // Repairs the name, then asks how the workspace would store it. If that differs, the stored form
  // is repaired once more, because a shortened name can be a duplicate again.
  void fix(std::u16string& name, vornFieldNameErrorType error, const Names& taken) const;
  // Each round treats one fault and evaluates again. If the name is still a duplicate after the
  // last round, numbering starts at the count of taken names: with 50 taken, NAME is tried as
  // NAME_50, then NAME_51.
  void repair(std::u16string& name, vornFieldNameErrorType error, const Names& taken) const;
  // Returns a set of bits. A reserved word can be combined with a bad character or a wrong length,
  // but the length is looked at only if no character is bad.
  uint32_t evaluateTableName(const std::u16string& name) const;

  bool isKeyword(std::u16string_view name) const;
  bool isBad(int32_t codePoint, bool atStart, bool allowsSigns = false) const noexcept;
  bool hasBadCharacter(std::u16string_view name, vornNameKind kind) const;
  bool isDelimited(std::u16string_view name) const noexcept;
  bool hasStrayQuote(std::u16string_view name, vornNameKind kind) const noexcept;
  std::optional<std::u16string> storedName(const std::u16string& name, vornNameKind kind) const;
  std::u16string asStored(const std::u16string& name, vornNameKind kind) const;

  // In a workspace that stores ten characters, CUSTOMER_N with the suffix _1 loses its last two
  // characters and becomes CUSTOMER_1.
  void append(std::u16string& name, std::u16string_view suffix, vornNameKind kind) const;
  void appendCharacter(std::u16string& name, vornNameKind kind) const;
  // The name must not be empty, because its last character is read. evaluate never calls an empty
  // name a duplicate.
  void makeUnique(std::u16string& name) const;
  // If digits are barred at the start, the field name "1st name" first becomes "F1st name", then
  // F1st_name.
  void replaceBadCharacters(std::u16string& name, vornNameKind kind) const;

  // --- Whole tables
  vornFieldNameErrorType fix(Draft& draft, Draft::Column& column) const;
  void applyConventions(Draft& draft) const;
  void nameObjectId(Draft& draft) const;
  void nameShape(Draft& draft) const;
  void avoidRowIdName(Draft& draft, Draft::Column& column) const;
  bool comesFromMapServer() const;
  static void shortenQualifiedNames(std::span<Draft::Column> columns);

  Ref<ISqlKeywordDictionary> dictionary_;
  // The first will store the names. The second is where the fields come from, and only the
  // conventions and the map server test use it. Both can be null.
  Ref<IWorkspace> workspace_, inputWorkspace_;
  Ref<IWorkspaceNameRules> nameRules_;
  CharacterSet ruleSet_, customSet_;
  bool usesCustomSet_ = false;
  char16_t openingQuote_ = u'"', closingQuote_ = u'"';
  bool rejectsQuotes_ = false;
};

}  // namespace vorn
