/*
 * Answers the questions of the 3A code about the rest of the firmware by passing them to the
 * system's service singletons. The object keeps no state: each call looks its service up again, so
 * a service may appear later. Where one is absent, the answer is a zero, an empty optional, or the
 * input unchanged. Channel numbers are checked here before they reach a service.
 */
#include "camera/drivers/Algorithm/3A/common/Services.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CClassifierService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/records/metadata.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/link/CEnvironment.h"

namespace aaa {

namespace {

class FirmwareServices final : public Services {
  public:
    u64 time_code() const override { return IspTimeCodeGet(); }
    u32 microseconds(u64 time_codes) const override {
        // Multiplying first keeps the precision, but the product fits 64 bits only up to about
        // 1.8e13 time codes, and the result wraps after some 71 minutes. Pass intervals, not
        // absolute times.
        return u32(quotient(time_codes * 1'000'000, IspTimestampFrequency()));
    }
    u32 board() const override {
        return CEnvironment::instance != nullptr ? CEnvironment::instance->PlatformIdGet() : 0;
    }
    u32 sync_mask() const override {
        CSystemConfigurator* const system = CSystemConfigurator::Instance();
        return system != nullptr ? system->SysConfigGet()->syncChannelMask : 0;
    }

    std::optional<BayerToLuma> bayer_to_luma(u32 sensor) const override {
        CSensorTuningParam* const tuning = CTuningParamService::OfSensor(sensor);
        const sAFStatsConfig* const config =
            tuning != nullptr ? tuning->GetAfStatsConfig() : nullptr;
        if (config == nullptr) return {};
        // Copied out, so the caller's weights do not change with the tuning.
        return std::to_array(config->bayer2Y);
    }
    void set_bayer_to_luma(u32 sensor, BayerToLuma weights) override {
        // Without tuning for the sensor the weights are dropped silently.
        if (CSensorTuningParam* const tuning = CTuningParamService::OfSensor(sensor))
            tuning->SetAfStatsConfigBayer2YCoeff(&weights[0], &weights[1], &weights[2]);
    }
    bool slow_sync_supported(const sMetaData& frame) const override {
        CSensorTuningParam* const tuning = CTuningParamService::OfSensor(frame.sensorId);
        return tuning != nullptr && tuning->IsSlowSyncEnabled(&frame);
    }

    std::optional<_sVector3d> gravity() const override {
        const CMotionService* const motion = CMotionService::instance;
        _sVector3d newest;
        // Here 0 means success. The vector has no value until then, so it must not be returned on
        // any other result.
        if (motion == nullptr || motion->GetGravityByTs(0, &newest, true) != 0) return {};
        return newest;
    }
    std::optional<BodyRegion> body(u8 channel) const override {
        const CROIService* const regions = CROIService::instance;
        _sROIInfoNode node;
        // The order counts: the channel is checked before the service sees it, and the node is
        // read only after a result of 0.
        if (regions == nullptr || !exists(channel) ||
            regions->GetLatest(eROIIndex_Spare, &node, channel) != 0)
            return {};
        // Only the first window is handed on, and it is read whatever numWindows says; the caller
        // has to look at the count before using the rectangles.
        const sROIWindow& first = node.windows[0];
        return BodyRegion{node.frameNo,
                          node.numWindows,
                          node.orientation,
                          first.rect,
                          node.useAltRect ? first.altRect : first.faceRect,
                          first.hasSecondRect != 0};
    }
    std::optional<StageConfidence> stage_confidence(u8 channel) override {
        CClassifierService* const classifier = CClassifierService::instance;
        StageConfidence stage = {};
        // The service wants a place for these two, but nobody here needs them. Unlike the calls
        // above, it reports success as true.
        float minimum, maximum;
        if (classifier == nullptr || !exists(channel) ||
            !classifier->GetSceneClassConfidenceforAE(channel, &minimum, &maximum,
                                                      &stage.confidence, &stage.fresh))
            return {};
        return stage;
    }

    sRectSize output_size(u8 channel, eProcWindowSize window, u32 frame) const override {
        const CProcWindowService* const windows = windows_of(channel);
        // The service returns a pointer; the value is copied at once. Without a service the size
        // is all zeros, which callers must not divide by.
        return windows ? *windows->ProcWindowOutputSizeGet(channel, window, frame) : sRectSize{};
    }
    sBTRect crop(u8 channel, eProcWindowCrop window, u32 frame) const override {
        const CProcWindowService* const windows = windows_of(channel);
        return windows ? *windows->ProcWindowAbsoluteCropGet(channel, window, frame) : sBTRect{};
    }
    sBTRect map(u8 channel, eProcWindowDomain from, eProcWindowDomain to, const sBTRect& rect,
                u32 frame) const override {
        // Starts as the input, so that without a service the rectangle comes back unmapped.
        sBTRect mapped = rect;
        if (const CProcWindowService* const windows = windows_of(channel))
            windows->MapAbsoluteRect(channel, from, to, &rect, &mapped, frame, false);
        return mapped;
    }

  private:
    /// The metadata of a frame that is processed again come from the host.
    static bool exists(u8 channel) { return channel < ISP_CAMERA_CHANNEL_TOT; }
    // Joins both checks, so callers need to test only for null.
    static const CProcWindowService* windows_of(u8 channel) {
        return exists(channel) ? CProcWindowService::instance : nullptr;
    }
};

// Initialized at compile time, so it can be used from other static constructors, whatever their
// order. A member that needs run-time construction would no longer compile.
constinit FirmwareServices the_firmware_services;

} // namespace

Services& firmware_services() { return the_firmware_services; }

} // namespace aaa
