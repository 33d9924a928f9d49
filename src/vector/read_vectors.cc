#include "vector/read_vectors.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "ann/points.h"
#include "base/huge_pages.h"
#include "base/worker_pool.h"
#include "crypto/blake3.h"
#include "crypto/labels.h"
#include "sql/encoding/column_decoder.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/vector_bytes.h"
#include "sql/value/sql_error.h"
#include "vector/tree_pieces.h"

namespace vorlane {
namespace {

std::vector<DecodeTarget> targets_of(const IndexedColumn& column) {
  std::vector<DecodeTarget> targets;
  for (const ColumnPosition position : column.columns())
    targets.push_back({position, static_cast<uint32_t>(targets.size())});
  return targets;
}

// Takes the column and its filters out of one stored row after the other.
class ColumnReader {
 public:
  ColumnReader(const IndexedColumn& column, const StatementContext& context)
      : column_(column),
        context_(context),
        decoder_(column.table, targets_of(column)),
        values_(1 + column.filters.size()),
        codes_(column.filters.size()) {}

  void decode(std::string_view key, std::string_view row) {
    decoder_.decode(key, row, values_, context_);
    if (has_vector() && values_.front().tag() != ValueTag::Vector)
      throw invalid_value("ANN column produced non-vector value");
  }

  // Of the row that was decoded last.
  bool has_vector() const noexcept { return !values_.front().is_null(); }
  std::span<const float> vector() const noexcept {
    return has_vector() ? values_.front().as_vector() : std::span<const float>();
  }
  std::span<const Value> filter_values() const noexcept { return std::span(values_).subspan(1); }

  void add_row(std::string_view key, std::string_view row, RowVectors& rows) {
    decode(key, row);
    const int64_t id = id_of_row(key);
    if (!has_vector()) return rows.without_vector.push_back(id);
    if (find_unfit_value(vector(), column_.dim())) return rows.unfit.push_back(id);
    for (size_t i = 0; i < codes_.size(); ++i) {
      filter_key_.clear();
      encode_key_value_collated(filter_values()[i], column_.table.columns[column_.filters[i]].collation,
                                filter_key_);
      codes_[i] = rows.vectors.dictionaries[i].code_of(filter_key_);
    }
    rows.vectors.rows.add(id, vector(), codes_);
  }

 private:
  const IndexedColumn& column_;
  const StatementContext& context_;
  const ColumnDecoder decoder_;
  Row values_;
  std::vector<uint32_t> codes_;
  std::string filter_key_;
};

template <class List>
void append(List& list, const List& more) {
  list.insert(list.end(), more.begin(), more.end());
}

// Puts the pieces of a column together while others are still read, so that it is never in memory twice.
class ColumnJoiner {
 public:
  ColumnJoiner(const IndexedColumn& column, uint64_t table_rows) : all_(column), table_rows_(table_rows) {}

  // From any thread, in any order.
  void add(size_t number, RowVectors piece) {
    const size_t share = piece.vectors.rows.vectors.size() * sizeof(float) + kHugePage;
    std::unique_lock lock(mutex_);
    waiting_.emplace(number, std::move(piece));
    for (; waiting_.contains(next_); ++next_) append_piece(waiting_.extract(next_).mapped());
    populate_ahead(share & ~(kHugePage - 1), std::move(lock));
  }

  RowVectors take() && { return std::move(all_); }

 private:
  void append_piece(const RowVectors& piece) {
    append(all_.without_vector, piece.without_vector);
    append(all_.unfit, piece.unfit);
    AnnRows& rows = all_.vectors.rows;
    const AnnRows& more = piece.vectors.rows;
    const size_t first = rows.ids.size();
    make_room(first + more.ids.size());
    append(rows.ids, more.ids);
    append(rows.vectors, more.vectors);
    for (size_t i = 0; i < rows.attributes.size(); ++i) append(rows.attributes[i], more.attributes[i]);
    all_.vectors.recode(first, piece.vectors.dictionaries);
  }

  // Expects that the rows to come have vectors at most twice as often as those so far.
  void make_room(size_t vectors) {
    if (vectors <= all_.vectors.rows.ids.capacity()) return;
    const uint64_t seen = vectors + all_.without_vector.size() + all_.unfit.size();
    const double share = std::min(1.0, 2 * static_cast<double>(vectors) / static_cast<double>(seen));
    const uint64_t to_come = std::max(table_rows_, seen) - seen;
    all_.vectors.rows.reserve(vectors + static_cast<size_t>(share * static_cast<double>(to_come)));
  }

