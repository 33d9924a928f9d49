#include "mem/reembed/vectors_phase.h"

#include <utility>

#include "base/eager.h"
#include "mem/atoms/atom_pages.h"
#include "mem/error.h"
#include "mem/region/region_read.h"
#include "mem/tables/schema.h"
#include "mem/tables/statements.h"
#include "mem/write/prepare_atoms.h"
#include "sql/parser/quote_sql.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

// One call of the embedder, and the most that an interruption can lose.
constexpr size_t kAtomsPerPage = unless_eager(256, 2);

RegionHandle region_without_embedder(DatabaseCore& database, const RegionRow& row) {
  const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
  return make_region(database, row, nullptr);
}

bool is_of_vectors(const std::optional<ReembedMark>& mark) {
  return mark && mark->phase == ReembedMark::Vectors;
}

}  // namespace

VectorsPhase::VectorsPhase(DatabaseCore& database, RegionRow row, Embedder& embedder, EmbeddingModel target)
    : database_(database),
      row_(std::move(row)),
      region_(region_without_embedder(database, row_)),
      embedder_(embedder),
      target_(std::move(target)),
      target_table_(atom_table_name(target_, row_.encrypted)),
      mark_(read_reembed_mark(row_)) {}

template <class Work>
void VectorsPhase::write_with_mark(const ReembedMark& mark, Work work) {
  const auto work_and_mark = [&](RegionWrite& write) {
    work(write);
    write_reembed_mark(write.connection(), unchanged_row(write.connection()), mark);
  };
  write_region(database_, *region_, work_and_mark, AcceptedMark::Any);
  mark_ = mark;
}

uint64_t VectorsPhase::run() {
  try {
    begin();
    for (uint64_t migrated = 0;;) {
      const Page page = read_page();
      if (page.items.empty()) {
        switch_model();
        return migrated;
      }
      const std::vector<Embedding> vectors = embed(page.items);
      write_with_mark({target_, page.items.back().id},
                      [&](RegionWrite& write) { write_page(write, page.items, vectors); });
      migrated += page.items.size();
    }
  } catch (const std::exception&) {
    // Without the registration the mark may be that of another run, which is still going.
    if (in_use_ && is_of_vectors(mark_) && mark_->done_through == 0) take_mark_back();
    throw;
  }
}

// The atoms are checked before the mark is committed: no call could ever take it from a region that fails.
void VectorsPhase::begin() {
  write_with_mark(is_of_vectors(mark_) ? *mark_ : ReembedMark{target_}, [&](RegionWrite& write) {
    database_.keys().check_region_not_in_use(row_.id);
    in_use_.emplace(database_.keys().mark_region_in_use(row_.id));
    check_all_can_move(write);
    ensure_atom_table(write.connection(), target_, row_.encrypted);
  });
}

// Without its key an atom gets no new vector. Before the first page that is a reason to refuse, since the
// caller may put the key back or forget the atom. Later he can do neither: an atom that has lost its key
// since then is passed over, or it would lock him out of all others.
void VectorsPhase::check_all_can_move(const RegionView& view) const {
  const bool has_moved_some = is_of_vectors(mark_) && mark_->done_through > 0;
  uint64_t textless = 0;
  int64_t first_textless = 0;
  for_each_atom(view, {.without_key_too = !has_moved_some}, AtomDetail::Content, [&](StoredAtom& atom) {
    if (atom.is_erased())
      throw invalid(
          "the key of atom {} is missing: move the file of atom keys aside and put the right one in its "
          "place, or forget the atom",
          atom.id());
    // The mark could not tell whether it is done.
    if (atom.id() <= 0) throw invalid("atom id {} cannot name an atom key", atom.id());
    if (atom.text().empty() && textless++ == 0) first_textless = atom.id();
  });
  if (textless > 0)
    throw invalid(
        "region '{}' has {} atom(s) stored with a vector but no text, so no new vector can be computed for "
        "them; re-embedding would leave them on the old model's vectors while reporting the region "
        "converted; the first is atom {}, which you can forget",
        row_.name, textless, first_textless);
}

VectorsPhase::Page VectorsPhase::read_page() const {
  const RegionRead read(database_, *region_, AcceptedMark::Any);
  AtomPages pages(read, {.after_id = mark_->done_through}, AtomDetail::Content);
  std::vector<Item> items;
  std::vector<int64_t> sealed_ids;
  for (StoredAtom& atom : pages.next(kAtomsPerPage)) {
    Item& item = items.emplace_back(Item{atom.id(), atom.text()});
    if (!row_.encrypted) continue;
    item.payload = atom.payload_text();
    item.key = atom.wrapped_key();
    sealed_ids.push_back(item.id);
  }
  return {std::move(items), database_.keys().mark_atoms_in_use(std::move(sealed_ids))};
}

