// Each lane's equaliser: a linear one with two settings, and decision feedback with three fixed
// taps or in one of the hardware's adaptive variants, the VM modes.

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/LPDP/link_registers.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>

namespace {

// Gray code, in which neighbouring values differ in one bit: 10 becomes 15, and 12 becomes 10. A
// value above the mask is neither refused nor clamped: with mask 15, 16 gives 8, the code of 15.
constexpr std::uint32_t gray(std::uint32_t value, std::uint32_t mask) {
    return (value ^ value >> 1) & mask;
}

// The first code takes bits 0 to 3 and the second bits 13 to 16; the bit right above each, 4 and
// 17, marks it as fixed.
constexpr std::uint32_t linear_codes = 0x1E00F, linear_is_fixed = 0x20010;
// These are finished codes and don't go through gray(); they equal gray(12) and gray(14).
constexpr std::uint32_t fallback_codes = 10 | 9 << 13;
constexpr std::uint32_t taps_field = 0xFCFCFC, taps_are_fixed = 0x808080;

// Adaptation words, by the stages that adapt.
constexpr std::uint32_t vm1_cva_dfe = 0x21, vm2_pca_dfe = 0x24, vm3_dfe = 0x02,
                        vm5_pca_dfe_cva = 0x124, vm7_cha_dfe = 0x23;

/// 0: the mode is invalid, or sets the codes only.
constexpr std::uint32_t adaptation_word(std::uint32_t vmMode) {
    // Indexed by VM mode. Modes 4 and 6 and those above 7 are invalid and give 0, as does mode 0,
    // so callers that accept mode 0 must test for it themselves.
    constexpr std::uint32_t words[] = {0, vm1_cva_dfe,     vm2_pca_dfe, vm3_dfe,
                                       0, vm5_pca_dfe_cva, 0,           vm7_cha_dfe};
    return vmMode < std::size(words) ? words[vmMode] : 0;
}

// Several registers come up more than once, with masks that don't overlap, so a later row keeps
// what an earlier one set. The first row ends a bypass, which is why PHYCheckEqualizationBypass()
// has to come after the power-up that applies this table.
constexpr lpdp::Field adaptation_settings[] = {
    lpdp::clear_bits(lpdp::lane::mode, lpdp::lane::equaliser_bypass),
    {0x41C, 0x3F << 18, 0x10 << 18},
    {0x610, 0xF, 9},
    {0x600, 0xF, 12},
    {0x604, 0xF, 11},
    {0x608, 0xF, 9},
    {0x60C, 0xF, 9},
    lpdp::set_bits(0x610, 0xC000),
    lpdp::set_bits(0x648, 0x400),
    lpdp::set_bits(0x614, 0x3F3F),
    {0x678, 0xFFF, 120},
    {0x688, 0x11, 0x01},
    {0x684, ~0u, 500},
    {0x68C, ~0u, 300},
    lpdp::clear_bits(0x680, 0xC000),
    lpdp::set_bits(0x628, 0x1F00),
    lpdp::set_bits(0x624, 0x7FFF),
    lpdp::set_bits(0x600, 0x18000),
    lpdp::set_bits(0x648, 0x300),
    {0x62C, 0x7FF, 50},
    {0x618, 0xFF, 15},
    {0x61C, 0xE, 0b010 << 1},
    {0x680, 0x3DFF, 0x7D},
    lpdp::set_bits(0x648, 0xFF),
    {0x674, 0xFFF, 120},
    lpdp::set_bits(0x69C, 0xFFFF),
    {0x600, 0x187E00, 0x103C00},
};

} // namespace

void CLPDPFISKE::lpdprx_lane_eq_common_settings(int lane) {
    apply(lpdp::phy(lane), adaptation_settings);
}

// PowerUp() calls this while the lanes are held. It returns nothing, so a bad mode is logged and
// the training goes on: an invalid VM mode leaves the registers untouched, while a mode above
// ADAPTIVE gets the fallback codes.
void CLPDPFISKE::DPRX_PHY_Tunables(Lanes lanes) {
    using namespace lpdp;
    const auto& [mode, first, second, further, vmMode] = equaliser_;
    if (mode == ADAPTIVE && vmMode != 0 && adaptation_word(vmMode) == 0) {
        PELLUM_ERROR(debugLevel_, "Invalid ADAPT DFE VM mode %u\n", vmMode);
        return;
    }
    const bool invalid = mode > ADAPTIVE;
    // With the defaults 10 and 12 this is 15 | 10 << 13 = 0x1400F; mode FIXED adds its two marks,
    // which makes 0x3401F.
    const std::uint32_t codes = invalid ? fallback_codes : gray(first, 15) | gray(second, 15) << 13;
    const std::uint32_t fixed = mode <= FIXED ? linear_is_fixed : 0;
    // Outside ADAPTIVE the feedback stage still adapts, with VM mode 3's word, unless the taps are
    // fixed.
    const std::uint32_t adaptation = mode == ADAPTIVE ? adaptation_word(vmMode) : vm3_dfe;
    for (const int n : lanes) {
        phy(n).change(lane::equaliser, linear_codes | fixed, codes | fixed);
        if (mode == FIXED_WITH_TAPS) {
            // A tap has five bits of code with its fixed mark above: 5 becomes 7, then 0x1C, and
            // 0x9C with the mark in the lowest byte.
            phy(n).change(lane::equaliser_taps, taps_field,
                          gray(further[0], 31) << 2 | gray(further[1], 31) << 10 |
                              gray(further[2], 31) << 18 | taps_are_fixed);
        } else if (adaptation != 0) {
            if (mode != ADAPTIVE) phy(n).set(0x23C, 0x60000000);
            lpdprx_lane_eq_common_settings(n);
            // The word comes last, when the settings it works with are in place.
            phy(n).write(lane::adaptation, adaptation);
        }
    }
    if (invalid) PELLUM_ERROR(debugLevel_, "Invalid LPDP equilization mode  %d\n", mode);
}