  // To get new memory takes about as long as to read what goes there, so all threads do it, without the lock.
  void populate_ahead(size_t share, std::unique_lock<std::mutex> lock) {
    const SecretVector<float>& values = all_.vectors.rows.vectors;
    const size_t used = values.size() * sizeof(float), begin = std::max(populated_, used + kHugePage);
    if (begin + share > std::min(values.capacity() * sizeof(float), used + 4 * worker_count() * share))
      return;
    populated_ = begin + share;
    const uintptr_t address = reinterpret_cast<uintptr_t>(values.data()) + begin;
    lock.unlock();
    populate_pages(address, share);
  }

  std::mutex mutex_;
  RowVectors all_;
  size_t populated_ = 0;  // bytes of its vectors
  const uint64_t table_rows_;
  size_t next_ = 0;
  std::map<size_t, RowVectors> waiting_;  // for those before them
};

// A digest of fields that say how long they are.
class Fingerprint {
 public:
  explicit Fingerprint(const IndexedColumn& column) {
    digest_.add(label::kAnnContent);
    add(column.table.name);
    std::string index;
    append_le<uint32_t>(index, column.position);
    append_le<uint32_t>(index, static_cast<uint32_t>(column.filters.size()));
    for (const ColumnPosition filter : column.filters) append_le<uint32_t>(index, filter);
    append_le<uint16_t>(index, column.dim());
    append_le<uint8_t>(index, static_cast<uint8_t>(column.metric));
    digest_.add(index);
  }

  void add_row(std::string_view key, const ColumnReader& row) {
    add(key);
    field_.resize(vector_byte_size(row.vector().size()));
    write_vector_bytes(row.vector(), field_.data());
    add(std::string_view(field_).substr(vector_byte_size(0)));
    for (const Value& value : row.filter_values()) {
      field_.clear();
      encode_key_value(value, field_);
      add(field_);
    }
  }

  SegmentDigest finish() const noexcept { return digest_.finish<sizeof(SegmentDigest)>(); }

 private:
  void add(std::string_view field) {
    std::string length;
    append_le<uint64_t>(length, field.size());
    digest_.add(length).add(field);
  }

  Blake3 digest_;
  std::string field_;
};

}  // namespace

void CodedRows::recode(size_t first, std::span<const Dictionary> others) {
  for (size_t i = 0; i < dictionaries.size(); ++i)
    for (uint32_t& code : std::span(rows.attributes[i]).subspan(first))
      code = dictionaries[i].code_of(others[i].values()[code]);
}

RowVectors read_all_vectors(Txn& txn, const IndexedColumn& column, const StatementContext& context) {
  const TreeInfo tree = txn.open_tree(column.table.name);
  ColumnJoiner joiner(column, tree.entries);
  TreePieces(txn, tree).read([&](size_t number, TreePieces::Entries& entries) {
    RowVectors piece(column);
    for (ColumnReader reader(column, context); entries.next();)
      reader.add_row(entries.key(), entries.row(), piece);
    joiner.add(number, std::move(piece));
  });
  return std::move(joiner).take();
}

RowVectors read_vectors_of_rows(Txn& txn, const IndexedColumn& column, std::span<const int64_t> ids,
                                const StatementContext& context) {
  RowVectors rows(column);
  ColumnReader reader(column, context);
  Cursor cursor(txn, txn.open_tree(column.table.name).root);
  for (const int64_t id : ids) {
    const std::string key = key_of_row(id);
    if (cursor.seek(key) && cursor.key() == key) reader.add_row(key, cursor.value(), rows);
  }
  return rows;
}

SegmentDigest fingerprint_column(Txn& txn, const IndexedColumn& column, const StatementContext& context) {
  Fingerprint fingerprint(column);
  ColumnReader reader(column, context);
  Cursor cursor(txn, txn.open_tree(column.table.name).root);
  size_t values_before = 0;
  for (bool more = cursor.seek(""); more; more = cursor.next()) {
    reader.decode(cursor.key(), cursor.value());
    check_vector_values(reader.vector(), column.dim(), "vector", values_before);
    values_before += reader.vector().size();
    fingerprint.add_row(cursor.key(), reader);
  }
  return fingerprint.finish();
}

}  // namespace vorlane
