/*
 * Finds a lens calibration for a camera channel's module and uses it to turn a lens code into a
 * position. SetSensorModuleInfo stores the module's identifiers and searches the board's built-in
 * sets, or pSetFileList when the board has none. SetLensCalibrationInfo takes sets from commands:
 * it appends them to that list while the channel's module is unknown, and tries them on the
 * channel directly afterwards, so the two calls may come in either order. A match is copied into
 * the channel, where the getters read it under the same mutex that the setters hold.
 */
#include "camera/common/services/CLensService.h"

#include "arch/saturate.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <array>
#include <span>

namespace {

// Fills one entry at compile time. The coefficients are a threshold code, then the offset and
// slope below it, then the offset and slope from it upwards; GetLenPosition reads them in this
// order. Built-in sets share one gravity factor.
constexpr sLensCharacterizationEntry built_in(std::uint32_t lens, std::uint32_t actuator,
                                              std::uint32_t sensor, std::uint8_t integrator,
                                              std::array<float, LENS_COEFFICIENT_TOT> c) {
    sLensCharacterizationEntry entry = {lens, actuator, {}};
    entry.value.sensorID = sensor;
    entry.value.integratorInfo = integrator;
    entry.value.lensCoefficientsValid = 1;
    std::ranges::copy(c, entry.value.lensCoefficients);
    entry.value.gravityFactor = 36.67f;
    return entry;
}

// The search takes the first row that fits, so the order matters as soon as two rows agree in the
// compared bits. Module 0x229 with lens 0x10, actuator 0x20 and integrator 0x20 passes over the
// first two rows and stops at the third.
constexpr sLensCharacterizationEntry imx229_sets[] = {
    built_in(0x20, 0x20, 0x229, 0x10, {48, 2956.4f, 0.1069f, 2919.8f, 0.9021f}),
    built_in(0x10, 0x20, 0x229, 0x10, {52, 2940.8f, 0.2074f, 2903.8f, 0.9461f}),
    built_in(0x10, 0x20, 0x229, 0x20, {48, 2938.9f, 0.101f, 2904.9f, 0.7923f}),
    built_in(0x10, 0x10, 0x229, 0x20, {48, 2950.0f, 0.0596f, 2902.8f, 1.0433f}),
    built_in(0x10, 0x10, 0x229, 0x10, {52, 2947.0f, 0.0689f, 2897.0f, 1.0106f}),
};
constexpr sLensCharacterizationEntry imx237_sets[] = {
    built_in(0x10, 0x10, 0x237, 0x10, {48, 2746.7f, 0.8952f, 2749.6f, 0.9086f}),
    built_in(0x10, 0x20, 0x237, 0x10, {28, 2766.6f, 0.3263f, 2752.2f, 0.9899f}),
    built_in(0x10, 0x20, 0x237, 0x20, {24, 2760.6f, 0.5059f, 2753.1f, 0.9893f}),
    built_in(0x20, 0x20, 0x237, 0x10, {24, 2738.1f, 0.0086f, 2717.1f, 1.0286f}),
    built_in(0x10, 0x10, 0x237, 0x20, {32, 2765.1f, 0.0986f, 2738.4f, 1.0716f}),
};
constexpr sLensCharacterizationEntry later_imx237_sets[] = {
    built_in(0x10, 0x10, 0x237, 0x10, {48, 2746.7f, 0.8952f, 2749.6f, 0.9086f}),
    built_in(0x10, 0x20, 0x237, 0x10, {48, 2757.2f, 0.9139f, 2764.8f, 0.7499f}),
    built_in(0x10, 0x20, 0x237, 0x20, {48, 2748.3f, 1.019f, 2761.1f, 0.7745f}),
    built_in(0x30, 0x20, 0x237, 0x20, {48, 2722.4f, 0.564f, 2709.9f, 0.8161f}),
    built_in(0x30, 0x20, 0x237, 0x10, {48, 2726.3f, 0.5577f, 2715.2f, 0.7924f}),
};
// Given out by GetLenCharacterizationData alone. For a channel without a match,
// GetLensCalibrationInfo reports nothing valid and GetLenPosition fails, rather than falling back
// on this.
constexpr sLensCharacterizationEntry default_set =
    built_in(0, 0, 4, 3, {48, 2742.1f, 0.9846f, 2750.2f, 0.7917f});

/// Empty for the boards whose sets come from the host.
std::span<const sLensCharacterizationEntry> sets_of_board() {
    using enum camera::KnownLenses;
    switch (camera::board_traits().known_lenses) {
    case imx229:
        return imx229_sets;
    case imx237:
        return imx237_sets;
    case later_imx237:
        return later_imx237_sets;
    case none:
        break;
    }
    return {};
}

// The words are fixed-point numbers with 16 fraction bits: a coefficient of 48 travels as 48 *
// 65536 = 3145728.
constexpr double calibration_unit = 65536;

// Only the low 8 bits of integratorInfo survive, as the entry keeps it in a byte. Dividing by a
// double keeps the quotient exact until the final rounding to float.
sLensCharacterizationEntry from_words(const sLensCalibrationWords words) {
    sLensCharacterizationEntry entry = {words.lensId, words.actuatorId, {}};
    entry.value.sensorID = words.sensorID;
    entry.value.integratorInfo = static_cast<std::uint8_t>(words.integratorInfo);
    entry.value.lensCoefficientsValid = 1;
    for (std::size_t i = 0; i < LENS_COEFFICIENT_TOT; ++i)
        entry.value.lensCoefficients[i] =
            static_cast<float>(words.lensCoefficients[i] / calibration_unit);
    entry.value.gravityFactor = static_cast<float>(words.gravityFactor / calibration_unit);
    return entry;
}

// The reverse of from_words. Values beyond a word's range are clamped instead of wrapping: a
// coefficient has a signed word, so it must stay below 32768, while the gravity factor has an
// unsigned one.
sLensCalibrationWords to_words(const sLensCharacterizationEntry& entry) {
    sLensCalibrationWords words = {
        entry.lensId,
        entry.actuatorId,
        entry.value.sensorID,
        entry.value.integratorInfo,
        {},
        arch::saturate<std::uint32_t>(entry.value.gravityFactor * calibration_unit)};
    for (std::size_t i = 0; i < LENS_COEFFICIENT_TOT; ++i)
        words.lensCoefficients[i] =
            arch::saturate<std::int32_t>(entry.value.lensCoefficients[i] * calibration_unit);
    return words;
}

} // namespace

