#include "llm/providers/curl.h"

#include <dlfcn.h>

#include <string>

#include "base/utf8.h"
#include "llm/error.h"

namespace vorlane {
namespace {

[[noreturn]] void throw_not_loaded(std::string_view reason) {
  throw LlmError(LlmError::Transport, "cannot load libcurl: " + to_utf8_lossy(reason));
}

template <class Function>
void look_up(void* library, const char* name, Function& function) {
  function = reinterpret_cast<Function>(dlsym(library, name));
  if (function == nullptr) throw_not_loaded(std::string("it has no ") + name);
}

Curl open_library() {
  void* const library = dlopen("libcurl.so.4", RTLD_NOW | RTLD_LOCAL);
  if (library == nullptr) throw_not_loaded(dlerror());
  Curl curl;
  look_up(library, "curl_easy_init", curl.easy_init);
  look_up(library, "curl_easy_cleanup", curl.easy_cleanup);
  look_up(library, "curl_easy_setopt", curl.easy_setopt);
  look_up(library, "curl_easy_getinfo", curl.easy_getinfo);
  look_up(library, "curl_easy_header", curl.easy_header);
  look_up(library, "curl_easy_strerror", curl.easy_strerror);
  look_up(library, "curl_multi_init", curl.multi_init);
  look_up(library, "curl_multi_cleanup", curl.multi_cleanup);
  look_up(library, "curl_multi_add_handle", curl.multi_add_handle);
  look_up(library, "curl_multi_perform", curl.multi_perform);
  look_up(library, "curl_multi_poll", curl.multi_poll);
  look_up(library, "curl_multi_info_read", curl.multi_info_read);
  look_up(library, "curl_multi_strerror", curl.multi_strerror);

  decltype(&curl_global_init) global_init;
  look_up(library, "curl_global_init", global_init);
  if (const CURLcode code = global_init(CURL_GLOBAL_DEFAULT); code != CURLE_OK)
    throw_not_loaded(curl.easy_strerror(code));
  return curl;
}

}  // namespace

const Curl& Curl::load() {
  static const Curl curl = open_library();
  return curl;
}

}  // namespace vorlane
