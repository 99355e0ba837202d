#include "camera/filters/Algorithm/3A/exposure/MainsFrequency.h"

#include "camera/common/trace.h"
#include "camera/records/channels.h"
#include "camera/system/traits/board_traits.h"

namespace {

constexpr bool within_half_a_hertz(std::uint32_t frequency, float hertz) {
    return frequency >= (hertz - 0.5) * 65536 && frequency <= (hertz + 0.5) * 65536;
}

} // namespace

MainsFrequency::MainsFrequency(CObject& filter, std::size_t channel)
    : pAntiFlickering(filter.NameAppend(std::array<char, CObject::nameSize>().data(), "AntiFlicker",
                                        int(channel)),
                      &filter, CAE_ANTI_FLICKER_60HZ, 7),
      channel_(channel) {
    pAntiFlickering.Init(int(FlickerProfile().rows.size()));
}

void MainsFrequency::Reset() {
    fixed_ = hint_ = 0;
    detected_ = 60 * hertz;
    hostTable = false;
}

MainsFrequency::u32 MainsFrequency::Measure(const aaa::StatsView& stats,
                                            const sAEMetaData& applied) {
    if (fixed_ != 0) return detected_ = fixed_;
    TracePoint(KTRACE_EVENT_B_LRS);
    if (auto profile = FlickerProfile::Of(stats))
        detected_ = hertz * pAntiFlickering.Process(profile->rows, profile->lineCount, applied,
                                                    (std::exchange(hint_, 0) + hertz / 2) / hertz);
    TracePoint(KTRACE_EVENT_E_LRS);
    return detected_;
}

/// While the light changes fast, the photometer takes the change for flicker.
void MainsFrequency::FollowLight(std::uint16_t lux) {
    const float least = std::min(lux, lastLux_), most = std::max(lux, lastLux_);
    lastLux_ = lux;
    if (most / (least + 1) > (least < 20 ? 4 - least / 8 : 1.5f))
        holdOff_ = 4;
    else if (holdOff_ != 0)
        --holdOff_;
}

void MainsFrequency::Fix(u32 frequency) {
    if (within_half_a_hertz(frequency, 100) || within_half_a_hertz(frequency, 108.5f)) return;
    for (const u32 usual : {50, 60})
        if (within_half_a_hertz(frequency, float(usual))) frequency = usual * hertz;
    if (holdOff_ == 0) fixed_ = frequency;
}

void MainsFrequency::Report(sAEPhotometerData data, bool apply, std::optional<std::uint16_t> lux,
                            u32 board) {
    const u32 frequency = data.freq[0];
    if (lux) {
        // In dim light a low frequency that isn't the mains' is noise.
        const bool dim = *lux < (channel_ == RGB_CAM_CH ? 60 : 30);
        if (dim && frequency < 70 * hertz && !within_half_a_hertz(frequency, 50) &&
            !within_half_a_hertz(frequency, 60))
            data.status = AE_PHOTOMETER_INVALID;
        FollowLight(*lux);
    }
    if (!apply)
        hint_ = detected_ = frequency;
    else if (data.status == AE_PHOTOMETER_FLICKER)
        Fix(frequency);
    else if (data.status == AE_PHOTOMETER_STEADY && !camera::traits_of(board).ignores_steady_light)
        fixed_ = hostTable ? none : 60 * hertz;
}
