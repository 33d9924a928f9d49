#include "mcp/rpc.h"

#include <cmath>
#include <cstdio>

#include "base/parse_float.h"
#include "json/members.h"

namespace vorlane {
namespace {

constexpr std::string_view kVersion = "2.0";

// The content is moved, since a result may be large.
JsonValue envelope(JsonValue id, std::string_view name, JsonObject content) {
  JsonObject reply = {{"id", std::move(id)}, {"jsonrpc", kVersion}};
  reply.set(name, std::move(content));
  return reply;
}

}  // namespace

std::optional<int64_t> safe_integer(const JsonValue& value) {
  if (value.kind() != JsonValue::Number) return std::nullopt;
  const double number = *parse_decimal_float(value.number());
  if (std::abs(number) > kMaxSafeInteger || number != std::trunc(number)) return std::nullopt;
  return static_cast<int64_t>(number);
}

std::optional<RequestKey> request_key_of(const JsonValue& id) {
  if (id.kind() == JsonValue::String) return RequestKey{true, id.string()};
  if (id.integer<int64_t>() || id.integer<uint64_t>()) return RequestKey{false, id.number()};
  if (const std::optional<int64_t> number = safe_integer(id))
    return RequestKey{false, std::to_string(*number)};
  return std::nullopt;
}

JsonValue request_id_parse(const JsonValue& message) {
  const JsonValue& id = member_or_null(message, "id");
  return request_key_of(id) ? id : JsonValue();
}

std::optional<std::string_view> find_envelope_fault(const JsonValue& message) {
  if (message.kind() != JsonValue::Object) return "expected an object";
  if (string_or_empty(message, "jsonrpc") != kVersion) return "jsonrpc must be 2.0";
  if (!find_string(message, "method")) return "missing method";
  if (!is_absent_or(message, "params", JsonValue::Object)) return "params must be an object";
  return std::nullopt;
}

JsonValue jsonrpc_result(JsonValue id, JsonObject result) {
  return envelope(std::move(id), "result", std::move(result));
}

JsonValue jsonrpc_error(JsonValue id, const McpError& error) {
  JsonObject content = {{"code", int32_t{error.code()}}, {"message", error.message()}};
  if (!error.data().is_null()) content.set("data", error.data());
  return envelope(std::move(id), "error", std::move(content));
}

void tell_operator(std::string_view line) {
  std::fprintf(stderr, "vorlanedb-mcp: %.*s\n", static_cast<int>(line.size()), line.data());
}

}  // namespace vorlane
