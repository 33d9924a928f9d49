#include "sql_json_path/datetime/abbreviations.h"

#include "base/ascii.h"
#include "sql_json_path/datetime/convert.h"

namespace vorlane {
namespace {

// Each name stands between two blanks.

struct FixedOffset {
  int32_t minutes;  // east of UTC
  std::string_view names;
};
constexpr FixedOffset kFixedOffsets[] = {
    {-600, " HST TAHT "},
    {-570, " MART "},
    {-540, " AKST GAMT "},
    {-480, " AKDT PST "},
    {-420, " MST PDT "},
    {-360, " CST MDT GALT "},
    {-300, " ACT COT CDT EST PET "},
    {-240, " BOT EDT AMT AST "},
    {-210, " NFT NST "},
    {-180, " BRA BRT CLST GFT PMST PYST UYT WGT ADT "},
    {-150, " NDT "},
    {-120, " BRST FNT PMDT UYST WGST "},
    {-60, " EGT FNST AZOT "},
    {0, " EGST AZOST GMT UCT UT UTC Z ZULU WET "},
    {60, " WAT BST CET MET MEZ WETDST "},
    {120, " SAST IST BDST CEST CETDST EET MEST MESZ METDST "},
    {180, " EAT IDT EEST EETDST FET "},
    {210, " IRT "},
    {240, " MSD MUT RET SCT "},
    {270, " AFT "},
    {300, " PKT TJT UZT MUST MVT TFT "},
    {345, " NPT "},
    {360, " ALMT BDT BTT KGST PKST UZST XJT YEKST "},
    {390, " MMT "},
    {420, " ALMST ICT WAST CXT "},
    {480, " BNT BORT CCT HKT MYT PHT AWST WADT "},
    {525, " ACWST "},
    {540, " JAYT JST KST ULAST AWSST WDT PWT "},
    {570, " ACST CAST "},
    {600, " DDUT KDT AEST LIGT CHUT MPT PGT TRUT YAPT "},
    {630, " ACSST ACDT CADT LHST SADT "},
    {660, " AESST AEDT PONT VUT "},
    {720, " NZT FJT GILT MHT NZST TVT WAKT WFT "},
    {765, " CHAST "},
    {780, " FJST NZDT TOT "},
    {825, " CHADT "},
};

struct ChangingOffset {
  const char* zone;
  std::string_view names;
};
constexpr ChangingOffset kChangingOffsets[] = {
    {"America/Argentina/Buenos_Aires", " ART ARST "},
    {"America/Santiago", " CLT "},
    {"America/Guyana", " GYT "},
    {"America/Asuncion", " PYT "},
    {"America/Caracas", " VET "},
    {"Antarctica/Davis", " DAVT "},
    {"Antarctica/Mawson", " MAWT "},
    {"Asia/Yerevan", " AMST "},
    {"Asia/Anadyr", " ANAST ANAT "},
    {"Asia/Baku", " AZST AZT "},
    {"Asia/Tbilisi", " GEST GET "},
    {"Asia/Irkutsk", " IRKST IRKT "},
    {"Asia/Bishkek", " KGT "},
    {"Asia/Krasnoyarsk", " KRAST KRAT "},
    {"Asia/Colombo", " LKT "},
    {"Asia/Magadan", " MAGST MAGT "},
    {"Asia/Novosibirsk", " NOVST NOVT "},
    {"Asia/Omsk", " OMSST OMST "},
    {"Asia/Kamchatka", " PETST PETT "},
    {"Asia/Singapore", " SGT "},
    {"Asia/Ashgabat", " TMT "},
    {"Asia/Ulaanbaatar", " ULAT "},
    {"Asia/Vladivostok", " VLAST VLAT "},
    {"Asia/Yakutsk", " YAKST YAKT "},
    {"Asia/Yekaterinburg", " YEKT "},
    {"Atlantic/Stanley", " FKST FKT "},
    {"Australia/Lord_Howe", " LHDT "},
    {"Europe/Moscow", " MSK "},
    {"Europe/Volgograd", " VOLT "},
    {"Indian/Chagos", " IOT "},
    {"Pacific/Rarotonga", " CKT "},
    {"Pacific/Easter", " EASST EAST "},
    {"Pacific/Kosrae", " KOST "},
    {"Pacific/Kiritimati", " LINT "},
    {"Pacific/Niue", " NUT "},
    {"Pacific/Fakaofo", " TKT "},
};

constexpr int64_t kYear10000 = days_from_civil({10'000, 1, 1}) * 86'400;

// The offset that a zone has under a name: at the last change to it, else at the next one, else the one in
// force.
int32_t find_offset(const TimeZone& zone, std::string_view name, const DayAndTime& local) {
  const int32_t in_force = offset_of_local(zone, local);
  const int64_t instant = local.day * 86'400 + local.micros / kMicrosPerSecond - in_force;
  const auto has_name = [&](int64_t change) {
    return equals_ignore_case(zone.period_at(change).abbreviation, name);
  };
  for (auto change = zone.previous_change(instant + 1); change; change = zone.previous_change(*change))
    if (has_name(*change)) return zone.offset_at(*change);
  for (auto change = zone.next_change(instant); change && *change < kYear10000;
       change = zone.next_change(*change))
    if (has_name(*change)) return zone.offset_at(*change);
  return in_force;
}

}  // namespace

std::optional<int32_t> find_abbreviated_offset(std::string_view name, const DayAndTime& local) {
  const std::string word = ' ' + ascii_upper(name) + ' ';
  const auto has_word = [&](std::string_view names) { return names.find(word) != std::string_view::npos; };
  for (const auto& [minutes, names] : kFixedOffsets)
    if (has_word(names)) return minutes * 60;
  for (const auto& [zone_name, names] : kChangingOffsets) {
    if (!has_word(names)) continue;
    const auto zone = TimeZone::named(zone_name);
    if (!zone) return std::nullopt;
    return find_offset(*zone, name, local);
  }
  return std::nullopt;
}

}  // namespace vorlane
