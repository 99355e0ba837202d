// What the sensor is to measure, and what its module's factory knows. Everything is written once:
// later requests write what has changed.

#include "camera/common/SysUtil.h"
#include "camera/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// After a commit TBCBSY is polled until it reads 0. TBCERR then tells the sensor's objections and
// is reset by writing 0 to it.
constexpr imx::Field bank_command{0x01FC, 4}, TBCBSY{0x01E4}, TBCERR{0x01E6};
constexpr unsigned bank_window = 0x0300;
// The top byte of a bank command is the operation, the rest are its arguments. Selecting bank 2
// with context 1 gives 0x01020001; a shift by x = 2 and y = 3 gives 0x03020003.
enum : std::uint32_t { select_bank = 0x01000000, commit = 0x02000000, shift_spots = 0x03000000 };
// The bit just above the 16-bit checksum. A commit with no check and a checksum of 0 is therefore
// 0x02010000.
constexpr std::uint32_t unchecked = 0x10000;
// One more than the highest bank number, used for the context that has the bank's own number.
// BankConfigSet puts that number in its place.
constexpr std::uint8_t own_context = 4;

// Context in bits 0 to 2, bank in bits 16 to 18. The mask drops higher bits, so a bank number that
// is too large cannot reach the operation in the top byte.
std::uint32_t selector(const sCIspTofBankCommandParams& it) {
    return (it.context | it.bank << 16) & 0x70007;
}

// Records are compared and sent as they lie in memory, so the order of their members is the order
// of the registers. The span is a view only: the record has to outlive it.
template <typename Record>
std::span<const std::uint8_t> bytes_of(const Record& record) {
    return {reinterpret_cast<const std::uint8_t*>(&record), sizeof(record)};
}

} // namespace

CImageSensorIMX590::Written CImageSensorIMX590::written_;

// Only `global` needs a filling here: the banks are guarded by `configured` and the monitor by
// `monitored`.
CImageSensorIMX590::Written::Written() { std::ranges::fill(global, 0xFF); }

// --- banks ---------------------------------------------------------------------------------------

int CImageSensorIMX590::SpotsValidate(const sCIspTofBankSpCfg& spCfg) const {
    using tof::SpotFault;
    // Without a fault the spots may be written. Otherwise the log tells the place and the result
    // is 1, on which BankConfigSet refuses the request before it has touched the bus.
    const auto fault = tof::check(spCfg);
    if (!fault) return 0;
    // Spots are numbered row by row: with 4 columns, spot 9 lies in row 2, column 1.
    const unsigned i = fault->spot, row = i / spCfg.columns, column = i % spCfg.columns;
    const auto tell = [&](const char* what) {
        PELLUM_ERROR(debugLevel_, "Error in %s for SP: %u (row: %u, col: %u)\n", what, i, row,
                     column);
    };
    const auto tell_range = [&](const char* name, unsigned value, unsigned index,
                                tof::Range range) {
        PELLUM_ERROR(debugLevel_, "%s:%u, spXAddressRanges[%u]={%u, %u}\n", name, value, index,
                     range.from, range.to);
    };
    // `step` leads to the other spot of the pair: 2 further along the row for the horizontal
    // spacing, one whole row of `columns` for the vertical one.
    const auto tell_pair = [&](const char* name, const std::uint8_t* places, unsigned step) {
        PELLUM_ERROR(debugLevel_, "spCfg->%s[%u] = %u, spCfg->%s[%u] = %u\n", name, i, places[i],
                     name, i + step, places[i + step]);
    };
    switch (fault->kind) {
    case SpotFault::x_range:
        tell("SPX address range");
        tell_range("spx", spCfg.spx[i], column, tof::x_range(column));
        break;
    case SpotFault::y_range:
        tell("SPY address range");
        tell_range("spy", spCfg.spy[i], row, tof::y_range(row));
        break;
    case SpotFault::x_spacing:
        tell("horizontal spot spacing");
        tell_pair("spx", spCfg.spx, 2);
        break;
    case SpotFault::y_spacing:
        tell("vertical spot spacing");
        tell_pair("spy", spCfg.spy, spCfg.columns);
        break;
    // Here the index counts reference spots and not places in the grid, so row and column would
    // say nothing.
    case SpotFault::reference:
        PELLUM_ERROR(debugLevel_, "Error in SPX address range for REF SP: %u, spx = %u\n", i,
                     spCfg.refSpx[i]);
        break;
    }
    return 1;
}

