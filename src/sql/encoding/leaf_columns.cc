#include "sql/encoding/leaf_columns.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <vector>

#include "base/utf8.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/missing_column.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/column_buffer.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Before the payload of a cell: its tag, and its length unless that is fixed.
constexpr size_t kFixedCellHead = 1, kVariableCellHead = 5;

// For the payload of a cell in a row. At least eight bytes of that lie before its end.
inline bool is_valid_text(std::string_view text) noexcept {
  const char* const last_word = text.data() + text.size() - 8;
  uint64_t bits = load_le<uint64_t>(last_word);
  if (text.size() < 8) bits = bits >> 8 >> (56 - 8 * text.size());
  for (const char* word = text.data(); word < last_word; word += 8) bits |= load_le<uint64_t>(word);
  return (bits & 0x8080'8080'8080'8080) == 0 || is_utf8(text);
}

bool is_plain_bytes(ValueTag type) noexcept { return type == ValueTag::Blob || type == ValueTag::Jsonb; }

// One column of a batch while it is filled, in the form of its declared type. What is put at a place must
// have that type: else the answer is false.
class TypedColumn {
 public:
  void begin(const TableColumn& column, size_t size) {
    declared_ = &column;
    type_ = column.data_type.tag;
    form_ = is_plain_bytes(type_) ? Column::Texts : form_of(type_);
    default_.reset();
    if (form_ == Column::Numbers) {
      array_ = buffer_.make_numbers(type_, size);
    } else if (form_ == Column::Reals) {
      array_ = buffer_.make_reals(size);
    } else if (form_ == Column::Texts) {
      array_ = buffer_.make_texts(size);
    } else {
      form_ = Column::Values;
      values_.clear();
      values_.resize(size);
    }
  }

  // For somebody who asks only whether it is NULL: TRUE at all places, until `put_null`.
  void begin_null_test(const TableColumn& column, size_t size) {
    declared_ = &column;
    type_ = ValueTag::Boolean;
    form_ = Column::Numbers;
    default_.reset();
    array_ = buffer_.make_numbers(type_, size);
    std::fill_n(numbers(), size, 1);
  }

  void clear() noexcept {
    buffer_.clear();
    values_.clear();
    default_.reset();
  }

  Column view() const noexcept {
    if (form_ == Column::Values) return {form_, ValueTag::Null, values_.data()};
    return {form_, type_, array_, buffer_.view().nulls};
  }
  Column as_values(const Batch& batch) {
    const Column array = view();
    values_.clear();
    values_.resize(batch.size);
    for (const uint16_t place : batch.rows) values_[place] = array.at(place);
    form_ = Column::Values;
    return view();
  }

  ValueTag type() const noexcept { return type_; }
  int64_t* numbers() noexcept { return static_cast<int64_t*>(array_); }
  double* reals() noexcept { return static_cast<double*>(array_); }
  std::string_view* texts() noexcept { return static_cast<std::string_view*>(array_); }

  // For values that come one behind the other, of any types.
  ColumnBuffer& buffer() noexcept { return buffer_; }

  void put_null(size_t place) {
    if (form_ == Column::Values) return;
    buffer_.null_bits()[place / 64] |= uint64_t{1} << place % 64;
    if (form_ == Column::Texts)
      texts()[place] = {};
    else if (form_ == Column::Reals)
      reals()[place] = 0;
    else
      numbers()[place] = 0;
  }

  bool put(size_t place, Value value) {
    if (form_ == Column::Values)
      values_[place] = std::move(value);
    else if (value.is_null())
      put_null(place);
    else if (value.tag() != type_)
      return false;
    else if (form_ == Column::Texts)
      texts()[place] = buffer_.keep_text(type_ == ValueTag::Text ? value.as_text().view() : value.as_bytes());
    else if (form_ == Column::Reals)
      reals()[place] = value.as_real();
    else
      numbers()[place] = value.as_integer();
    return true;
  }

  bool put_cell(size_t place, StoredTag tag, std::string_view payload) {
    if (form_ == Column::Texts && tag == stored_tag(type_)) {
      texts()[place] = payload;
      return type_ != ValueTag::Text || is_valid_text(payload);
    }
    if (tag == StoredTag::Integer && type_ == ValueTag::Integer && payload.size() == 8) {
      numbers()[place] = load_le<int64_t>(payload.data());
      return true;
    }
    if (tag == StoredTag::Real && type_ == ValueTag::Real && payload.size() == 8) {
      reals()[place] = std::bit_cast<double>(load_le<uint64_t>(payload.data()));
      return true;
    }
    return put(place, decode_cell_value(tag, payload));
  }

  // What a row has that is older than the column. Null where each row must work its DEFAULT out.
  const Value* find_default(bool strict, const StatementContext& context) {
    if (!default_) {
      if (declared_->default_value && !expr_is_constant(declared_->default_value->expr)) return nullptr;
      default_ = missing_column_value(*declared_, strict, context);
    }
    return &*default_;
  }

 private:
  const TableColumn* declared_ = nullptr;
  ValueTag type_ = ValueTag::Null;
  Column::Form form_ = Column::Nulls;
  ColumnBuffer buffer_;
  void* array_ = nullptr;      // of buffer_
  std::vector<Value> values_;  // in the place of buffer_, for types that have no array
  std::optional<Value> default_;
};

// What is left of a row behind the last cell of variable size that has been passed.
struct RowRest {
  const char* bytes;
  uint32_t size;
  uint32_t place;
};

// The loops over rows in which the next cell lies at the same offset. False when one of them has something
// else there.

template <class Stored, class Take>
bool read_fixed_cells(std::span<const RowRest> rows, size_t offset, StoredTag tag, Take take) {
  for (const RowRest& row : rows) {
    if (row.size < offset + kFixedCellHead + sizeof(Stored) || StoredTag(row.bytes[offset]) != tag)
      return false;
    take(row.place, load_le<Stored>(row.bytes + offset + kFixedCellHead));
  }
  return true;
}

// The rests begin behind the cell then.
template <class Take>
bool read_variable_cells(std::span<RowRest> rows, size_t offset, StoredTag tag, Take take) {
  const size_t begin = offset + kVariableCellHead;
  for (RowRest& row : rows) {
    if (row.size < begin || StoredTag(row.bytes[offset]) != tag) return false;
    const size_t size = load_le<uint32_t>(row.bytes + offset + 1);
    if (row.size - begin < size || !take(row.place, std::string_view(row.bytes + begin, size))) return false;
    row.bytes += begin + size;
    row.size -= static_cast<uint32_t>(begin + size);
  }
  return true;
}

bool read_fixed_column(std::span<const RowRest> rows, size_t offset, TypedColumn& column) {
  const StoredTag tag = stored_tag(column.type());
  const auto take_number = [numbers = column.numbers()](size_t place, auto number) {
    numbers[place] = number;
  };
  switch (column.type()) {
    case ValueTag::Integer:
    case ValueTag::Time:
    case ValueTag::Timestamp:
      return read_fixed_cells<int64_t>(rows, offset, tag, take_number);
    case ValueTag::Date:
      return read_fixed_cells<int32_t>(rows, offset, tag, take_number);
    case ValueTag::Boolean:
      return read_fixed_cells<uint8_t>(rows, offset, tag,
                                       [&](size_t place, uint8_t byte) { take_number(place, byte != 0); });
    case ValueTag::Real:
      return read_fixed_cells<uint64_t>(rows, offset, tag,
                                        [reals = column.reals()](size_t place, uint64_t bits) {
                                          reals[place] = std::bit_cast<double>(bits);
                                        });
    default:
      return std::ranges::all_of(rows, [&](const RowRest& row) {
        const size_t begin = offset + kFixedCellHead, size = fixed_payload_size(tag);
        return row.size >= begin + size && StoredTag(row.bytes[offset]) == tag &&
               column.put_cell(row.place, tag, {row.bytes + begin, size});
      });
  }
}

bool read_variable_column(std::span<RowRest> rows, size_t offset, TypedColumn& column) {
  const StoredTag tag = stored_tag(column.type());
  if (tag != StoredTag::Text)
    return read_variable_cells(rows, offset, tag, [&](size_t place, std::string_view payload) {
      return column.put_cell(place, tag, payload);
    });
  return read_variable_cells(rows, offset, tag,
                             [texts = column.texts()](size_t place, std::string_view text) {
                               texts[place] = text;
                               return is_valid_text(text);
                             });
}

// Takes a TEXT from the front of a key, unless a zero in it has been escaped.
bool try_view_text_key(std::string_view& key, std::string_view& text) noexcept {
  if (key.empty() || StoredTag(key.front()) != StoredTag::Text) return false;
  const size_t end = key.find('\0');
  if (end == std::string_view::npos || !has_key_parts(key, key.substr(0, end + 1))) return false;
  text = key.substr(1, end - 1);
  key.remove_prefix(end + 1);
  return true;
}

// Takes the part from the front of the key.
inline bool read_key_part(std::string_view& key, size_t place, TypedColumn& column) {
  if (column.type() == ValueTag::Integer && try_decode_natural_key(key, column.numbers()[place])) return true;
  if (column.type() == ValueTag::Text && try_view_text_key(key, column.texts()[place]))
    return is_utf8(column.texts()[place]);
  return column.put(place, decode_key_value(key));
}

}  // namespace

