// The SQL keywords and invalid characters that names are validated against.
#include <string>
#include <unordered_set>

#include <vorn/sql_dictionary.h>

#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class SQLDictionary final : public Implements<SQLDictionary, ISqlKeywordDictionary, ISqlInvalidCharacterDictionary> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SQLDictionary, .name = u"SQLDictionary"};
  SQLDictionary() { addSqlKeywords(); }

  HRESULT put_Text(BSTR text) noexcept override { return keep(text_, text); }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, keywords_.size()); }
  HRESULT AddKeyword(BSTR word) noexcept override {
    if (view(word).empty()) return S_FALSE;
    return guard([&] { keywords_.emplace(view(word)); });
  }
  HRESULT RemoveKeyword(BSTR word) noexcept override {
    if (view(word).empty()) return S_FALSE;
    return guard([&] { keywords_.erase(std::u16string(view(word))); });
  }
  HRESULT ResetKeywords() noexcept override {
    keywords_.clear();
    return guard([&] { addSqlKeywords(); });
  }
  HRESULT ClearAll() noexcept override {
    keywords_.clear();
    invalid_.clear();
    invalidAtStart_.clear();
    return S_OK;
  }
  HRESULT IsKeyword(BSTR word, VARIANT_BOOL* is) noexcept override {
    if (!is) return E_POINTER;
    return view(word).empty() ? E_INVALIDARG : answer(is, keywords_.contains(view(word)));
  }

  HRESULT put_InvalidCharacters(BSTR characters) noexcept override { return put(invalid_, characters); }
  HRESULT get_InvalidCharacters(BSTR* characters) noexcept override { return answer(characters, invalid_); }
  HRESULT put_InvalidStartingCharacters(BSTR characters) noexcept override { return put(invalidAtStart_, characters); }
  HRESULT get_InvalidStartingCharacters(BSTR* characters) noexcept override {
    return answer(characters, invalidAtStart_);
  }

 private:
  void addSqlKeywords() {
    const auto words = FdaCoreUtil::GetSqlKeywords();
    keywords_.insert(words.begin(), words.end());
  }
  static HRESULT put(std::u16string& set, BSTR characters) noexcept {
    return guard([&] {
      set = view(characters);
      if (set.find(u' ') == set.npos) set += u' ';
    });
  }

  std::unordered_set<std::u16string, FoldCaseHash, FoldCaseEqual> keywords_;
  std::u16string text_;
  std::u16string invalid_{SqlParse::GetInvalidCharacters()};
  std::u16string invalidAtStart_{SqlParse::GetInvalidStartingCharacters()};
};

}  // namespace vorn
