#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace vorlane {

// What is kept in memory of a row that lies in pages of its own, since nearly everybody wants no more of it:
//
//   CREATE TABLE mail (id INTEGER PRIMARY KEY, sender TEXT, subject TEXT, body TEXT, day DATE)
//
// The excerpt of a mail is its row with an empty body. So it is decoded as any other, by whoever wants none
// of the slots whose values it lacks.
class RowExcerpt {
 public:
  // Knows nothing.
  RowExcerpt() = default;
  // As `write` has made it; empty: there is none.
  explicit RowExcerpt(std::string_view bytes) noexcept;

  // Makes one of the beginning of a row, or of all of it. Empty if those bytes are none.
  static void write(std::string_view beginning, std::string& excerpt);

  std::string_view row() const noexcept { return row_; }
  bool has(std::span<const uint32_t> slots) const noexcept;
  // How much of the row was there when the excerpt was made. Who has read more of it can make a better one.
  size_t seen() const noexcept { return seen_; }

 private:
  std::string_view row_;
  uint64_t missing_ = ~uint64_t{0};  // a bit for each slot; all from the 64th on share the last one
  uint32_t seen_ = 0;
};

}  // namespace vorlane
