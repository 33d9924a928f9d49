#include "sql/schema/record_bytes.h"

#include "base/utf8.h"
#include "sql/value/sql_error.h"

namespace vorlane {

void RecordWriter::put_count(size_t count) {
  if (count > UINT16_MAX) throw invalid_value("schema metadata field exceeds 65535 bytes or entries");
  put<uint16_t>(static_cast<uint16_t>(count));
}

void RecordWriter::put_short_text(std::string_view text) {
  put_count(text.size());
  record_ += text;
}

void RecordWriter::put_long_text(std::string_view text) {
  if (text.size() > UINT32_MAX) throw invalid_value("schema metadata text exceeds 4294967295 bytes");
  put<uint32_t>(static_cast<uint32_t>(text.size()));
  record_ += text;
}

std::optional<std::string> RecordReader::take_optional_text() {
  std::string text = take_short_text();
  if (text.empty()) return std::nullopt;
  return text;
}

std::string RecordReader::take_text(size_t length, const char* truncated) {
  return to_utf8_lossy(take_bytes(rest_, length, truncated));
}

}  // namespace vorlane
