#pragma once

#include <sstream>
#include <string>
#include <string_view>

#include "base/ascii.h"
#include "base/storage_error.h"
#include "sql/fts/tsquery.h"
#include "sql/fts/tsquery_parser.h"
#include "sql/fts/tsvector.h"
#include "sql/value/sql_error.h"
#include "sql/value/value.h"

namespace vorlane {

// A TSVECTOR from a notation such as "cat:1A,5 dog:3 ant".
inline Value make_document(const std::string& notation) {
  std::istringstream entries(notation);
  TsVector document;
  std::string lexemes[64];  // the document keeps views of them
  for (std::string* lexeme = lexemes; entries >> *lexeme; ++lexeme) {
    const size_t colon = lexeme->find(':');
    std::istringstream positions(colon == std::string::npos ? "" : lexeme->substr(colon + 1));
    lexeme->resize(std::min(colon, lexeme->size()));
    if (colon == std::string::npos) document.add_lexeme(*lexeme);
    for (std::string position; std::getline(positions, position, ',');) {
      const auto weight = std::string_view("CBA").find(position.back());
      document.add_position(*lexeme, static_cast<uint16_t>(std::stoul(position)),
                            weight == std::string_view::npos ? 0 : static_cast<uint8_t>(weight + 1));
    }
  }
  return Value::tsvector(document.encode(nullptr));
}

// A TSQUERY with its lexemes as they are written.
inline Value make_query(std::string_view text) {
  return Value::tsquery(parse_tsquery(text, nullptr).encode());
}

// What a call returns, as text, or the message of its error.
template <class Call>
std::string outcome(Call call) {
  try {
    return call();
  } catch (const SqlError& error) {
    return error.what();
  }
}

inline std::string show(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Null:
      return "NULL";
    case ValueTag::Text:
      return value.as_text().str();
    case ValueTag::TsVector:
      return tsvector_to_text(value.as_bytes(), nullptr);
    case ValueTag::TsQuery:
      return TsQuery::decode(value.as_bytes()).to_text();
    default:
      return value.debug_text();
  }
}

}  // namespace vorlane