/// `mask` has the bits that count of the parts' identifiers; the sensor's always counts whole.
bool CLensService::Fits(const sLensCharacterizationEntry& entry, const Module& module,
                        std::uint32_t mask) {
    // A wanted value of 0 is a wildcard, and only on the entry's side; a module's 0 gets no such
    // treatment. Otherwise the XOR leaves the differing bits and the mask drops those that don't
    // count: 0x10 against 0x13 differs by 0x03, which fits under mask 0xF0 but not under ~0u.
    const auto agree = [](std::uint32_t wanted, std::uint32_t found, std::uint32_t bits) {
        return wanted == 0 || ((wanted ^ found) & bits) == 0;
    };
    return agree(entry.value.sensorID, module.sensorId, ~0u) &&
           agree(entry.lensId, module.lensId, mask) &&
           agree(entry.value.integratorInfo, module.integratorId, mask) &&
           agree(entry.actuatorId, module.actuatorId, mask);
}

void CLensService::LogMatch(const Module& module) const {
    PELLUM_MESSAGE(debugLevel_,
                   "Matched one here for the sensorId (0x%x) lenID (0x%x) actuatorId (%d) "
                   "integratorId (%d) in item %d\n",
                   module.sensorId, module.lensId, module.actuatorId, module.integratorId,
                   nbrOfSetFileSet);
}

void CLensService::SetSensorModuleInfo(std::size_t ch, std::uint32_t sensorId, std::uint32_t lensId,
                                       std::uint32_t actuatorId, std::uint32_t integratorId) {
    constexpr std::uint32_t vendor_bits = 0xF0;
    // An unknown channel is ignored here, whereas the two calibration commands assert on it.
    if (ch >= ISP_CAMERA_CHANNEL_TOT) return;
    const CScopedLock guard(mutex);
    // Stored before the search and whatever its outcome, because the presence of a module is what
    // makes SetLensCalibrationInfo try later sets on this channel instead of queueing them.
    const Module& module =
        channels_[ch].module.emplace(Module{lensId, actuatorId, sensorId, integratorId});
    std::span sets = sets_of_board();
    // A copy, since the shift below must not reach the stored module, which SetLensCalibrationInfo
    // compares in full. On a board with built-in sets, a lens identifier of 0x1 becomes 0x10 here
    // and can match the tables, 0x20 stays as it is, and 0 remains 0.
    Module wanted = module;
    if (sets.empty())
        sets = {pSetFileList, nbrOfSetFileSet};
    else // some sensors' drivers tell the vendors alone
        for (std::uint32_t* const id : {&wanted.lensId, &wanted.actuatorId, &wanted.integratorId})
            if ((*id & vendor_bits) == 0) *id <<= 4;
    // Only the upper four bits of the low byte count for lens, actuator and integrator, for the
    // host's sets as well. That is looser than SetLensCalibrationInfo, which compares all bits.
    const auto found =
        std::ranges::find_if(sets, [&](const auto& set) { return Fits(set, wanted, vendor_bits); });
    if (found == sets.end()) return;
    // The channel gets its own copy, so it doesn't depend on the list it came from.
    channels_[ch].calibration = *found;
    PELLUM_MESSAGE(debugLevel_,
                   "Matched one here for the sensorId (%x) lenID (%d) actuatorId (%d) integratorId "
                   "(%d) in item %d\n",
                   sensorId, lensId, actuatorId, integratorId,
                   static_cast<int>(found - sets.begin()));
}

