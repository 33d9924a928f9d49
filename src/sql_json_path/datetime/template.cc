#include "sql_json_path/datetime/template.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <variant>

#include "base/ascii.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

using Fault = JsonPathEvalError;

// What a keyword reads: first the parts of dates, then those of times, then those of offsets.
enum class Field : uint8_t {
  Year,
  Month,
  MonthName,
  ShortMonthName,
  RomanMonth,
  Day,
  WeekdayName,
  Era,
  Ignored,  // digits that say nothing new beside year, month and day
  IgnoredNumber,
  Hour,
  Minute,
  Second,
  Fraction,
  SecondOfDay,
  Meridiem,
  OffsetHour,
  OffsetMinute,
  Offset,
};

constexpr bool is_of_date(Field field) { return field <= Field::IgnoredNumber; }
constexpr bool is_of_time(Field field) { return !is_of_date(field) && field <= Field::Meridiem; }

enum class Spelling : uint8_t {
  Upper,    // only as it stands in the table
  AnyCase,  // in lower case as well
  AsAWord,  // also with a capital
};

struct Keyword {
  std::string_view text;
  Field field;
  size_t length;  // in characters of the input; 0 where it varies
  Spelling spelling = Spelling::AnyCase;
  const char* name = "field";  // in messages
};

// The first one that fits is taken, so a longer keyword stands before its beginnings.
constexpr Keyword kKeywords[] = {
    {"FF1", Field::Fraction, 1},
    {"FF2", Field::Fraction, 2},
    {"FF3", Field::Fraction, 3},
    {"FF4", Field::Fraction, 4},
    {"FF5", Field::Fraction, 5},
    {"FF6", Field::Fraction, 6},
    {"IYYY", Field::Year, 4, Spelling::AnyCase, "IYYY"},
    {"IYY", Field::Year, 3},
    {"IY", Field::Year, 2},
    {"RRRR", Field::Year, 4, Spelling::AnyCase, "RRRR"},
    {"YYYY", Field::Year, 4, Spelling::AnyCase, "YYYY"},
    {"YYY", Field::Year, 3, Spelling::AnyCase, "YYY"},
    {"YY", Field::Year, 2, Spelling::AnyCase, "YY"},
    {"RR", Field::Year, 2},
    {"MONTH", Field::MonthName, 0, Spelling::AsAWord},
    {"MON", Field::ShortMonthName, 3, Spelling::AsAWord},
    {"RM", Field::RomanMonth, 0},
    {"MM", Field::Month, 2, Spelling::AnyCase, "MM"},
    {"MI", Field::Minute, 2, Spelling::AnyCase, "MI"},
    {"IDDD", Field::Ignored, 3},
    {"DDD", Field::Ignored, 3},
    {"DAY", Field::WeekdayName, 0, Spelling::AsAWord},
    {"DY", Field::WeekdayName, 0, Spelling::AsAWord},
    {"DD", Field::Day, 2, Spelling::AnyCase, "DD"},
    {"ID", Field::Ignored, 1},
    {"IW", Field::Ignored, 2},
    {"WW", Field::Ignored, 2},
    {"CC", Field::Ignored, 2},
    {"HH24", Field::Hour, 2, Spelling::AnyCase, "HH24"},
    {"HH12", Field::Hour, 2, Spelling::AnyCase, "HH"},
    {"HH", Field::Hour, 2, Spelling::AnyCase, "HH"},
    {"SSSSS", Field::SecondOfDay, 5},
    {"SSSS", Field::SecondOfDay, 5},
    {"MS", Field::Fraction, 3},
    {"US", Field::Fraction, 6},
    {"SS", Field::Second, 2, Spelling::AnyCase, "SS"},
    {"TZH", Field::OffsetHour, 0},
    {"TZM", Field::OffsetMinute, 0},
    {"OF", Field::Offset, 0},
    {"TZ", Field::Offset, 0},
    {"A.M.", Field::Meridiem, 4},
    {"P.M.", Field::Meridiem, 4},
    {"AM", Field::Meridiem, 2},
    {"PM", Field::Meridiem, 2},
    {"A.D.", Field::Era, 4},
    {"B.C.", Field::Era, 4},
    {"AD", Field::Era, 2},
    {"BC", Field::Era, 2},
    {"D", Field::Ignored, 1, Spelling::Upper},
    {"Q", Field::Ignored, 2, Spelling::Upper},
    {"W", Field::Ignored, 2, Spelling::Upper},
    {"Y", Field::Year, 1, Spelling::Upper, "Y"},
    {"I", Field::Year, 1, Spelling::Upper},
    {"J", Field::IgnoredNumber, 0, Spelling::Upper},
};