/// In runs of words that differ, and the last bytes one by one.
int CImageSensorIMX590::WriteBankCached(std::span<const std::uint8_t> record, unsigned bank,
                                        bool* changed) {
    // A run has at most 56 bytes. A record of 70 bytes that differs everywhere goes out as 56
    // bytes to 0x0300, 12 to 0x0338 and the last 2 to 0x0344.
    constexpr std::size_t word = 4, longest = 14 * word;
    // The record must not be longer than this array, since all comparisons and copies below use
    // the record's size.
    std::uint8_t* const cache = written_.bank[bank].registers;
    const std::size_t words_end = record.size() / word * word;
    const auto differs = [&](std::size_t at, std::size_t size) {
        return std::memcmp(&record[at], cache + at, size) != 0;
    };
    for (std::size_t at = 0; at < record.size();) {
        const std::size_t unit = at < words_end ? word : 1;
        std::size_t size = 0;
        // A run ends at the first unit that is unchanged, at the longest size, or at words_end, so
        // that words and the odd bytes after them never share a write.
        while (at + size < (unit == word ? words_end : record.size()) && size < longest &&
               differs(at + size, unit))
            size += unit;
        // The unit at `at` is unchanged. The step has to be made here, or the loop would stay at
        // this place.
        if (size == 0) {
            at += unit;
            continue;
        }
        const auto reg = static_cast<unsigned>(bank_window + at);
        if (const int failure = WriteBytes(reg, record.subspan(at, size))) {
            PELLUM_ERROR(debugLevel_, "Error writing to 0x%x\n", reg);
            return failure;
        }
        // Noted run by run and only after its write, so the shadow never claims bytes that were
        // not sent.
        std::ranges::copy(record.subspan(at, size), cache + at);
        *changed = true;
        at += size;
    }
    return 0;
}

/// The sensor takes over what was written, once it agrees.
int CImageSensorIMX590::BankCommit(std::uint16_t checksum, bool checked, bool asks,
                                   std::uint8_t* error) {
    // Bounds the wait, so that a sensor that stays busy cannot hold the caller forever.
    constexpr int polls = 1000;
    *error = 0;
    if (const int failure = Send({bank_command(commit | checksum | (checked ? 0 : unchecked))}))
        return failure;
    // Starts as busy so that the register is read at least once.
    std::optional<std::uint32_t> busy = 1;
    for (int i = 0; i < polls && busy.value_or(0) != 0; ++i)
        busy = TryRead(TBCBSY);
    if (!busy) PELLUM_ERROR(debugLevel_, "Error reading from TBCBSY (0x%x)\n", TBCBSY.address);
    if (busy.value_or(0) != 0) return SMB_FAILED;
    // Such a caller gets an `error` of 0 whatever the sensor found and has only the return value
    // to go by.
    if (!asks) return 0;
    const auto answer = TryRead(TBCERR);
    if (!answer) {
        PELLUM_ERROR(debugLevel_, "Error reading from TBCERR (0x%x)\n", TBCERR.address);
        return SMB_FAILED;
    }
    *error = static_cast<std::uint8_t>(*answer);
    // The objection is reset once it has been read, or the next commit could find it there and be
    // taken for a bad one.
    if (*error != 0) Send({TBCERR(0)});
    return 0;
}

