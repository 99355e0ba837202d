// The full-resolution scaler.

#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"

#include <cstring>

namespace fscl = isp::demosaic::scaling;

namespace {

constexpr const isp::Scaler& full_scaler = isp::demosaic::scaler;
constexpr std::uint32_t fscl_bank_size = full_scaler.taps * full_scaler.phases;

template <typename Element>
int access_fscl_table(const ImageRegisters& registers, int table, Element* data,
                      isp::Setting setting, bool write) {
    const int result = registers.Image().AccessTable(table, data, 129, 0, 0, write);
    set(registers, setting);
    return result;
}

template <typename Element, std::size_t count>
std::array<Element, count> filled_with(Element value) {
    std::array<Element, count> elements;
    elements.fill(value);
    return elements;
}

} // namespace

void CISPRawProcDrvFiske::FsclBlockInit() {
    std::int8_t high_frequency[3][3] = {{64, -8, 0}, {-8, -8, 0}, {0, 0, 0}};
    set(regs_, fscl::mode(FSCL_MODE_PASS_THROUGH), fscl::chroma_suppression_on(true),
        fscl::dot_fix_on(false), fscl::options(0));
    FsclHFCoeffAccess(high_frequency, true);
    FsclLumMemAccess(filled_with<std::uint16_t, 129>(512).data(), 0, true);
    FsclOriMemAccess(filled_with<std::uint16_t, 32>(512).data(), true);
    FsclTargetMixMemAccess(filled_with<std::uint8_t, 129>(128).data(), 0, true);
    SetFsclCCGray(isp::grey_chroma, isp::grey_chroma);
}

void CISPRawProcDrvFiske::SetPictureSize(std::uint32_t x, std::uint32_t y, std::uint16_t inWidth,
                                         std::uint16_t inHeight, std::uint16_t outWidth,
                                         std::uint16_t outHeight, std::uint16_t /*gain*/,
                                         bool forceScaling) {
    PELLUM_CHECK(PRE, inWidth != 0);
    PELLUM_CHECK(PRE, inHeight != 0);
    PELLUM_CHECK(PRE, outWidth % 2 == 0);
    PELLUM_CHECK(PRE, outWidth >= 128);
    PELLUM_CHECK(PRE, outHeight >= 64);
    const bool scales =
        forceScaling || x != 0 || y != 0 || inWidth != outWidth || inHeight != outHeight;
    set(regs_, whole(full_scaler.crop_x(x << 16)), whole(full_scaler.crop_y(y << 16)),
        fscl::mode(scales ? FSCL_MODE_SCALING : FSCL_MODE_PASS_THROUGH),
        full_scaler.output_size(outWidth, outHeight));

    const std::uint32_t horizontal = isp::scale_of(inWidth, outWidth);
    const std::uint32_t hScale = std::min(horizontal, isp::largest_step);
    const std::uint32_t vScale = std::min(isp::scale_of(inHeight, outHeight), isp::largest_step);
    PELLUM_CHECK(ASSERT, hScale >= 0x4000);
    PELLUM_CHECK(ASSERT, vScale >= 0x4000);
    set(regs_, full_scaler.step_x(hScale), full_scaler.step_y(vScale));

    const auto load = [this](isp::Signed bank, std::uint32_t scale) {
        std::uint8_t index;
        set_row(regs_, bank, blocks::calculators().GetFSCLCoeffs(scale, index), fscl_bank_size);
    };
    load(full_scaler.luma_horizontal, hScale);
    load(full_scaler.chroma_horizontal, horizontal / 2);
    load(full_scaler.luma_vertical, vScale);
    load(full_scaler.chroma_vertical, vScale);
}

void CISPRawProcDrvFiske::FsclProcess(std::uint32_t tuningId, std::uint32_t sensorMode,
                                      std::uint16_t, std::uint16_t, std::uint32_t,
                                      std::uint16_t level, std::uint32_t gain) {
    static constexpr std::int16_t decimation[] = {2730, 2175, 967, 0, -280, -131};
    const float factor = static_cast<float>(std::max(gain, 1u)) / 256;
    std::ranges::fill(fsclDotDetectLut,
                      arch::saturate<std::uint16_t>(128 / std::sqrt(factor) + 0.5f));
    SetFsclHDecCoeff(decimation);
    const sFSCLSettings& settings =
        *blocks::needed(CTuningParamService::OfSensor(tuningId)).FSCLSetting(sensorMode, level);
    std::memcpy(fsclCSCoeff, settings.chromaSuppression, sizeof(fsclCSCoeff));
    std::ranges::copy(settings.highFrequency, fsclHFMem);
}

