#include "sql/json/jsonb.h"

#include <fmt/format.h>

#include <algorithm>

#include "json/nul.h"
#include "json/number.h"
#include "json/parser.h"
#include "json/read.h"
#include "json/write.h"
#include "sql/datetime/refuse.h"
#include "sql/json/jsonb_builder.h"
#include "sql/json/jsonb_node.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Tells a builder what a document holds.
class DocumentEncoder {
 public:
  DocumentEncoder(std::string& out, const CancelFlag* cancel) : builder_(out), ticker_(cancel) {}

  // Gives back the first number that JSONB cannot hold, or null when all is written.
  const Text* encode(const JsonValue& value) {
    ticker_.tick();
    switch (value.kind()) {
      case JsonValue::Null:
        builder_.null();
        break;
      case JsonValue::Bool:
        builder_.boolean(value.boolean());
        break;
      case JsonValue::Number:
        if (!builder_.number(value.number())) return &value.number();
        break;
      case JsonValue::String:
        builder_.string(value.string());
        break;
      case JsonValue::Array:
        builder_.begin_array();
        for (const JsonValue& element : value.array())
          if (const Text* refused = encode(element)) return refused;
        builder_.end_array(value.array().size());
        break;
      case JsonValue::Object:
        builder_.begin_object();
        for (const auto& [key, member] : value.object()) {
          builder_.key(key);
          if (const Text* refused = encode(member)) return refused;
        }
        builder_.end_object(value.object().size());
        break;
    }
    return nullptr;
  }

 private:
  JsonbBuilder builder_;
  CancelTicker ticker_;
};

constexpr char kUnsupportedNumber[] = "unsupported number: {}";

// Encodes a text while it is read, and notes when it met something that JSONB cannot hold.
class TextEncoder : public JsonbBuilder {
 public:
  using JsonbBuilder::JsonbBuilder;

  void number(std::string_view digits) { refused_ |= !JsonbBuilder::number(digits); }
  void string(std::string_view text) {
    refused_ |= has_nul(text);
    JsonbBuilder::string(text);
  }
  void key(std::string_view text) {
    refused_ |= has_nul(text);
    JsonbBuilder::key(text);
  }

  bool refused() const { return refused_; }

 private:
  bool refused_ = false;
};

// `depth` counts the arrays and objects around the node.
void check_depth(const JsonbNode& node, int depth) {
  if (node.type >= JsonbType::Array) check_jsonb_depth(depth);
}

class Decoder {
 public:
  explicit Decoder(const CancelFlag* cancel) : ticker_(cancel) {}

  JsonValue decode(const JsonbNode& node, int depth) {
    ticker_.tick();
    check_depth(node, depth);
    switch (node.type) {
      case JsonbType::Null:
        return nullptr;
      case JsonbType::True:
        return true;
      case JsonbType::False:
        return false;
      case JsonbType::Integer:
        return jsonb_integer(node);
      case JsonbType::Float:
        return *json_number_from_f64(jsonb_float(node));
      case JsonbType::String:
        return jsonb_string(node);
      case JsonbType::Array:
        return decode_elements(node.payload, depth + 1);
      case JsonbType::Object:
        return decode_members(node.payload, depth + 1);
    }
    return nullptr;
  }

 private:
  JsonArray decode_elements(std::string_view payload, int depth) {
    JsonArray elements;
    for (JsonbCursor cursor(payload); !cursor.done();) elements.push_back(decode(cursor.next(), depth));
    return elements;
  }

  JsonObject decode_members(std::string_view payload, int depth) {
    std::vector<JsonMember> members;
    for (JsonbCursor cursor(payload); !cursor.done();) {
      const JsonbNode key = cursor.next();
      if (key.type != JsonbType::String) refuse_bytes("JSONB object key not string");
      members.push_back({jsonb_string(key), decode(cursor.next(), depth)});
    }
    return JsonObject(std::move(members));
  }

  CancelTicker ticker_;
};