// All refusals that need no answer from the sensor come before the first write. After that the
// order counts: the four banks share the registers from 0x0300, so the bank has to be selected
// before its bytes are sent, and they have to be there before the commit.
int CImageSensorIMX590::BankConfigSet(const sCIspTofBankCommandParams& params, bool* changed,
                                      std::span<const std::uint8_t> record,
                                      const sCIspTofBankSpCfg& spots, std::uint32_t period) {
    *changed = false;
    if (params.bank >= banks || SpotsValidate(spots) != 0 ||
        !VbdMonitorFits(period, written_.frequency))
        return 1;
    const bool checked = params.checksumCheck != 0;
    Written::Bank& bank = written_.bank[params.bank];
    // Makes each byte of the shadow differ from the record, for instance 0xED against 0x12, so
    // that WriteBankCached sends all of it. Clearing the shadow would not do: words of 0 in the
    // record would then pass for written.
    if (!bank.configured)
        std::ranges::transform(record, bank.registers,
                               [](std::uint8_t byte) { return static_cast<std::uint8_t>(~byte); });
    // Until the sensor has agreed, nobody knows what the bank has.
    bank.configured = false;

    // Works on a copy, as the parameters belong to the caller. Bank 2 with context 4 becomes
    // context 2, and the command 0x01020002.
    sCIspTofBankCommandParams place = params;
    if (place.context == own_context) place.context = place.bank;
    if (const int failure = Send({bank_command(select_bank | selector(place))})) return failure;
    if (const int failure = WriteBankCached(record, params.bank, changed)) return failure;
    // A failure here or below returns with `configured` still false, so the next request sends the
    // whole record again, whatever the shadow holds.
    if (const int failure = VbdMonitorSet(period, written_.frequency)) return failure;
    std::uint8_t error;
    // The checksum is over the whole record and not just the bytes sent now, because the bank also
    // keeps bytes from earlier requests. Without a check it is 0 and the sensor is not asked for
    // objections.
    const int failure = BankCommit(checked ? tof::checksum(record) : 0, checked, checked, &error);
    // An objection of the sensor gives 1 as well, but by now bytes may have been sent and
    // `changed` may be true.
    if (failure != 0 || error != 0) {
        PELLUM_ERROR(debugLevel_, "Checksum verification failed\n");
        return failure != 0 ? failure : 1;
    }
    bank.configured = true;
    return 0;
}

int CImageSensorIMX590::TofBankConfigSet(const sCIspTofBankCommandParams* params, bool* changed,
                                         const sCIspTofBankConfig* config) {
    // Nvm serves here only as a reader of numbers in bytes. The period has its highest byte first:
    // 00 01 86 A0 is 100000.
    const imx::Nvm period(config->vbdPeriod);
    return BankConfigSet(*params, changed, bytes_of(*config), config->spots,
                         static_cast<std::uint32_t>(period.big(0, 4)));
}

int CImageSensorIMX590::TofBankConfigSet(const sCIspTofBankCommandParams* params, bool* changed,
                                         const sCIspTofBankConfigES1* config) {
    // A period of 0 makes VbdMonitorFits and VbdMonitorSet use the one noted before.
    return BankConfigSet(*params, changed, bytes_of(*config), config->spots, 0);
}

