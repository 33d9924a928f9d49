#include "sql/fts/fold.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/eager.h"
#include "base/error.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

constexpr size_t kPiece = unless_eager(64 << 10, 8);
constexpr size_t kLongestPiece = 1 << 30;  // ICU counts in 32 bits
constexpr size_t kLongestRunOfMarks = 256;

void check_icu(UErrorCode status) { VORLANE_CHECK(U_SUCCESS(status), u_errorName(status)); }

icu::StringPiece icu_view(std::string_view text) { return {text.data(), static_cast<int32_t>(text.size())}; }

void write_lower_case(std::string_view text, icu::ByteSink& sink) {
  UErrorCode status = U_ZERO_ERROR;
  icu::CaseMap::utf8ToLower("", 0, icu_view(text), sink, nullptr, status);
  check_icu(status);
}

void append_lower_case(std::string_view text, std::string& out) {
  icu::StringByteSink<std::string> sink(&out);
  write_lower_case(text, sink);
}

class SecretByteSink final : public icu::ByteSink {
 public:
  explicit SecretByteSink(SecretBytes& bytes) : bytes_(bytes) {}
  void Append(const char* more, int32_t count) override { bytes_.insert(bytes_.end(), more, more + count); }

 private:
  SecretBytes& bytes_;
};

const icu::Normalizer2& nfkc() {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* normalizer = icu::Normalizer2::getNFKCInstance(status);
  check_icu(status);
  return *normalizer;
}

// The length of the text, or of its beginning up to where a run of combining marks becomes too long.
size_t length_to_overlong_run(std::string_view text, const icu::Normalizer2& normalizer) {
  size_t end = 0;
  for (size_t marks = 0; end < text.size();) {
    const Scalar next = decode_scalar(text.substr(end));
    const bool is_mark =
        next.value >= 0x300 && !normalizer.hasBoundaryBefore(static_cast<UChar32>(next.value));
    marks = is_mark ? marks + 1 : 0;
    if (marks > kLongestRunOfMarks) break;
    end += next.length;
  }
  return end;
}

// ICU orders a run of marks in quadratic time, so one that no language has is cut.
void append_normalized(std::string_view text, std::string& out, const CancelFlag* cancel) {
  const icu::Normalizer2& normalizer = nfkc();
  icu::StringByteSink<std::string> sink(&out);
  while (!text.empty()) {
    poll_cancel(cancel);
    const std::string_view part = text.substr(0, length_to_overlong_run(text, normalizer));
    text.remove_prefix(part.size());
    UErrorCode status = U_ZERO_ERROR;
    normalizer.normalizeUTF8(0, icu_view(part), sink, nullptr, status);
    check_icu(status);
  }
}

// Whether the text before this character and the text from it on fold as they would together. Spaces and
// ideographs are such places; letters are not, for accents join them and a sigma looks at its neighbours.
bool stands_apart(char32_t scalar) {
  const auto code = static_cast<UChar32>(scalar);
  if (u_hasBinaryProperty(code, UCHAR_CASED) || u_hasBinaryProperty(code, UCHAR_CASE_IGNORABLE)) return false;
  return nfkc().hasBoundaryBefore(code);
}

// The length of the first part that can be folded by itself.
size_t first_piece(std::string_view text) {
  size_t end = std::min(text.size(), kPiece);
  while (end < text.size() && end < kLongestPiece) {
    const Scalar next = decode_scalar(text.substr(end));  // no character at first, if `end` lies inside one
    if (next.value != kReplacementCharacter && stands_apart(next.value)) break;
    end += next.length;
  }
  return end;
}

// Appends piece after piece; `append_folded` gets those that are not plain ASCII.
template <class AppendFolded>
std::string fold_pieces(std::string_view text, const CancelFlag* cancel, AppendFolded append_folded) {
  std::string folded;
  folded.reserve(text.size());
  while (!text.empty()) {
    poll_cancel(cancel);
    const std::string_view piece = text.substr(0, first_piece(text));
    text.remove_prefix(piece.size());
    if (is_ascii(piece)) {
      const auto begin = folded.insert(folded.end(), piece.begin(), piece.end());
      std::transform(begin, folded.end(), begin, to_ascii_lower);
    } else {
      append_folded(piece, folded);
    }
  }
  return folded;
}

}  // namespace

std::string lower_case(std::string_view text) { return fold_pieces(text, nullptr, append_lower_case); }

void lower_case_secret(std::string_view word, SecretBytes& lower) {
  if (is_ascii(word)) {
    lower.resize(word.size());
    std::ranges::transform(word, lower.begin(), to_ascii_lower);
  } else {
    lower.clear();
    SecretByteSink sink(lower);
    write_lower_case(word, sink);
  }
}

void replace_each(std::string& text, std::string_view part, char plain) {
  size_t end = 0, begin = 0;  // of what is done, and of what is still to be moved behind it
  for (size_t next; (next = text.find(part, begin)) != std::string::npos; begin = next + part.size()) {
    std::copy(text.begin() + begin, text.begin() + next, text.begin() + end);
    end += next - begin;
    text[end++] = plain;
  }
  text.erase(end, begin - end);
}

std::string normalize_text(std::string_view text, const CancelFlag* cancel) {
  std::string normalized;
  for (size_t length; !text.empty(); text.remove_prefix(length)) {
    length = first_piece(text);
    append_normalized(text.substr(0, length), normalized, cancel);
  }
  return normalized;
}

std::string fold_text(std::string_view text, const CancelFlag* cancel) {
  std::string normalized;
  return fold_pieces(text, cancel, [&](std::string_view piece, std::string& folded) {
    normalized.clear();
    append_normalized(piece, normalized, cancel);
    replace_each(normalized, kTypographicApostrophe, '\'');
    append_lower_case(normalized, folded);
  });
}

}  // namespace vorlane
