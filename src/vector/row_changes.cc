#include "vector/row_changes.h"

#include <algorithm>
#include <utility>

#include "base/ordered_set.h"
#include "sql/value/compare.h"
#include "txn/tree_state.h"
#include "txn/write_txn.h"
#include "vector/indexed_column.h"
#include "vector/stored_segment.h"

namespace vorlane {

// What the watches of a write transaction have heard: one note for each change that an OpenTable counts.
class RowNotes final : public Companion {
 public:
  enum Kind : uint8_t { Added, Changed, SameVectors };

  struct Source {
    const OpenTable* table;
    std::vector<uint32_t> slots;  // ascending: those that were watched

    bool operator==(const Source&) const = default;
  };

  struct Note {
    int64_t row;
    uint32_t source;
    Kind kind;
  };

  uint32_t number_of(Source source) {
    const auto number = static_cast<uint32_t>(std::ranges::find(sources, source) - sources.begin());
    if (number == sources.size()) sources.push_back(std::move(source));
    return number;
  }

  size_t mark() const noexcept override { return notes.size(); }
  void roll_back(size_t mark) noexcept override { notes.resize(mark); }

  std::vector<Source> sources;  // a handful; a table has several when its indexes change
  std::vector<Note> notes;
};

namespace {

// Those that were watched all the time. Nothing when the table never was.
std::optional<std::vector<uint32_t>> watched_slots(const RowNotes& notes, const OpenTable* table) {
  std::optional<std::vector<uint32_t>> slots;
  for (const RowNotes::Source& source : notes.sources)
    if (source.table == table) slots = slots ? intersection(*slots, source.slots) : source.slots;
  return slots;
}

size_t weight_of(const RowLink& link) noexcept { return std::max<size_t>(link.rows.size(), 1); }

}  // namespace

std::optional<VectorWatch> VectorWatch::of(WriteTxn& txn, const TableSchema& table) {
  const auto is_ann = [](const IndexDef& index) { return std::holds_alternative<AnnKind>(index.kind); };
  if (std::ranges::none_of(table.indexes, is_ann) || !has_row_ids(table)) return std::nullopt;
  return VectorWatch(txn, table);
}

VectorWatch::VectorWatch(WriteTxn& txn, const TableSchema& table)
    : txn_(txn), table_(table), notes_(txn.companions.get<RowNotes>()) {
  RowNotes::Source source{&txn.open_table(table.name), {}};
  for (const IndexedColumn& column : indexed_columns(table)) {
    std::ranges::copy(column.columns(), std::back_inserter(watched_));
    std::ranges::copy(column.identity().slots, std::back_inserter(source.slots));
  }
  make_ordered_set(source.slots);
  source_ = notes_.number_of(std::move(source));
}

void VectorWatch::inserted(std::span<const Value> row) {
  end_segment();
  notes_.notes.push_back({id_of(row), source_, RowNotes::Added});
}

void VectorWatch::updated(std::span<const Value> old_row, std::span<const Value> new_row) {
  if (id_of(old_row) != id_of(new_row)) {
    removed(old_row);
    return inserted(new_row);
  }
  end_segment();
  const bool is_same = std::ranges::all_of(
      watched_, [&](ColumnPosition column) { return values_identical(old_row[column], new_row[column]); });
  notes_.notes.push_back({id_of(new_row), source_, is_same ? RowNotes::SameVectors : RowNotes::Changed});
}

void VectorWatch::removed(std::span<const Value> row) {
  end_segment();
  notes_.notes.push_back({id_of(row), source_, RowNotes::Changed});
}

void VectorWatch::end_segment() {
  if (!std::exchange(segment_is_gone_, true)) drop_ann_segment(txn_, table_.name);
}

std::optional<RowLink> make_row_link(WriteTxn& txn, std::string_view name) {
  const RowNotes* const notes = txn.companions.find<RowNotes>();
  const OpenTable* const table = notes != nullptr ? txn.find_table(name) : nullptr;
  if (table == nullptr || table->changes == 0 || !table->existed()) return std::nullopt;
  auto slots = watched_slots(*notes, table);
  if (!slots) return std::nullopt;

  const PageId old_root = table->committed.root;
  RowLink link{.from = {old_root, txn.page(old_root).txn_id()},
               .to = tree_state(txn, name),
               .slots = *std::move(slots)};
  uint64_t heard = 0, added = 0;
  for (const RowNotes::Note& note : notes->notes) {
    if (notes->sources[note.source].table != table) continue;
    ++heard;
    added += note.kind == RowNotes::Added;
    if (note.kind != RowNotes::SameVectors) link.rows.push_back(note.row);
  }
  if (heard != table->changes) return std::nullopt;
  make_ordered_set(link.rows);
  if (added == heard) link.appended_from = link.rows.front();
  return link;
}

void RowLinks::add(RowLink link) {
  rows_ += weight_of(links_.emplace_back(std::move(link)));
  for (; rows_ > kMostRows; links_.pop_front()) rows_ -= weight_of(links_.front());
}

// Goes back from whichever of the two is the newer one.
std::optional<std::vector<int64_t>> RowLinks::difference(TreeState a, TreeState b,
                                                         std::span<const uint32_t> slots) const {
  std::vector<int64_t> rows;
  bool is_on_way = false;
  for (auto link = links_.rbegin(); link != links_.rend() && a != b; ++link) {
    if (!is_on_way && link->to == b) std::swap(a, b);
    if (link->to != a) continue;
    const auto is_watched = [&](uint32_t slot) { return std::ranges::binary_search(link->slots, slot); };
    if (!std::ranges::all_of(slots, is_watched)) return std::nullopt;
    rows.insert(rows.end(), link->rows.begin(), link->rows.end());
    a = link->from;
    is_on_way = true;
  }
  if (a != b) return std::nullopt;
  make_ordered_set(rows);
  return rows;
}

}  // namespace vorlane
