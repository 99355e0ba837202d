#pragma once
// What the files of the capture filter share.

#include "arch/saturate.h"
#include "camera/common/CTimeProfiler.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/trace.h"
#include "camera/devices/COisDevice.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/FE/CDMADrv.h"
#include "camera/drivers/FE/CSensorInterface.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/MIPI/CMipiCsi2.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/Timer/CISPTimer.h"
#include "camera/filters/IC/CImageCaptureAbrin.h"
#include "camera/filters/IC/projector/CProjectorControl.h"
#include "camera/records/exposure/plans.h"
#include "camera/system/CSystemConfigurator.h"

namespace port = pellum::port;

namespace ic {

inline constexpr u32 interface_mipi = 0, interface_lpdp = 1; ///< CImageSensor::InterfaceType()
inline constexpr u32 no_tag = 0xDEADBEEF;
inline constexpr u8 no_bracket = AE_BRACKET_MODE_NONE;
inline constexpr u32 trace_split_pd = 2; ///< of Options::debug
inline constexpr std::size_t helper_stack = 1536;

/// For "%llu".
inline unsigned long long us(u64 timeCode) { return microseconds(timeCode); }
inline unsigned long long now_us() { return us(IspTimeCodeGet()); }

inline void profile(const char* label) {
    if (CTimeProfiler::instance != nullptr) CTimeProfiler::instance->Profiling(label);
}
inline void trace_to_host(std::size_t channel, u32 type, u32 a, u32 b = 0, u32 c = 0, u32 d = 0) {
    if (CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(channel, type, a, b, c, d);
}

// A board without a supply to switch has its rails on.
inline bool rail_is_on(std::size_t channel, ePowerRail rail) {
    return CPowerSupply::instance == nullptr || CPowerSupply::instance->IsPowerOn(channel, rail);
}
inline void rail_on(std::size_t channel, ePowerRail rail) {
    if (CPowerSupply::instance == nullptr) return;
    CPowerSupply::instance->TurnOnPower(channel, rail);
    CPowerSupply::instance->WaitHWReady();
}
inline void rail_off(std::size_t channel, ePowerRail rail) {
    if (CPowerSupply::instance != nullptr) CPowerSupply::instance->TurnOffPower(channel, rail);
}
/// Switches a rail on for as long as it lives, if it is needed.
class RailLoan {
  public:
    RailLoan(std::size_t channel, ePowerRail rail, bool needed)
        : channel_(channel), rail_(rail), needed_(needed) {
        if (needed_) rail_on(channel_, rail_);
    }
    ~RailLoan() {
        if (needed_) rail_off(channel_, rail_);
    }

  private:
    const std::size_t channel_;
    const ePowerRail rail_;
    const bool needed_;
};

/// Gives a hardware timer back, if there is one.
inline void timer_return(CISPTimer*& timer) {
    if (timer == nullptr) return;
    timer->Stop();
    CSystemConfigurator::Instance()->ISPTimerReturn(std::exchange(timer, nullptr));
}

inline const sConnectivities& connectivity(std::size_t channel) {
    const sConnectivities* const mapping =
        CSystemConfigurator::ConnectivitiesGet(static_cast<int>(channel));
    PELLUM_CHECK(ASSERT, mapping != 0);
    return *mapping;
}

/// Answers for a format that the sensor interface can deliver.
constexpr std::optional<eDMAPixelFormat> dma_format(u32 format) {
    constexpr int formats[] = {0, 1, 2, 3, 9, -1, -1, 18, -1, -1, -1, 16, -1, -1, 10, 4};
    if (format >= std::size(formats) || formats[format] < 0) return {};
    return static_cast<eDMAPixelFormat>(formats[format]);
}

constexpr bool lies_within(const sBTRect& rect, u32 width, u32 height) {
    return rect.x >= 0 && rect.y >= 0 && rect.width != 0 && rect.height != 0 &&
           u64{rect.width} + static_cast<u32>(rect.x) <= width &&
           u64{rect.height} + static_cast<u32>(rect.y) <= height;
}

/// A frame that somebody waits for: of a flash or a bracket.
constexpr bool is_requested(const sMetaData& meta) {
    return meta.strobeRequest != 0 || meta.ae.bracketingCapture != 0 || meta.ae.preBracket != 0;
}

/// Stretches what lies above the black level to white.
inline u16 range_gain(const sSensorModeConfig& mode) {
    const u32 range = 1u << RawPixelCountGet(mode.rawFormat);
    return gain16(quotient(range * unity, range - mode.blackLevel));
}

constexpr bool is_valid(eStreamingMode mode) { return mode <= STREAMING_MODE_SIF_DMA && mode != 3; }

inline constexpr u32 flood_pattern = 0x1000;

/// How the depth engine knows a projector's pattern; none for what isn't a pattern.
constexpr std::optional<u32> ProjectorModeConvert(u32 type) {
    constexpr int modes[] = {0, -1, -1, 4096, 2, 1, 3, 4, 0};
    if (type >= std::size(modes) || modes[type] < 0) return {};
    return static_cast<u32>(modes[type]);
}

/// Tells a frame's record what the projector gives it.
inline void pattern_describe(sMetaData& meta, u32 type) {
    meta.ae.strobePattern = type;
    meta.projector.evaluation = ProjectorModeConvert(type).value_or(0);
    meta.projector.bPDEFrame = type != STROBE_TYPE_NONE && type != STROBE_TYPE_FLOOD;
}

/// The rows of a record from one field up to another.
#define IC_COPY_ROWS(to, from, first, end)                                                         \
    ic::copy_bytes(to, from, offsetof(std::remove_cvref_t<decltype(to)>, first),                   \
                   offsetof(std::remove_cvref_t<decltype(to)>, end))
template <typename Record>
void copy_bytes(Record& to, const std::type_identity_t<Record>& from, std::size_t first,
                std::size_t end) {
    std::memcpy(reinterpret_cast<std::byte*>(&to) + first,
                reinterpret_cast<const std::byte*>(&from) + first, end - first);
}
/// Without a temporary: some records are larger than a task's stack likes.
template <typename Record>
void clear(Record& record) {
    static_assert(std::is_trivial_v<Record>);
    std::memset(&record, 0, sizeof(record));
}

} // namespace ic
