#include "camera/filters/DPCPROC/settings.h"

#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/DPCPROC/kernels.h"

#include <algorithm>

namespace dpc {
namespace {

void Gain2ThresholdsCresk(const sRawProcDPCFrame& stats, bool general, bool lowLight,
                          sRawProcDPCCreskSettings& settings) {
    static constexpr std::uint16_t levels[] = {0, 256, 512, 768, 1024};
    const sRawProcDPCFrame::PerFrame& frame = stats.frame;
    const std::uint32_t combined = (std::uint32_t{frame.gainExtra} * frame.gainDigital + 128) >> 8;
    const noise::Request request = {
        .combinedGain = false,
        .useSecondModel = general,
        .quarterDigitalGain = stats.binned != 0,
        .useGainTables = stats.noiseFromTables != 0,
        .keyFlag = stats.noiseKeyFlag != 0,
        .keyValue0 = stats.configIndex,
        .analogGain = frame.gainAnalog,
        .digitalGain = static_cast<std::uint16_t>(std::min<std::uint32_t>(combined, UINT16_MAX)),
        .keyValue1 = frame.gainExtra,
        .levelScale = stats.hdrRatio};
    std::uint32_t deviations[std::size(levels)];
    CNoiseModel::instance->GetStdTableByID(stats.sensorId, request, levels, deviations, true);

    for (int point = 0; point <= 32; ++point) {
        const int left = std::min(point / 8, 3);
        const std::int64_t from = deviations[left], to = deviations[left + 1];
        const std::int64_t noise = from + (to - from) * (point - 8 * left) / 8;
        const auto times = [&](int n) {
            return std::min<std::int64_t>((n * noise + 0x8000) >> 16, UINT16_MAX);
        };
        const int ramp = 1536 + (lowLight ? 128 * std::clamp(point - 8, 0, 8) : 0);
        const std::int64_t values[] = {0, ramp, times(4), 0, 3584, times(5)};
        for (int colour = 0; colour < 4; ++colour) {
            for (std::size_t curve = 0; curve < std::size(values); ++curve)
                settings.curves[curve][colour][point] = static_cast<std::uint16_t>(values[curve]);
            settings.lastCurve[colour][point] =
                static_cast<std::uint16_t>(point < 3 ? UINT16_MAX : times(5));
        }
    }
    for (auto& shifts : settings.shifts)
        std::ranges::fill(shifts, 0x0F);
    settings.limit = 0x10;
}

void SetConfigurationCresk(sRawProcDPCCreskSettings& settings) {
    std::ranges::fill(settings.firstLevels, 5);
    std::ranges::fill(settings.secondLevels, 7);
    std::ranges::fill(settings.limits, UINT16_MAX);
    settings.config.flags = settings.count != 0 ? 0x2157E : 0x21578;
}

} // namespace

void fill_settings(sRawProcDPCCreskSettings& settings, const sRawProcDPCFrame& frame, bool general,
                   std::uint16_t low_light_lux) {
    const sRawProcDPCFrame::PerFrame& it = frame.frame;
    std::uint8_t mode;
    CSensorTuningParam* const tuning = CTuningParamService::OfSensor(frame.sensorId);
    PELLUM_CHECK(ASSERT, tuning != nullptr);
    tuning->DPCSettings(it.gainAnalog, it.gainDigital, it.gainIsp, it.lux, it.exposureTime, &mode);
    std::ranges::fill(settings.mode, mode);

    Gain2ThresholdsCresk(frame, general, mode == 2, settings);
    for (int colour = 0; const Kernel& kernel : kernels_for(frame, low_light_lux))
        std::ranges::copy(kernel, settings.kernels[colour++]);
    SetConfigurationCresk(settings);
}

} // namespace dpc
