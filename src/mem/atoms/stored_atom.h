#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/eager.h"
#include "core/slot_file.h"
#include "mem/atoms/atom_hit.h"
#include "mem/atoms/sealed_atom.h"
#include "sql/value/value.h"

namespace vorlane {

class RegionView;
struct Region;

// How much of a row is read. Each includes those before it.
enum class AtomDetail : uint8_t {
  Facts,
  Content,  // text and payload
  Vector,
};

// One atom as a reader finds it, in either kind of region. A column is decoded when it is asked for, and is
// `Invalid` then if it is damaged. What is sealed is opened when it is first needed, and wiped with this; so
// several threads may open different atoms at once. It must not outlive the frame in which it was read.
class StoredAtom {
 public:
  StoredAtom(const Region& region, Row row, const std::optional<WrappedKey>& wrapped_key);

  int64_t id() const noexcept { return id_; }
  bool is_erased() const noexcept;  // it is sealed and its key is gone, so it has no content
  AtomFacts facts() const;
  const Text& kind() const;  // like the next two, one of them
  int64_t created_at() const;
  std::optional<int64_t> expires_at() const;
  // As they were written; recall counts its accesses in the engine. A negative count is 0.
  int64_t access_count() const;
  int64_t accessed_at() const;

  // From `AtomDetail::Content` on.
  Text text();
  Text payload_text();  // JSON
  JsonValue payload();
  AtomHit hit();  // charged to the budget of what is decoded

  SecretVector<float> vector();  // with `AtomDetail::Vector`

  // Only in an encrypted region.
  KeyRef key() const;
  const std::optional<WrappedKey>& wrapped_key() const noexcept { return wrapped_key_; }
  std::string_view sealed() const;
  const OpenedAtom& opened();

 private:
  const Value& column(size_t position) const;

  const Region* region_;
  Row row_;
  int64_t id_;
  std::optional<WrappedKey> wrapped_key_;
  std::optional<OpenedAtom> opened_;
};

// The rows of one statement, and the ids in one list.
inline constexpr size_t kAtomsPerStatement = unless_eager(4096, 4);

template <class Visit>
void for_each_id_chunk(std::span<const int64_t> ids, Visit visit) {
  for (size_t begin = 0; begin < ids.size(); begin += kAtomsPerStatement)
    visit(ids.subspan(begin, std::min(kAtomsPerStatement, ids.size() - begin)));
}

// "SELECT ... FROM table" with the columns that the next function expects.
std::string select_atoms(const Region& region, AtomDetail detail);
std::string atom_columns(const Region& region, AtomDetail detail);  // these alone
// One atom for each row, whether its key lives or not. All keys are read at once.
std::vector<StoredAtom> stored_atoms(const RegionView& view, std::vector<Row> rows);

// Those of the ids that name atoms which are live at that time, in ascending order and each once.
std::vector<StoredAtom> read_atoms(const RegionView& view, std::span<const int64_t> ids, AtomDetail detail,
                                   int64_t now);

}  // namespace vorlane