std::vector<Embedding> VectorsPhase::embed(std::span<const Item> items) const {
  std::vector<std::string_view> texts;
  for (const Item& item : items) texts.push_back(item.text);
  std::vector<Embedding> vectors = embed_passages(embedder_, texts, database_.effective_cancel_token());

  // The next frame would notice another row too, but blame the handle.
  Connection connection(database_.shared_from_this());
  unchanged_row(connection);
  if (vectors.size() != items.size())
    throw invalid("embedder returned {} vectors for {} atoms", vectors.size(), items.size());
  for (const Embedding& vector : vectors)
    validate_new_embedding(row_.name, target_.dim, vector, "re-embedded");
  return vectors;
}

void VectorsPhase::write_page(RegionWrite& write, std::span<const Item> items,
                              std::span<const Embedding> vectors) const {
  const bool moves = target_table_ != region_->atom_table;
  if (moves) write.note_other_table(target_table_);
  const std::string statement =
      moves ? copy_statement(write.connection(), "$1", "id = $2")
            : fmt::format("UPDATE {} SET {} = $1 WHERE id = $2", target_table_, vector_column());
  std::vector<int64_t> ids;
  for (size_t i = 0; i < items.size(); ++i) {
    const auto& [id, text, payload, key] = items[i];
    const Value values[] = {
        key ? Value::blob(reseal_atom(region_->keys->atom_wrap_key, *key, id, {vectors[i], text, payload}))
            : Value::vector(vectors[i]),
        Value::integer(id)};
    write.connection().execute(statement, values);
    ids.push_back(id);
  }
  if (moves) delete_where_in(write.connection(), {region_->atom_table, "id"}, ids);
  write.note_changed(ids);
  write.end_sealed_segment();
}

// The atoms that were passed over go with the others: only the table of its model belongs to a region, and
// the next opening would delete what is elsewhere. When their keys come back, so do their texts.
void VectorsPhase::take_along_atoms_without_key(RegionWrite& write) const {
  if (target_table_ == region_->atom_table) return;
  const std::vector<int64_t> ids = all_atom_ids(write.connection(), region_->atoms());
  if (ids.empty()) return;
  write.note_other_table(target_table_);
  write.connection().execute(
      copy_statement(write.connection(), vector_column(), fmt::format("region_id = {}", row_.id)));
  delete_where_in(write.connection(), {region_->atom_table, "id"}, ids);
  write.note_changed(ids);
}

// Takes along what both tables have. Only one column changes, and gets `content`: it has the vector, or what
// is sealed with that.
std::string VectorsPhase::copy_statement(const Connection& connection, std::string_view content,
                                         std::string_view condition) const {
  const TablePtr from = connection.table_schema(region_->atom_table),
                 to = connection.table_schema(target_table_);
  std::string others;
  for (const TableColumn& column : to->columns)
    if (column.name != vector_column() && !column.generated && from->find_column(column.name))
      others += ", " + quote_name(column.name);
  return fmt::format("INSERT INTO {0} ({2}{3}) SELECT {4}{3} FROM {1} WHERE {5}", target_table_,
                     region_->atom_table, vector_column(), others, content, condition);
}

void VectorsPhase::switch_model() {
  const auto switch_row = [&](RegionWrite& write) {
    take_along_atoms_without_key(write);
    write.end_sealed_segment();
    write_reembed_mark(write.connection(), unchanged_row(write.connection()),
                       {target_, 0, ReembedMark::Repair});
    const Value values[] = {Value::text(target_.id), Value::integer(target_.dim),
                            Value::text(metric_name(target_.metric)), Value::integer(row_.id)};
    write.connection().execute(
        "UPDATE memory_regions SET model_id = $1, embedding_dim = $2, embedding_metric = $3 WHERE id = $4",
        values);
  };
  write_region(database_, *region_, switch_row, AcceptedMark::Any);
  database_.keys().notify_region_changed(row_.id);
}

// The failure may have been a cancellation, or that the row is another one, which no frame of a region takes.
void VectorsPhase::take_mark_back() {
  const WorkScope uncancelled(database_, {.cancel = std::make_shared<CancelFlag>()});
  Connection connection(database_.shared_from_this());
  LockedWrite write(database_, connection, LockedWrite::Graph);
  const std::optional<RegionRow> row = region_row_by_id(connection, row_.id);
  if (!row || read_reembed_mark(*row) != mark_) return;

  // A repair that was unfinished when this run began still is.
  if (const auto earlier = read_reembed_mark(row_); earlier && !is_of_vectors(earlier))
    write_reembed_mark(connection, *row, *earlier);
  else
    clear_reembed_mark(connection, *row);
  write.commit();
}

RegionRow VectorsPhase::unchanged_row(Connection& connection) const {
  RegionRow row = existing_region_row(connection, row_.name);
  if (row.id != row_.id || row.model != row_.model || row.encrypted != row_.encrypted ||
      row.key() != row_.key())
    throw invalid("region '{}' changed while its re-embedder was running; retry reembed_region", row_.name);
  if (read_reembed_mark(row) != mark_)
    throw invalid("region '{}' advanced while its re-embedder was running; retry reembed_region", row_.name);
  return row;
}

}  // namespace vorlane