struct LeafColumns::Memory {
  std::vector<TypedColumn> columns;  // by position
  size_t used = 0;                   // no column behind these holds anything
  std::vector<RowRest> rests;
  Row row;
};

// Decodes one batch into typed arrays. Rows that have a cell in each slot up to the last one wanted are read
// a column at a time, the others each by itself. It gives up at whatever is unusual, with false or an
// SqlError.
class LeafColumns::Decoder {
 public:
  Decoder(Memory& memory, const DecodePlan& plan, std::span<const LeafCell> cells,
          const StatementContext& context)
      : memory_(memory), table_(plan.table()), stored_(plan.stored()), cells_(cells), context_(context) {}

  bool decode(std::span<const uint16_t> places) {
    return read_keys(places) && read_rows(places) && test_nulls(places);
  }

 private:
  bool read_keys(std::span<const uint16_t> places) {
    const std::span<const uint32_t> parts = stored_.key_places();
    if (parts.empty()) return true;
    TypedColumn* const columns = memory_.columns.data();
    for (const uint16_t place : places) {
      std::string_view key = cells_[place].key;
      for (const uint32_t position : parts) {
        if (position == ColumnDecoder::kNowhere)
          skip_key_value(key);
        else if (!read_key_part(key, place, columns[position]))
          return false;
      }
    }
    return true;
  }

