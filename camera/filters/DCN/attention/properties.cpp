// The host's switches.

#include "camera/wire/properties.h"
#include "camera/common/CDebugUtility.h"
#include "camera/filters/DCN/CKvzDebugUtils.h"
#include "camera/filters/DCN/attention/Resource.h"
#include "camera/filters/DCN/debug_levels.h"
#include "camera/filters/DCN/test_values.h"
#include "pellum/make.h"

namespace {
constexpr int self_test_level = 255;
}

void CDcnAttnFiske::SetUp(std::uint32_t value) {
    ControlBlock& cb = *pCb;
    const auto has = [value](unsigned bit) { return (value >> bit & 1) != 0; };
    cb.singleFrameMode = has(0);
    cb.saveIntermediate = has(2);
    cb.skipAdNet = has(3);
    cb.isPdpOff = has(5);
    cb.fakeAttention = has(6);
    cb.bypass = has(7);
    cb.forceUsability = has(8);
    CLogger::Print("AD PCSet: single frame mode %d\n", cb.singleFrameMode);
    CLogger::Print("AD PCSet: save intermediate outputs %d\n", value & 4);
    CLogger::Print("AD PCSet: skip AD Nets %d\n", value & 8);
    CLogger::Print("AD PCSet: disable Pdp %d\n", cb.isPdpOff);
    CLogger::Print("AD PCSet: fake output %d\n", value & 0x40);
    CLogger::Print("AD PCSet: bypass NEXO %d\n", cb.bypass);
    CLogger::Print("AD PCSet: force usability %d\n", cb.forceUsability);
}

void CDcnAttnFiske::ShowMemory() const {
    std::uint64_t total = 0;
    kvzMemCount(total, "AD Filter Obj", sizeof(*this));
    kvzMemCount(total, "AD Resource Obj", sizeof(Resource));
    kvzMemCount(total, "AD ControlBlock Obj", sizeof(ControlBlock));
    kvzMemCount(total, "AD shared memory Obj", pRes->link.Memory().size);
    kvzMemCount(total, "AD Algo Container Obj", sizeof(KvzAttnAlgoContainer));
    if (pRes->detectors) pRes->detectors->memCount();
}

void CDcnAttnFiske::CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                                     std::uint32_t value) {
    if (head.channel != kKVZChlNumber && head.channel != 0)
        return void(PELLUM_ERROR(
            debugLevel_, "DCN Propertywrite only for ch. 3 (0 as well for historial reasons"));
    ControlBlock& cb = *pCb;

    static constexpr camera::Property<ControlBlock> switches[] = {
        camera::property_word<&ControlBlock::perfTest>(0x1906, "Attn: Perf Test %d\n"),
        camera::property_word<&ControlBlock::fakeAttention>(0x1907, "Attn: fake attn %d\n"),
        camera::property_word<&ControlBlock::cachesDepth>(0x1911),
        camera::property_word<&ControlBlock::forceObstruction>(0x1912, "Attn: force OD %d\n"),
    };
    if (camera::write_property(switches, cb, id, value)) return;

    switch (id) {
    case 0x18B0:
        SetUp(value);
        break;
    case 0x18B1:
        DbgLevelSet(debug_level_of(value, DbgLevelGet()));
        break;
    case 0x18B2:
        cb.dummy = pellum::try_make<sCIspFwDetectorADResults>();
        if (cb.dummy && getDummyADResult(*cb.dummy)) break;
        cb.dummy.reset();
        CLogger::Print("Fail:Check if dummy result file is in device, or its format is correct\n");
        break;
    case 0x18B4:
        if (!Drain()) pRes->link.Abandon();
        Release();
        pRes->detectors.reset();
        break;
    case 0x1900:
        if (value >= 3) return CAMERA_REFUSE("Attn: no input source %d", value);
        cb.inputSource = value;
        PELLUM_MESSAGE(debugLevel_, "Attn: Input source %d \n", value);
        break;
    case 0x1902:
        PELLUM_WARNING(debugLevel_, "Attn: output mode for A0 obsolete");
        break;
    case 0x1903:
        PELLUM_MESSAGE(debugLevel_, "Attn: Set net input");
        break;
    case 0x1908:
        if (value != 1 || cb.bypass) break;
        if (Enable() >= 0) CLogger::Print("AD: enabled models\n");
        break;
    case camera::property::attention:
        cb.skipAdNet = value == 0;
        CLogger::Print("Attn: Enable %d skipAdNet %d\n", value, cb.skipAdNet);
        break;
    case camera::property::attention_retry:
        cb.retryType = value;
        CLogger::Print("Attn: RetryType %d\n", value);
        break;
    case 0x190B:
        cb.saveIntermediate = true;
        PELLUM_MESSAGE(debugLevel_, "Attn: save intermediate");
        break;
    case camera::property::attention_flow:
        cb.flowType = value;
        cb.hasEngaged = false;
        CLogger::Print("Attn: FlowType %d Reset Engagement\n", value);
        break;
    case camera::property::attention_flow_end:
        CLogger::Print("Attn: KVZ stopped\n");
        break;
    case 0x1910:
        cb.testAttention = cb.testObstruction = value != 0;
        CLogger::Print("Attn: bit Perfect Test %d\n", cb.testAttention);
        break;
    case 0x1913:
        if (value <= 1) cb.isPdpOff = value == 0;
        PELLUM_MESSAGE(debugLevel_, "Attn: PDP disable %d", cb.isPdpOff);
        break;
    case 0x1914:
        ShowMemory();
        break;
    case 0x1930:
        if (CDebugUtility::instance != nullptr)
            CDebugUtility::instance->DbgLevelSet(self_test_level);
        for (int round = 0; round < 3; ++round) {
            CLogger::Print("Vispipe Operation starts\n");
            CropPipe::SelfTest(this, self_test_level);
            CLogger::Print("Vispipe Operation ends\n");
        }
        break;
    default:
        break;
    }
}
