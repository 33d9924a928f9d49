#include "sql/value/column_buffer.h"

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

#include "base/make_room.h"

namespace vorlane {
namespace {

constexpr size_t kSmallestBlock = 256, kLargestBlock = 4 << 20;  // but for a longer text

// The numbers from 0 on, as a list of rows.
struct FirstRows {
  size_t count;
  size_t size() const noexcept { return count; }
  size_t operator[](size_t i) const noexcept { return i; }
};

template <class Number>
constexpr bool is_no_row(Number row) noexcept {
  if constexpr (std::is_same_v<Number, uint32_t>) return row == kNoRow;
  return false;
}

// False when a row was none.
template <class T, class Rows>
bool copy_rows(const void* from, Rows rows, void* to) noexcept {
  bool has_all = true;
  T* copy = static_cast<T*>(to);
  for (const auto row : rows) {
    if (is_no_row(row)) [[unlikely]] {
      has_all = false;
      *copy++ = T();
    } else {
      *copy++ = static_cast<const T*>(from)[row];
    }
  }
  return has_all;
}

template <class T>
bool copy_rows(const void* from, FirstRows rows, void* to) noexcept {
  std::memcpy(to, from, rows.count * sizeof(T));
  return true;
}

// Most texts are so short that the call of memcpy costs more than its work.
inline void copy_bytes(const char* from, size_t size, char* to) noexcept {
  const auto copy_ends = [&](auto word) {
    std::memcpy(to, from, sizeof word);
    std::memcpy(to + size - sizeof word, from + size - sizeof word, sizeof word);
  };
  if (size > 16) {
    std::memcpy(to, from, size);
  } else if (size >= 8) {
    copy_ends(uint64_t());
  } else if (size >= 4) {
    copy_ends(uint32_t());
  } else {
    for (size_t i = 0; i < size; ++i) to[i] = from[i];
  }
}

size_t words_for(size_t rows) noexcept { return (rows + 63) / 64; }

void set_bit(uint64_t* bits, size_t row) noexcept { bits[row / 64] |= uint64_t{1} << row % 64; }

}  // namespace

std::string_view TextBlocks::keep(std::string_view text) {
  if (text.empty()) return {};
  if (text.size() > room_ - used_) add_block(text.size());
  char* const copy = static_cast<char*>(blocks_.back().data()) + used_;
  copy_bytes(text.data(), text.size(), copy);
  used_ += text.size();
  return {copy, text.size()};
}

void TextBlocks::add_block(size_t least) {
  room_ = blocks_.emplace_back(std::max(least, std::clamp(bytes_, kSmallestBlock, kLargestBlock))).size();
  used_ = 0;
  bytes_ += room_;
}

void TextBlocks::clear() noexcept {
  if (room_ > kLargestBlock) *this = {};
  if (blocks_.size() > 1) blocks_.erase(blocks_.begin(), blocks_.end() - 1);
  used_ = 0;
  bytes_ = room_;
}

ColumnBuffer::ColumnBuffer(const ColumnBuffer& other) { append(other.view(), other.size_); }

size_t ColumnBuffer::bytes() const noexcept {
  return array_.size() + nulls_.size() * sizeof(uint64_t) + texts_.bytes() +
         values_.capacity() * sizeof(Value);
}

void ColumnBuffer::clear() noexcept {
  if (form_ == Column::Values) {
    values_.clear();
    single_ = Value();
  }
  if (texts_.bytes() != 0) texts_.clear();
  form_ = Column::Nulls;
  type_ = ValueTag::Null;
  size_ = 0;
  nulls_.clear();
}

void ColumnBuffer::push_back(Value value) {
  if (value.is_null()) return append_nulls(1);
  if (size_ == 0 && array_.size() == 0) {
    form_ = Column::Values;
    single_ = std::move(value);
    size_ = 1;
  } else if (take_type(value.tag())) {
    push_to_array(value);
  } else {
    make_room(values_, 1, nullptr);
    values_.push_back(std::move(value));
    ++size_;
  }
}

void ColumnBuffer::append_nulls(size_t count) {
  if (form_ == Column::Nulls || count == 0) {
    size_ += count;
  } else if (take_type(form_ == Column::Values ? single_.tag() : type_)) {
    std::memset(grow(count), 0, count * element_size());
    uint64_t* const bits = null_bits();
    for (size_t row = size_ - count; row < size_; ++row) set_bit(bits, row);
  } else {
    make_room(values_, count, nullptr);
    values_.resize(size_ + count);
    size_ += count;
  }
}

void ColumnBuffer::append(const Column& from, size_t count) { append_rows(from, FirstRows{count}); }
void ColumnBuffer::append(const Column& from, std::span<const uint16_t> rows) { append_rows(from, rows); }
void ColumnBuffer::append(const Column& from, std::span<const uint32_t> rows) { append_rows(from, rows); }

void ColumnBuffer::gather(const Column& from, std::span<const uint32_t> rows) {
  clear();
  if (from.form >= Column::Values || rows.empty()) return append_rows(from, rows);
  take_type(from.type);
  copy_elements(from, rows);
}

uint64_t* ColumnBuffer::null_bits() {
  nulls_.resize(words_for(size_));
  return nulls_.data();
}

size_t ColumnBuffer::element_size() const noexcept {
  return form_ == Column::Texts ? sizeof(std::string_view) : sizeof(int64_t);
}

void* ColumnBuffer::make(ValueTag type, size_t count) {
  clear();
  form_ = form_of(type);
  type_ = type;
  return grow(count);
}

// Gives the first of the new elements.
void* ColumnBuffer::grow(size_t count) {
  const size_t used = size_ * element_size(), wanted = used + count * element_size();
  if (wanted > array_.size()) array_.grow(std::max({wanted, 2 * array_.size(), size_t{64}}));
  if (!nulls_.empty()) nulls_.resize(words_for(size_ + count));
  size_ += count;
  return static_cast<char*>(array_.data()) + used;
}

// Prepares for values of the type. True: they go into the array. False: into values_.
bool ColumnBuffer::take_type(ValueTag type) {
  if (form_ < Column::Values && type == type_) return true;
  const bool is_single = form_ == Column::Values && values_.empty();
  if (form_ == Column::Values && !is_single) return false;
  const bool is_alike = is_single ? single_.tag() == type : form_ == Column::Nulls;
  if (!is_alike || form_of(type) >= Column::Values) {
    become_values();
    return false;
  }
  const size_t count = std::exchange(size_, 0);
  form_ = form_of(type);
  type_ = type;
  if (is_single)
    push_to_array(std::exchange(single_, Value()));
  else
    append_nulls(count);
  return true;
}

void ColumnBuffer::become_values() {
  const Column old = view();
  std::vector<Value> values = std::move(values_);
  make_room(values, 2 * size_, nullptr);  // more are about to come
  for (size_t row = 0; row < size_; ++row) values.push_back(old.at(row));
  const size_t count = size_;
  clear();
  form_ = Column::Values;
  values_ = std::move(values);
  size_ = count;
}

void ColumnBuffer::push_to_array(const Value& value) {
  if (form_ == Column::Texts) {
    const std::string_view text = texts_.keep(value.as_text());
    *static_cast<std::string_view*>(grow(1)) = text;
  } else if (form_ == Column::Reals) {
    *static_cast<double*>(grow(1)) = value.as_real();
  } else {
    *static_cast<int64_t*>(grow(1)) = value.as_integer();
  }
}

template <class Rows>
void ColumnBuffer::append_rows(const Column& from, const Rows& rows) {
  if (from.form == Column::Nulls || rows.size() == 0) return append_nulls(rows.size());
  if (from.form == Column::Values || !take_type(from.type)) {
    for (size_t i = 0; i < rows.size(); ++i) push_back(is_no_row(rows[i]) ? Value() : from.at(rows[i]));
    return;
  }
  copy_elements(from, rows);
  if (form_ != Column::Texts) return;
  // A join repeats the texts of a row for each of its partners.
  std::string_view last, kept;
  for (auto& text : std::span(static_cast<std::string_view*>(array_.data()), size_).last(rows.size())) {
    if (text.data() != last.data() || text.size() != last.size()) kept = texts_.keep(last = text);
    text = kept;
  }
}

// Of a column that has the type of this one.
template <class Rows>
void ColumnBuffer::copy_elements(const Column& from, const Rows& rows) {
  const size_t first = size_;
  void* const to = grow(rows.size());
  const bool has_all = form_ == Column::Texts   ? copy_rows<std::string_view>(from.data, rows, to)
                       : form_ == Column::Reals ? copy_rows<double>(from.data, rows, to)
                                                : copy_rows<int64_t>(from.data, rows, to);
  if (has_all && from.nulls == nullptr) return;
  uint64_t* bits = nullptr;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (!is_no_row(rows[i]) && !from.is_null(rows[i])) continue;
    if (bits == nullptr) bits = null_bits();
    set_bit(bits, first + i);
  }
}

}  // namespace vorlane