// Changes a bank in place, without a new record: the sensor moves its spots itself, and the shadow
// is then brought to the same state.
int CImageSensorIMX590::TofBankXyShiftSet(const sCIspTofBankCommandParams* params, bool* changed,
                                          const sCIspTofBankXyShiftParams* shift,
                                          const unsigned char* ref, unsigned int frameWord,
                                          unsigned int flags) {
    // `keep` does not fit in 16 bits, so it cannot be mistaken for a real frame word.
    constexpr unsigned width = 140, keep = 0x10000;
    // A shift by 0 in both directions counts as none, and no shift command is sent for it.
    const bool shifts = (flags & 1) != 0 && (shift->x | shift->y) != 0, refers = (flags & 2) != 0;
    *changed = false;
    if (params->bank >= banks) return 1;
    // `ref` is looked at only if its flag is set. Columns run from 0 to 139.
    if (refers && (ref[0] >= width || ref[1] >= width)) {
        PELLUM_ERROR(debugLevel_, "Error in SPX address range for REF SP: (0: %u, 1: %u)\n", ref[0],
                     ref[1]);
        return 1;
    }
    Written::Bank& bank = written_.bank[params->bank];
    // Each of the following steps is taken only if those before it succeeded, and one check after
    // them serves for all.
    int result = Send({bank_command(select_bank | selector(*params))});
    if (result == 0 && shifts)
        result = Send({bank_command(shift_spots | shift->x << 16 | shift->y)});
    if (result == 0 && frameWord != keep) result = Send({imx::word(bank_window, frameWord)});
    if (result == 0 && refers) result = Send({{0x04B2, ref[0]}, {0x04B3, ref[1]}});
    // Some of the writes may have arrived, so the shadow no longer tells what the bank has. The
    // next full request has to send everything.
    if (result != 0) {
        bank.configured = false;
        return result;
    }
    *changed = shifts || frameWord != keep || refers;

    // The sensor says whether all spots still lie in its array.
    std::uint8_t error;
    // The checksum comes from the caller here, as no full record is at hand. The sensor is asked
    // for objections even if the checksum is not checked.
    result = BankCommit(params->checksum, params->checksumCheck != 0, true, &error);
    if (result == 0) result = error != 0;
    if (result != 0) {
        bank.configured = false;
        PELLUM_ERROR(debugLevel_, "Invalid super pixel coordinates (rc=%u)\n", result);
        return result;
    }
    // The shadow has to follow the sensor. If a spot at x = 20 was moved by 2, the shadow must say
    // 22; otherwise a later record that wants 20 again would look unchanged and not be written.
    sCIspTofBankConfig known;
    std::memcpy(&known, bank.registers, sizeof(known));
    if (frameWord != keep) {
        // High byte first: 0x1234 is kept as 0x12, 0x34.
        known.frame[0] = static_cast<std::uint8_t>(frameWord >> 8);
        known.frame[1] = static_cast<std::uint8_t>(frameWord);
    }
    for (unsigned i = 0; shifts && i < known.spots.spots; ++i) {
        known.spots.spx[i] = static_cast<std::uint8_t>(known.spots.spx[i] + shift->x);
        known.spots.spy[i] = static_cast<std::uint8_t>(known.spots.spy[i] + shift->y);
    }
    if (refers) std::copy_n(ref, 2, known.spots.refSpx);
    std::memcpy(bank.registers, &known, sizeof(known));
    return 0;
}

// --- for all banks -------------------------------------------------------------------------------

/// The first byte is the last entry's index. The sensor keeps four bytes for an entry.
int CImageSensorIMX590::TableSet(std::span<const std::uint8_t> table, std::size_t entrySize,
                                 unsigned last, unsigned entries, std::uint8_t* before,
                                 bool* changed) {
    // Compares the whole table, so a change in an entry beyond the last one in use also leads to a
    // write.
    if (std::ranges::equal(table, std::span(before, table.size()))) return 0;
    before[0] = 0xFF; // until the sensor has all of it
    int failure = Send({{last, table[0]}});
    // With entries of 3 bytes and a last index of 2, bytes 1 to 3, 4 to 6 and 7 to 9 go to
    // `entries`, `entries` + 4 and `entries` + 8. The callers have checked the index against the
    // table's size, which keeps subspan within bounds.
    for (unsigned i = 0; i <= table[0] && failure == 0; ++i)
        failure = WriteBytes(entries + 4 * i, table.subspan(1 + i * entrySize, entrySize));
    if (failure != 0) return failure;
    std::ranges::copy(table, before);
    *changed = true;
    return 0;
}

