// The host's switches.

#include "camera/wire/properties.h"
#include "camera/common/CDebugUtility.h"
#include "camera/filters/DCN/debug_levels.h"
#include "camera/filters/DCN/faces/Resource.h"
#include "camera/filters/DCN/test_values.h"

namespace {
constexpr camera::NowCommand<FwDetectorOcStorage> SetOnlineCustomization{0};
}

int CFDDcnProcFiske::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                  void* arguments) {
    static constexpr camera::Handlers<3> handlers{
        SetOnlineCustomization.on<&CFDDcnProcFiske::CmdSetOnlineCustomization>(),
        dcn_command::PropertyWrite.on<&CFDDcnProcFiske::CmdPropertyWrite>(),
        dcn_command::PropertyRead.on<&CFDDcnProcFiske::CmdPropertyRead>(),
    };
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    else
        CLogger::Print("FD unrecognized cmd %zu\n", opcode);
    return 0;
}

void CFDDcnProcFiske::CmdSetOnlineCustomization(const camera::NowHead&,
                                                const FwDetectorOcStorage& storage) {
    if (!pCb->allowOnlineCustomization)
        return void(PELLUM_WARNING(debugLevel_, "FD Online customization forced off"));
    pCb->oc = storage;
    if (storage.version == 0 && storage.reserved == 0)
        PELLUM_WARNING(debugLevel_, "FD Online customization disabled with version 0");
    else
        PELLUM_WARNING(debugLevel_, "FD Online customization set scale %.1f offset %.1f score %.1f",
                       double{storage.irDistScale}, double{storage.irDistOffset},
                       double{storage.attenThreshScale});
    if (pRes->isEnabled) pRes->postProcessor.setOnlineCustomization(storage);
}

void CFDDcnProcFiske::SetSingleFrameMode(bool on) {
    pCb->singleFrameMode = on;
    pRes->postProcessor.setSingleFrameMode(on);
}

void CFDDcnProcFiske::SetUp(std::uint32_t value) {
    ControlBlock& cb = *pCb;
    if (!pRes->isEnabled) {
        CLogger::Print("FD PCSet: init FD \n");
        Enable();
    }
    SetSingleFrameMode((value & 1) != 0);
    cb.allowOnlineCustomization = (value & 2) != 0;
    cb.saveIntermediate = (value & 4) != 0;
    cb.disableFov = (value & 0x10) != 0;
    cb.fakeBox = (value & 0x40) != 0 ? 0x30308080 : 0;
    cb.bypass = (value & 0x80) != 0;
    CLogger::Print("FD PCSet: single frame mode %d\n", value & 1);
    CLogger::Print("FD PCSet: allow online customization %d\n", value & 2);
    CLogger::Print("FD PCSet: save intermediate outputs %d\n", value & 4);
    CLogger::Print("FD PCSet: disable fov %d\n", value & 0x10);
    CLogger::Print("FD PCSet: hardcode output %d\n", value & 0x40);
    CLogger::Print("FD PCSet: bypass NEXO %d\n", cb.bypass);
}

void CFDDcnProcFiske::InputSourceSet(std::uint32_t source) {
    if (source >= ControlBlock::INPUT_TOT) return CAMERA_REFUSE("FD: no input source %d", source);
    pCb->inputSource = source;
    CLogger::Print("FD: set input source %d \n", source);
}

void CFDDcnProcFiske::InputTypeSet(std::uint32_t type) {
    if (type >= ControlBlock::TYPE_TOT) return CAMERA_REFUSE("FD: no input type %d", type);
    pCb->inputType = type;
    CLogger::Print("FD: set input type %d \n", type);
}

