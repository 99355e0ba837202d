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

void CFDDcnProcFiske::CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                                       std::uint32_t value) {
    if (head.channel != kKVZChlNumber && head.channel != 0)
        return void(
            CLogger::Print("FD Propertywrite only for ch. 3 (0 as well for historial reasons"));
    ControlBlock& cb = *pCb;

    static constexpr camera::Property<ControlBlock> switches[] = {
        camera::property_word<&ControlBlock::perfTest>(0x1806, "FD: PerfTest %d\n"),
        camera::property_word<&ControlBlock::testRepeatedly>(
            0x1812, "FD: test repeated post processing %d\n"),
        camera::property_word<&ControlBlock::allValidFrames>(0x1820,
                                                             "FD: all valid Kvz Frames match %d\n"),
        camera::property_word<&ControlBlock::showLogsAtStop>(0x18A2),
    };
    if (camera::write_property(switches, cb, id, value)) return;

    switch (id) {
    case 0x1800:
        if (value >= ControlBlock::INPUT_TOT) return CAMERA_REFUSE("FD: no input source %d", value);
        cb.inputSource = value;
        CLogger::Print("FD: set input source %d \n", value);
        break;
    case 0x1801:
        if (value >= ControlBlock::TYPE_TOT) return CAMERA_REFUSE("FD: no input type %d", value);
        cb.inputType = value;
        CLogger::Print("FD: set input type %d \n", value);
        break;
    case 0x1802:
        cb.outputDisconnected = value == 0;
        CLogger::Print("FD: output disconnected \n");
        break;
    case 0x1803:
        SetSingleFrameMode(value != 0);
        CLogger::Print("FD: set single frame mode %d", cb.singleFrameMode);
        CLogger::Print("FD: force single frame mode %s\n", cb.singleFrameMode ? "True" : "False");
        break;
    case 0x1805:
        ShowSizes();
        break;
    case 0x1807: {
        const auto share = [value](unsigned shift, double of) {
            return (value >> shift & 0xFF) / 256.0 * of;
        };
        cb.fakeBox = value;
        CLogger::Print("FD: fakeBox %x, (x %.3f y %.3f w %.3f h %.3f) (IR scale)\n", value,
                       share(24, 1104), share(16, 1312), share(8, 1104), share(0, 1312));
        break;
    }
    case 0x1808:
        if (value != 1 || cb.bypass) break;
        if (Enable() >= 0) CLogger::Print("FD: enabled models\n");
        break;
    case 0x180A:
        CLogger::Print("%f %.6f %.3f\n", 1 - 0x1p-23, 1 - 0x1p-23, 0.999);
        break;
    case 0x180B:
        cb.saveIntermediate = true;
        CLogger::Print("FD: save intermediate results\n");
        break;
    case camera::property::face_flow: {
        const sCIspFwDetectorFdFov fov = cb.fovInForce =
            value == KVZ_FLOW_ENROLLMENT && !cb.disableFov ? cb.fov : sCIspFwDetectorFdFov{};
        cb.flowType = value;
        pRes->postProcessor.setFov(fov);
        CLogger::Print("FD Set Fov: %.2f %.2f %.2f", double{fov.centerX}, double{fov.centerY},
                       double{fov.radius});
        CLogger::Print("FD: FlowType %d\n", value);
        break;
    }
    case camera::property::face_flow_end:
        CLogger::Print("FD: KVZ stopped\n");
        break;
    case 0x180E:
        cb.skipFd3dForMatch = value != 0;
        CLogger::Print("FD: skip fd3d for match %d\n", cb.skipFd3dForMatch);
        break;
    case 0x1810:
        cb.testNetworkOutput = cb.allValidFrames = true;
        cb.inputType = ControlBlock::TYPE_IR;
        CLogger::Print("FD: net input source %d \n", cb.inputSource);
        CLogger::Print("FD: net input type forced as %d \n", cb.inputType);
        CLogger::Print("FD: test network output %d\n", cb.testNetworkOutput);
        break;
    case 0x1811:
        if (value >= 1'000'000'000)
            return CAMERA_REFUSE("FD: max supported center (999, 999), Radius (999)");
        cb.fov = {static_cast<float>(value / 1'000'000), static_cast<float>(value / 1000 % 1000),
                  static_cast<float>(value % 1000)};
        break;
    case 0x1813:
        cb.testDecimation = value;
        CLogger::Print("FD: testDecimation %d\n", value);
        break;
    case 0x1814:
        CLogger::Print("FD: testIpc \n");
        testIpcAllocate();
        break;
    case 0x18A0:
        ShowMemory();
        break;
    case 0x18A1:
        pRes->frameLog.Show(true);
        break;
    case 0x18A3:
        CLogger::Print("FD: test postprocessing\n");
        testPostProcessing(100);
        break;
    case 0x18B0:
        SetUp(value);
        break;
    case 0x18B1:
        DbgLevelSet(debug_level_of(value, DbgLevelGet()));
        if (CDebugUtility::instance != nullptr)
            CDebugUtility::instance->DbgLevelSet(
                debug_level_of(value, CDebugUtility::InstanceDbgLevel()));
        break;
    case 0x18B2: {
        sCIspFwDetectorFace face = {};
        cb.dummy.reset();
        if (getDummyFDResult(face))
            cb.dummy = face.Box();
        else
            CLogger::Print(
                "Fail:Check if dummy result file is in device, or its format is correct\n");
        break;
    }
    case 0x18B3:
        VerifyNetwork();
        break;
    case 0x18B4:
        if (!Drain()) pRes->link.Abandon();
        Release();
        break;
    default:
        break;
    }
}
