#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

// Rows of texts, packed one behind the other. They take a fraction of the memory that values would, and
// touching new memory is what a large result costs most.
class TextRows {
 public:
  using Cells = std::span<const std::string_view>;

  // So many calls of add_cell() must follow.
  void begin_row(size_t cells);
  void add_cell(std::string_view text);

  size_t size() const noexcept { return size_; }
  size_t most_cells() const noexcept { return most_cells_; }

  // Ctrl-C ends it with `Interrupted`.
  void for_each(const std::function<void(Cells)>& visit) const;

 private:
  void append(size_t number, std::string_view text);

  // For each row its number of cells, then the length and the text of each. Nothing is ever moved: what does
  // not fit into the last piece begins a new one.
  std::vector<std::string> pieces_;
  size_t size_ = 0;
  size_t most_cells_ = 0;
};

}  // namespace vorlane
