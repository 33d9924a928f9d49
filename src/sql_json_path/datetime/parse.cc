#include "sql_json_path/datetime/parse.h"

#include <algorithm>
#include <charconv>

#include "base/utf8.h"
#include "sql/datetime/scanner.h"
#include "sql_json_path/datetime/abbreviations.h"

namespace vorlane {
namespace {

// All digits that come next, as a number of at most `most`.
std::optional<int32_t> take_whole_number(Scanner& text, int32_t most) {
  const std::string_view digits = text.take_digits();
  int32_t number = 0;
  const auto error = std::from_chars(digits.data(), digits.data() + digits.size(), number).ec;
  if (error != std::errc() || number > most) return std::nullopt;
  return number;
}

std::optional<int64_t> take_date(Scanner& text) {
  const int sign = text.take_sign().value_or(1);
  const auto written = take_whole_number(text, 6'000'000);
  if (!written || !text.take('-')) return std::nullopt;
  const auto month = text.take_number(2, 2);
  if (!month || !text.take('-')) return std::nullopt;
  const auto day = text.take_number(2, 2);
  const int64_t year = sign < 0 ? 1 - *written : *written;
  if (!day || !is_valid_date(year, *month, *day)) return std::nullopt;
  const int64_t days = days_from_civil({year, *month, *day});
  return is_path_date(days) ? std::optional(days) : std::nullopt;
}

// HH:MM:SS with up to six digits of a fraction, in microseconds.
std::optional<int64_t> take_time(Scanner& text) {
  const auto hour = text.take_number(2, 2);
  if (!hour || *hour > 23 || !text.take(':')) return std::nullopt;
  const auto minute = text.take_number(2, 2);
  if (!minute || *minute > 59 || !text.take(':')) return std::nullopt;
  const auto second = text.take_number(2, 2);
  if (!second || *second > 59) return std::nullopt;
  const int64_t micros = (*hour * 3600 + *minute * 60 + *second) * kMicrosPerSecond;
  if (!text.take('.')) return micros;
  const size_t length = text.rest().size();
  const auto nanos = text.take_fraction();
  if (!nanos || length - text.rest().size() > 6) return std::nullopt;
  return micros + *nanos / 1000;
}

// The offset behind a time: a name at once, or hours and minutes, whose sign may be missing behind a blank.
std::optional<int32_t> take_offset(Scanner& text, const DayAndTime& local) {
  if (is_ascii_letter(text.peek())) {
    const std::string_view name = text.rest();
    text = Scanner("");
    return std::all_of(name.begin(), name.end(), is_ascii_letter) ? find_abbreviated_offset(name, local)
                                                                  : std::nullopt;
  }
  const size_t length = text.rest().size();
  text.skip_spaces();
  const auto sign = text.take_sign();
  if (!sign && text.rest().size() == length) return std::nullopt;
  const auto hours = take_whole_number(text, 15);
  const auto minutes = text.take(':') ? take_whole_number(text, 59) : 0;
  if (!hours || !minutes) return std::nullopt;
  return sign.value_or(1) * (*hours * 3600 + *minutes * 60);
}

}  // namespace

std::optional<JsonPathDatetime> parse_datetime_auto(std::string_view text) {
  text = trim_white_space(text);
  Scanner scanner(text);
  const bool begins_with_time = text.size() > 2 && text[2] == ':';

  JsonPathDatetime value{DatetimeKind::Date};
  if (!begins_with_time) {
    const auto day = take_date(scanner);
    if (!day) return std::nullopt;
    value.day = *day;
    if (scanner.at_end()) return value;
    if (!scanner.take('T') && !scanner.take(' ')) return std::nullopt;
  }
  const auto time = take_time(scanner);
  if (!time) return std::nullopt;
  value.micros = *time;
  value.kind = begins_with_time ? DatetimeKind::Time : DatetimeKind::Timestamp;
  if (!scanner.at_end()) {
    const auto offset = take_offset(scanner, {value.day, value.micros});
    if (!offset || !scanner.at_end()) return std::nullopt;
    value.offset = *offset;
    value.kind = begins_with_time ? DatetimeKind::TimeTz : DatetimeKind::TimestampTz;
  }
  if (!begins_with_time && !is_path_timestamp(to_instant(value))) return std::nullopt;
  return value;
}

}  // namespace vorlane
