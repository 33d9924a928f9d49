#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "base/byte_order.h"
#include "base/error.h"
#include "base/ids.h"

namespace vorlane {

inline constexpr size_t kPageSize = 8160;
inline constexpr size_t kSealedPageSize = 16 + kPageSize + 32;  // in the file: nonce, encrypted page, tag

enum class PageType : uint16_t { Branch = 1, Leaf = 2, Overflow = 3, PendingFree = 4 };

using MerkleHash = std::array<uint8_t, 28>;  // all zero: not known

// Where the fields that start every page lie. Integers are little-endian.
struct PageHeader {
  static constexpr size_t kChecksum = 0;        // 64 bits: XXH64 of everything behind it
  static constexpr size_t kPageId = 8;          // 32
  static constexpr size_t kPageType = 12;       // 16
  static constexpr size_t kFlags = 14;          // 16, always 0
  static constexpr size_t kTxnId = 16;          // 64: the transaction that wrote the page last
  static constexpr size_t kNumCells = 24;       // 16
  static constexpr size_t kCellAreaStart = 26;  // 16
  static constexpr size_t kFreeSpace = 28;      // 16: all that slots and live cells leave
  static constexpr size_t kRightChild = 30;     // 32: a branch's last child, or the next page of a chain
  static constexpr size_t kMerkleHash = 36;     // 28 bytes
  static constexpr size_t kSize = 64;
};

class PagePtr;

// One decrypted page and the count of its holders.
//
// Branches and leaves are slotted: behind the header an array of 16-bit slots grows upward, one for each cell
// in key order; the cells fill the page from its end downward, in any order. Removing a cell only removes its
// slot; the bytes come back when the page is compacted.
//
// A page with several holders never changes: see page_make_mut.
class Page {
 public:
  static constexpr size_t kMaxCells = (kPageSize - PageHeader::kSize) / 2;
  static constexpr size_t kEmptyFreeSpace = kPageSize - PageHeader::kSize;
  static constexpr size_t kSlotSize = 2;

  // An empty page. Its checksum is set when it is written to the file.
  static PagePtr make(PageId id, PageType type, TxnId txn);
  // A page whose bytes the caller fills, all of them.
  static PagePtr make_raw();
  PagePtr copy() const;

  Page(const Page&) = delete;
  Page& operator=(const Page&) = delete;

  std::array<uint8_t, kPageSize>& body() noexcept { return body_; }
  const std::array<uint8_t, kPageSize>& body() const noexcept { return body_; }

  PageId page_id() const noexcept { return get<PageId>(PageHeader::kPageId); }
  PageType page_type() const noexcept { return PageType(get<uint16_t>(PageHeader::kPageType)); }
  TxnId txn_id() const noexcept { return get<TxnId>(PageHeader::kTxnId); }
  size_t num_cells() const noexcept { return get<uint16_t>(PageHeader::kNumCells); }
  size_t cell_area_start() const noexcept { return get<uint16_t>(PageHeader::kCellAreaStart); }
  size_t free_space() const noexcept { return get<uint16_t>(PageHeader::kFreeSpace); }
  PageId right_child() const noexcept { return get<PageId>(PageHeader::kRightChild); }
  MerkleHash merkle_hash() const noexcept;

  void set_page_id(PageId id) noexcept { set<PageId>(PageHeader::kPageId, id); }
  void set_txn_id(TxnId txn) noexcept { set<TxnId>(PageHeader::kTxnId, txn); }
  void set_right_child(PageId id) noexcept { set<PageId>(PageHeader::kRightChild, id); }
  void set_merkle_hash(const MerkleHash& hash) noexcept;

  // Whether somebody has found that the long value of which this page has a piece has the right digest. That
  // is known as long as the page stays in memory and does not change.
  bool is_payload_tested() const noexcept { return is_payload_tested_.load(std::memory_order_relaxed); }
  void note_payload_tested() const noexcept { is_payload_tested_.store(true, std::memory_order_relaxed); }

  void update_checksum() noexcept;
  bool checksum_ok() const noexcept;

  // Where a cell begins. The six bytes that hold its lengths lie inside the page.
  size_t cell_offset(size_t slot) const {
    VORLANE_CHECK(slot < kMaxCells, "cell_offset: slot out of bounds");
    const size_t offset = get<uint16_t>(PageHeader::kSize + kSlotSize * slot);
    VORLANE_CHECK(offset <= kPageSize - 6, "cell_offset: cell out of bounds");
    return offset;
  }

  // The bytes of a cell, lengths included.
  std::string_view cell_bytes(size_t slot) const;

  // Makes room for a new cell at this slot, compacting the page where that helps. Null when the page is full.
  uint8_t* add_cell(size_t slot, size_t size);
  void remove_cell(size_t slot);

  // Adds a cell behind the last one. False when it does not fit as the page lies.
  bool append_cell(std::string_view cell);
  // Replaces all cells. Those given lie outside this page, and fit.
  void rebuild_cells(std::span<const std::string_view> cells);
  void compact_cells();
  // Leaves nothing in a leaf or branch of the cells that it once had. Other pages never hold any.
  void wipe_free_space();

 private:
  friend class PagePtr;
  friend Page& page_make_mut(PagePtr& page);

  Page() noexcept {}  // leaves the body as it is
  ~Page() = default;

  static void* operator new(size_t size);
  static void operator delete(void* memory) noexcept;

  template <class T>
  T get(size_t offset) const noexcept {
    return load_le<T>(body_.data() + offset);
  }
  template <class T>
  void set(size_t offset, T value) noexcept {
    store_le<T>(body_.data() + offset, value);
  }
  void set_cell_counts(size_t num_cells, size_t cell_area_start, size_t free_space) noexcept;

  size_t cell_size(size_t offset) const noexcept;
  size_t gap() const noexcept;  // what a new cell finds between the slots, its own included, and the cells

  std::array<uint8_t, kPageSize> body_;
  mutable std::atomic<uint32_t> holders_{0};
  mutable std::atomic<bool> is_payload_tested_{false};
};

// Holds a page, which goes with its last holder. Any thread may hold the same page.
class PagePtr {
 public:
  PagePtr() noexcept = default;
  explicit PagePtr(const Page& page) noexcept : page_(const_cast<Page*>(&page)) {
    page_->holders_.fetch_add(1, std::memory_order_relaxed);
  }
  PagePtr(const PagePtr& other) noexcept : page_(other.page_) {
    if (page_ != nullptr) page_->holders_.fetch_add(1, std::memory_order_relaxed);
  }
  PagePtr(PagePtr&& other) noexcept : page_(std::exchange(other.page_, nullptr)) {}
  PagePtr& operator=(PagePtr other) noexcept {
    std::swap(page_, other.page_);
    return *this;
  }
  ~PagePtr() {
    if (page_ != nullptr && page_->holders_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete page_;
  }

  const Page& operator*() const noexcept { return *page_; }
  const Page* operator->() const noexcept { return page_; }
  const Page* get() const noexcept { return page_; }
  explicit operator bool() const noexcept { return page_ != nullptr; }

 private:
  friend Page& page_make_mut(PagePtr& page);

  // The acquire meets the release of whoever let go last: what they read is read before it changes.
  bool is_only_holder() const noexcept { return page_->holders_.load(std::memory_order_acquire) == 1; }

  Page* page_ = nullptr;
};

// The page for writing: as it is when nobody else holds it, else a copy that takes its place in `page`.
Page& page_make_mut(PagePtr& page);

// For a page that has no business where it was found.
[[noreturn]] void throw_invalid_page_type(const Page& page);

}  // namespace vorlane
