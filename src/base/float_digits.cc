#include "base/float_digits.h"

#include <charconv>

namespace vorlane {

FloatDigits::FloatDigits(double value) noexcept { split(value); }
FloatDigits::FloatDigits(float value) noexcept { split(value); }

template <class Float>
void FloatDigits::split(Float value) noexcept {
  char text[32];  // such as -1.2345678901234567e-308
  const char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr;
  const char* next = text;
  negative_ = *next == '-';
  next += negative_;
  for (; *next != 'e'; ++next)
    if (*next != '.') digits_[count_++] = *next;
  ++next;
  int exponent = 0;
  std::from_chars(*next == '+' ? next + 1 : next, end, exponent);
  point_ = exponent + 1;
}

std::string FloatDigits::plain_text() const {
  const std::string_view all = digits();
  std::string text = negative_ ? "-" : "";
  if (point_ <= 0) return text.append("0.").append(static_cast<size_t>(-point_), '0').append(all);
  const auto whole = static_cast<size_t>(point_);
  if (all.size() <= whole) return text.append(all).append(whole - all.size(), '0');
  return text.append(all.substr(0, whole)).append(".").append(all.substr(whole));
}

}  // namespace vorlane
