#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "json/value.h"

namespace vorlane {

// A tool reads its arguments into a record, strictly, and then tests their values. Whatever is wrong throws
// `InvalidArguments`, with a text from which a model can mend its call.

[[noreturn]] void refuse_arguments(const std::string& message);
[[noreturn]] void refuse_type(const JsonValue& found, std::string_view expected);

inline void require_argument(bool holds, const char* message) {
  if (!holds) refuse_arguments(message);
}

// Each refusal begins with the name.
void require_not_blank(std::string_view name, std::string_view text);
void require_between_1_and(uint32_t most, std::string_view name, uint32_t count);
void require_at_most(uint32_t most, std::string_view name, uint32_t count);

// From one to `most` ids, all positive. The second one also refuses an id that comes twice.
inline constexpr size_t kMaxAtomIds = 1000;
void require_atom_ids(std::span<const int64_t> ids, size_t most);
void validate_atom_id_list(std::span<const int64_t> ids);

template <class T>
bool has_duplicates(std::span<const T> items) {
  std::vector<T> sorted(items.begin(), items.end());
  std::ranges::sort(sorted);
  return std::ranges::adjacent_find(sorted) != sorted.end();
}

// As in "`a`", "`a` or `b`" and "one of `a`, `b`, `c`".
std::string list_of_names(std::span<const std::string_view> names);

// The type of a member says how it is read. A record within a record brings an overload of its own.
void read_argument(const JsonValue& value, bool& into);
void read_argument(const JsonValue& value, int64_t& into);  // a safe integer, however it is written
void read_argument(const JsonValue& value, uint32_t& into);
void read_argument(const JsonValue& value, float& into);  // infinite when it is beyond all floats
void read_argument(const JsonValue& value, Text& into);
void read_argument(const JsonValue& value, JsonObject& into);
void read_argument(const JsonValue& value, JsonValue& into);

// Null counts as absent.
void read_argument(const JsonValue& value, std::optional<int64_t>& into);
template <class T>
void read_argument(const JsonValue& value, std::optional<T>& into) {
  if (!value.is_null()) read_argument(value, into.emplace());
}

template <class T>
void read_argument(const JsonValue& value, std::vector<T>& into) {
  if (value.kind() != JsonValue::Array) refuse_type(value, "a sequence");
  for (const JsonValue& element : value.array()) read_argument(element, into.emplace_back());
}

// One row of the table of a record: the name of a member of `Args`, and how a value gets there.
template <class Args>
struct McpField {
  std::string_view name;
  bool required;
  std::function<void(const JsonValue& value, Args& args)> read;

  // What a record inherits, it reads alike.
  template <std::derived_from<Args> Derived>
  operator McpField<Derived>() const {
    return {name, required, read};
  }
};

// One that is absent keeps the value that the record begins with.
template <class Args, class T>
McpField<Args> optional(std::string_view name, T Args::* member) {
  return {name, false, [member](const JsonValue& value, Args& args) { read_argument(value, args.*member); }};
}

template <class Args, class T>
McpField<Args> required(std::string_view name, T Args::* member) {
  return {name, true, optional(name, member).read};
}

// How a record is written, and how it refuses a member that it does not have.
enum class McpRecordForm : uint8_t {
  Short,  // an object, or an array in the order of the table; it lists its members
  Long,   // an object only; its members are too many to list
};

// What reading a record does without knowing its type.
class McpRecordShape {
 protected:
  using Take = std::function<void(size_t field, const JsonValue& value)>;

  McpRecordShape(std::string_view name, McpRecordForm form) : name_(name), form_(form) {}

  void add_field(std::string_view name) { fields_.push_back(name); }
  void add_required(std::string_view name) { required_.push_back(name); }

  void take_members(const JsonObject& members, const Take& take) const;
  void take_nested(const JsonValue& value, const Take& take) const;

 private:
  void take_elements(const JsonArray& elements, const Take& take) const;
  [[noreturn]] void refuse_unknown(std::string_view name) const;

  std::string_view name_;
  McpRecordForm form_;
  std::vector<std::string_view> fields_;
  std::vector<std::string_view> required_;
};

// Reads an `Args` by the table of its members. Those that are present are taken in the order of their names;
// then the first of the table that is missing is reported.
template <class Args>
class McpRecord : McpRecordShape {
 public:
  McpRecord(std::string_view name, std::vector<McpField<Args>> fields,
            McpRecordForm form = McpRecordForm::Short)
      : McpRecordShape(name, form), table_(std::move(fields)) {
    for (const McpField<Args>& field : table_) {
      add_field(field.name);
      if (field.required) add_required(field.name);
    }
  }

  Args read(const JsonObject& arguments) const {
    Args args{};
    take_members(arguments, filling(args));
    return args;
  }

  // For a record within another.
  void read_nested(const JsonValue& value, Args& into) const { take_nested(value, filling(into)); }

 private:
  Take filling(Args& args) const {
    return [this, &args](size_t field, const JsonValue& value) { table_[field].read(value, args); };
  }

  std::vector<McpField<Args>> table_;
};

}  // namespace vorlane
