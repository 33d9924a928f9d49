#pragma once

#include <span>
#include <string>

#include "cli/layout/settings.h"
#include "cli/layout/text_rows.h"
#include "sql/value/value.h"

namespace vorlane {

class Output;

// Lays out the rows of one result. It keeps only their texts, and writes nothing before it has them all: a
// query that fails half way prints no row.
class ResultLayout {
 public:
  ResultLayout(const ShellState& settings, Output& output) : settings_(settings), output_(output) {}

  void add(const Row& row);

  // In whole lines, perhaps none. Fails as Output::flush() does; the caller flushes the rest.
  void write(std::span<const std::string> columns) const;

 private:
  void add_json(const Value& value);
  void add_display_text(std::string_view text);

  const ShellState& settings_;
  Output& output_;
  TextRows rows_;
  std::string json_;  // of the value at hand
};

}  // namespace vorlane
