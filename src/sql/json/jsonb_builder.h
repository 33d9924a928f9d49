#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/json/jsonb_node.h"

namespace vorlane {

// Writes one JSONB node from what is met in a document, in the order in which it is met: the names and the
// order of the calls are those of a `JsonParser`'s handler. Members may come in any order; of those with the
// same key the last one stays.
class JsonbBuilder {
 public:
  explicit JsonbBuilder(std::string& out) : out_(out) {}

  void null() { append_header(JsonbType::Null, 0); }
  void boolean(bool value) { append_header(value ? JsonbType::True : JsonbType::False, 0); }
  // False, and nothing written, for a number beyond every float.
  bool number(std::string_view digits);
  void string(std::string_view text);
  void begin_array() { open(); }
  void end_array(size_t) { close(JsonbType::Array); }
  void begin_object() { open(); }
  void key(std::string_view text);
  void end_object(size_t members);

 private:
  // A member in `out_`.
  struct Member {
    uint64_t rank;  // of its key
    size_t begin;
    size_t end = 0;  // known when its object has ended
  };

  void append_header(JsonbType type, uint64_t length);
  void open();
  void close(JsonbType type);
  void sort_members(std::span<Member> members);
  bool key_below(const Member& a, const Member& b) const;
  std::string_view key_of(const Member& member) const;

  std::string& out_;
  std::vector<size_t> open_;     // where the arrays and objects begin that have not ended
  std::vector<Member> members_;  // of all open objects
  std::string sorted_;           // scratch
};

}  // namespace vorlane