  bool read_rows(std::span<const uint16_t> places) {
    if (stored_.slots().empty()) return true;
    const size_t slots = stored_.slots().back() + 1;
    if (places.size() == 1 || slots > RowLayout::kSlotsAtOneLook)
      return std::ranges::all_of(places, [&](uint16_t place) { return read_row(place); });

    if (memory_.rests.size() < places.size()) memory_.rests.resize(places.size());
    RowRest* end = memory_.rests.data();
    const RowLayout& layout = stored_.layout();
    for (const uint16_t place : places) {
      const std::string_view row = cells_[place].value;
      if (layout.head_fits(row, slots))
        *end++ = {row.data(), static_cast<uint32_t>(row.size()), place};
      else if (!read_row(place))
        return false;
    }
    return read_full_rows({memory_.rests.data(), end});
  }

  bool read_full_rows(std::span<RowRest> rows) {
    const RowLayout& layout = stored_.layout();
    size_t offset = layout.head_offset(0);
    for (size_t slot = 0, wanted = 0; wanted < stored_.slots().size(); ++slot) {
      if (layout.is_empty(slot)) continue;
      const size_t size = layout.cell_size(slot);
      if (slot == stored_.slots()[wanted]) {
        TypedColumn& column = memory_.columns[stored_.slot_places()[wanted++]];
        if (!(size != 0 ? read_fixed_column(rows, offset, column)
                        : read_variable_column(rows, offset, column)))
          return false;
      } else if (size == 0) {
        const StoredTag tag = stored_tag(table_.columns[table_.slot_columns[slot]].data_type.tag);
        if (!read_variable_cells(rows, offset, tag, [](size_t, std::string_view) { return true; }))
          return false;
      }
      offset = size != 0 ? offset + size : 0;
    }
    return true;
  }

  bool read_row(size_t place) {
    SlotFinder finder(stored_.layout(), cells_[place].value);
    for (size_t i = 0; i < stored_.slots().size(); ++i) {
      TypedColumn& column = memory_.columns[stored_.slot_places()[i]];
      const SlotContent content = finder.find(stored_.slots()[i]);
      if (content.state == SlotContent::Null)
        column.put_null(place);
      else if (content.state == SlotContent::Present ? !column.put_cell(place, content.tag, content.payload())
                                                     : !put_default(place, column))
        return false;
    }
    return true;
  }

