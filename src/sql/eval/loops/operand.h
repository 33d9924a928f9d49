#pragma once

#include <span>
#include <vector>

#include "base/cancel.h"
#include "sql/value/batch.h"
#include "sql/value/column_buffer.h"

namespace vorlane {

// The places of a batch for which something is evaluated, ascending.
struct Places {
  const Batch& batch;
  std::span<const uint16_t> list;

  auto begin() const noexcept { return list.begin(); }
  auto end() const noexcept { return list.end(); }
};

// What an expression gives at some places of a batch: a column, or one value for all. It owns nothing.
struct Operand {
  // The array of an operand, by places.
  template <class T>
  struct Elements {
    const T* data;
    size_t mask;
    const T& operator[](size_t place) const noexcept { return data[place & mask]; }
  };

  Column column;
  size_t mask = SIZE_MAX;  // 0 for one value: so one loop serves both

  bool is_scalar() const noexcept { return mask == 0; }
  bool is_all_null() const noexcept { return column.form == Column::Nulls; }
  bool may_have_nulls() const noexcept { return column.nulls != nullptr || column.form >= Column::Values; }
  // Whether it has an array of this type.
  bool has(ValueTag type) const noexcept { return column.form < Column::Values && column.type == type; }

  template <class T>
  Elements<T> elements() const noexcept {
    return {static_cast<const T*>(column.data), mask};
  }
  bool is_null(size_t place) const noexcept { return column.is_null(place & mask); }
  Value at(size_t place) const { return column.at(place & mask); }
};

// Where an operand has the values of some places, as a branch of CASE does.
struct OperandPiece {
  Operand operand;
  std::span<const uint16_t> places;
};

// Owns one operand at a time: the last that it gave.
class OperandBuffer {
 public:
  Operand scalar(Value value);

  // An array with `element(place)` at each place: an int64_t, a double or a text that outlives its use.
  template <class Element>
  Operand fill(ValueTag type, const Places& places, Element element) {
    auto* const array = static_cast<decltype(element(0))*>(make_array(type, places.batch.size));
    if (places.list.size() == places.batch.size)  // mostly all count, and need not be looked up
      for (size_t place = 0; place < places.batch.size; ++place) array[place] = element(place);
    else
      for (const size_t place : places) array[place] = element(place);
    return {array_.view()};
  }

  // These change the array that was filled last.
  Operand add_nulls_of(const Operand& other);  // which has an array too
  template <class Test>
  Operand add_nulls_where(const Places& places, Test is_null) {
    for (const size_t place : places)
      if (is_null(place)) set_null(place);
    return {array_.view()};
  }

  // The general way, for any types: `value(place)` gives a Value.
  template <class Make>
  Operand fill_with_values(const Places& places, const CancelFlag* cancel, Make value) {
    values_.resize(places.batch.size);
    for (const size_t place : places) {
      poll_cancel(cancel);
      values_[place] = value(place);
    }
    return in_best_form(places);
  }

  // Pieces that have all these places between them. Their texts must outlive the use.
  Operand join(std::span<const OperandPiece> pieces, const Places& places);

 private:
  void* make_array(ValueTag type, size_t size);
  void set_null(size_t place);
  Operand in_best_form(const Places& places);
  template <class T>
  void copy_piece(const OperandPiece& piece);

  ColumnBuffer array_;
  void* elements_ = nullptr;   // of array_
  uint64_t* nulls_ = nullptr;  // of array_, once it has some
  std::vector<Value> values_;  // texts of array_ may lie here
};

}  // namespace vorlane
