#include "llm/providers/http.h"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>
#include <vector>

#include "base/ascii.h"
#include "base/environment.h"
#include "base/parse_unsigned.h"
#include "json/read.h"
#include "json/write.h"
#include "llm/error.h"
#include "llm/providers/curl.h"

namespace vorlane {
namespace {

constexpr size_t kMaxErrorCharacters = 500;

// Shorter keys only fill the place of one, as "ollama" and "none" do, and stand in ordinary sentences.
constexpr size_t kShortestSecret = 7;

std::string first_variable(std::initializer_list<const char*> names) {
  for (const char* name : names)
    if (const auto value = find_variable(name); value && !value->empty()) return std::string(*value);
  return {};
}

std::optional<uint64_t> read_retry_after(std::string_view value) {
  if (!std::ranges::all_of(value, [](char byte) { return byte == '\t' || (byte >= ' ' && byte <= '~'); }))
    return std::nullopt;
  return parse_unsigned<uint64_t>(trim_white_space(value));
}

// Where the key ends with which the page begins; 0 when it begins with something else. A page in JSON may
// write any character of it as an escape.
size_t find_key_end(std::string_view page, std::string_view api_key) {
  size_t end = 0;
  for (const char byte : api_key) {
    const std::string_view rest = page.substr(end);
    if (rest.starts_with(byte))
      end += 1;
    else if (byte == '/' && rest.starts_with("\\/"))
      end += 2;
    else if (starts_with_ignore_case(rest, fmt::format("\\u{:04x}", static_cast<uint8_t>(byte))))
      end += 6;
    else
      return 0;
  }
  return end;
}

// The first characters of a page as valid text. The key is hidden before the cut, which might leave a part of
// it.
std::string excerpt(std::string_view page, std::string_view api_key) {
  std::string text;
  for (size_t characters = 0; !page.empty();) {
    if (characters >= kMaxErrorCharacters) return text += "...";
    const size_t key_end = api_key.size() < kShortestSecret ? 0 : find_key_end(page, api_key);
    if (key_end > 0) {
      text += "***";
      characters += 3;
      page.remove_prefix(key_end);
    } else {
      const Scalar next = decode_scalar(page);
      append_scalar(text, next.value);
      ++characters;
      page.remove_prefix(next.length);
    }
  }
  return text;
}

LlmError http_error(const HttpResponse& response, std::string_view api_key) {
  const std::string_view page = view(response.body);
  const bool readable =
      !response.body_failure && (starts_with_ignore_case(response.content_type, "text/") || is_utf8(page));
  return LlmError::http(response.status, readable ? excerpt(page, api_key) : "<no body>",
                        read_retry_after(response.retry_after));
}

LlmError malformed_body(const std::string& reason) {
  return LlmError(LlmError::Backend, "malformed response body: json: " + reason);
}

}  // namespace

HttpAgent::HttpAgent(uint64_t timeout_seconds, std::string trusted_certificates)
    : settings_{.limits = HttpLimits::for_timeout(timeout_seconds),
                .trusted_certificates = std::move(trusted_certificates),
                .proxy = first_variable(
                    {"ALL_PROXY", "all_proxy", "HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"}),
                .no_proxy = first_variable({"NO_PROXY", "no_proxy"})} {
  Curl::load();
}

JsonValue HttpAgent::post_json(const std::string& url, std::span<const HttpHeader> headers,
                               const JsonValue& body, std::string_view api_key,
                               const StopCheck& check) const {
  std::vector<HttpHeader> sent(headers.begin(), headers.end());
  const auto names_type = [](const HttpHeader& header) {
    return equals_ignore_case(header.name, kJsonContentType.name);
  };
  if (std::ranges::none_of(sent, names_type))
    sent.push_back({kJsonContentType.name, "application/json; charset=utf-8"});

  const HttpResponse response = post(settings_, url, sent, view(render_secret_json(body)), check);
  if (response.status / 100 != 2) throw http_error(response, api_key);
  if (response.body_failure) throw malformed_body(*response.body_failure);
  auto document = read_secret_json(view(response.body));
  if (!document) throw malformed_body(document.failure().message());
  return *std::move(document);
}

}  // namespace vorlane
