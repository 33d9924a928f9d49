#include "sql/fts/english.h"

#include <gtest/gtest.h>

#include <string>

namespace vorlane {
namespace {

TEST(StemEnglish, FindsWhatWordsShare) {
  const struct {
    std::string word;
    const char* stem;
  } cases[] = {
      {"", ""},
      {"is", "is"},
      {"running", "run"},
      {"hoping", "hope"},
      {"hopping", "hop"},
      {"added", "ad"},
      {"agreed", "agre"},
      {"ties", "tie"},
      {"cries", "cri"},
      {"gas", "gas"},
      {"gaps", "gap"},
      {"happy", "happi"},
      {"boy", "boy"},
      {"yyyy", "yyyi"},
      {"witnesses", "wit"},
      {"disagreement", "disagr"},
      {"relational", "relat"},
      {"organization", "organ"},
      {"university", "univers"},
      {"biologist", "biologist"},
      {"generally", "general"},
      {"generous", "generous"},
      {"communities", "communiti"},
      {"skies", "sky"},
      {"innings", "inning"},
      {"'anna's'", "anna"},
      {"''s", ""},
      {"cafés", "café"},
      {"éed", "éed"},
      {"naïvely", "naïv"},
      {"日本s", "日本s"},
  };
  for (auto [word, stem] : cases) EXPECT_EQ(stem_english(word), stem);
}

// What indexes hold for a hundred thousand words. Never change the sum: they would miss rows.
TEST(StemEnglish, StaysTheSameForGood) {
  const char* const beginnings[] = {
      "",        "a",       "y",       "é",       "app",    "hop",     "boy",    "bow",    "fix",    "cre",
      "rel",     "siz",     "hiss",    "bus",     "fall",   "nat",     "reason", "rubb",   "add",    "off",
      "egg",     "trimm",   "sitt",    "earth",   "week",   "inter",   "organ",  "gener",  "commun", "arsen",
      "skis",    "skies",   "sky",     "dying",   "lying",  "tying",   "idly",   "gently", "ugly",   "early",
      "only",    "singly",  "news",    "howe",    "atlas",  "cosmos",  "bias",   "andes",  "inning", "outing",
      "canning", "herring", "earring", "proceed", "exceed", "succeed",
  };
  const char* const middles[] = {
      "",    "abl",   "al",  "anc",  "ant",  "at",  "ation", "ativ", "ator",   "bil",
      "bl",  "ement", "enc", "ent",  "er",   "ful", "ibl",   "ic",   "icat",   "ion",
      "ism", "iv",    "iz",  "less", "ment", "og",  "ous",   "tion", "tional", "yy",
  };
  const char* const ends[] = {
      "",      "'",    "'s",    "s'",      "s",       "es",     "ies",     "ied",     "ed",
      "eed",   "edly", "eedly", "ing",     "ingly",   "ly",     "y",       "e",       "l",
      "al",    "ally", "alism", "ality",   "alize",   "ate",    "ation",   "ational", "ative",
      "ator",  "er",   "ful",   "fulness", "ic",      "ical",   "icate",   "icity",   "ion",
      "ism",   "ity",  "ive",   "iveness", "ivity",   "ize",    "ization", "izer",    "ment",
      "ement", "ness", "ous",   "ously",   "ousness", "tional",
  };
  uint64_t sum = 0;
  for (const std::string beginning : beginnings)
    for (const std::string middle : middles)
      for (const char* end : ends) {
        std::string word = beginning + middle + end;
        for (const char c : stem_english(word)) sum = (sum ^ static_cast<uint8_t>(c)) * 0x100000001B3;
        sum = (sum ^ ' ') * 0x100000001B3;
      }
  EXPECT_EQ(sum, 0x999C33B28EE28AAE);
}

}  // namespace
}  // namespace vorlane