void CISPRawProcDrvFiske::FsclApply(bool unscaledDefaults) {
    std::uint8_t unscaled[4][4] = {{8, 3, 3, 2}, {3, 3, 3, 2}, {3, 3, 3, 2}, {2, 2, 2, 2}};
    const bool passes = get(regs_, fscl::mode) == FSCL_MODE_PASS_THROUGH;
    FsclDotDetectLUTAccess(fsclDotDetectLut, true);
    FsclCSCoeffAccess(passes && unscaledDefaults ? unscaled : fsclCSCoeff, true);
    FsclHFMemAccess(fsclHFMem, 3, true);
}

void CISPRawProcDrvFiske::FSCLBypass(bool bypass) { set(regs_, full_scaler.bypass(bypass)); }

void CISPRawProcDrvFiske::FSCLModeSet(eFSCLMode mode) { set(regs_, fscl::mode(mode)); }

void CISPRawProcDrvFiske::FSCLDotFixEnable(bool on) { set(regs_, fscl::dot_fix_on(on)); }

void CISPRawProcDrvFiske::FSCLChromaSuppressEnable(bool on) {
    set(regs_, fscl::chroma_suppression_on(on));
}

void CISPRawProcDrvFiske::ScalerCoeffYHorzAccess(std::int16_t* coeffs, bool write) {
    access_row(regs_, full_scaler.luma_horizontal, coeffs, fscl_bank_size, write);
}

void CISPRawProcDrvFiske::ScalerCoeffCHHorzAccess(std::int16_t* coeffs, bool write) {
    access_row(regs_, full_scaler.chroma_horizontal, coeffs, fscl_bank_size, write);
}

void CISPRawProcDrvFiske::ScalerCoeffYVertAccess(std::int16_t* coeffs, bool write) {
    access_row(regs_, full_scaler.luma_vertical, coeffs, fscl_bank_size, write);
}

void CISPRawProcDrvFiske::ScalerCoeffCHVertAccess(std::int16_t* coeffs, bool write) {
    access_row(regs_, full_scaler.chroma_vertical, coeffs, fscl_bank_size, write);
}

void CISPRawProcDrvFiske::SetFsclHDecCoeff(const std::int16_t* coeffs) {
    set_row(regs_, fscl::decimation, coeffs, 6);
}

void CISPRawProcDrvFiske::FsclDotDetectLUTAccess(std::uint16_t* lut, bool write) {
    access_row(regs_, fscl::dot_detection, lut, std::size(fsclDotDetectLut), write);
}

void CISPRawProcDrvFiske::FsclCSCoeffAccess(std::uint8_t (*coeffs)[4], bool write) {
    for (std::uint32_t row = 0; row < 4; ++row)
        access_row(regs_, fscl::chroma_suppression[4 * row], coeffs[row], 4, write);
}

void CISPRawProcDrvFiske::SetFsclCCGray(std::uint16_t first, std::uint16_t second) {
    set(regs_, fscl::grey(second, first));
}

void CISPRawProcDrvFiske::FsclHFCoeffAccess(std::int8_t (*coeffs)[3], bool write) {
    for (std::uint32_t row = 0; row < 3; ++row)
        access_row(regs_, fscl::high_frequency[3 * row], coeffs[row], 3, write);
}

int CISPRawProcDrvFiske::FsclTargetMixMemAccess(std::uint8_t* data, std::uint16_t setting,
                                                bool write) {
    return access_fscl_table(regs_, fscl::target_mix_table, data, fscl::target_mix_setting(setting),
                             write);
}

int CISPRawProcDrvFiske::FsclHFMemAccess(std::uint16_t* data, std::uint16_t setting, bool write) {
    return access_fscl_table(regs_, fscl::high_frequency_table, data,
                             fscl::high_frequency_setting(setting), write);
}

int CISPRawProcDrvFiske::FsclLumMemAccess(std::uint16_t* data, std::uint16_t setting, bool write) {
    return access_fscl_table(regs_, fscl::luminance_table, data, fscl::luminance_setting(setting),
                             write);
}

int CISPRawProcDrvFiske::FsclOriMemAccess(std::uint16_t* data, bool write) {
    return regs_.Image().AccessTable(fscl::orientation_table, data, 32, 0, 0, write);
}
