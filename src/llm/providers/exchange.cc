#include "llm/providers/exchange.h"

#include <sys/socket.h>

#include <algorithm>
#include <exception>
#include <memory>
#include <new>
#include <vector>

#include "base/ascii.h"
#include "base/utf8.h"
#include "io/descriptor.h"
#include "llm/error.h"
#include "llm/providers/curl.h"
#include "llm/providers/root_certificates.h"

namespace vorlane {
namespace {

using Clock = std::chrono::steady_clock;

// libcurl keeps every header, and has no limit for those that follow a body in chunks.
constexpr size_t kMaxHeaderBytes = 1 << 20;

[[noreturn]] void throw_transport(std::string_view reason) {
  throw LlmError(LlmError::Transport, to_utf8_lossy(reason));
}

bool is_https_url(std::string_view url) { return starts_with_ignore_case(url, "https://"); }

// libcurl guesses the scheme of a URL that has none, and would send the key in plain text.
bool is_http_url(std::string_view url) {
  return (starts_with_ignore_case(url, "http://") || is_https_url(url)) &&
         url.find('\0') == std::string_view::npos;
}

bool is_name_byte(char byte) {
  constexpr std::string_view kSigns = "!#$%&'*+-.^_`|~";
  return is_ascii_letter(byte) || is_ascii_digit(byte) || kSigns.find(byte) != std::string_view::npos;
}

bool is_value_byte(unsigned char byte) { return byte == '\t' || (byte >= ' ' && byte != 0x7F); }

// The headers of a request as libcurl takes them, in memory that is wiped: one of them is the key.
class HeaderList {
 public:
  explicit HeaderList(std::span<const HttpHeader> headers) {
    for (const auto& [name, value] : headers) {
      // libcurl would send a line feed as it is, and so begin another header.
      if (name.empty() || !std::ranges::all_of(name, is_name_byte)) throw_transport("invalid header name");
      if (!std::ranges::all_of(value, is_value_byte))
        throw_transport("invalid value of the header " + std::string(name));
      // A colon with nothing behind it tells libcurl to leave a header out.
      add(name, value.empty() ? ";" : ": ", value);
    }
    add("Expect", ":", "");

    nodes_.resize(lines_.size());
    for (size_t i = 0; i < nodes_.size(); ++i)
      nodes_[i] = {lines_[i].data(), i + 1 < nodes_.size() ? &nodes_[i + 1] : nullptr};
  }

  const curl_slist* first() const { return nodes_.data(); }

 private:
  void add(std::string_view name, std::string_view separator, std::string_view value) {
    SecretSink line(lines_.emplace_back());
    for (const std::string_view part : {name, separator, value}) line.append(part);
    line.push_back('\0');
  }

  std::vector<SecretBytes> lines_;
  std::vector<curl_slist> nodes_;
};

// Drives libcurl through one exchange. Its own limits know nothing of the phases, so the time is kept here.
class Exchange {
 public:
  Exchange(const HttpSettings& settings, const std::string& url, std::span<const HttpHeader> headers,
           std::string_view body)
      : limits_(settings.limits), headers_(headers), request_body_(body) {
    if (multi_ == nullptr || easy_ == nullptr) throw std::bad_alloc();
    set_route(settings, url);
    set_trust(settings, url);
    set_request();
    set_callbacks();
  }

  HttpResponse run(const StopCheck& check) {
    expect(curl_.multi_add_handle(multi_.get(), easy_.get()));
    const std::optional<std::string> failure = transfer(check);
    if (thrown_) std::rethrow_exception(thrown_);
    if (phase_ != Phase::ReceiveBody) throw_transport(failure.value_or("the answer ended within its head"));

    response_.content_type = first_header("content-type");
    response_.retry_after = first_header("retry-after");
    if (has_body() && failure) response_.body_failure = to_utf8_lossy(*failure);
    return std::move(response_);
  }

 private:
  enum class Phase : uint8_t { Connect, SendRequest, ReceiveResponse, ReceiveBody };

  template <class Value>
  void set(CURLoption option, Value value) {
    if (const CURLcode code = curl_.easy_setopt(easy_.get(), option, value); code != CURLE_OK)
      throw_transport(curl_.easy_strerror(code));
  }

