#include "sql/json/jsonb_builder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cmath>

#include "base/byte_order.h"
#include "base/parse_float.h"
#include "base/text_rank.h"

namespace vorlane {
namespace {

struct Header {
  std::array<char, 9> bytes;
  size_t size;

  std::string_view view() const { return {bytes.data(), size}; }
};

Header make_header(JsonbType type, uint64_t length) {
  const int high = static_cast<int>(type) << 4;
  if (length < kJsonbLength8) return {{static_cast<char>(high | length)}, 1};
  int code = kJsonbLength8;
  while (code < kJsonbLength64 && length >> (8 << (code - kJsonbLength8)) != 0) ++code;
  Header header{{static_cast<char>(high | code)}, size_t{1} + (1 << (code - kJsonbLength8))};
  store_le<uint64_t>(&header.bytes[1], length);
  return header;
}

// An array or object begins with room for a header of two bytes, right for payloads of 12 to 255. When it
// ends, others move a little.
constexpr size_t kRoomForHeader = 2;

}  // namespace

void JsonbBuilder::append_header(JsonbType type, uint64_t length) {
  out_.append(make_header(type, length).view());
}

bool JsonbBuilder::number(std::string_view digits) {
  int64_t integer;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, integer);
  if (stop == end && error == std::errc()) {
    append_header(JsonbType::Integer, 0);
    append_le<int64_t>(out_, integer);
    return true;
  }
  const auto real = parse_decimal_float(digits);
  if (!real || !std::isfinite(*real)) return false;
  append_header(JsonbType::Float, 0);
  append_le<uint64_t>(out_, std::bit_cast<uint64_t>(*real));
  return true;
}

void JsonbBuilder::string(std::string_view text) {
  append_header(JsonbType::String, text.size());
  out_.append(text);
}

void JsonbBuilder::key(std::string_view text) {
  members_.push_back({.rank = text_rank(text), .begin = out_.size()});
  string(text);
}

void JsonbBuilder::end_object(size_t count) {
  const auto first = members_.end() - count;
  sort_members({first, members_.end()});
  members_.erase(first, members_.end());
  close(JsonbType::Object);
}

void JsonbBuilder::open() {
  open_.push_back(out_.size());
  out_.append(kRoomForHeader, '\0');
}

void JsonbBuilder::close(JsonbType type) {
  const size_t begin = open_.back();
  open_.pop_back();
  out_.replace(begin, kRoomForHeader, make_header(type, out_.size() - begin - kRoomForHeader).view());
}

bool JsonbBuilder::key_below(const Member& a, const Member& b) const {
  if (a.rank != b.rank) return a.rank < b.rank;
  const auto key = [this](const Member& member) {
    return read_jsonb_node(std::string_view(out_).substr(member.begin)).payload;
  };
  return key(a) < key(b);
}

// Brings the members of the object that just ended, the last thing in `out_`, into the order of their keys.
void JsonbBuilder::sort_members(std::span<Member> members) {
  const auto below = [this](const Member& a, const Member& b) { return key_below(a, b); };
  const auto not_below = [&](const Member& a, const Member& b) { return !below(a, b); };
  if (std::adjacent_find(members.begin(), members.end(), not_below) == members.end()) return;

  const size_t begin = members.front().begin;
  for (size_t i = 0; i + 1 < members.size(); ++i) members[i].end = members[i + 1].begin;
  members.back().end = out_.size();
  std::sort(members.begin(), members.end(), [&](const Member& a, const Member& b) {
    return below(a, b) || (!below(b, a) && a.begin < b.begin);
  });

  sorted_.clear();
  for (size_t i = 0; i < members.size(); ++i) {
    const bool replaced = i + 1 < members.size() && !below(members[i], members[i + 1]);
    if (!replaced) sorted_.append(out_, members[i].begin, members[i].end - members[i].begin);
  }
  out_.replace(begin, std::string::npos, sorted_);
}

}  // namespace vorlane
