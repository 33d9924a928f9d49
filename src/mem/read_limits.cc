#include "mem/read_limits.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "json/write.h"
#include "mem/error.h"

namespace vorlane {
namespace {

thread_local const ReadLimitScope* innermost = nullptr;

uint64_t per_item_limit(uint64_t frame_limit) { return std::max<uint64_t>(frame_limit / 2, 1); }

uint64_t materialize_limit(uint64_t frame_limit) {
  constexpr uint64_t kFrames = 16;
  return frame_limit > UINT64_MAX / kFrames ? UINT64_MAX : std::max<uint64_t>(frame_limit * kFrames, 1);
}

// What a value is charged without its keys and the values in it.
uint64_t own_size(const JsonValue& value) {
  constexpr uint64_t kOverhead = 16;
  switch (value.kind()) {
    case JsonValue::Null:
      return kOverhead + 4;
    case JsonValue::Bool:
      return kOverhead + 5;
    case JsonValue::Number:
      return kOverhead + value.number().size();
    case JsonValue::String:
      return kOverhead + value.string().size();
    case JsonValue::Array:
      return kOverhead + value.array().size();
    case JsonValue::Object:
      break;
  }
  return kOverhead + value.object().size();
}

// Adds up what JSON takes in a reply, which has it twice: as it is, and within a text.
class ReplySize {
 public:
  void push_back(char byte) { append({&byte, 1}); }
  void append(std::string_view json) {
    const auto is_escaped = [](char byte) { return byte == '"' || byte == '\\'; };
    bytes_ += 2 * json.size() + static_cast<uint64_t>(std::ranges::count_if(json, is_escaped));
  }

  uint64_t bytes() const noexcept { return bytes_; }

 private:
  uint64_t bytes_ = 0;
};

}  // namespace

ReadLimitScope::ReadLimitScope(uint64_t frame_limit)
    : materialize_(std::make_shared<ReadBudget>(materialize_limit(frame_limit), per_item_limit(frame_limit))),
      output_(std::make_shared<ReadBudget>(per_item_limit(frame_limit), per_item_limit(frame_limit))),
      sql_reads_({.budget = materialize_}),
      outer_(std::exchange(innermost, this)) {}

ReadLimitScope::~ReadLimitScope() { innermost = outer_; }

ReadBudget* ReadLimitScope::current(ReadLimit limit) noexcept {
  if (innermost == nullptr) return nullptr;
  return (limit == ReadLimit::Output ? innermost->output_ : innermost->materialize_).get();
}

void charge_read_budget(ReadLimit limit, uint64_t bytes) {
  if (ReadBudget* budget = ReadLimitScope::current(limit)) budget->charge(bytes);
}

void charge_read_budget(ReadLimit limit, uint64_t text_bytes, const JsonValue& payload) {
  if (ReadBudget* budget = ReadLimitScope::current(limit))
    budget->charge(text_bytes +
                   json_value_size_capped(payload, std::min(budget->remaining(), budget->max_value())));
}

void check_readable(std::initializer_list<std::string_view> texts, const JsonValue& document) {
  const ReadBudget* budget = ReadLimitScope::current(ReadLimit::Output);
  if (budget == nullptr) return;
  const uint64_t limit = budget->max_value() / 5 * 4;  // the rest is for what a reply says beside it
  uint64_t charge = json_value_size_capped(document, limit);
  ReplySize reply;
  write_json_compact(document, reply);
  for (const std::string_view text : texts) {
    charge += text.size();
    JsonWriter(reply).write_string(text);
  }
  const uint64_t size = std::max(charge, reply.bytes() / 2);
  if (size > limit) throw MemError(MemError::ReadLimitExceeded, size, limit, limit);
}

uint64_t json_value_size_capped(const JsonValue& value, uint64_t cap) {
  uint64_t size = 0;
  for (std::vector<const JsonValue*> pending = {&value}; !pending.empty();) {
    const JsonValue& next = *pending.back();
    pending.pop_back();
    if ((size += own_size(next)) > cap) return size;
    if (next.kind() == JsonValue::Array)
      for (const JsonValue& element : next.array()) pending.push_back(&element);
    if (next.kind() != JsonValue::Object) continue;
    for (const JsonMember& member : next.object()) {
      if ((size += member.key.size()) > cap) return size;
      pending.push_back(&member.value);
    }
  }
  return size;
}

}  // namespace vorlane
