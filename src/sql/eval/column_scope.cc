#include "sql/eval/column_scope.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/value/sql_error.h"

namespace vorlane {

bool ScopeColumn::has_name() const noexcept {
  const auto is_in_name = [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || c == '_' || static_cast<unsigned char>(c) > 127;
  };
  return text_length == 0 || !std::ranges::all_of(name.substr(name.size() - text_length), is_in_name);
}

ColumnScope::ColumnScope(std::span<const ScopeColumn> columns) {
  collations_.reserve(columns.size());
  full_names_.reserve(columns.size());
  bare_names_.reserve(columns.size());
  for (uint32_t position = 0; position < columns.size(); ++position) {
    const std::string name = ascii_lower(columns[position].name);
    const size_t dot = columns[position].end_of_source();
    if (columns[position].has_name()) {
      const bool is_bare_text = columns[position].text_length > 0 && dot == std::string::npos;
      if (!is_bare_text) insert(full_names_, name, position);  // 'q.id' is not column id of q
      insert(bare_names_, dot == std::string::npos ? name : std::string_view(name).substr(dot + 1), position);
    }
    if (dot != std::string::npos) {
      add_qualifier(std::string_view(name).substr(0, dot));
      if (const size_t first = name.find('.'); first < dot)
        add_qualifier(std::string_view(name).substr(0, first));
    }

    const Collation collation = columns[position].collation;
    collations_.push_back(collation);
    has_non_binary_collation_ |= collation == Collation::NoCase || collation == Collation::Rtrim;
  }
  add_short_names(columns);
}

// A column of a derived table may keep the qualifier that it had inside: x.t.a is x.a as well.
void ColumnScope::add_short_names(std::span<const ScopeColumn> columns) {
  Names short_names;
  for (uint32_t position = 0; position < columns.size(); ++position) {
    const std::string_view name = columns[position].name;
    const size_t first_dot = name.find('.'), last_dot = columns[position].end_of_source();
    if (last_dot == std::string_view::npos || first_dot == last_dot || !columns[position].has_name())
      continue;
    insert(short_names, ascii_lower(std::string(name.substr(0, first_dot)).append(name.substr(last_dot))),
           position);
  }
  full_names_.insert(short_names.begin(), short_names.end());
}

void ColumnScope::add_qualifier(std::string_view table) {
  if (!knows_qualifier(table)) qualifiers_.emplace_back(table);
}

void ColumnScope::insert(Names& names, std::string_view name, uint32_t position) {
  const auto [found, is_new] = names.emplace(name, position);
  if (!is_new) found.value() = kAmbiguous;
}

uint32_t ColumnScope::look_up(const Names& names, std::string_view name) noexcept {
  const auto found = names.find(name);
  return found != names.end() ? found->second : kMissing;
}

void ColumnScope::keep_columns(std::span<const uint32_t> positions) {
  std::vector<uint32_t> places(size(), kMissing);
  std::vector<Collation> collations;
  for (const uint32_t position : positions) {
    places[position] = static_cast<uint32_t>(collations.size());
    collations.push_back(collations_[position]);
  }
  for (Names* names : {&full_names_, &bare_names_})
    for (auto name = names->begin(); name != names->end(); ++name)
      if (name->second < kAmbiguous) name.value() = places[name->second];
  collations_ = std::move(collations);
}

void ColumnScope::set_only_source(std::string_view source) { std::erase(qualifiers_, source); }

bool ColumnScope::knows_qualifier(std::string_view table) const noexcept {
  return std::find(qualifiers_.begin(), qualifiers_.end(), table) != qualifiers_.end();
}

uint32_t ColumnScope::find(std::string_view name) const noexcept {
  const uint32_t position = look_up(full_names_, name);
  return position != kMissing ? position : look_up(bare_names_, name);
}

uint32_t ColumnScope::find_qualified(std::string_view table, std::string_view column) const {
  std::string qualified(table);
  qualified.append(".").append(column);
  if (const uint32_t position = look_up(full_names_, qualified); position != kMissing) return position;
  if (const uint32_t position = look_up(full_names_, column); position != kMissing) return position;

  // A source that is known here lacks the column; another one's column of that name must not stand in for it.
  if (knows_qualifier(table)) return kMissing;
  const uint32_t position = look_up(bare_names_, column);
  return position != kAmbiguous ? position : kMissing;
}

uint32_t ColumnScope::resolve(std::string_view name) const {
  const uint32_t position = find(name);
  if (position == kMissing) throw SqlError(SqlError::ColumnNotFound, name);
  if (position == kAmbiguous) throw SqlError(SqlError::AmbiguousColumn, name);
  return position;
}

uint32_t ColumnScope::resolve_qualified(std::string_view table, std::string_view column) const {
  const uint32_t position = find_qualified(table, column);
  const auto qualified = [&] { return std::string(table) + "." + std::string(column); };
  if (position == kMissing) throw SqlError(SqlError::ColumnNotFound, qualified());
  if (position == kAmbiguous) throw SqlError(SqlError::AmbiguousColumn, qualified());
  return position;
}

}  // namespace vorlane
