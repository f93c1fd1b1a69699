// The SQL dialect of PostgreSQL. Joins need it, because they qualify each field with the name of its table.
#pragma once

#include <vorn/workspace.h>

#include "component.h"

namespace postgres {

// Answers from constants and from the text of the names alone, without asking the server. A
// qualified name is the table, a point and the column; database and owner stay empty.
struct Syntax : ISQLSyntax {
  HRESULT QualifyTableName(BSTR, BSTR, BSTR table, BSTR* name) noexcept override {
    return answerText(name, view(table));
  }
  HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept override {
    return attempt([&] { check(answerText(name, std::u16string(view(table)) + u'.' + std::u16string(view(column)))); });
  }
  HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept override {
    return attempt([&] {
      check(answerText(database, u""));
      check(answerText(owner, u""));
      check(answerText(table, view(name)));
    });
  }
  HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept override {
    return attempt([&] {
      const std::u16string_view text = view(name);
      // The last point divides the name: "trees.height" gives the table "trees" and the column
      // "height", and "a.b.c" gives "a.b" and "c". Without a point, the table is empty and the
      // whole text is the column.
      const size_t point = text.rfind(u'.');
      const bool isQualified = point != text.npos;
      check(answerText(database, u""));
      check(answerText(owner, u""));
      check(answerText(table, isQualified ? text.substr(0, point) : u""));
      check(answerText(column, isQualified ? text.substr(point + 1) : text));
    });
  }
  HRESULT GetFunctionName(int32_t code, BSTR* name) noexcept override {
    // Both codes for upper case lead to the same function. Other codes get an empty name and
    // S_FALSE.
    const bool isUpper = code == vornSQLUpper || code == vornSQLUpperCase;
    const HRESULT result = answerText(name, isUpper ? u"UPPER" : u"");
    return isUpper ? result : S_FALSE;
  }
  HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept override {
    const std::u16string_view all = u"%_\"\"\\";  // in the order of vornSQLSpecialCharacters
    // The range is tested before substr, which throws for a position past the end. This method is
    // noexcept and has no attempt around it, so an exception would end the process.
    const bool isKnown = code >= vornSQLAnyString && code <= vornSQLEscapeStart;
    const HRESULT result = answerText(character, isKnown ? all.substr(code - vornSQLAnyString, 1) : u"");
    return isKnown ? result : S_FALSE;
  }
  HRESULT GetKeywords(IEnumBSTR**) noexcept override { return error::NotSupported; }
  HRESULT GetInvalidCharacters(BSTR* characters) noexcept override { return answerText(characters, u"\""); }
  HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept override {
    return answerText(characters, u"0123456789");
  }
  HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) noexcept override {
    return answer(caseSensitive, VARIANT_TRUE);
  }
};

}  // namespace postgres
