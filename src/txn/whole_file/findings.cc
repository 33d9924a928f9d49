#include "txn/whole_file/findings.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <array>

namespace vorlane {
namespace {

struct Form {
  const char* name;
  const char* message;
};

// In the order of IntegrityFinding::Kind.
constexpr std::array<Form, IntegrityFinding::PendingFreeEntryStillReachable + 1> kForms = {{
    {"commit_slot_checksum_mismatch", "commit slot {} failed its checksum; its write was torn or altered"},
    {"commit_slot_mac_mismatch", "commit slot {} failed its authentication tag; its contents were altered"},
    {"commit_slot_downgrade", "commit slot {} uses the legacy format after V1 became mandatory"},
    {"commit_slot_unknown_format", "commit slot {} has an unrecognized format marker"},
    {"commit_slot_unknown_merkle_scheme", "commit slot {} has an unrecognized Merkle-scheme marker"},
    {"page_read_failed", "page:{} could not be read: {}"},
    {"page_tampered", "page:{} failed its authentication tag; contents were altered"},
    {"checksum_mismatch", "page:{} failed its checksum; contents were altered or a write was torn"},
    {"page_id_mismatch", "physical page:{} embeds the different id page:{}"},
    {"page_transaction_out_of_bounds", "page:{} belongs to future txn:{}, beyond commit txn:{}"},
    {"reachable_page_out_of_bounds", "reachable page:{} lies beyond commit high-water mark {}"},
    {"tree_depth_mismatch", "tree at page:{} records walk capacity {}, but page:{} requires depth {}"},
    {"page_merkle_mismatch", "page:{} stores Merkle hash {}, but its contents recompute to {}"},
    {"slot_merkle_root_mismatch", "commit slot stores Merkle root {}, but the default tree recomputes to {}"},
    {"page_count_metadata_mismatch", "commit slot records total_pages {}, but high_water_mark is {}"},
    {"key_order_violation", "page:{} has keys out of order at index {}"},
    {"key_range_violation", "page:{} has a key outside its parent range at index {}"},
    {"malformed_page", "page:{} has malformed cell metadata: {}"},
    {"malformed_overflow_reference",
     "page:{} cell {} stores {} overflow-reference bytes; exactly 8 are required"},
    {"overflow_length_out_of_bounds",
     "page:{} cell {} declares an overflow value of {} bytes; the maximum is {}"},
    {"overflow_page_data_length_out_of_bounds",
     "page:{} declares {} overflow-data bytes; at most {} fit in one page"},
    {"overflow_chain_length_mismatch", "overflow chain at page:{} declares {} bytes but contains {}"},
    {"overflow_chain_page_count_out_of_bounds",
     "overflow chain at page:{} uses {} pages; at most {} are valid for its declared length"},
    {"overflow_digest_mismatch", "overflow chain at page:{} {} its payload recomputes to {}"},
    {"duplicate_page_ref", "page:{} is reachable by more than one path"},
    {"entry_count_mismatch", "the commit slot records {} entries but the tree holds {}"},
    {"named_table_entry_count_mismatch", "named table {} (hash {}) records {} entries but its tree holds {}"},
    {"malformed_table_descriptor",
     "page:{} uses {} with {} bytes for table descriptor {}; an Inline value of exactly 20 bytes is "
     "required"},
    {"invalid_table_descriptor", "page:{} has an invalid descriptor for table {}: {}"},
    {"named_table_hash_collision", "named tables {} and {} share slot hash {}"},
    {"duplicate_named_table_slot_hash", "named-table slot entries {} and {} repeat hash {}"},
    {"invalid_page_type", "page:{} is not a {} page"},
    {"pending_free_entry_count_out_of_bounds",
     "page:{} records {} pending-free entries, but at most {} fit in one page"},
    {"pending_free_page_out_of_bounds", "pending-free chain page page:{} lies beyond high-water mark {}"},
    {"pending_free_entry_out_of_bounds",
     "page:{} pending-free entry {} names page:{}, beyond high-water mark {}"},
    {"pending_free_transaction_out_of_bounds",
     "page:{} pending-free entry {} was freed at txn:{}, outside committed range txn:1..=txn:{}"},
    {"duplicate_pending_free_entry", "pending-free page page:{} is listed by both page:{} and page:{}"},
    {"pending_free_entry_still_reachable", "pending-free page page:{} is still reachable in the same commit"},
}};
static_assert(kForms.back().message != nullptr, "a kind lacks its text");

}  // namespace

IntegrityFinding::IntegrityFinding(Kind kind, const std::vector<ErrorField>& fields)
    : kind(kind), message(error_message({kForms[kind].message, ""}, fields)) {}

std::string_view IntegrityFinding::name() const noexcept { return kForms[kind].name; }

bool IntegrityFinding::is_tampering() const noexcept {
  return kind <= ChecksumMismatch && kind != PageReadFailed;
}

std::string hash_text(const MerkleHash& hash) { return fmt::format("{:02x}", fmt::join(hash, "")); }

std::string name_hash_text(uint32_t hash) { return fmt::format("{:#010x}", hash); }

std::string table_name_text(std::string_view name) {
  std::string text = "`";
  for (const char character : name) {
    const auto byte = static_cast<uint8_t>(character);
    if (byte < 0x20 || byte > 0x7E) {
      text += fmt::format("\\x{:02x}", byte);
      continue;
    }
    if (character == '`' || character == '\\') text += '\\';
    text += character;
  }
  return text += '`';
}

}  // namespace vorlane