// Checks both tables before the first write, so that a result of 1 leaves sensor and shadow
// untouched. Then come the modulation with its monitor, the dithering and the single registers,
// each only if its bit is in `mask`.
int CImageSensorIMX590::TofGlobalConfigSet(const sCIspTofGlobalConfig* config, bool* changed,
                                           unsigned int mask) {
    enum : unsigned { modulation = 0x20, dithering = 0x40 };
    struct Place {
        unsigned field;
        std::uint8_t at; ///< in the record's registers
        imx::Field reg;
    };
    // One bit may stand for several registers: 0x4000 covers the nine bytes at 10 to 18. The entry
    // at 0 is two bytes wide, so there is none at 1.
    static constexpr Place places[] = {
        {0x10, 2, {0x01F6}},    {0x08, 0, {0x01F4, 2}}, {0x80, 3, {0x0177}},
        {0x100, 4, {0x0176}},   {0x200, 5, {0x01E0}},   {0x400, 6, {0x0079}},
        {0x800, 7, {0x0078}},   {0x1000, 8, {0x01F1}},  {0x2000, 9, {0x007F}},
        {0x4000, 10, {0x0068}}, {0x4000, 11, {0x0069}}, {0x4000, 12, {0x006A}},
        {0x4000, 13, {0x006B}}, {0x4000, 14, {0x006C}}, {0x4000, 15, {0x006D}},
        {0x4000, 16, {0x485F}}, {0x4000, 17, {0x0128}}, {0x4000, 18, {0x0129}}};
    *changed = false;
    // The monitor's timing is worked out for the slowest entry of the table.
    const std::uint8_t frequency = tof::lowest_frequency(config->modulation);
    if ((mask & modulation) != 0) {
        if (config->modulation.last > config->modulation.most ||
            !VbdMonitorFits(written_.period, frequency))
            return 1;
    }
    if ((mask & dithering) != 0 && config->dithering.last > config->dithering.most) return 1;

    if ((mask & modulation) != 0) {
        if (const int failure =
                TableSet(bytes_of(config->modulation), 4, 0x012F, 0x0130, written_.global, changed))
            return failure;
        // Called even if the table was unchanged, so that a monitor write that failed last time is
        // tried again.
        if (const int failure = VbdMonitorSet(written_.period, frequency)) return failure;
    }
    if ((mask & dithering) != 0)
        if (const int failure =
                TableSet(bytes_of(config->dithering), 4, 0x017B, 0x017C,
                         written_.global + offsetof(sCIspTofGlobalConfig, dithering), changed))
            return failure;
    std::uint8_t* const before = written_.global + offsetof(sCIspTofGlobalConfig, registers);
    for (const Place& it : places) {
        const std::uint8_t* const now = config->registers + it.at;
        if ((mask & it.field) == 0 || std::equal(now, now + it.reg.size, before + it.at)) continue;
        // The record has the low byte first: 0x34, 0x12 is sent as 0x1234.
        const unsigned value = it.reg.size == 2 ? now[1] << 8 | now[0] : now[0];
        if (const int failure = Send({it.reg(value)})) return failure;
        // Noted one by one: if a later register fails, the next request goes on with those that
        // are still missing.
        std::copy_n(now, it.reg.size, before + it.at);
        *changed = true;
    }
    return 0;
}

/// The same memory tells what an ES1 has got.
int CImageSensorIMX590::TofGlobalConfigSet(const sCIspTofGlobalConfigES1* config, bool* changed,
                                           unsigned int mask) {
    constexpr unsigned all = 0xFFFFFFFF, modulation = 0x20;
    using Record = sCIspTofGlobalConfigES1;
    *changed = false;
    // Offsets are those of the ES1 record, and both helpers must be given the same one for a
    // field.
    const auto unchanged = [&](std::size_t at, std::span<const std::uint8_t> now) {
        return std::ranges::equal(now, std::span(written_.global + at, now.size()));
    };
    const auto note = [&](std::size_t at, std::span<const std::uint8_t> now) {
        std::ranges::copy(now, written_.global + at);
        *changed = true;
    };
    if ((mask & modulation) != 0 && config->modulation.last > config->modulation.most) return 1;
    const std::span<const std::uint8_t> spec = config->spec.bytes;
    // This part has no bit of its own and is written only if everything is asked for. Bytes 0 and
    // 4 are compared but not sent. It is noted after its last write, so a failure in between
    // repeats all of it.
    if (mask == all && !unchanged(0, spec)) {
        int failure = WriteBytes(0x01C1, spec.subspan(1, 3));
        if (failure == 0) failure = WriteBytes(0x01C5, spec.subspan(5, 3));
        if (failure == 0) failure = Send({{0x01C9, spec[8]}, {0x01CA, spec[9]}});
        if (failure != 0) return failure;
        note(0, spec);
    }
    if ((mask & modulation) != 0)
        if (const int failure = TableSet(bytes_of(config->modulation), 3, 0x012F, 0x0131,
                                         written_.global + offsetof(Record, modulation), changed))
            return failure;
    if ((mask & 0x10) != 0 && !unchanged(offsetof(Record, last), {&config->last, 1})) {
        if (const int failure = Send({{0x40CE, config->last}})) return failure;
        note(offsetof(Record, last), {&config->last, 1});
    }
    // Low byte first, and the same register 0x01F4 that the later record reaches through its table
    // of places.
    if ((mask & 0x08) != 0 && !unchanged(offsetof(Record, value), config->value)) {
        const unsigned value = config->value[1] << 8 | config->value[0];
        if (const int failure = Send({imx::word(0x01F4, value)})) return failure;
        note(offsetof(Record, value), config->value);
    }
    return 0;
}