  template <class Value>
  Value info(CURLINFO what) const noexcept {
    Value value = 0;
    curl_.easy_getinfo(easy_.get(), what, &value);
    return value;
  }

  void expect(CURLMcode code) const {
    if (code != CURLM_OK) throw_transport(curl_.multi_strerror(code));
  }

  void set_route(const HttpSettings& settings, const std::string& url) {
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(CURLOPT_FORBID_REUSE, 1L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // else whoever gives up still waits for a name server
    set(CURLOPT_PROXY, settings.proxy.c_str());
    set(CURLOPT_NOPROXY, settings.no_proxy.c_str());
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  }

  // libcurl copies them for each connection, which would double the time of a call to a local server.
  void set_trust(const HttpSettings& settings, std::string_view url) {
    if (!is_https_url(url) && !is_https_url(settings.proxy)) return;
    const std::string_view trusted =
        settings.trusted_certificates.empty() ? root_certificates() : settings.trusted_certificates;
    curl_blob blob{const_cast<char*>(trusted.data()), trusted.size(), CURL_BLOB_NOCOPY};
    for (const CURLoption option : {CURLOPT_CAINFO_BLOB, CURLOPT_PROXY_CAINFO_BLOB}) set(option, &blob);

    // Else those of the system would count as well.
    for (const CURLoption option :
         {CURLOPT_CAINFO, CURLOPT_CAPATH, CURLOPT_PROXY_CAINFO, CURLOPT_PROXY_CAPATH})
      set(option, nullptr);
  }

  void set_request() {
    set(CURLOPT_USERAGENT, "vorlanedb");
    set(CURLOPT_ACCEPT_ENCODING, "gzip");
    set(CURLOPT_HTTPHEADER, headers_.first());
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_body_.size()));
    set(CURLOPT_POSTFIELDS, request_body_.data());
  }

  void set_callbacks() {
    set(CURLOPT_ERRORBUFFER, error_text_);
    set(CURLOPT_OPENSOCKETFUNCTION, curl_opensocket_callback{open_socket});
    set(CURLOPT_PREREQFUNCTION, curl_prereq_callback{on_connected});
    set(CURLOPT_HEADERFUNCTION, curl_write_callback{on_bytes<&Exchange::take_header_line>});
    set(CURLOPT_WRITEFUNCTION, curl_write_callback{on_bytes<&Exchange::take_body>});
    for (const CURLoption option : {CURLOPT_PREREQDATA, CURLOPT_HEADERDATA, CURLOPT_WRITEDATA})
      set(option, this);
  }

  // Why it ended before its time, if it did.
  std::optional<std::string> transfer(const StopCheck& check) {
    for (StopTimer stop(check);; stop.tick()) {
      int running;
      expect(curl_.multi_perform(multi_.get(), &running));
      if (running == 0) return given_up_ != nullptr ? given_up_ : find_curl_failure();
      if (phase_ == Phase::SendRequest && is_request_sent()) enter(Phase::ReceiveResponse);
      if (!is_in_time()) return given_up_;
      expect(curl_.multi_poll(multi_.get(), nullptr, 0, StopTimer::kInterval.count(), nullptr));
    }
  }

  std::optional<std::string> find_curl_failure() const {
    int left;
    const CURLMsg* const done = curl_.multi_info_read(multi_.get(), &left);
    VORLANE_CHECK(done != nullptr, "a transfer has ended without a result");
    if (done->data.result == CURLE_OK) return std::nullopt;
    // libcurl would quote the address, with the password in it.
    if (std::string_view(error_text_).starts_with("Unsupported proxy")) return "bad URL of the proxy";
    return error_text_[0] != '\0' ? error_text_ : curl_.easy_strerror(done->data.result);
  }

  bool is_request_sent() const noexcept {
    return static_cast<size_t>(info<curl_off_t>(CURLINFO_SIZE_UPLOAD_T)) >= request_body_.size();
  }

  std::string first_header(const char* name) const {
    curl_header* header;
    return curl_.easy_header(easy_.get(), name, 0, CURLH_HEADER, -1, &header) == CURLHE_OK ? header->value
                                                                                           : "";
  }

  void enter(Phase phase) noexcept {
    phase_ = phase;
    phase_began_ = Clock::now();
  }

