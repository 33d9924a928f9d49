#pragma once

#include <string>
#include <string_view>

namespace vorlane {

// The shortest decimal digits that read back as the same float, without a place for the point yet. Each text
// form of the system lays them out by its own rule.
class FloatDigits {
 public:
  // The value must be finite.
  explicit FloatDigits(double value) noexcept;
  explicit FloatDigits(float value) noexcept;

  bool negative() const noexcept { return negative_; }

  // 1 to 17 digits; the first is not 0 unless the value is.
  std::string_view digits() const noexcept { return {digits_, static_cast<size_t>(count_)}; }

  // The value is 0.DIGITS times ten to this power: the number of digits before the point.
  int point() const noexcept { return point_; }

  // Without an exponent, however many zeros stand between the digits and the point: "-0.001", "1200".
  std::string plain_text() const;

 private:
  template <class Float>
  void split(Float value) noexcept;

  char digits_[17];
  int count_ = 0;
  int point_ = 0;
  bool negative_ = false;
};

}  // namespace vorlane