/// Without a period or a frequency there is nothing to fit yet.
bool CImageSensorIMX590::VbdMonitorFits(std::uint32_t period, std::uint8_t frequency) const {
    // Both callers pass only what is new to them: a bank request the period, a global request the
    // frequency. The other half is what was noted before.
    if (period == 0) period = written_.period;
    return period == 0 || frequency == 0 || tof::monitor_timing(period, frequency);
}

// Works out the monitor's registers from period and frequency and notes both. If the period is
// still 0, or there is no timing for the pair, nothing is sent and the values are just kept for
// the request that brings the missing half.
int CImageSensorIMX590::VbdMonitorSet(std::uint32_t period, std::uint8_t frequency) {
    if (period == 0) period = written_.period;
    // Without `monitored` a pair whose write had failed could pass for done.
    if (written_.monitored && period == written_.period && frequency == written_.frequency)
        return 0;
    // Cleared before the write and set again at the end, so a failure in between makes the next
    // call write all four registers.
    written_.monitored = false;
    if (const auto it = tof::monitor_timing(period, frequency); period != 0 && it) {
        if (it->room < it->least_room)
            PELLUM_ERROR(debugLevel_, "Out of bounds while calculating VBDRCHG_PRI: %f < %f\n",
                         it->room, it->least_room);
        if (const int failure = Send({{0x011C, it->settle, 4},
                                      {0x0038, it->idle, 4},
                                      {0x0030, it->end, 4},
                                      {0x4408, it->recharge, 4}}))
            return failure;
    }
    written_.period = period;
    written_.frequency = frequency;
    written_.monitored = true;
    return 0;
}

// Noted only after a successful write, so a failed request can simply be repeated.
int CImageSensorIMX590::TofTbcSeqSet(const sCIspTofTransmitterBankContext* context) {
    if (std::ranges::equal(context->bytes, written_.context.bytes)) return 0;
    if (const int failure = WriteBytes(0x01CC, context->bytes)) return failure;
    written_.context = *context;
    return 0;
}

// Not in the shadow: both bytes are sent at every call. ES1 has them at 0x01D1 and 0x01D2, later
// sensors at 0x01C8 and 0x01C9.
int CImageSensorIMX590::TofTbcConfigSet(unsigned char a, unsigned char b) {
    const unsigned first = IsES1() ? 0x01D1 : 0x01C8;
    return Send({{first, a}, {first + 1, b}});
}

// --- safety --------------------------------------------------------------------------------------

int CImageSensorIMX590::TofEnableI2CCutoffDetection() { return Send({{0xD2A2, 1}}); }

// Gives 0 if no cutoff was seen, 4 if there was one, and SMB_FAILED if the register could not be
// read.
int CImageSensorIMX590::TofI2CCutoffDetectionVerify() {
    constexpr imx::Field TIMEOUT_I2C_CUTOFF{0xD2A0};
    constexpr int cut_off = 4;
    Send({{0xD2A3, 1}});
    const auto seen = TryRead(TIMEOUT_I2C_CUTOFF);
    if (!seen) {
        PELLUM_ERROR(debugLevel_, "Error reading from TIMEOUT_I2C_CUTOFF (0x%x)\n",
                     TIMEOUT_I2C_CUTOFF.address);
        return SMB_FAILED;
    }
    if (*seen == 0) return 0;
    PELLUM_ERROR(debugLevel_, "TIMEOUT_I2C_CUTOFF == 1\n");
    // Reset after it has been reported, so that the next call does not tell of the same cutoff
    // again.
    Send({TIMEOUT_I2C_CUTOFF(0)});
    return cut_off;
}