// The first `count` characters, or as many as there are.
std::string_view first_characters(std::string_view text, size_t count) {
  size_t length = 0;
  for (; count > 0 && length < text.size(); --count) length += decode_scalar(text.substr(length)).length;
  return text.substr(0, length);
}

std::string quote(std::string_view text) { return fmt::format("\"{}\"", text); }

bool is_spelled(const Keyword& keyword, std::string_view text) {
  const std::string_view written = text.substr(0, keyword.text.size());
  if (written == keyword.text) return true;
  if (keyword.spelling == Spelling::Upper || !equals_ignore_case(written, keyword.text)) return false;
  const bool capital = keyword.spelling == Spelling::AsAWord && written.front() == keyword.text.front();
  const std::string_view rest = written.substr(capital ? 1 : 0);
  return ascii_lower(rest) == rest;
}

// A keyword, a separator that stands for itself, or a text in quotes.
using TemplateNode = std::variant<const Keyword*, char, std::string>;

// Reads an input by a template. Functions that return false, or nothing, have left an error.
class TemplateReader {
 public:
  TemplateReader(std::string_view input, std::string_view format)
      : input_(trim_white_space(input)), format_(format) {}

  Result<JsonPathDatetime, JsonPathEvalError> read() {
    if (choose_kind() && match_input() && build_value()) return value_;
    return *error_;
  }

 private:
  // ---- the template

  bool choose_kind() {
    bool date = false, time = false, offset = false;
    for (std::string_view rest = format_; !rest.empty();) {
      const auto node = take_node(rest);
      if (!node) return false;
      if (!std::holds_alternative<const Keyword*>(*node)) continue;
      const Field field = std::get<const Keyword*>(*node)->field;
      (is_of_date(field) ? date : is_of_time(field) ? time : offset) = true;
    }
    if (!date && !time) return fail(Fault::InvalidDatetimeTemplate, "template has no date or time fields");
    if (!time && offset) return fail(Fault::ZonedButNotTimed);
    if (!time)
      value_.kind = DatetimeKind::Date;
    else if (date)
      value_.kind = offset ? DatetimeKind::TimestampTz : DatetimeKind::Timestamp;
    else
      value_.kind = offset ? DatetimeKind::TimeTz : DatetimeKind::Time;
    return true;
  }

  std::optional<TemplateNode> take_node(std::string_view& format) {
    const char next = format.front();
    if (next == '"') return take_literal(format);
    if (std::string_view(" ',-./:;").find(next) == std::string_view::npos) return take_keyword(format);
    format.remove_prefix(1);
    return next;
  }

  std::optional<TemplateNode> take_literal(std::string_view& format) {
    std::string text;
    for (size_t i = 1; i < format.size(); ++i) {
      if (format[i] == '"') {
        format.remove_prefix(i + 1);
        return text;
      }
      if (format[i] == '\\' && i + 1 < format.size()) ++i;
      text += format[i];
    }
    fail(Fault::InvalidDatetimeTemplate, "unterminated literal");
    return std::nullopt;
  }

  // The modifiers around a keyword change how a date is written, not how it is read.
  std::optional<TemplateNode> take_keyword(std::string_view& format) {
    for (const char* modifier : {"FM", "fm", "FX", "fx"}) skip(format, modifier);
    for (const char* directive : {"SP", "sp", "TM", "tm"}) {
      if (!format.starts_with(directive)) continue;
      fail(Fault::UnsupportedTemplateDirective, directive);
      return std::nullopt;
    }
    const auto* keyword = std::find_if(std::begin(kKeywords), std::end(kKeywords),
                                       [&](const Keyword& known) { return is_spelled(known, format); });
    if (keyword == std::end(kKeywords)) {
      fail(Fault::InvalidFormatSeparator, quote(format.empty() ? "?" : first_characters(format, 1)));
      return std::nullopt;
    }
    format.remove_prefix(keyword->text.size());
    for (const char* suffix : {"TH", "th"}) skip(format, suffix);
    return keyword;
  }

