// The task and its commands.

#include "camera/filters/DPCPROC/CDPCVemra.h"

#include "camera/bases/post.h"
#include "camera/numerics/noise_curve.h"
#include "camera/records/channels.h"

CDPCVemra::CDPCVemra(const char* name, CObject* parent, int priority, std::size_t ch)
    : CFilter(name, parent, priority, 1, 1, 1) {
    PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
    Spawn(5120, 0, nullptr, true);
}

int CDPCVemra::StaticDefectsTableSet(const void* addr, u32 numDefects) {
    if (numDefects != 0) PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, numDefects <= DPC_MAX_STATIC_DEFECTS);
    return Send(dpc_command::StaticDefectsTableSet, addr, numDefects);
}

void CDPCVemra::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t,
                                void*) {
    if (pin == 0) {
        PELLUM_CHECK(ASSERT, buffers <= 2);
        PELLUM_CHECK(ASSERT, ref[0]->Size() >= sizeof(struct sRawProcDPCStats));
        if (ref[0]->InvalidateGet()) ref[0]->Invalidate();
        const auto& stats = *static_cast<const sRawProcDPCStats*>(ref[0]->DataPointer());
        PELLUM_CHECK_TEXT(ASSERT, "dynListNumDefects <= DPC_MAX_DYN_DEFECTS",
                          stats.dynListNumDefects <= DPC_MAX_DYN_DEFECTS);
        lastFrame_ = stats.frame;

        const auto outBuff =
            HeldBuffer::From(buffPool_[CDPCVEMRA_BUFFPOOL_PARAMS], PELLUM_FOR_EVER);
        PELLUM_CHECK_TEXT(ASSERT, "outBuff != 0", outBuff.get() != nullptr);
        DpcBufferProcessor(stats, outBuff);
        outBuff->WriteBack();
        const bool posted = camera::post_buffers(outputPipe_[CDPCVEMRA_OUTPUT_PIN_DPC_SETTINGS],
                                                 deliveredMessages_, {outBuff.get()});
        PELLUM_CHECK_TEXT(ASSERT, "rc == 0", posted);
    }
    for (CBuffer* const buffer : std::span(ref, buffers))
        if (buffer != nullptr) buffer->Release();
}

template <sDPCKnobTable CDPCVemra::*table>
void CDPCVemra::CmdTableSet(const Head&, const sDPCKnobTable* addr) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->addr != 0", addr != nullptr);
    this->*table = *addr;
}

int CDPCVemra::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = dpc_command;
    using It = CDPCVemra;
    static constexpr camera::Handlers<26> handlers{
        command::CaptureInfoSet.on<&It::CmdCaptureInfoSet>(),
        command::CaptureInfoGet.on<&It::CmdCaptureInfoGet>(),
        command::StaticDefectsTableSet.on<&It::CmdStaticDefectsTableSet>(),
        command::Lux2KnobTableSet.on<&It::CmdTableSet<&It::lux2Knob_>>(),
        command::Knob2SettingsTableSet.on<&It::CmdTableSet<&It::knob2Settings_>>(),
        command::PerFrameParamsGet.on<&It::CmdPerFrameParamsGet>(),
        command::CtrlValueOverride.on<&It::CmdCtrlValueOverride>(),
        command::MaxDynCountOverride.on<&It::CmdMaxDynCountOverride>(),
        command::DynThreshold0Override.on<&It::CmdThresholdOverride<0>>(),
        command::DynThreshold1Override.on<&It::CmdThresholdOverride<1>>(),
        command::DespThreshold0Override.on<&It::CmdThresholdOverride<2>>(),
        command::DespThreshold1Override.on<&It::CmdThresholdOverride<3>>(),
        command::MaxCornerOverride.on<&It::CmdMaximumOverride<0>>(),
        command::MaxEdgeOverride.on<&It::CmdMaximumOverride<1>>(),
        command::MaxCenterOverride.on<&It::CmdMaximumOverride<2>>(),
        command::SensorNoiseModelParamSet[0].on<&It::CmdSensorNoiseModelParamSet>(),
        command::SensorNoiseModelParamSet[1].on<&It::CmdSensorNoiseModelParamSet>(),
        command::SensorNoiseModelParamSet[2].on<&It::CmdSensorNoiseModelParamSet>(),
        command::CorrectionModeSet.on<&It::CmdCorrectionModeSet>(),
        command::CoeffParamSet.on<&It::CmdCoeffParamSet>(),
        command::GainCapSet.on<&It::CmdGainCapSet>(),
        command::LowLightLuxSet.on<&It::CmdLowLightLuxSet>(),
        command::PropertyWrite.on<&It::CmdPropertyWrite>(),
        command::PropertyRead.on<&It::CmdPropertyRead>(),
    };
    const auto handler = handlers[opcode];
    PELLUM_CHECK_TEXT(ASSERT, "false", handler != nullptr);
    handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

void CDPCVemra::CmdStaticDefectsTableSet(const Head&, const void* table, u32 count) {
    if (count != 0) std::memcpy(staticList_, table, count * sizeof(u32));
    staticListNumDefects = count;
}

void CDPCVemra::CmdSensorNoiseModelParamSet(const Head&, const sSensorNoiseModel& model) {
    static constexpr std::uint16_t levels[] = {0, 256, 512, 768, 1023};
    for (std::size_t i = 0; i < std::size(gainPoints); ++i)
        computeNoiseModelCurve(&model, gainPoints[i], 8, levels, std::size(levels), noise_[i]);
}

void CDPCVemra::CmdCorrectionModeSet(const Head&, u32 mode) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->mode <= 1", mode <= 1);
    correctionMode_ = mode != 0;
}

void CDPCVemra::CmdCoeffParamSet(const Head&, u32 setting, u32 kind,
                                 const dpc::OldKernels* kernels) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->setting < DPC_COEFF_SETTING_TOT",
                      setting < DPC_COEFF_SETTING_TOT);
    PELLUM_CHECK_TEXT(ASSERT, "0", kind <= 2);
    if (kind == 0) kernels_[setting].soft = *kernels;
    if (kind == 1) kernels_[setting].sharp = *kernels;
}

void CDPCVemra::CmdGainCapSet(const Head&, std::uint16_t plain, std::uint16_t digital) {
    kernels_[0].gain_cap = plain;
    kernels_[1].gain_cap = digital;
}

void CDPCVemra::CmdPropertyWrite(const Head&, u32 id, u32 value) {
    if (id == PROPERTY_CORRECTION_OFF) correctionOff_ = value != 0;
}

void CDPCVemra::CmdPropertyRead(const Head&, u32 id, u32& value) {
    if (id == PROPERTY_CORRECTION_OFF) value = correctionOff_;
}