void CImageSensorIMX590::TofPauseStreaming(bool pause) {
    constexpr imx::Write long_pause = imx::pause(200);
    // Register 0x4004 has opposite senses: on an ES1 it is 1 while paused, on later sensors 1
    // while running.
    if (IsES1()) {
        Send({{0x4004, pause}});
        if (pause) Send({long_pause});
    } else if (pause) {
        Send({{0x0022, 1}, {0x4004, 0}, {0x5EC3, 0}, long_pause});
    } else {
        // Takes back the steps of the pause in reverse order.
        Send({{0x5EC3, 1}, {0x4004, 1}, {0x0022, 0}, imx::pause(1)});
        // In this mode no frame comes from outside, so the first one after the pause has to be
        // triggered here.
        if (syncMode_ == MULTI_SYNC_REGTRIG) TriggerManualSync();
    }
}

// --- the module ----------------------------------------------------------------------------------

bool CImageSensorIMX590::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    // True also if there is nothing to read: the range is not in the sensor, or all of the memory
    // has been loaded already.
    if (!NvmIsInSensor(offset, size) || nvmLoadedWhole_) return true;
    std::uint32_t argument = 0;
    CEnvironment::instance->BootArg(0, &argument);
    Send({{0x3300, (argument & 3) != 0 ? 0x29 : 0x21}});
    const bool read = NvmRead(offset, size, Paging::with_handshake);
    // Only a successful read of the full size counts; after a partial one, later calls go to the
    // sensor again.
    nvmLoadedWhole_ = read && size == nvmDataSize_;
    return read;
}

void CImageSensorIMX590::ModuleInfoGet() {
    // A device of its own on the sensor's bus, read with a two-byte address whose high byte is 0
    // here. Only its first 256 bytes can be reached this way.
    constexpr std::uint16_t eeprom = 0x51;
    const auto read = [&](unsigned char at, std::span<std::uint8_t> to) {
        const unsigned char place[] = {0, at};
        return Bus()->Read(eeprom, place, sizeof(place), to.data(), to.size(),
                           CIOController::defaultTimeout) == SMB_OK;
    };
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.LEDIdValid = info.LEDId = 1;
    info.SensorRevision = revision_;
    std::uint8_t serial[11], build[2];
    // Set first, so that a failed read leaves an empty serial number and not an old one.
    info.SerialNumberString[0] = 0;
    if (read(0x13, serial)) {
        if (serial[0] == '#') serial[0] = '$';
        Base34SNString(serial, info.SerialNumberString, sizeof(info.SerialNumberString));
        CLogger::Print("%s %zu\n", info.SerialNumberString, std::strlen(info.SerialNumberString));
    }
    // High byte first. If the read fails, CameraBuild keeps its value.
    if (read(0x04, build)) info.CameraBuild = static_cast<std::uint16_t>(build[0] << 8 | build[1]);
    if (tofNvm_) TofSetExternalNVM(nvmData_);
}

