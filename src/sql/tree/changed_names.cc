#include "sql/tree/changed_names.h"

#include "sql/tree/walk.h"

namespace vorlane {
namespace {

template <class Node>
void collect(const Node& node, std::vector<std::string_view>& names) {
  if constexpr (std::is_same_v<Node, Statement> || std::is_same_v<Node, SelectBody>) {
    if (const auto* insert = node.template as<InsertStmt>()) names.push_back(insert->table);
    if (const auto* update = node.template as<UpdateStmt>()) names.push_back(update->table);
    if (const auto* deletion = node.template as<DeleteStmt>()) names.push_back(deletion->table);
  }
  for_each_child(node, [&](const auto& child) -> void { collect(child, names); });
}

}  // namespace

std::vector<std::string_view> find_changed_names(const Statement& statement) {
  std::vector<std::string_view> names;
  collect(statement, names);
  return names;
}

}  // namespace vorlane
