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

void CDcnAttnFiske::InputSourceSet(std::uint32_t source) {
    if (source >= 3) return CAMERA_REFUSE("Attn: no input source %d", source);
    pCb->inputSource = source;
    PELLUM_MESSAGE(debugLevel_, "Attn: Input source %d \n", source);
}

/// From a file of the host's.
void CDcnAttnFiske::DummyLoad() {
    pCb->dummy = pellum::try_make<sCIspFwDetectorADResults>();
    if (pCb->dummy && getDummyADResult(*pCb->dummy)) return;
    pCb->dummy.reset();
    CLogger::Print("Fail:Check if dummy result file is in device, or its format is correct\n");
}

void CDcnAttnFiske::CropsTest() {
    if (CDebugUtility::instance != nullptr) CDebugUtility::instance->DbgLevelSet(self_test_level);
    for (int round = 0; round < 3; ++round) {
        CLogger::Print("Vispipe Operation starts\n");
        CropPipe::SelfTest(this, self_test_level);
        CLogger::Print("Vispipe Operation ends\n");
    }
}

// clang-format off
#define WRITE(...) []([[maybe_unused]] CDcnAttnFiske& it, [[maybe_unused]] std::uint32_t value) { __VA_ARGS__; }
#define WORD(id, word, ...) {id, WRITE(it.pCb->word = static_cast<decltype(ControlBlock::word)>(value)), \
                             [](const CDcnAttnFiske& it) { return std::uint32_t{it.pCb->word}; }, __VA_ARGS__}
void CDcnAttnFiske::CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id, std::uint32_t word) {
    namespace property = camera::property;
    static constexpr camera::Property<CDcnAttnFiske> properties[] = {
        {0x18B0, WRITE(it.SetUp(value))},
        {0x18B1, WRITE(it.DbgLevelSet(debug_level_of(value, it.DbgLevelGet())))},
        {0x18B2, WRITE(it.DummyLoad())},
        {0x18B4, WRITE(if (!it.Drain()) it.pRes->link.Abandon(); it.Release(); it.pRes->detectors.reset())},
        {0x1900, WRITE(it.InputSourceSet(value))},
        {0x1902, WRITE(PELLUM_WARNING(it.debugLevel_, "Attn: output mode for A0 obsolete"))},
        {0x1903, WRITE(PELLUM_MESSAGE(it.debugLevel_, "Attn: Set net input"))},
        WORD(0x1906, perfTest, "Attn: Perf Test %d\n"),
        WORD(0x1907, fakeAttention, "Attn: fake attn %d\n"),
        {0x1908, WRITE(if (value == 1 && !it.pCb->bypass && it.Enable() >= 0) CLogger::Print("AD: enabled models\n"))},
        {property::attention, WRITE(it.pCb->skipAdNet = value == 0;
                                    CLogger::Print("Attn: Enable %d skipAdNet %d\n", value, it.pCb->skipAdNet))},
        WORD(property::attention_retry, retryType, "Attn: RetryType %d\n"),
        {0x190B, WRITE(it.pCb->saveIntermediate = true; PELLUM_MESSAGE(it.debugLevel_, "Attn: save intermediate"))},
        {property::attention_flow, WRITE(it.pCb->flowType = value; it.pCb->hasEngaged = false;
                                         CLogger::Print("Attn: FlowType %d Reset Engagement\n", value))},
        {property::attention_flow_end, WRITE(CLogger::Print("Attn: KVZ stopped\n"))},
        {0x1910, WRITE(it.pCb->testAttention = it.pCb->testObstruction = value != 0;
                       CLogger::Print("Attn: bit Perfect Test %d\n", it.pCb->testAttention))},
        WORD(0x1911, cachesDepth),
        WORD(0x1912, forceObstruction, "Attn: force OD %d\n"),
        {0x1913, WRITE(if (value <= 1) it.pCb->isPdpOff = value == 0;
                       PELLUM_MESSAGE(it.debugLevel_, "Attn: PDP disable %d", it.pCb->isPdpOff))},
        {0x1914, WRITE(it.ShowMemory())},
        {0x1930, WRITE(it.CropsTest())},
    };
    // clang-format on
    if (head.channel != kKVZChlNumber && head.channel != 0)
        PELLUM_ERROR(debugLevel_,
                     "DCN Propertywrite only for ch. 3 (0 as well for historial reasons");
    else
        camera::write_property(properties, *this, id, word);
}
#undef WORD
#undef WRITE
