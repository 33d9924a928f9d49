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

// The length of a character at the beginning of a page, which may write it as JSON, an address or HTML does;
// 0 when it is another. JSON within a text of JSON has more backslashes.
size_t length_of(char character, std::string_view page) {
  if (page.starts_with(character)) return 1;
  const size_t backslashes = page.substr(0, 8).find_first_not_of('\\');
  const size_t extra = backslashes == page.npos || backslashes < 2 ? 0 : backslashes - 1;
  page.remove_prefix(extra);
  const auto code = static_cast<uint8_t>(character);
  for (const std::string& escape :
       {fmt::format("\\{}", character), fmt::format("\\u{:04x}", code), fmt::format("%{:02x}", code),
        fmt::format("&#x{:x};", code), fmt::format("&#{};", code)})
    if (starts_with_ignore_case(page, escape)) return extra + escape.size();
  return 0;
}

// The length of the key at the beginning of a page; 0 when something else stands there.
size_t length_of_key(std::string_view api_key, std::string_view page) {
  if (api_key.size() < kShortestSecret) return 0;
  size_t end = 0;
  for (const char character : api_key) {
    const size_t length = length_of(character, page.substr(end));
    if (length == 0) return 0;
    end += length;
  }
  return end;
}

// The first characters of a page as valid text. The key is hidden before the cut, which might leave a part of
// it.
std::string excerpt(std::string_view page, std::string_view api_key) {
  std::string text;
  for (size_t characters = 0; !page.empty();) {
    if (characters >= kMaxErrorCharacters) return text += "...";
    if (const size_t key_length = length_of_key(api_key, page)) {
      text += "***";
      characters += 3;
      page.remove_prefix(key_length);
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
