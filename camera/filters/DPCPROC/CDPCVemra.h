#pragma once
// Chooses the settings with which a channel's defective pixels are corrected: one record of
// settings for each record of statistics. This class has the commands, and the way of the first
// generation.

#include "camera/bases/HeldBuffer.h"
#include "camera/bases/command.h"
#include "camera/filters/DPCPROC/kernels.h"
#include "camera/filters/DPCPROC/settings.h"
#include "camera/records/capture/messages.h"
#include "pellum/check.h"
#include "pellum/filters/CFilter.h"

#include <tuple>

enum eCDPCVemraOutputPin : std::uint32_t {
    CDPCVEMRA_OUTPUT_PIN_DPC_SETTINGS,
};
enum eCDPCVemraBuffPool : std::uint32_t {
    CDPCVEMRA_BUFFPOOL_PARAMS,
};
inline constexpr std::uint32_t DPC_COEFF_SETTING_TOT = 2;

struct sDPCKnobTable {
    std::uint16_t kNumEntries;
    std::uint16_t lux[8]; ///< ascending
    std::uint8_t knob[8], reserved[10];
};
static_assert(sizeof(sDPCKnobTable) == 36);

namespace dpc_command {

using camera::Answer, camera::NowCommand;
using u32 = std::uint32_t;

// An override holds for the colours of its mask.
struct Thresholds {
    std::uint16_t values[3];
    std::uint8_t mask;
};
struct Maxima {
    std::uint8_t mask, values[4];
};

inline constexpr NowCommand<u32, u32> CaptureInfoSet{1};
inline constexpr NowCommand<Answer<u32>, Answer<u32>> CaptureInfoGet{2};
inline constexpr NowCommand<const void*, u32> StaticDefectsTableSet{3};
inline constexpr NowCommand<const sDPCKnobTable*> Lux2KnobTableSet{4}, Knob2SettingsTableSet{5};
inline constexpr NowCommand<Answer<sRawProcDPCStats::PerFrame>> PerFrameParamsGet{6};
inline constexpr NowCommand<u32, bool> CtrlValueOverride{8}, MaxDynCountOverride{9};
inline constexpr NowCommand<Thresholds> DynThreshold0Override{10}, DynThreshold1Override{11},
    DespThreshold0Override{12}, DespThreshold1Override{13};
inline constexpr NowCommand<Maxima> MaxCornerOverride{14}, MaxEdgeOverride{15},
    MaxCenterOverride{16};
inline constexpr NowCommand<sSensorNoiseModel> SensorNoiseModelParamSet[] = {{17}, {18}, {19}};
inline constexpr NowCommand<u32> CorrectionModeSet{20};
/// The setting, and the kind: soft, sharp, or a third that nothing reads.
inline constexpr NowCommand<u32, u32, const dpc::OldKernels*> CoeffParamSet{21};
inline constexpr NowCommand<std::uint16_t, std::uint16_t> GainCapSet{22};
inline constexpr NowCommand<u32, bool> LowLightLuxSet{23};
inline constexpr NowCommand<u32, u32> PropertyWrite{24};
inline constexpr NowCommand<u32, Answer<u32>> PropertyRead{25};

} // namespace dpc_command

class CDPCVemra : public CFilter {
    using u32 = std::uint32_t;
    using Thresholds = dpc_command::Thresholds;
    using Maxima = dpc_command::Maxima;

  public:
    static constexpr u32 PROPERTY_CORRECTION_OFF = 0x0480;

    CDPCVemra(const char* name, CObject* parent, int priority, std::size_t ch);

    int StaticDefectsTableSet(const void* addr, u32 numDefects);
    int CtrlValueOverride(u32 value, bool on) {
        return Send(dpc_command::CtrlValueOverride, value, on);
    }
    int MaxDynCountOverride(u32 count, bool on) {
        return Send(dpc_command::MaxDynCountOverride, count, on);
    }
    int DynThreshold0Override(Thresholds it) {
        return Send(dpc_command::DynThreshold0Override, it);
    }
    int DynThreshold1Override(Thresholds it) {
        return Send(dpc_command::DynThreshold1Override, it);
    }
    int DespThreshold0Override(Thresholds it) {
        return Send(dpc_command::DespThreshold0Override, it);
    }
    int DespThreshold1Override(Thresholds it) {
        return Send(dpc_command::DespThreshold1Override, it);
    }
    int MaxCornerOverride(Maxima it) { return Send(dpc_command::MaxCornerOverride, it); }
    int MaxEdgeOverride(Maxima it) { return Send(dpc_command::MaxEdgeOverride, it); }
    int MaxCenterOverride(Maxima it) { return Send(dpc_command::MaxCenterOverride, it); }
    int CorrectionModeSet(u32 mode) { return Send(dpc_command::CorrectionModeSet, mode); }
    int LowLightLuxSet(u32 lux, bool on) { return Send(dpc_command::LowLightLuxSet, lux, on); }
    int PropertyWrite(u32 id, u32 value) { return Send(dpc_command::PropertyWrite, id, value); }
    int PropertyRead(u32 id, u32* value) { return Send(dpc_command::PropertyRead, id, value); }

