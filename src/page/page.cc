#include "page/page.h"

#include <cstring>

#include "base/storage_error.h"
#include "page/page_memory.h"

#define XXH_INLINE_ALL
#include <xxhash.h>

namespace vorlane {
namespace {

uint64_t checksum_of(const std::array<uint8_t, kPageSize>& body) noexcept {
  constexpr size_t kStart = PageHeader::kPageId;
  return XXH64(body.data() + kStart, kPageSize - kStart, 0);
}

}  // namespace

void* Page::operator new(size_t) { return take_page_memory(); }
void Page::operator delete(void* memory) noexcept { give_page_memory(memory); }
static_assert(sizeof(Page) <= kPageMemorySize);

PagePtr Page::make_raw() { return PagePtr(*new Page); }

PagePtr Page::make(PageId id, PageType type, TxnId txn) {
  PagePtr pointer = make_raw();
  Page& page = page_make_mut(pointer);
  page.body_.fill(0);
  page.set_page_id(id);
  page.set<uint16_t>(PageHeader::kPageType, static_cast<uint16_t>(type));
  page.set_txn_id(txn);
  page.set_cell_counts(0, kPageSize, kEmptyFreeSpace);
  return pointer;
}

PagePtr Page::copy() const {
  PagePtr pointer = make_raw();
  page_make_mut(pointer).body_ = body_;
  return pointer;
}

MerkleHash Page::merkle_hash() const noexcept {
  MerkleHash hash;
  std::memcpy(hash.data(), body_.data() + PageHeader::kMerkleHash, hash.size());
  return hash;
}

void Page::set_merkle_hash(const MerkleHash& hash) noexcept {
  std::memcpy(body_.data() + PageHeader::kMerkleHash, hash.data(), hash.size());
}

void Page::update_checksum() noexcept { set<uint64_t>(PageHeader::kChecksum, checksum_of(body_)); }
bool Page::checksum_ok() const noexcept { return get<uint64_t>(PageHeader::kChecksum) == checksum_of(body_); }

void Page::set_cell_counts(size_t num_cells, size_t cell_area_start, size_t free_space) noexcept {
  set<uint16_t>(PageHeader::kNumCells, num_cells);
  set<uint16_t>(PageHeader::kCellAreaStart, cell_area_start);
  set<uint16_t>(PageHeader::kFreeSpace, free_space);
}

// Leaf cells start with the lengths of key and value, branch cells with the child and the length of the key.
size_t Page::cell_size(size_t offset) const noexcept {
  if (page_type() == PageType::Leaf) return 7 + size_t{get<uint16_t>(offset)} + get<uint32_t>(offset + 2);
  return 6 + size_t{get<uint16_t>(offset + 4)};
}

size_t Page::gap() const noexcept {
  const size_t slots_end = PageHeader::kSize + kSlotSize * (num_cells() + 1);
  return cell_area_start() > slots_end ? cell_area_start() - slots_end : 0;
}

std::string_view Page::cell_bytes(size_t slot) const {
  const size_t offset = cell_offset(slot);
  const size_t size = cell_size(offset);
  VORLANE_CHECK(size <= kPageSize - offset, "cell_bytes: cell out of bounds");
  return {reinterpret_cast<const char*>(body_.data()) + offset, size};
}

uint8_t* Page::add_cell(size_t slot, size_t size) {
  if (gap() < size) {
    if (free_space() < size + kSlotSize) return nullptr;
    compact_cells();
  }
  const size_t count = num_cells();
  VORLANE_CHECK(slot <= count, "add_cell: slot out of bounds");
  const size_t offset = cell_area_start() - size;
  uint8_t* const place = body_.data() + PageHeader::kSize + kSlotSize * slot;
  if (slot < count) std::memmove(place + kSlotSize, place, kSlotSize * (count - slot));
  store_le<uint16_t>(place, offset);
  set_cell_counts(count + 1, offset, free_space() - size - kSlotSize);
  return body_.data() + offset;
}

void Page::remove_cell(size_t slot) {
  const size_t count = num_cells();
  VORLANE_CHECK(slot < count, "delete_cell_at: index out of bounds");
  const size_t size = cell_bytes(slot).size();
  uint8_t* const place = body_.data() + PageHeader::kSize + kSlotSize * slot;
  std::memmove(place, place + kSlotSize, kSlotSize * (count - slot - 1));
  set_cell_counts(count - 1, cell_area_start(), free_space() + size + kSlotSize);
}

bool Page::append_cell(std::string_view cell) {
  if (gap() < cell.size()) return false;
  std::memcpy(add_cell(num_cells(), cell.size()), cell.data(), cell.size());
  return true;
}

void Page::rebuild_cells(std::span<const std::string_view> cells) {
  set_cell_counts(0, kPageSize, kEmptyFreeSpace);
  for (const std::string_view cell : cells)
    VORLANE_CHECK(append_cell(cell), "rebuild_cells: cell data should fit");
}

void Page::compact_cells() {
  const PagePtr old = copy();
  set_cell_counts(0, kPageSize, kEmptyFreeSpace);
  for (size_t slot = 0; slot < old->num_cells(); ++slot)
    VORLANE_CHECK(append_cell(old->cell_bytes(slot)), "compact_cells: existing cells should fit");
}

void Page::wipe_free_space() {
  if (page_type() != PageType::Leaf && page_type() != PageType::Branch) return;
  const size_t slots_end = PageHeader::kSize + kSlotSize * num_cells();
  if (slots_end + free_space() != cell_area_start()) compact_cells();
  std::memset(body_.data() + slots_end, 0, cell_area_start() - slots_end);
}

Page& page_make_mut(PagePtr& page) {
  if (!page.is_only_holder()) page = page->copy();
  page.page_->is_payload_tested_.store(false, std::memory_order_relaxed);
  return *page.page_;
}

void throw_invalid_page_type(const Page& page) {
  throw StorageError(StorageError::InvalidPageType, static_cast<uint16_t>(page.page_type()), page.page_id());
}

}  // namespace vorlane
