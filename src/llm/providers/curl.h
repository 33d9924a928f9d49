#pragma once

#include <curl/curl.h>

namespace vorlane {

// The functions of libcurl. Linked, it would bring some thirty libraries into every process that only wants a
// database, so it is loaded when somebody needs it, and stays.
struct Curl {
  // Throws an LlmError where the system has no libcurl, or one that is too old.
  static const Curl& load();

  decltype(&curl_easy_init) easy_init;
  decltype(&curl_easy_cleanup) easy_cleanup;
  decltype(&curl_easy_setopt) easy_setopt;
  decltype(&curl_easy_getinfo) easy_getinfo;
  decltype(&curl_easy_header) easy_header;
  decltype(&curl_easy_strerror) easy_strerror;
  decltype(&curl_multi_init) multi_init;
  decltype(&curl_multi_cleanup) multi_cleanup;
  decltype(&curl_multi_add_handle) multi_add_handle;
  decltype(&curl_multi_perform) multi_perform;
  decltype(&curl_multi_poll) multi_poll;
  decltype(&curl_multi_info_read) multi_info_read;
  decltype(&curl_multi_strerror) multi_strerror;
};

}  // namespace vorlane