int CLensService::SetLensCalibrationInfo(std::size_t ch,
                                         const sCIspCmdChSensorLensCalibrationDataSet* cmd) {
    PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
    const sLensCharacterizationEntry set = from_words(cmd->data);
    const CScopedLock guard(mutex);
    Channel& channel = channels_[ch];
    // Without a module there is nothing to compare with, so the set waits in the list, which all
    // channels share; a full list gives -1. With a module, the set is used only if the channel has
    // no calibration yet and all bits agree. A set that is passed over for either reason still
    // returns 0.
    if (!channel.module) {
        if (nbrOfSetFileSet == MAXSETFILENBRFORLENSCHARACTER) return -1;
        pSetFileList[nbrOfSetFileSet++] = set;
    } else if (!channel.calibration && Fits(set, *channel.module, ~0u)) {
        channel.calibration = set;
        LogMatch(*channel.module);
    }
    return 0;
}

int CLensService::GetLensCalibrationInfo(std::size_t ch,
                                         sCIspCmdChSensorLensCalibrationDataGet* cmd) const {
    PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    const Channel& channel = channels_[ch];
    // Having no calibration is an answer and not an error: `valid` is false, the result is 0 and
    // `data` is left alone.
    cmd->valid = channel.calibration.has_value();
    if (!channel.calibration) return 0;
    cmd->data = to_words(*channel.calibration);
    LogMatch(*channel.module);
    return 0;
}

// Null only for a channel out of range. A matched channel's pointer leads into its own entry,
// which a later match overwrites in place.
const sLensCharacterizationData* CLensService::GetLenCharacterizationData(std::size_t ch) const {
    if (ch >= ISP_CAMERA_CHANNEL_TOT) return nullptr;
    const CScopedLock guard(mutex);
    const auto& calibration = channels_[ch].calibration;
    return calibration ? &calibration->value : &default_set.value;
}

int CLensService::GetLenPosition(float* position, std::size_t ch, std::uint32_t code,
                                 float gravity) const {
    const CScopedLock guard(mutex);
    if (ch >= ISP_CAMERA_CHANNEL_TOT || !channels_[ch].calibration) return -1;
    const sLensCharacterizationData& data = channels_[ch].calibration->value;
    // Gravity's pull is taken off in units of the code, and the result is held within 0 to 255.
    // With a factor of 36.67, code 100 and gravity 1, the value is 63.83 before the conversion; a
    // strongly negative one ends as 0.
    const float corrected = arch::saturate<std::uint8_t>(static_cast<float>(code) -
                                                         data.gravityFactor * gravity + 0.5f);
    // Two straight lines meet at the threshold in coefficient 0, and the threshold itself belongs
    // to the upper one. With {48, 2956.4, 0.1069, 2919.8, 0.9021}, a corrected code of 40 gives
    // 2956.4 + 40 * 0.1069 = 2960.676, and 100 gives 2919.8 + 100 * 0.9021 = 3010.01.
    const float* const line = &data.lensCoefficients[corrected < data.lensCoefficients[0] ? 1 : 3];
    *position = line[0] + corrected * line[1];
    return 0;
}

// Prints channel 0's calibration only, hence the constant index 0 in the lines. The result is that
// of the last print, or 0 when there is nothing to show.
int CLensService::Info() const {
    if (!channels_[0].calibration) return 0;
    const sLensCharacterizationEntry& it = *channels_[0].calibration;
    const PellumPrinter print = Outputter();
    print(" pSetFileList[%d].actuatorId = 0x%x\n", 0, it.actuatorId);
    print(" pSetFileList[%d].lensId = 0x%x\n", 0, it.lensId);
    print(" pSetFileList[%d].value.gravityFactor = %f\n", 0, it.value.gravityFactor);
    print(" pSetFileList[%d].value.integratorInfo = 0x%x\n", 0, it.value.integratorInfo);
    print(" pSetFileList[%d].value.sensorID = 0x%x\n", 0, it.value.sensorID);
    int result = print(" pSetFileList[%d].value.lensCoefficientsValid = 0x%d\n", 0,
                       it.value.lensCoefficientsValid);
    for (int i = 0; const float coefficient : it.value.lensCoefficients)
        result = print(" pSetFileList[%d].value.lensCoefficients[%d] = %f\n", 0, i++, coefficient);
    return result;
}