    /// For the commands that have no method.
    template <typename Command, typename... Arguments>
    int Send(const Command& command, const Arguments&... arguments) {
        return command.send(*this, {true}, arguments...);
    }

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    void BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t size,
                         void* extra) override;

  protected:
    virtual void DpcBufferProcessor(const sRawProcDPCStats& stats, const HeldBuffer& outBuff);

    /// The record in the buffer, with as much of the static list as fits and the frame's number.
    template <typename Params>
    Params& Begin(const sRawProcDPCStats& stats, const HeldBuffer& outBuff) const {
        PELLUM_CHECK(ASSERT, outBuff->Size() >= sizeof(Params));
        Params& params = *outBuff.as<Params>();
        const u32 count = std::min<u32>(staticListNumDefects, std::size(params.staticList));
        std::copy_n(staticList_, count, params.staticList);
        params.dpcSettings = {};
        params.dpcSettings.count = count;
        params.frameCount = stats.frameCount == -2
                                ? 0
                                : static_cast<std::int32_t>(static_cast<u32>(stats.frameCount) + 1);
        outBuff->PayloadSet(sizeof(params));
        return params;
    }

    std::uint16_t lowLightLux_ = dpc::usual_low_light;
    bool correctionOff_ = false;

  private:
    using Head = camera::NowHead;
    static constexpr std::uint16_t gainPoints[] = {256, 512, 1024, 2048};
    struct Override {
        u32 value;
        bool on;
    };

    std::uint8_t Lux2Knob(std::uint16_t lux) const;
    void Gain2Thresholds(std::uint16_t gain, sRawProcDPCSettings& settings) const;
    void SetConfiguration(sRawProcDPCSettings& settings) const;
    void ApplyOverrides(sRawProcDPCSettings& settings) const;

    void CmdCaptureInfoSet(const Head&, u32 a, u32 b) { captureInfo_ = {a, b}; }
    void CmdCaptureInfoGet(const Head&, u32& a, u32& b) { std::tie(a, b) = captureInfo_; }
    void CmdStaticDefectsTableSet(const Head&, const void* table, u32 count);
    template <sDPCKnobTable CDPCVemra::*table>
    void CmdTableSet(const Head&, const sDPCKnobTable* addr);
    void CmdPerFrameParamsGet(const Head&, sRawProcDPCStats::PerFrame& it) { it = lastFrame_; }
    void CmdCtrlValueOverride(const Head&, u32 value, bool on) { control_ = {value, on}; }
    void CmdMaxDynCountOverride(const Head&, u32 value, bool on) { maxDynCount_ = {value, on}; }
    template <int kind>
    void CmdThresholdOverride(const Head&, Thresholds it) {
        thresholds_[kind] = it;
    }
    template <int kind>
    void CmdMaximumOverride(const Head&, Maxima it) {
        maxima_[kind] = it;
    }
    void CmdSensorNoiseModelParamSet(const Head&, const sSensorNoiseModel& model);
    void CmdCorrectionModeSet(const Head&, u32 mode);
    void CmdCoeffParamSet(const Head&, u32 setting, u32 kind, const dpc::OldKernels* kernels);
    void CmdGainCapSet(const Head&, std::uint16_t plain, std::uint16_t digital);
    void CmdLowLightLuxSet(const Head&, u32 lux, bool) {
        lowLightLux_ = static_cast<std::uint16_t>(lux);
    }
    void CmdPropertyWrite(const Head&, u32 id, u32 value);
    void CmdPropertyRead(const Head&, u32 id, u32& value);

    u32 staticList_[DPC_MAX_STATIC_DEFECTS] = {}, staticListNumDefects = 0;
    std::pair<u32, u32> captureInfo_;
    sRawProcDPCStats::PerFrame lastFrame_ = {};

    // The first generation's alone.
    sDPCKnobTable lux2Knob_ = {}, knob2Settings_ = {};
    Override control_ = {}, maxDynCount_ = {};
    Thresholds thresholds_[4] = {};
    Maxima maxima_[3] = {};
    u32 noise_[std::size(gainPoints)][5] = {};
    dpc::OldKernelPair kernels_[DPC_COEFF_SETTING_TOT] = {{.gain_cap = 2048}, {.gain_cap = 512}};
    bool correctionMode_ = true;
};