/// Three decimal digits each for a circle's centre and its radius.
void CFDDcnProcFiske::FovSet(std::uint32_t circle) {
    if (circle >= 1'000'000'000)
        return CAMERA_REFUSE("FD: max supported center (999, 999), Radius (999)");
    pCb->fov = {static_cast<float>(circle / 1'000'000), static_cast<float>(circle / 1000 % 1000),
                static_cast<float>(circle % 1000)};
}

void CFDDcnProcFiske::FlowSet(std::uint32_t flow) {
    ControlBlock& cb = *pCb;
    const sCIspFwDetectorFdFov fov = cb.fovInForce =
        flow == KVZ_FLOW_ENROLLMENT && !cb.disableFov ? cb.fov : sCIspFwDetectorFdFov{};
    cb.flowType = flow;
    pRes->postProcessor.setFov(fov);
    CLogger::Print("FD Set Fov: %.2f %.2f %.2f", double{fov.centerX}, double{fov.centerY},
                   double{fov.radius});
    CLogger::Print("FD: FlowType %d\n", flow);
}

void CFDDcnProcFiske::FakeBoxSet(std::uint32_t box) {
    const auto share = [box](unsigned shift, double of) {
        return (box >> shift & 0xFF) / 256.0 * of;
    };
    pCb->fakeBox = box;
    CLogger::Print("FD: fakeBox %x, (x %.3f y %.3f w %.3f h %.3f) (IR scale)\n", box,
                   share(24, 1104), share(16, 1312), share(8, 1104), share(0, 1312));
}

void CFDDcnProcFiske::NetworkOutputTest() {
    ControlBlock& cb = *pCb;
    cb.testNetworkOutput = cb.allValidFrames = true;
    cb.inputType = ControlBlock::TYPE_IR;
    CLogger::Print("FD: net input source %d \n", cb.inputSource);
    CLogger::Print("FD: net input type forced as %d \n", cb.inputType);
    CLogger::Print("FD: test network output %d\n", cb.testNetworkOutput);
}

/// From a file of the host's.
void CFDDcnProcFiske::DummyLoad() {
    sCIspFwDetectorFace face = {};
    pCb->dummy.reset();
    if (getDummyFDResult(face))
        pCb->dummy = face.Box();
    else
        CLogger::Print("Fail:Check if dummy result file is in device, or its format is correct\n");
}

void CFDDcnProcFiske::LevelSet(std::uint32_t value) {
    DbgLevelSet(debug_level_of(value, DbgLevelGet()));
    if (CDebugUtility::instance != nullptr)
        CDebugUtility::instance->DbgLevelSet(
            debug_level_of(value, CDebugUtility::InstanceDbgLevel()));
}

// clang-format off
#define WRITE(...) []([[maybe_unused]] CFDDcnProcFiske& it, [[maybe_unused]] std::uint32_t value) { __VA_ARGS__; }
#define WORD(id, word, ...) {id, WRITE(it.pCb->word = static_cast<decltype(ControlBlock::word)>(value)), \
                             [](const CFDDcnProcFiske& it) { return std::uint32_t{it.pCb->word}; }, __VA_ARGS__}
void CFDDcnProcFiske::CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id, std::uint32_t word) {
    static constexpr camera::Property<CFDDcnProcFiske> properties[] = {
        {0x1800, WRITE(it.InputSourceSet(value))},
        {0x1801, WRITE(it.InputTypeSet(value))},
        {0x1802, WRITE(it.pCb->outputDisconnected = value == 0; CLogger::Print("FD: output disconnected \n"))},
        {0x1803, WRITE(it.SetSingleFrameMode(value != 0);
                       CLogger::Print("FD: set single frame mode %d", it.pCb->singleFrameMode);
                       CLogger::Print("FD: force single frame mode %s\n", it.pCb->singleFrameMode ? "True" : "False"))},
        {0x1805, WRITE(it.ShowSizes())},
        WORD(0x1806, perfTest, "FD: PerfTest %d\n"),
        {0x1807, WRITE(it.FakeBoxSet(value))},
        {0x1808, WRITE(if (value == 1 && !it.pCb->bypass && it.Enable() >= 0) CLogger::Print("FD: enabled models\n"))},
        {0x180A, WRITE(CLogger::Print("%f %.6f %.3f\n", 1 - 0x1p-23, 1 - 0x1p-23, 0.999))},
        {0x180B, WRITE(it.pCb->saveIntermediate = true; CLogger::Print("FD: save intermediate results\n"))},
        {camera::property::face_flow, WRITE(it.FlowSet(value))},
        {camera::property::face_flow_end, WRITE(CLogger::Print("FD: KVZ stopped\n"))},
        {0x180E, WRITE(it.pCb->skipFd3dForMatch = value != 0;
                       CLogger::Print("FD: skip fd3d for match %d\n", it.pCb->skipFd3dForMatch))},
        {0x1810, WRITE(it.NetworkOutputTest())},
        {0x1811, WRITE(it.FovSet(value))},
        WORD(0x1812, testRepeatedly, "FD: test repeated post processing %d\n"),
        WORD(0x1813, testDecimation, "FD: testDecimation %d\n"),
        {0x1814, WRITE(CLogger::Print("FD: testIpc \n"); it.testIpcAllocate())},
        WORD(0x1820, allValidFrames, "FD: all valid Kvz Frames match %d\n"),
        {0x18A0, WRITE(it.ShowMemory())},
        {0x18A1, WRITE(it.pRes->frameLog.Show(true))},
        WORD(0x18A2, showLogsAtStop),
        {0x18A3, WRITE(CLogger::Print("FD: test postprocessing\n"); it.testPostProcessing(100))},
        {0x18B0, WRITE(it.SetUp(value))},
        {0x18B1, WRITE(it.LevelSet(value))},
        {0x18B2, WRITE(it.DummyLoad())},
        {0x18B3, WRITE(it.VerifyNetwork())},
        {0x18B4, WRITE(if (!it.Drain()) it.pRes->link.Abandon(); it.Release())},
    };
    // clang-format on
    if (head.channel != kKVZChlNumber && head.channel != 0)
        CLogger::Print("FD Propertywrite only for ch. 3 (0 as well for historial reasons");
    else
        camera::write_property(properties, *this, id, word);
}
#undef WORD
#undef WRITE
