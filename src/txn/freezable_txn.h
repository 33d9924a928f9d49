#pragma once

#include <memory>

#include "txn/read_txn.h"
#include "txn/write_txn.h"

namespace vorlane {

// A write transaction, for a read that may turn out to last longer than the time until the next change. Once
// it is frozen it stays as it is, like a reader(), and cursors go on undisturbed. Until then it costs
// nothing.
class FreezableTxn final : public Txn {
 public:
  explicit FreezableTxn(WriteTxn& txn) : txn_(&txn) { limits = txn.limits; }

  // The pages that were handed out stay good: the reader holds them all, and what is held does not change.
  void freeze() {
    frozen_ = txn_->reader();
    txn_ = frozen_.get();
  }

  std::optional<TreeInfo> find_tree(std::string_view name) override { return txn_->find_tree(name); }
  const Page& page(PageId id) override { return txn_->page(id); }
  void scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) override {
    txn_->scan_pages(ids, pages);
  }
  void extend_overflow(OverflowRef chain, std::string& value, const IsEnough& is_enough) override {
    limits.poll();
    txn_->extend_overflow(chain, value, is_enough);
  }
  void copy_excerpts(std::span<PageId> first_pages, std::string& excerpts,
                     std::vector<size_t>& ends) override {
    txn_->copy_excerpts(first_pages, excerpts, ends);
  }
  void keep_excerpt(PageId first_page, std::string_view excerpt) override {
    txn_->keep_excerpt(first_page, excerpt);
  }
  std::unique_ptr<ReadTxn> reader() override { return txn_->reader(); }
  void check() const override {
    limits.poll();  // it may have begun a turn of its own
    txn_->check();
  }
  WriteTxn* writer() noexcept override { return txn_->writer(); }
  bool is_committed() const noexcept override { return false; }
  uint64_t generation() const noexcept override { return txn_->generation(); }

 private:
  Txn* txn_;  // the writer, then frozen_
  std::unique_ptr<ReadTxn> frozen_;
};

}  // namespace vorlane