  bool give_up(const char* reason) noexcept {
    given_up_ = reason;
    return false;
  }

  bool is_in_time() noexcept {
    const std::pair<HttpLimits::Seconds, const char*> phases[] = {
        {limits_.connect, "timeout: connect"},
        {limits_.send_request, "timeout: send request"},
        {limits_.receive_response, "timeout: receive response"},
        {limits_.receive_body, "timeout: receive body"}};
    const auto& [limit, timeout] = phases[static_cast<size_t>(phase_)];
    const Clock::time_point now = Clock::now();
    if (now - phase_began_ >= limit) return give_up(timeout);
    return now - began_ < limits_.overall || give_up("timeout: overall");
  }

  bool has_body() const noexcept { return response_.status >= 200; }

  // These two say whether the exchange goes on.
  bool take_header_line(std::string_view line) {
    if (phase_ == Phase::SendRequest) enter(Phase::ReceiveResponse);
    if (!is_in_time()) return false;
    header_bytes_ += line.size();
    if (header_bytes_ > kMaxHeaderBytes) return give_up("the headers are larger than 1 MiB");
    if (phase_ == Phase::ReceiveBody || (line != "\r\n" && line != "\n")) return true;

    const auto status = static_cast<uint16_t>(info<long>(CURLINFO_RESPONSE_CODE));
    const bool announces_another = status == 100 || status == 102 || status == 103;
    if (announces_another) return true;
    response_.status = status;
    enter(Phase::ReceiveBody);
    return has_body();
  }

  bool take_body(std::string_view bytes) {
    if (bytes.size() > kMaxHttpBody - response_.body.size()) return give_up("the body is larger than 10 MiB");
    SecretSink(response_.body).append(bytes);
    return is_in_time();
  }

  // Those that libcurl opens would pass to every program that is started meanwhile.
  static curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) noexcept {
    return Descriptor(socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol)).release();
  }

  static int on_connected(void* self, char*, char*, int, int) noexcept {
    static_cast<Exchange*>(self)->enter(Phase::SendRequest);
    return CURL_PREREQFUNC_OK;
  }

  template <bool (Exchange::*take)(std::string_view)>
  static size_t on_bytes(char* bytes, size_t, size_t count, void* self) noexcept {
    Exchange& exchange = *static_cast<Exchange*>(self);
    try {
      if ((exchange.*take)({bytes, count})) return count;
    } catch (...) {
      exchange.thrown_ = std::current_exception();
    }
    return CURL_WRITEFUNC_ERROR;
  }

  const Curl& curl_ = Curl::load();
  const HttpLimits& limits_;
  const HeaderList headers_;
  const std::string_view request_body_;

  const Clock::time_point began_ = Clock::now();
  Clock::time_point phase_began_ = began_;
  Phase phase_ = Phase::Connect;
  HttpResponse response_;
  size_t header_bytes_ = 0;
  const char* given_up_ = nullptr;  // why this side has ended the exchange
  std::exception_ptr thrown_;       // in a callback, from where it must not pass through libcurl
  char error_text_[CURL_ERROR_SIZE] = {};

  // They end before what they point to, and the transfer takes itself out of the other as it ends.
  const std::unique_ptr<CURLM, decltype(Curl::multi_cleanup)> multi_{curl_.multi_init(), curl_.multi_cleanup};
  const std::unique_ptr<CURL, decltype(Curl::easy_cleanup)> easy_{curl_.easy_init(), curl_.easy_cleanup};
};

}  // namespace

HttpLimits HttpLimits::for_timeout(uint64_t seconds) noexcept {
  const Seconds timeout(seconds);
  return {.overall = timeout + Seconds(60),
          .connect = Seconds(15),
          .send_request = Seconds(std::max<uint64_t>(seconds / 2, 30)),
          .receive_response = timeout,
          .receive_body = timeout};
}

HttpResponse post(const HttpSettings& settings, const std::string& url, std::span<const HttpHeader> headers,
                  std::string_view body, const StopCheck& check) {
  if (!is_http_url(url)) throw_transport("bad URL: it must begin with http:// or https://");
  return Exchange(settings, url, headers, body).run(check);
}

}  // namespace vorlane