/// An image of the host's has this size at least.
int CImageSensorIMX590::TofSetExternalNVM(void* image) {
    // Just enough for the last value that is read from it: two bytes at 15357, which end at 15358.
    constexpr std::size_t whole = 15'359;
    auto* const bytes = static_cast<const std::uint8_t*>(image);
    // The pointer alone tells the size: nothing for null, the loaded size for the driver's own
    // buffer, otherwise the full image. A host's buffer that is shorter must not be passed.
    const std::size_t size = bytes == nullptr ? 0 : bytes == nvmData_ ? nvmDataSize_ : whole;
    tofNvm_ = imx::Nvm({bytes, size});
    // Null takes the image away, which is no failure.
    if (bytes == nullptr) return 0;
    const imx::Nvm& nvm = tofNvm_;
    if (IsES1())
        CLogger::Print("IMX590ES1 C%02X%02X EEPROM=%02X\n", nvm[4], nvm[5], nvm[0]);
    else
        CLogger::Print("IMX590ES2 C%02X%02X EEPROM=%02X Proj=%02X,%02X,%02X "
                       "Ven=%02X,%02X,%02X,%02X,%02X,%02X CAL=%02X,%02X,%02X,%02X,%02X,%02X\n",
                       nvm[4], nvm[5], nvm[0], nvm[1], nvm[2], nvm[3], nvm[8], nvm[9], nvm[7],
                       nvm[11], nvm[12], nvm[13], nvm[2698], nvm[2699], nvm[2700], nvm[2701],
                       nvm[2727], nvm[2728]);
    return 0;
}

// Starts from zeros and a scale of 1, then fills in what the revision and the version in the low 4
// bits of byte 0 allow. It returns 0 on all paths; values that had to be replaced show only in the
// log.
int CImageSensorIMX590::TofCalDataGet(sTofCalData* cal) {
    constexpr std::uint8_t with_polynomial = 8, good_coefficients = 20;
    constexpr std::uint16_t usual_vset = 512, usual_die = 0x3B00;
    const imx::Nvm& nvm = tofNvm_;
    // Takes four bytes, lowest first, as the bits of a float: 00 00 98 41 is 0x41980000, which is
    // 19.0.
    const auto real = [&](std::size_t at) {
        return std::bit_cast<float>(static_cast<std::uint32_t>(nvm.little(at, 4)));
    };
    *cal = {};
    cal->scale = 1;
    cal->version = nvm[0] & 0x0F;
    // Such a module has no polynomial: p0 to p2 stay 0 and the host gets the usual vset and die.
    if (IsES1() && cal->version < with_polynomial) {
        CLogger::Print("VBD NVM version: %d\n", cal->version);
        CLogger::Print("VBD-VSET value from NVM: %u\n", nvm.be16(15357));
        CLogger::Print("VBD-VSET: Illegal value or NVM not programmed, using default: %u\n",
                       usual_vset);
        CLogger::Print("VBD-DIE value from NVM: 0x%x\n", nvm.be16(2680));
        CLogger::Print("VBD-DIE: NVM not programmed, using default: 0x%x\n", usual_die);
        cal->vset = usual_vset;
        cal->die = usual_die;
        return 0;
    }
    cal->p0 = real(2686);
    cal->p1 = real(2690);
    cal->p2 = real(2694);
    if (!IsES1()) {
        CLogger::Print("VBD coefficient version: %d\n", nvm[2698]);
        // The offset is added before the range check below, which therefore sees the corrected
        // value: 16.5 becomes 17.1 and is kept.
        if (nvm[2698] <= good_coefficients) {
            CLogger::Print("Bad VBD coefficient version! Applying 0.6v offset...\n");
            cal->p0 += 0.6f;
        }
        if (nvm[8] == '4') cal->scale = 1.25f;
        if (cal->version < with_polynomial) return 0;
    }
    CLogger::Print("VBD coefficient values from NVM: p0=%f, p1=%f, p2=%f\n", cal->p0, cal->p1,
                   cal->p2);
    // Asks whether the value is inside, not whether it is outside, because comparisons with NaN
    // are false. Four bytes of 0xFF make a NaN, which is thus replaced by the usual value.
    const auto keep_within = [](float& value, float from, float to, float usual, int number) {
        if (value >= from && value <= to) return;
        value = usual;
        CLogger::Print("vbd_coeff_p%d: NVM not programmed, using default: %f\n", number, usual);
    };
    keep_within(cal->p0, 17, 23, 19, 0);
    keep_within(cal->p1, 0.005f, 0.1f, 0.025f, 1);
    // The range is the single value 0, so p2 leaves here as 0 whatever the memory says.
    keep_within(cal->p2, 0, 0, 0, 2);
    return 0;
}
