#include "sql/value/batch.h"

#include <array>
#include <numeric>

#include "base/error.h"

namespace vorlane {
namespace {

constexpr auto kAllPlaces = [] {
  std::array<uint16_t, kBatchSize> places;
  std::iota(places.begin(), places.end(), uint16_t{0});
  return places;
}();

Value number_value(ValueTag type, int64_t number) noexcept {
  switch (type) {
    case ValueTag::Boolean:
      return Value::boolean(number != 0);
    case ValueTag::Date:
      return Value::date(static_cast<int32_t>(number));
    case ValueTag::Time:
      return Value::time(number);
    case ValueTag::Timestamp:
      return Value::timestamp(number);
    default:
      return Value::integer(number);
  }
}

}  // namespace

Value Column::at(size_t row) const {
  if (form == Values) return values()[row];
  if (is_null(row)) return Value();
  if (form == Numbers) return number_value(type, numbers()[row]);
  if (form == Reals) return Value::real(reals()[row]);
  if (type == ValueTag::Text) return Value::text(texts()[row]);
  return type == ValueTag::Blob ? Value::blob(texts()[row]) : Value::jsonb(texts()[row]);
}

Column Column::from_row(size_t row) const noexcept {
  static constexpr size_t kSizes[] = {sizeof(int64_t), sizeof(double), sizeof(std::string_view),
                                      sizeof(Value), 0};
  return {form, type, static_cast<const char*>(data) + row * kSizes[form],
          nulls != nullptr ? nulls + row / 64 : nullptr};
}

Column::Form form_of(ValueTag type) noexcept {
  switch (type) {
    case ValueTag::Integer:
    case ValueTag::Boolean:
    case ValueTag::Date:
    case ValueTag::Time:
    case ValueTag::Timestamp:
      return Column::Numbers;
    case ValueTag::Real:
      return Column::Reals;
    case ValueTag::Text:
      return Column::Texts;
    case ValueTag::Null:
      return Column::Nulls;
    default:
      return Column::Values;
  }
}

void Batch::select_all(size_t count) {
  VORLANE_CHECK(count <= kBatchSize, "a batch is too large");
  size = count;
  rows.assign(kAllPlaces.begin(), kAllPlaces.begin() + count);
}

void Batch::read_row(size_t row, Row& values) const {
  values.resize(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) values[i] = columns[i].at(row);
}

}  // namespace vorlane
