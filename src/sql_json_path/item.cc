#include "sql_json_path/item.h"

#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// What is kept of lists that are not in use.
constexpr size_t kSpareLists = 16;
constexpr size_t kLongestSpareList = 64;

}  // namespace

PathItem PathItem::make(JsonValue scalar) {
  size_t size = sizeof(MadeValue);
  if (scalar.kind() == JsonValue::Number) size += scalar.number().size();
  if (scalar.kind() == JsonValue::String) size += scalar.string().size();
  return make_document(std::move(scalar), size);
}

PathItem PathItem::make(const JsonPathDatetime& datetime) {
  return PathItem(nullptr, std::make_shared<MadeValue>(MadeValue{datetime, sizeof(MadeValue)}));
}

PathItem PathItem::make_document(JsonValue document, size_t size) {
  auto made = std::make_shared<MadeValue>(MadeValue{std::move(document), size});
  const JsonValue* json = std::get_if<JsonValue>(&made->content);
  return PathItem(json, std::move(made));
}

std::vector<PathItem> PathMemory::borrow_list() {
  if (lists_.empty()) return {};
  std::vector<PathItem> list = std::move(lists_.back());
  lists_.pop_back();
  return list;
}

void PathMemory::give_back(std::vector<PathItem> list) noexcept {
  list.clear();
  if (list.capacity() == 0 || list.capacity() > kLongestSpareList || lists_.size() == kSpareLists) return;
  try {
    lists_.reserve(kSpareLists);
    lists_.push_back(std::move(list));
  } catch (const std::bad_alloc&) {  // the next one gets a new list
  }
}

void PathMemory::extend(size_t bytes) {
  constexpr size_t kTimesTheDocument = 4;
  if (document_ != nullptr) left_ += kTimesTheDocument * size_of_copy(*std::exchange(document_, nullptr));
  if (bytes > left_) throw invalid_value("JSON path eval: the result takes too much memory");
}

size_t size_of_copy(const JsonValue& document) noexcept {
  size_t size = sizeof(JsonValue);
  if (document.kind() == JsonValue::Array)
    for (const JsonValue& element : document.array()) size += size_of_copy(element);
  if (document.kind() == JsonValue::Object)
    for (const JsonMember& member : document.object()) size += sizeof(Text) + size_of_copy(member.value);
  return size;
}

}  // namespace vorlane