  bool put_default(size_t place, TypedColumn& column) {
    const Value* const value = column.find_default(table_.strict, context_);
    return value != nullptr && column.put(place, *value);
  }

  bool test_nulls(std::span<const uint16_t> places) {
    for (const auto& [slot, position] : stored_.null_tests()) {
      TypedColumn& column = memory_.columns[position];
      for (const uint16_t place : places) {
        const StoredRow row(cells_[place].value);
        const bool has_slot = slot < row.slots();
        const Value* const missing = has_slot ? nullptr : column.find_default(table_.strict, context_);
        if (!has_slot && missing == nullptr) return false;
        if (has_slot ? row.is_null(slot) : missing->is_null()) column.put_null(place);
      }
    }
    return true;
  }

  Memory& memory_;
  const TableSchema& table_;
  const ColumnDecoder& stored_;
  const std::span<const LeafCell> cells_;
  const StatementContext& context_;
};

LeafColumns::LeafColumns() : memory_(std::make_unique<Memory>()) {}
LeafColumns::~LeafColumns() = default;

std::exception_ptr LeafColumns::decode(const DecodePlan& plan, std::span<const LeafCell> cells, Batch& batch,
                                       const StatementContext& context) {
  if (plan.columns().empty()) return nullptr;
  const TableSchema& table = plan.table();
  std::vector<TypedColumn>& columns = memory_->columns;
  if (columns.size() < table.columns.size()) columns.resize(table.columns.size());
  memory_->used = std::max<size_t>(memory_->used, plan.columns().back() + 1);
  if (plan.computes_columns()) return decode_one_by_one(plan, cells, batch, context);

  for (const ColumnPosition position : plan.columns()) {
    if (plan.only_tests(position))
      columns[position].begin_null_test(table.columns[position], batch.size);
    else
      columns[position].begin(table.columns[position], batch.size);
  }
  bool is_decoded = false;
  try {
    is_decoded = Decoder(*memory_, plan, cells, context).decode(batch.rows);
  } catch (const SqlError&) {
    // An earlier row may fail in a later column.
  }
  if (!is_decoded) return decode_one_by_one(plan, cells, batch, context);
  for (const ColumnPosition position : plan.columns()) batch.columns[position] = columns[position].view();
  return nullptr;
}

std::exception_ptr LeafColumns::decode_one_by_one(const DecodePlan& plan, std::span<const LeafCell> cells,
                                                  Batch& batch, const StatementContext& context) {
  const auto for_each_buffer = [&](auto visit) {
    for (const ColumnPosition position : plan.columns()) visit(position, memory_->columns[position].buffer());
  };
  for_each_buffer([&](size_t position, ColumnBuffer& buffer) {
    buffer.clear();
    batch.columns[position] = {};
  });
  Row& row = memory_->row;
  std::exception_ptr failure;
  size_t decoded = 0;
  try {
    for (; decoded < batch.rows.size(); ++decoded) {
      const uint16_t place = batch.rows[decoded];
      batch.read_row(place, row);  // a VIRTUAL column may read what another plan has decoded
      plan.decode_row(cells[place].key, cells[place].value, row, context);
      for_each_buffer([&](size_t position, ColumnBuffer& buffer) {
        buffer.append_nulls(place - buffer.size());
        buffer.push_back(std::move(row[position]));
      });
    }
  } catch (const SqlError&) {
    failure = std::current_exception();
  }
  batch.rows.resize(decoded);
  for_each_buffer([&](size_t position, ColumnBuffer& buffer) {
    buffer.append_nulls(batch.size - buffer.size());
    batch.columns[position] = buffer.view();
  });
  return failure;
}

void LeafColumns::finish(Batch& batch) {
  for (size_t position = 0; position < memory_->used; ++position)
    if (is_plain_bytes(batch.columns[position].type))
      batch.columns[position] = memory_->columns[position].as_values(batch);
}

void LeafColumns::clear() noexcept {
  for (TypedColumn& column : std::span(memory_->columns).first(std::exchange(memory_->used, 0)))
    column.clear();
  memory_->row.clear();
}

}  // namespace vorlane
