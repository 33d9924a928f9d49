#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/growing_memory.h"
#include "sql/value/batch.h"

namespace vorlane {

// In a list of row numbers: a row of NULLs.
inline constexpr uint32_t kNoRow = UINT32_MAX;

// Copies of texts, one behind the other. They stay where they are until it is cleared.
class TextBlocks {
 public:
  std::string_view keep(std::string_view text);
  void clear() noexcept;  // keeps the last block
  size_t bytes() const noexcept { return bytes_; }

 private:
  void add_block(size_t least);

  std::vector<GrowingMemory> blocks_;
  size_t used_ = 0, room_ = 0;  // of the last block
  size_t bytes_ = 0;            // of all
};

// Owns the values of one column, for any number of rows. It has the form of its first value that is not NULL,
// and that of Values from the first one of another type on. A single value takes no memory beside it.
class ColumnBuffer {
 public:
  ColumnBuffer() = default;
  ColumnBuffer(const ColumnBuffer& other);
  ColumnBuffer(ColumnBuffer&&) noexcept = default;  // what was moved from is only destroyed or assigned to
  ColumnBuffer& operator=(ColumnBuffer&&) noexcept = default;
  ColumnBuffer& operator=(const ColumnBuffer& other) { return *this = ColumnBuffer(other); }

  size_t size() const noexcept { return size_; }
  size_t bytes() const noexcept;  // without the blocks of Values

  // Good until the buffer changes or moves.
  Column view() const noexcept {
    if (form_ == Column::Values) return {form_, ValueTag::Null, values_.empty() ? &single_ : values_.data()};
    return {form_, type_, array_.data(), nulls_.empty() ? nullptr : nulls_.data()};
  }

  // Keeps the memory.
  void clear() noexcept;

  // These copy texts.
  void push_back(Value value);
  void append_nulls(size_t count);
  void append(const Column& from, size_t count);  // its first rows
  void append(const Column& from, std::span<const uint16_t> rows);
  void append(const Column& from, std::span<const uint32_t> rows);  // kNoRow may be among them

  // Has these rows from now on and no others. Their texts stay where they are, and must outlive their use.
  void gather(const Column& from, std::span<const uint32_t> rows);

  // For loops that fill the array themselves: so many rows from now on, none of them NULL. What the array
  // holds is left over.
  int64_t* make_numbers(ValueTag type, size_t count) { return static_cast<int64_t*>(make(type, count)); }
  double* make_reals(size_t count) { return static_cast<double*>(make(ValueTag::Real, count)); }
  std::string_view* make_texts(size_t count) {
    return static_cast<std::string_view*>(make(ValueTag::Text, count));
  }
  // Their bits for NULL, to be set; all clear when they are first asked for.
  uint64_t* null_bits();
  // For a text that would not outlive its use.
  std::string_view keep_text(std::string_view text) { return texts_.keep(text); }

 private:
  size_t element_size() const noexcept;
  void* make(ValueTag type, size_t count);
  void* grow(size_t count);
  bool take_type(ValueTag type);
  void become_values();
  void push_to_array(const Value& value);
  template <class Rows>
  void append_rows(const Column& from, const Rows& rows);
  template <class Rows>
  void copy_elements(const Column& from, const Rows& rows);

  Column::Form form_ = Column::Nulls;
  ValueTag type_ = ValueTag::Null;
  size_t size_ = 0;
  GrowingMemory array_;          // of the first three forms
  std::vector<uint64_t> nulls_;  // empty, or a bit for each row
  TextBlocks texts_;
  std::vector<Value> values_;
  Value single_;  // in the place of values_, while these are empty
};

}  // namespace vorlane
