#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "sql/fts/tsquery.h"
#include "sql/fts/tsvector.h"

namespace vorlane {

// A TSVECTOR spread out for lookups. It keeps views of the bytes it was read from.
class TsDocument {
 public:
  // Replaces what it had. Fails with `InvalidValue`.
  void read(std::string_view bytes, CancelTicker& ticker);

  // The other way to fill it: with some lexemes of a document, in byte order. It does no harm if one comes
  // twice.
  void clear() noexcept { entries_.clear(); }
  void add(std::string_view lexeme, PositionWords positions) { entries_.push_back({lexeme, positions}); }
  // After that they may have come in any order.
  void sort();

  std::span<const DocEntry> entries() const noexcept { return entries_; }

  // Whether the lexeme of a query occurs with a weight that counts. Without positions every weight does.
  bool contains(const TsQuery& lexeme, CancelTicker& ticker) const;

  // Appends the words of the positions where the lexeme of a query occurs, in order and without repetition.
  void append_positions(const TsQuery& lexeme, std::vector<uint16_t>& words, CancelTicker& ticker) const;
  // The same where they lie in the document, or else in `room`, which must be empty.
  PositionWords positions(const TsQuery& lexeme, std::string& room, CancelTicker& ticker) const;

 private:
  std::span<const DocEntry> find(const TsQuery& lexeme) const;

  std::vector<DocEntry> entries_;  // in byte order
};

}  // namespace vorlane