// Writes a node as text where it lies.
class TextWriter {
 public:
  TextWriter(std::string& out, const CancelFlag* cancel) : out_(out), writer_(out), ticker_(cancel) {}

  // False for members out of the order of their keys. Nobody here writes such a node, but others might.
  bool write(const JsonbNode& node, int depth) {
    ticker_.tick();
    check_depth(node, depth);
    switch (node.type) {
      case JsonbType::Null:
        out_ += "null";
        return true;
      case JsonbType::True:
        out_ += "true";
        return true;
      case JsonbType::False:
        out_ += "false";
        return true;
      case JsonbType::Integer:
        out_ += fmt::format_int(jsonb_integer(node)).str();
        return true;
      case JsonbType::Float:
        out_ += json_float_text(jsonb_float(node));
        return true;
      case JsonbType::String:
        writer_.write_string(jsonb_string(node));
        return true;
      case JsonbType::Array:
        return write_elements(node.payload, depth + 1);
      case JsonbType::Object:
        return write_members(node.payload, depth + 1);
    }
    return false;
  }

 private:
  bool write_elements(std::string_view payload, int depth) {
    out_ += '[';
    for (JsonbCursor cursor(payload); !cursor.done();) {
      if (!write(cursor.next(), depth)) return false;
      if (!cursor.done()) out_ += ',';
    }
    out_ += ']';
    return true;
  }

  bool write_members(std::string_view payload, int depth) {
    out_ += '{';
    std::optional<std::string_view> last_key;
    for (JsonbCursor cursor(payload); !cursor.done();) {
      const JsonbNode key = cursor.next();
      if (key.type != JsonbType::String || key.payload <= last_key) return false;
      last_key = key.payload;
      writer_.write_string(jsonb_string(key));
      out_ += ':';
      if (!write(cursor.next(), depth)) return false;
      if (!cursor.done()) out_ += ',';
    }
    out_ += '}';
    return true;
  }

  std::string& out_;
  JsonWriter<std::string> writer_;
  CancelTicker ticker_;
};

}  // namespace

void jsonb_encode_node(const JsonValue& value, std::string& out, const CancelFlag* cancel) {
  if (const Text* refused = DocumentEncoder(out, cancel).encode(value))
    throw invalid_value(fmt::format(kUnsupportedNumber, refused->view()));
}

std::optional<std::string> jsonb_from_text(std::string_view text, const CancelFlag* cancel,
                                           std::string* why) {
  std::string bytes;
  bytes.reserve(text.size());
  TextEncoder encoder(bytes);
  if (const auto error = JsonParser(text, encoder, cancel).parse())
    return refuse(why, "invalid JSON: {}", error->message());
  if (!encoder.refused()) return bytes;

  // What was refused only counts where no later member with the same key replaced it.
  const JsonValue document = *read_json(text, cancel);
  if (has_nul(document)) return refuse(why, "unsupported Unicode escape sequence \\u0000");
  bytes.clear();
  if (const Text* refused = DocumentEncoder(bytes, cancel).encode(document))
    return refuse(why, kUnsupportedNumber, refused->view());
  return bytes;
}

JsonValue jsonb_to_json_value(std::string_view bytes, const CancelFlag* cancel) {
  const JsonbNode node = read_jsonb_node(bytes);
  JsonValue document = Decoder(cancel).decode(node, 0);
  if (node.bytes.size() != bytes.size()) refuse_bytes("trailing bytes in JSONB");
  return document;
}

std::string jsonb_to_text(std::string_view bytes, const CancelFlag* cancel) {
  const JsonbNode node = read_jsonb_node(bytes);
  std::string text;
  text.reserve(bytes.size() + bytes.size() / 4);
  if (node.bytes.size() == bytes.size() && TextWriter(text, cancel).write(node, 0)) return text;
  return render_json_text(jsonb_to_json_value(bytes, cancel), cancel);
}

}  // namespace vorlane
