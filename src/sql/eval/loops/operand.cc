#include "sql/eval/loops/operand.h"

#include <bit>

namespace vorlane {
namespace {

// The type that several values have in common, NULLs aside.
class CommonType {
 public:
  void add(ValueTag type) noexcept {
    if (type_ == ValueTag::Null) type_ = type;
    is_mixed_ |= type != type_ && type != ValueTag::Null;
  }
  void add(const Column& column) noexcept {
    is_mixed_ |= column.form == Column::Values;
    if (column.form < Column::Values) add(column.type);
  }

  ValueTag type() const noexcept { return type_; }
  Column::Form form() const noexcept { return is_mixed_ ? Column::Values : form_of(type_); }

 private:
  ValueTag type_ = ValueTag::Null;
  bool is_mixed_ = false;
};

// Of a value whose type has an array.
void store(const Value& value, void* array, size_t place) noexcept {
  if (value.tag() == ValueTag::Text)
    static_cast<std::string_view*>(array)[place] = value.as_text();
  else if (value.tag() == ValueTag::Real)
    static_cast<double*>(array)[place] = value.as_real();
  else
    static_cast<int64_t*>(array)[place] = value.as_integer();
}

}  // namespace

Operand OperandBuffer::scalar(Value value) {
  values_.resize(1);
  const Value& kept = values_.front() = std::move(value);
  if (kept.is_null()) return {};
  if (form_of(kept.tag()) == Column::Values) return {{Column::Values, ValueTag::Null, &kept}, 0};
  store(kept, make_array(kept.tag(), 1), 0);
  return {array_.view(), 0};
}

Operand OperandBuffer::add_nulls_of(const Operand& other) {
  if (other.column.nulls != nullptr)
    for (size_t first = 0; first < array_.size(); first += 64)
      for (uint64_t bits = other.column.nulls[first / 64]; bits != 0; bits &= bits - 1)
        if (const size_t place = first + std::countr_zero(bits); place < array_.size()) set_null(place);
  return {array_.view()};
}

Operand OperandBuffer::join(std::span<const OperandPiece> pieces, const Places& places) {
  CommonType common;
  for (const OperandPiece& piece : pieces) common.add(piece.operand.column);
  if (common.form() == Column::Nulls) return {};
  if (common.form() == Column::Values) {
    values_.resize(places.batch.size);
    for (const OperandPiece& piece : pieces)
      for (const size_t place : piece.places) values_[place] = piece.operand.at(place);
    return in_best_form(places);
  }
  make_array(common.type(), places.batch.size);
  for (const OperandPiece& piece : pieces) {
    if (common.form() == Column::Texts)
      copy_piece<std::string_view>(piece);
    else if (common.form() == Column::Reals)
      copy_piece<double>(piece);
    else
      copy_piece<int64_t>(piece);
  }
  return {array_.view()};
}

template <class T>
void OperandBuffer::copy_piece(const OperandPiece& piece) {
  const auto from = piece.operand.elements<T>();
  T* const to = static_cast<T*>(elements_);
  if (!piece.operand.is_all_null())
    for (const size_t place : piece.places) to[place] = from[place];
  if (piece.operand.may_have_nulls())
    for (const size_t place : piece.places)
      if (piece.operand.is_null(place)) set_null(place);
}

void* OperandBuffer::make_array(ValueTag type, size_t size) {
  nulls_ = nullptr;
  if (type == ValueTag::Text) return elements_ = array_.make_texts(size);
  if (type == ValueTag::Real) return elements_ = array_.make_reals(size);
  return elements_ = array_.make_numbers(type, size);
}

void OperandBuffer::set_null(size_t place) {
  if (nulls_ == nullptr) nulls_ = array_.null_bits();
  nulls_[place / 64] |= uint64_t{1} << place % 64;
  const Column::Form form = array_.view().form;
  if (form == Column::Texts)
    static_cast<std::string_view*>(elements_)[place] = {};
  else if (form == Column::Reals)
    static_cast<double*>(elements_)[place] = 0;
  else
    static_cast<int64_t*>(elements_)[place] = 0;
}

// What values_ has at these places, as an array if they are of one type: then loops can go on with it.
Operand OperandBuffer::in_best_form(const Places& places) {
  CommonType common;
  for (const size_t place : places) common.add(values_[place].tag());
  if (common.form() == Column::Nulls) return {};
  if (common.form() == Column::Values) return {{Column::Values, ValueTag::Null, values_.data()}};
  void* const array = make_array(common.type(), places.batch.size);
  for (const size_t place : places) {
    if (values_[place].is_null())
      set_null(place);
    else
      store(values_[place], array, place);
  }
  return {array_.view()};
}

}  // namespace vorlane