void CLPDPFISKE::PHYAdaptiveEqualization(unsigned short mode, unsigned int first,
                                         unsigned int second, unsigned int further1,
                                         unsigned int further2, unsigned int further3,
                                         unsigned short vmMode, unsigned short) {
    // Takes effect at the next power-up. Until a Reset(), adaptive_ keeps LinkTraining() from
    // loading the board's values over these and makes PowerOnOff() read the coefficients before it
    // switches off.
    equaliser_ = {mode, first, second, {further1, further2, further3}, vmMode};
    adaptive_ = true;
}

void CLPDPFISKE::ReadAdaptationEqualizationCoefficients(Lanes lanes) {
    using namespace lpdp;
    for (const int n : lanes) {
        if (laneMarking_) lane_controls.set(lane_control[n].control, lane_marked);
        phy(n).write(lane::adapted_1, 1); // takes a snapshot
        pellum::port::sleep(1);
        phy(n).write(lane::adapted_1, 0);
        const std::uint32_t a = phy(n).read(lane::adapted_1), b = phy(n).read(lane::adapted_2);
        // From a = 0x5A00 the first two sets get 10 and 5. Results are stored by PHY lane number,
        // so those of other channels' lanes stay.
        const std::uint32_t found[] = {a >> 8 & 0xF,  a >> 12 & 0xF, b & 0x3F,
                                       b >> 6 & 0x1F, b >> 11 & 0xF, b >> 15 & 0xF};
        for (std::size_t set = 0; set < coefficients_.size(); ++set)
            coefficients_[set][n] = found[set];
    }
}

void CLPDPFISKE::GetAdaptiveEqualizationCoefficients(unsigned int* set1, unsigned int* set2,
                                                     unsigned int* set3, unsigned int* set4,
                                                     unsigned int* set5, unsigned int* set6) {
    // The six arrays need room for eight values, one for each PHY lane, and none may be null. A
    // lane that was never read gives 0.
    unsigned int* const sets[] = {set1, set2, set3, set4, set5, set6};
    for (std::size_t set = 0; set < coefficients_.size(); ++set)
        std::ranges::copy(coefficients_[set], sets[set]);
}

void CLPDPFISKE::PHYCheckEqualizationBypass(int channel) {
    const sConnectivities* const mapping = CBoardServices::ConnectivitiesGet(channel);
    if (mapping == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: Could not find channel %i mapping\n", __func__, channel);
        return;
    }
    const std::uint32_t mode = equaliser_.mode;
    // VM mode 0 is turned away here, though DPRX_PHY_Tunables() accepts it.
    if (mode == ADAPTIVE && adaptation_word(equaliser_.vmMode) == 0) {
        PELLUM_ERROR(debugLevel_, "%s: Invalid ADAPT DFE VM mode %u\n", __func__,
                     equaliser_.vmMode);
        return;
    }
    if (mode == FIXED_WITH_TAPS || mode > BYPASSED)
        PELLUM_ERROR(debugLevel_, "%s: Invalid LPDP equilization mode  %d\n", __func__, mode);
    for (const int lane : LanesOf(*mapping))
        lpdp::phy(lane).set(lpdp::lane::mode, lpdp::lane::equaliser_bypass);
}

int CLPDPFISKE::ReceiverTuningSet(const unsigned int* values, unsigned int count) {
    constexpr unsigned long expected = 1;
    constexpr unsigned int highest_trim = 15;
    if (values == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Invalid NULL tuning param", NameGet(), __func__);
        return 1;
    }
    if (count < expected) {
        PELLUM_WARNING(debugLevel_,
                       "%s: %s: Not enough tuning values for each PHY RX, expect %lu got %u",
                       NameGet(), __func__, expected, count);
        return 1;
    }
    if (count > expected)
        PELLUM_WARNING(debugLevel_, "%s: %s: Number of tuning values exceed supported max %lu",
                       NameGet(), __func__, expected);
    // A trim from 1 to 15 is accepted. {8, 3} warns about the count, stores 8 and returns 0; {16}
    // returns 1 and the earlier trim stays.
    if (values[0] == 0 || values[0] > highest_trim) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Illegal LPDP iTrim value: 0x%x", NameGet(), __func__,
                     values[0]);
        return 1;
    }
    receiverTrim_ = values[0];
    return 0;
}
