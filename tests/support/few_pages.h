#pragma once

#include "txn/write_txn.h"

namespace vorlane {

// Lets write transactions keep only so many pages as long as it lives.
class FewPages {
 public:
  explicit FewPages(size_t pages) : before_(WriteTxn::kept_pages.exchange(pages)) {}
  ~FewPages() { WriteTxn::kept_pages = before_; }
  FewPages(const FewPages&) = delete;
  FewPages& operator=(const FewPages&) = delete;

 private:
  const size_t before_;
};

}  // namespace vorlane