  static void skip(std::string_view& format, std::string_view modifier) {
    if (format.starts_with(modifier)) format.remove_prefix(modifier.size());
  }

  // ---- the input

  bool match_input() {
    for (std::string_view rest = format_; !rest.empty();)
      if (!std::visit([this](const auto& content) { return match(content); }, *take_node(rest))) return false;
    return input_.empty() || fail(Fault::TrailingCharacters);
  }

  bool match(char separator) {
    if (input_.empty()) return fail(Fault::InputTooShort);
    return take(separator) || fail(Fault::UnmatchedFormatCharacter, quote({&separator, 1}));
  }

  bool match(const std::string& literal) {
    if (!input_.starts_with(literal))
      return fail(Fault::UnmatchedFormatCharacter, quote(first_characters(literal, 1)));
    input_.remove_prefix(literal.size());
    return true;
  }

  bool match(const Keyword* keyword) {
    int number = 0;
    switch (keyword->field) {
      case Field::Year:
        if (!take_digits(*keyword, year_)) return false;
        if (keyword->length < 4) year_ += keyword->length == 1 ? 2020 : 2000;
        return true;
      case Field::Month:
        return take_digits(*keyword, month_);
      case Field::MonthName:
        return take_month_name();
      case Field::ShortMonthName:
        return take_short_month_name();
      case Field::RomanMonth:
        return take_roman_month();
      case Field::Day:
        return take_digits(*keyword, day_);
      case Field::WeekdayName:
        return take_weekday_name();
      case Field::Era:
        before_christ_ = keyword->text.front() == 'B';
        input_.remove_prefix(first_characters(input_, keyword->length).size());
        return true;
      case Field::Ignored:
        return take_digits(*keyword, number);
      case Field::IgnoredNumber:
        return take_any_number();
      case Field::Hour:
        return take_digits(*keyword, hour_);
      case Field::Minute:
        return take_digits(*keyword, minute_);
      case Field::Second:
        return take_digits(*keyword, second_);
      case Field::Fraction:
        if (!take_digits(*keyword, micros_)) return false;
        for (size_t digits = keyword->length; digits < 6; ++digits) micros_ *= 10;
        return true;
      case Field::SecondOfDay:
        if (!take_digits(*keyword, number)) return false;
        hour_ = number / 3600;
        minute_ = number / 60 % 60;
        second_ = number % 60;
        return true;
      case Field::Meridiem:
        return take_meridiem(*keyword);
      case Field::OffsetHour:
        take_sign();
        return take_one_or_two_digits(offset_hour_);
      case Field::OffsetMinute:
        return take_one_or_two_digits(offset_minute_);
      case Field::Offset:
        take_sign();
        offset_minute_ = 0;
        return take_digits(*keyword, 2, offset_hour_) &&
               (!take(':') || take_digits(*keyword, 2, offset_minute_));
    }
    return false;
  }

  bool take(char expected) {
    if (!input_.starts_with(expected)) return false;
    input_.remove_prefix(1);
    return true;
  }

  void take_sign() {
    west_ = take('-');
    if (!west_) take('+');
  }

  bool take_digits(const Keyword& keyword, int& number) {
    return take_digits(keyword, keyword.length, number);
  }
  bool take_digits(const Keyword& keyword, size_t count, int& number) {
    const std::string_view written = first_characters(input_, count);
    if (count_scalars(written) < count) return fail(Fault::InputTooShort);
    if (!std::all_of(written.begin(), written.end(), is_ascii_digit))
      return fail(Fault::InvalidFieldValue, quote(written), quote(keyword.name));
    std::from_chars(written.data(), written.data() + count, number);
    input_.remove_prefix(count);
    return true;
  }

  bool take_one_or_two_digits(int& number) {
    if (input_.empty() || !is_ascii_digit(input_.front())) return fail(Fault::InputTooShort);
    const size_t count = input_.size() > 1 && is_ascii_digit(input_[1]) ? 2 : 1;
    std::from_chars(input_.data(), input_.data() + count, number);
    input_.remove_prefix(count);
    return true;
  }

