#pragma once

#include <string>
#include <string_view>

#include "json/read.h"
#include "json/write.h"
#include "sql/datetime/zone_text.h"
#include "sql_json_path/eval.h"
#include "sql_json_path/parser.h"

namespace vorlane {

// What a path gives over a document, item by item, or why there is nothing.
inline std::string evaluate(std::string_view document, std::string_view path, const PathSession& session = {},
                            bool first_only = false) {
  const auto tree = parse_json_path(path);
  if (!tree) return tree.failure().to_string();
  const JsonValue root = *read_json(document);
  const JsonValue vars = *read_json(R"({"one":1,"word":"ab","list":[1]})");
  const auto items = jsonpath_eval({*tree, root, &vars, session, first_only});
  if (!items) return items.failure().message();
  std::string text;
  for (const PathItem& item : *items) text += (text.empty() ? "" : " ") + render_json_text(*item.json());
  return text;
}

// The session of somebody who may use this zone, on 2024-07-01.
inline PathSession session_in(std::string_view zone) { return {parse_time_zone(zone), 19'905, true}; }

}  // namespace vorlane
