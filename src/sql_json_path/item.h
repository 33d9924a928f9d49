#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <memory>
#include <utility>
#include <variant>
#include <vector>

#include "base/cancel.h"
#include "base/hash.h"
#include "json/value.h"
#include "sql_json_path/datetime/value.h"

namespace vorlane {

// The numbers that .keyvalue() gives to objects, by the place where they lie.
struct NodeHash {
  uint64_t operator()(const JsonValue* node) const noexcept {
    return mix_hash(reinterpret_cast<uintptr_t>(node));
  }
};
using ObjectIds = tsl::robin_map<const JsonValue*, int64_t, NodeHash>;

// What an evaluation made itself. It ends with the last item that refers to it, and with it the numbers of
// the objects in it: their places may then serve others.
struct MadeValue {
  std::variant<JsonValue, JsonPathDatetime> content;
  size_t size;  // in bytes, about
  ObjectIds ids = {};
};

// One element of a result: JSON, or a date or time. It refers to a node that lies in the document, the
// variables or the path, or shares a value that was made.
class PathItem {
 public:
  explicit PathItem(const JsonValue& node) noexcept : json_(&node) {}

  // A null, boolean, number or string.
  static PathItem make(JsonValue scalar);
  static PathItem make(const JsonPathDatetime& datetime);

  // An object or array whose nodes take `size` bytes.
  static PathItem make_document(JsonValue document, size_t size);

  // Null for a date or time.
  const JsonValue* json() const noexcept { return json_; }
  const JsonPathDatetime& datetime() const { return std::get<JsonPathDatetime>(made_->content); }

  bool is(JsonValue::Kind kind) const noexcept { return json_ != nullptr && json_->kind() == kind; }

  // A node within this item's JSON.
  PathItem part(const JsonValue& node) const { return PathItem(&node, made_); }

  // The numbers of this item's objects; those of the document and the variables are common to all.
  ObjectIds& ids(ObjectIds& common) const noexcept { return made_ != nullptr ? made_->ids : common; }

  size_t size() const noexcept { return sizeof(PathItem) + (made_ != nullptr ? made_->size : 0); }

 private:
  PathItem(const JsonValue* json, std::shared_ptr<MadeValue> made) noexcept
      : json_(json), made_(std::move(made)) {}

  const JsonValue* json_;
  std::shared_ptr<MadeValue> made_;
};

// Limits what the sequences of one evaluation hold at a time, and lets them use each other's lists again. A
// short path can ask for more than any machine has: every [0,0] doubles the items.
class PathMemory {
 public:
  // The larger the document, the more a path over it may hold.
  PathMemory(const JsonValue& document, const CancelFlag* cancel) noexcept
      : document_(&document), ticker_(cancel) {}

  // Fails with `InvalidValue` beyond the limit.
  void take(size_t bytes) {
    ticker_.tick();
    if (bytes > left_) [[unlikely]]
      extend(bytes);
    left_ -= bytes;
  }
  void give_back(size_t bytes) noexcept { left_ += bytes; }

  std::vector<PathItem> borrow_list();
  void give_back(std::vector<PathItem> list) noexcept;

  CancelTicker& ticker() noexcept { return ticker_; }

 private:
  // Measures the document, which is done only for those who need it.
  void extend(size_t bytes);

  static constexpr size_t kSmallLimit = size_t{64} << 20;

  const JsonValue* document_;  // null once it is measured
  CancelTicker ticker_;
  size_t left_ = kSmallLimit;
  std::vector<std::vector<PathItem>> lists_;  // empty ones
};

// The items that an expression gives, in order.
class PathSequence {
 public:
  explicit PathSequence(PathMemory& memory) : memory_(memory), items_(memory.borrow_list()) {}
  ~PathSequence() {
    memory_.give_back(size_);
    memory_.give_back(std::move(items_));
  }
  PathSequence(const PathSequence&) = delete;
  PathSequence& operator=(const PathSequence&) = delete;

  void push_back(PathItem item) {
    const size_t size = item.size();
    memory_.take(size);
    size_ += size;
    items_.push_back(std::move(item));
  }

  // Drops the items from an index on.
  void shrink(size_t count) noexcept {
    for (; items_.size() > count; items_.pop_back()) {
      memory_.give_back(items_.back().size());
      size_ -= items_.back().size();
    }
  }

  bool empty() const noexcept { return items_.empty(); }
  size_t size() const noexcept { return items_.size(); }
  const PathItem& operator[](size_t index) const noexcept { return items_[index]; }
  auto begin() const noexcept { return items_.begin(); }
  auto end() const noexcept { return items_.end(); }

  std::vector<PathItem> take_items() noexcept { return std::exchange(items_, {}); }

 private:
  PathMemory& memory_;
  std::vector<PathItem> items_;
  size_t size_ = 0;  // what it took from the memory
};

// The bytes that a copy of a document takes for its nodes. Long texts are shared.
size_t size_of_copy(const JsonValue& document) noexcept;

}  // namespace vorlane
