#include "base/characters.h"

#include <algorithm>
#include <string_view>

#include "base/ascii.h"

namespace vorlane {
namespace {

// By the names that they have below.
constexpr auto kKinds = [] {
  std::array<CharacterKind, 128> kinds{};
  kinds['o'] = {WordBreak::Other, 0};
  kinds['-'] = {WordBreak::Other, kNewer};
  kinds['*'] = {WordBreak::Other, kPictograph};
  kinds['+'] = {WordBreak::Other, kPictograph | kNewer};
  kinds['^'] = {WordBreak::Other, kCaseIgnorable};
  kinds['i'] = {WordBreak::Other, kAlphanumeric};
  kinds['I'] = {WordBreak::Other, kAlphanumeric | kCaseIgnorable};
  kinds['A'] = {WordBreak::ALetter, kAlphanumeric | kCased | kCapital};
  kinds['a'] = {WordBreak::ALetter, kAlphanumeric | kCased};
  kinds['l'] = {WordBreak::ALetter, kAlphanumeric};
  kinds['m'] = {WordBreak::ALetter, kAlphanumeric | kCaseIgnorable};
  kinds['M'] = {WordBreak::ALetter, kCaseIgnorable};
  kinds['q'] = {WordBreak::ALetter, 0};
  kinds['B'] = {WordBreak::ALetter, kAlphanumeric | kCased | kCapital | kPictograph};
  kinds['b'] = {WordBreak::ALetter, kAlphanumeric | kCased | kPictograph};
  kinds['h'] = {WordBreak::HebrewLetter, kAlphanumeric};
  kinds['k'] = {WordBreak::Katakana, kAlphanumeric};
  kinds['K'] = {WordBreak::Katakana, kAlphanumeric | kCaseIgnorable};
  kinds['j'] = {WordBreak::Katakana, 0};
  kinds['J'] = {WordBreak::Katakana, kCaseIgnorable};
  kinds['n'] = {WordBreak::Numeric, kAlphanumeric};
  kinds['N'] = {WordBreak::Numeric, 0};
  kinds['_'] = {WordBreak::ExtendNumLet, 0};
  kinds[':'] = {WordBreak::MidLetter, kCaseIgnorable};
  kinds[','] = {WordBreak::MidNum, 0};
  kinds['.'] = {WordBreak::MidNumLet, kCaseIgnorable};
  kinds['\''] = {WordBreak::SingleQuote, kCaseIgnorable};
  kinds['d'] = {WordBreak::DoubleQuote, 0};
  kinds['e'] = {WordBreak::Extend, kCaseIgnorable};
  kinds['E'] = {WordBreak::Extend, 0};
  kinds['v'] = {WordBreak::Extend, kAlphanumeric | kCaseIgnorable};
  kinds['V'] = {WordBreak::Extend, kAlphanumeric};
  kinds['z'] = {WordBreak::Zwj, kCaseIgnorable};
  kinds[' '] = {WordBreak::WSegSpace, 0};
  kinds['/'] = {WordBreak::Newline, 0};
  kinds['r'] = {WordBreak::RegionalIndicator, 0};
  return kinds;
}();

// All characters in their order: the name of a kind, and how many of it follow one another, if more than one.
// So the first ten are of the kind 'o', the next four of the kind '/'. This was taken from WordBreakProperty,
// DerivedCoreProperties, DerivedGeneralCategory, DerivedAge, UnicodeData and emoji-data, which are files of
// the Unicode Character Database 15.0.0.
constexpr struct {
  char32_t first;
  std::string_view runs;
} kLines[] = {
    {0x00000, "o10/4o18 odo4'o4,o.on10:,o5A26o3^_^a26o10/o34^*ao2e*^o2i2^ao:^iaoi3oA23oA7a24oa8AaAaAaAaAa"},
    {0x0010A, "AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAa2AaAaAaAaAaAaAaAa2AaAaAaAaAaAaAaAaAaAaAaAaAa"},
    {0x00164, "AaAaAaAaAaAaAaAaAaAaA2aAaAa3A2aAaA2aA3a2A4aA2aA3a3A2aA2aAaAaA2aAa2AaA2aA3aAaA2a2lAa3l4A2a"},
    {0x001C7, "A2aA2aAaAaAaAaAaAaAaAa2AaAaAaAaAaAaAaAaAa2A2aAaA3aAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAa"},
    {0x00222, "AaAaAaAaAaAaAaAaAa7A2aA2a2AaA4aAaAaAaAa69la27m18M4m12M6^6M2m5M7mMmM17e69ve42AaAam^Aa-2ma3,"},
    {0x0037F, "A-4^2A:A3-A-A2aA17-A9a35Aa8AaAaAaAaAaAaAaAaAaAaAaAa5AaoAaA2a2A51a48AaAaAaAaAaAaAaAaAaAaAaA"},
    {0x00477, "aAaAaAaAaAaoe7AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaA2aAaAaAaAaAaAa2AaAaAa"},
    {0x004D6, "AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAa"},
    {0x00530, "-A38-2mq3oq:a41,q-2o3-e31v14ovov2ov2ov-8h27-4h4q:-11e6o6,2o2v11oeo3l32ml10v13ev7n10oN,ol2v"},
    {0x00671, "l99olv7eoe2v4m2v2oe3vl2n10l3o2lo14-elvl30v16e11-2l89v11l-14n10l33e9m2o2,om-2eo2l22v2e2mv9m"},
    {0x00825, "v3mv4e-2o15-l25e3-2o-l11-5l24^l6-e2-6e8l41me10v12e3v7e6v19Vl54vVelV3v8V4eV2le4v3l10v2o2n10"},
    {0x00970, "oml15vV2-l8-2l2-2l22-l7-l-3l4-2elV3v4-2V2-2V2el-8V-4l2-l3v2-2n10l2o2i6o2loe-2v2V-l6-4l2-2"},
    {0x00A13, "l22-l7-l2-l2-l2-2e-V3v2-4v2-2v2e-3v-7l4-l-7n10v2l3vo-10v2V-l9-l3-l22-l7-l2-l5-2elV3v5-v2V-"},
    {0x00ACB, "V2e-2l-15l2v2-2n10o2-7lv3e3-vV2-l8-2l2-2l22-l7-l2-l5-2elVvVv4-2V2-2V2e-7evV-4l2-l3v2-2n10o"},
    {0x00B71, "li6-10vl-l6-3l3-l4-3l2-l-l2-3l2-3l3-3l12-4V2vV2-3V3-V3e-2l-6V-14n10i3o8-5vV3vl8-l3-l23-l16"},
    {0x00C3A, "-2elv3V4-v3-v3e-7v2-l3-2l-2l2v2-2n10-7oi7olvV2ol8-l3-l23-l10-l5-2elVvV5-vV2-V2ve-7V2-6l2-"},
    {0x00CE0, "l2v2-2n10-l2V-12v2V2l9-l3-l41e2lV3v4-V3-V3elo-4l3Vi7l3v2-2n10i9ol6-vV2-l18-3l24-l9-l-2l7-3"},
    {0x00DCA, "e-4V3v3-v-V8-6n10-2V2o-12i48vi2v7-4oi6Ie6veon10o2-37i2-i-i5-i24-i-i10vi2v6ev2i-2i5-I-e5ve-"},
    {0x00ED0, "n10-2i4-32lo23e2o6n10i10oeoeoeo4E2l8-l36-4v14Vv4eoe2l5v11-v36-o8eo6-o13-37i43V2v4Vv5eVe2V2"},
    {0x0103D, "v2in10o6i6V2v2i4v3iV3i2V7i3v4i13vV2v2V6viVn10V3vo2A38-A-5A-2a43oma3l329-l4-2l7-l-l4-2l41-"},
    {0x0128A, "l4-2l33-l4-2l7-l-l4-2l15-l57-l4-2l67-2e3o9i20-3l16o10-6A86-2a6-2ol620o2l17 l26o2-3l75o3l11"},
    {0x016F9, "-7l18v2eE-9l19v2Eo2-9l18v2-12l13-l3-v2-12i52e2Vv7V8vV2e11o3Io4ie-2n10-6i10-6o11e5n10-6l35m"},
    {0x01844, "l53-7l5v2l34vl-5l70-10l31-v3V4v2V3-4V2vV6e3-4o-3o2n10i30-2i5-11i44-4i26-6n10i-3o34l23v2V2v"},
    {0x01A1C, "-2o2i53VvVv7-eVvV2v8V6v2e8-2en10-6n10-6o7Io6-2e15v2e11v3-49v4Vl47eVv5VvV5vVEl8-3n10o17e9"},
    {0x01B74, "o11-v2Vl30Vv4V2v2Eev2l2n10l44eVv2V3vVv3E2-8o4l36V8v8V2ve-3o5n10-3l3n10l30m6o2a9-7A43-2A3o8"},
    {0x01CC8, "-8e3oe13Ee7l4el6el2Ee2l-5a44m63a13ma34m37e39v14e11AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAa"},
    {0x01E28, "AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAa"},
    {0x01E82, "AaAaAaAaAaAaAaAaAaAa9AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaA"},
    {0x01EE3, "aAaAaAaAaAaAaAaAaAaAaAaAaAaAa9A8a6-2A6-2a8A8a8A8a6-2A6-2a8-A-A-A-Aa8A8a14-2a8A8a8A8a8A8a5-"},
    {0x01FB6, "a2A5^a^3a3-a2A5^3a4-2a2A4-^3a8A5^3-2a3-a2A5^2- 7o 3^eze2o8.2o10.o2:/2e5_o12*o2_2o3,o4*o10_"},
    {0x02055, "o10 e5-e10im-2i6o5mi10o5-m13-3o33-15e33-15o2ao4ao2a10oao3a5o4*oaoAoaoA2a2oa3Aa2l4bo2a4o5a5"},
    {0x0214A, "o4aoi16A16a16l3Aal4io2-4o4*6o15*2o367*2o12*o95*o70*o25*11o4*3o44-25o11-21i60o26A12BA13a26"},
    {0x024EA, "i22o170*2o10*o9*o58*4o*6o*12o*114o10*118o2*11o*o*o6*o3*o6*o10*2o15*o2*o4*o*o4*3o*o11*5o14"},
    {0x02776, "i30o*3o9*o14*o14*o372*2o463*3o19*2o51*o4*o30-2o32-o105A48a48AaA3a2AaAaAaA4aAa2Aa6m2A3aAaAa"},
    {0x02C86, "AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAa"},
    {0x02CE0, "AaAa2o6AaAae3Aa-5o4io2a38-a-5a-2l56-7mo-14el23-9l7-l7-l7-l7-l7-l7-l7-l7-v32o47mo46-34o26-"},
    {0x02E9B, "o89-12o214-26o12-4 o4mi2o25i9e4E2*K5o2i3ml*o2-i86-2e2J2I2ijk90oK3k-5l43-l94-o2i4o10l32o36"},
    {0x031E4, "-12k16o31-i10o30i8oi15o32i10o13*o*o23i15o16j47oj88o168i6592o64i20992l21ml1143-3o55-9l40m6"},
    {0x0A4FE, "o2l268mo3l16n10l2-20AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAale4ov8e2omAaAaAaAaAaAaAa"},
    {0x0A68E, "AaAaAaAaAaAaAam2v2l80e2o6-8^8M15m9M2AaAaAaAaAaAaAa3AaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaAaA"},
    {0x0A759, "aAaAaAaAaAaAaAaAaAaAaAama8AaAaA2aAaAaAaAamM2AaAalAaAa3AaAaAaAaAaAaAaAaAaAaA5aA5aAaAaAaAaAa"},
    {0x0A7C0, "AaAaA4aAa-5Aa-a-aAaAa-24m3Aalm2al7vl3el4vl23V2v2Vo4e-3i6o4-6l52o4-8V2l50V16ev-8o2n10-6e18"},
    {0x0A8F2, "l6o3lol2vn10l28v5e3o2l23v11VE-11ol29-3v3Vl47eV2v4V2v2V2Eo13-mn10-4o2i5vIi9n10i5-l41v6V2v2"},
    {0x0AA33, "V2v2-9l3vl8vV-2n10-2o4i16Ii6o3iVvVi50viv3i2v2i5veiei-24i2Io2l11Vv2V2o2lm2Ve-10l6-2l6-2l6-9"},
    {0x0AB20, "l7-l7-a43Mm4a9m^2-4a80l35V2vV2vV2oEe-2n10-6l11172-12l23-4l49-4o8448i366-2i106-38a7-12a5-5h"},
    {0x0FB1E, "vh10oh13-h5-h-h2-h2-h10l98^17-16l363o18l64-2l54-7o33l12o4e16,o2:,o5-6e16o3_2o24_3,o.-,:o17"},
    {0x0FE67, "-o4-4l5-l135-2e-o6.o4,o.on10:,o5A26o3^_^a26o11k10Kk45v2l31-3l6-2l6-2l6-2l3-3o3^o3-o7-10e3"},
    {0x0FFFC, "o4l12-l26-l19-l2-l15-2l14-34l123-5o3-4i45-3o9l53i4o17i2o3-o13-3o-47o45e-130l29-3l49-15ei27"},
    {0x102FC, "-4l32i4-9l30-5l38v5-5l30-ol36-4l8ol5-42A40a40l78-2n10-6A36-4a36-4l40-8l52-11oA11-A15-A7-A2"},
    {0x10596, "-a11-a15-a7-a2-67l311-9l22-10l8-24m6-m42-m9-69l6-2l-l44-l2-3l-2l23-oi8l23o2i7l31-8i9-48l19"},
    {0x108F3, "-l2-5i5l22i6-3ol26-5o-64l56-4i2l2i16-2i46lv3-v2-5v4l4-l3-l29-2e3-4ei9-7o9-7l29i2ol29i3-32"},
    {0x10AC0, "l8ol28e2-4i5o7-9l54-3o7l22-2i8l19-5i8l18-7o4-12i7-80l73-55A51-13a51-7i6l36v4-8n10-294i31-"},
    {0x10E80, "l42-v2o-2l2-75e3l29i10l-8l22e11i4o5-22l18e4o4-38l21i7-20l23-9VvVl53v14eo7-4i20n10el2v2l-9e"},
    {0x11080, "v2Vl45V3v4V2e2o2eo4v-10e-2l25-7n10-6v3l36v5Vv6e2-n10o4lV2l-8l35eo2l-9v2Vl48V3v9VEl4o4e4oVv"},
    {0x111D0, "n10lolo3-i20-11l18-l25V3v3V2vEevo6vl2v-62l7-l-l4-l15-l10o-6l47vV3v6e2-5n10-6v2V2-l8-2l2-2"},
    {0x11313, "l22-l7-l2-l5-e2lV2vV4-2V2-2V2E-2l-6V-5l5V2-2e7-3e5-139l53V3v8V2ev2Vel4o5n10o2-oel3-30l48V3"},
    {0x114B3, "v6VvV4v2Ve2l2ol-8n10-166l47V3v4-2V4v2Ve2o23l4v2-34l48V3v8V2vVevo3l-11n10-6o13-19l43vVvV2v6"},
    {0x116B6, "Eelo-6n10-54i27-2v3V2v4Vv4e-4n10i2o4i7-185l44V3v9Ve2o-100A32a32n10i9-12l8-2l-2l8-l2-l24V6-"},
    {0x11937, "V2-2v2EelVlVeo3-9n10-70l8-2l39V3v4-2v2V4elolV-27lv10l40e2v4Vlv4o8e-8lv6V2v3l46v13Ve2o3lo5"},
    {0x11AA3, "-13l73-7o10-246l9-l37Vv7-v6Velo5-10n10i19-3o2l30-2v22-Vv7Vv2Vv2-73l7-l2-l38v6-3v-v2-v3eve2"},
    {0x11D46, "lv-8n10-6l6-l2-l32V5-v2-V2vVel-7n10-310l19v2V2o2-7v2lVl13-l34V2v5-3V2vEeo13n10-86l-15i21"},
    {0x11FD5, "o29-13ol922-102l111-o5-11l196-2636l97o2-13l1072e17l6e15-4010l583-8633l569-7l31-n10-4o2l79-"},
    {0x16AC0, "n10-6l30-2e5o-10l48e7o9m4o2-10n10-i7-l21-5l19-688A32a32i23o4-101l75-4vlV55-7v4m13-64m2ome"},
    {0x16FE5, "-11V2-14i6136-8i1238-42i9-8935K4-K7-K2-ki287k3-15i-29i3-2k-14k4-8i396-2308l107-5l13-3l9-7"},
    {0x1BC90, "l10-2oevoe4-4700e46-2e23-9o116-60o246-10o39-2o60E2e3o3E6e16o2e7o30e4o61-21o66e3o-122i20-12"},
    {0x1D2E0, "i20-12o87-9i25-135a85-a71-a2-2a-2a2-2a4-a12-a-a7-a65-a4-2a8-a7-a28-a4-a5-a-3a7-a340-2a25o"},
    {0x1D6C2, "a25oa31oa25oa31oa25oa31oa25oa31oa25oa8-2n50o512e55o4e50o8eo14eo7-15e5-e15-1104a10la20-6a6"},
    {0x1DF2B, "-213v7-v17-2v7-v2-v5-5m62-33v-112l45-3e7m7-2n10-4lo-320l30e-17l44e4n10-5o-464l27me4n10-742"},
    {0x1E7E0, "l7-l4-l2-l15-l197-2i9e7-41A34a34e3ve3m-4n10-4o2-785i59oi3oi4-76i45oi15-194l4-l27-l2-l-2l-"},
    {0x1EE29, "l10-l4-l-l-6l-4l-l-l-l3-l2-l-2l-l-l-l-l-l2-l-2l4-l7-l4-l4-l-l10-l17-5l3-l5-l17-52o2-270*44"},
    {0x1F02C, "+4*100+12*15+2*15+*15+*37+10i13*3o31*a26o6a26o2*4b2a12b2a10o4*o2*10o18*+56r26o*2+13o10*o20"},
    {0x1F22F, "*o2*9o+4o9+7*2+14*6+154*251e5*318o8*266o48*88+4*17+3*13+3o116*3+4*5o85*5+6*12+4*+15o12+4"},
    {0x1F810, "o56+8o10+6o40+8o30+2*2+78o12*47o*10o*269+12*14+2*13+3*9+7*46+*7+8*14+4*9+7*9+7o147-o55-37"},
    {0x1FBF0, "n10-6+1022o2i42720-32i4154-6i222-2i5762-14i7473-3103i542-1504o2i4939-5i4192-56398o2-65534"},
    {0x4FFFE, "o2-65534o2-65534o2-65534o2-65534o2-65534o2-65534o2-65534o2-65534o2-65534o2-e-30e96-128e240"},
    {0xE01F0, "-65038o131074"},
};

constexpr CharacterTable make_table() {
  constexpr size_t kBlock = CharacterTable::kBlock;
  CharacterTable table{};
  size_t end = 0, blocks = 0;
  const auto add_run = [&](CharacterKind kind, size_t length) {
    for (size_t left = length; left > 0;) {
      const size_t begin = end % kBlock, count = std::min(left, kBlock - begin);
      const bool repeats_last = count == kBlock && length - left >= kBlock;
      if (begin == 0 && !repeats_last) ++blocks;
      table.places[end / kBlock] = static_cast<uint16_t>(blocks - 1);
      if (!repeats_last) std::fill_n(table.blocks[blocks - 1].begin() + begin, count, kind);
      end += count;
      left -= count;
    }
  };
  for (const auto& [first, runs] : kLines) {
    if (first != end) throw "the line before lacks something";
    for (size_t i = 0; i < runs.size();) {
      const CharacterKind kind = kKinds[runs[i++]];
      size_t length = 0;
      for (; i < runs.size() && is_ascii_digit(runs[i]); ++i) length = length * 10 + (runs[i] - '0');
      add_run(kind, std::max<size_t>(length, 1));
    }
  }
  if (blocks != table.blocks.size()) throw "there is another number of blocks";
  return table;
}

}  // namespace

constexpr CharacterTable kCharacters = make_table();

}  // namespace vorlane