  bool take_any_number() {
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(input_.data(), input_.data() + input_.size(), number);
    if (error != std::errc()) return fail(Fault::InvalidDatetimeInput, "expected digits");
    input_.remove_prefix(end - input_.data());
    return true;
  }

  bool take_word(std::string_view word) {
    if (!starts_with_ignore_case(input_, word)) return false;
    input_.remove_prefix(word.size());
    return true;
  }

  bool take_month_name() {
    for (month_ = 1; month_ <= 12; ++month_)
      if (take_word(kMonthNames[month_ - 1])) return true;
    return fail(Fault::InvalidDatetimeInput, fmt::format("unknown month: {}", first_characters(input_, 10)));
  }

  bool take_short_month_name() {
    const std::string_view written = first_characters(input_, 3);
    if (count_scalars(written) < 3) return fail(Fault::InvalidDatetimeInput, "expected month name");
    for (month_ = 1; month_ <= 12; ++month_)
      if (take_word(kMonthNames[month_ - 1].substr(0, 3))) return true;
    return fail(Fault::InvalidDatetimeInput, fmt::format("unknown month: {}", written));
  }

  bool take_roman_month() {
    constexpr std::string_view kNumerals[] = {"I",   "II",   "III", "IV", "V",  "VI",
                                              "VII", "VIII", "IX",  "X",  "XI", "XII"};
    for (month_ = 12; month_ >= 1; --month_)
      if (take_word(kNumerals[month_ - 1])) return true;
    return fail(Fault::InvalidDatetimeInput, "invalid roman month");
  }

  bool take_weekday_name() {
    for (const std::string_view name : kWeekdayNames)
      if (take_word(name) || take_word(name.substr(0, 3))) return true;
    return fail(Fault::InvalidDatetimeInput, "unknown weekday");
  }

  // The template says which half of the day it is, whatever stands in the input.
  bool take_meridiem(const Keyword& keyword) {
    const std::string_view written = first_characters(input_, keyword.length);
    afternoon_ = keyword.text.front() == 'P';
    if (count_scalars(written) < keyword.length)
      return fail(Fault::InvalidDatetimeInput, *afternoon_ ? "expected PM marker" : "expected AM marker");
    input_.remove_prefix(written.size());
    return true;
  }

  // ---- the value

  bool build_value() {
    const int year = before_christ_ ? 1 - year_ : year_;
    int hour = hour_;
    if (afternoon_) hour = *afternoon_ ? hour + (hour < 12 ? 12 : 0) : hour == 12 ? 0 : hour;

    const char* fault = nullptr;
    if (hour > 23 || minute_ > 59 || second_ > 59) fault = "there is no such time of day";
    if (!is_valid_date(year, month_, day_)) fault = "there is no such day";
    if (fault != nullptr) {
      const char* type = !has_time(value_.kind) ? "date" : has_date(value_.kind) ? "timestamp" : "time";
      return fail(Fault::InvalidDatetimeInput, fmt::format("{}: {}", type, fault));
    }
    if (has_date(value_.kind)) value_.day = days_from_civil({year, month_, day_});
    value_.micros = (hour * 3600 + minute_ * 60 + second_) * kMicrosPerSecond + micros_;
    value_.offset = (west_ ? -1 : 1) * (offset_hour_ * 3600 + offset_minute_ * 60);
    return true;
  }

  bool fail(Fault::Kind kind, Text first = {}, Text second = {}) {
    error_.emplace(kind, std::move(first), std::move(second));
    return false;
  }

  std::string_view input_;  // what is not read yet
  std::string_view format_;
  std::optional<Fault> error_;
  JsonPathDatetime value_{};

  int year_ = 1970, month_ = 1, day_ = 1;
  bool before_christ_ = false;
  int hour_ = 0, minute_ = 0, second_ = 0, micros_ = 0;
  std::optional<bool> afternoon_;
  bool west_ = false;
  int offset_hour_ = 0, offset_minute_ = 0;
};

}  // namespace

Result<JsonPathDatetime, JsonPathEvalError> parse_datetime_template(std::string_view input,
                                                                    std::string_view format) {
  return TemplateReader(input, format).read();
}

}  // namespace vorlane
