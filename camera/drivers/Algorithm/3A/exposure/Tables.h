#pragma once
// Programmes of exposure: which time and gain an EIT gets, by table.

#include "camera/drivers/Algorithm/3A/exposure/Limits.h"

namespace aaa::exposure {

/// What the tables are for. Those for stills come in pairs or triples, by camera.
enum TableType : s32 {
    table_long = 0, ///< with optical stabilisation
    table_short = 1,
    table_long_tele = 2,
    table_short_tele = 3,
    table_preview = 4,
    table_bracket = 5,
    table_still = 6,
    table_still_tele = 7,
    table_still_front = 8,
    table_correction = 10, ///< of a still's EIT: the gains are factors
    table_correction_tele = 11,
    table_correction_front = 12,
    table_high_rate = 14,
};

enum TableMode : u8 {
    table_mode_built_in = 0, ///< and for preview and brackets: the limit solver runs instead
    table_mode_host = 1,
    table_mode_preview = 2,   ///< the built-in preview table, in use
    table_mode_two_rates = 3, ///< frames are of the nominal length or the longest
};

struct sExposureGainLUTEntry {
    u64 integrationTime; ///< ns
    u32 gain;
    u32 ticks; ///< by the clock at which the table was set
};

struct Table {
    u8 mode = table_mode_built_in;
    u16 count = 0;
    bool keepsNominalRate = false; ///< up to its last entry but one
    sExposureGainLUTEntry entries[EXP_GAIN_LUT_MAX_COUNT] = {};

    std::span<const sExposureGainLUTEntry> Entries() const { return {entries, count}; }
};

/// A built-in table, and that for the short frames of SIFR where it is another.
struct BuiltInTables {
    std::span<const sCAEExpGainEntry> main, second = {};
};
BuiltInTables built_in_tables(s32 type, u8 mode, u64 sensorIndex, bool boardAltTables);

class Tables : public Part {
  public:
    Tables(const CObject& core, bool boardAlt) : Part(core), boardAltTables(boardAlt) {}

    bool Set(u64 sensorIndex, s32 type, std::span<const sCAEExpGainEntry> host, u8 mode,
             u32 pixelClock);
    // The type is below CAE_TABLE_TOT.
    const Table& operator[](s32 type) const { return expGainTables[type]; }
    const Table& ForSifr(s32 type) const;

  private:
    static constexpr bool HasSecond(s32 type) {
        return type == table_preview || type == table_bracket;
    }

    const bool boardAltTables;
    Table expGainTables[CAE_TABLE_TOT];
    Table expGainTableAlt[2]; ///< for preview and brackets
};

struct TimeAndGain {
    u32 exposure;
    u16 gain;
};

/// The table isn't empty. A limit of 0 is none; a frequency of 0 is that of the limits.
TimeAndGain LookUpExposureParamsFromTable(const CObject& core, const Limits& limits,
                                          const Table& table, u64 eit, u64 maxExposure,
                                          u32 minExposure = 0, u32 flickerFreq = 0);

/// The EIT times the factor that a table of corrections has for it. An empty table leaves it.
u64 BracketEITCorrection(u64 eit, const Table& table);

} // namespace aaa::exposure
