// What engineers test on a device. A difference is in the log; the firmware goes on.

#include "camera/common/BufferDiff.h"
#include "camera/filters/DCN/CKvzDebugUtils.h"
#include "camera/filters/DCN/devices.h"
#include "camera/filters/DCN/faces/Resource.h"
#include "camera/filters/DCN/faces/face_network.h"
#include "camera/filters/DCN/network_samples.h"
#include "pellum/make.h"

#include <memory>
#include <new>

void CFDDcnProcFiske::ShowSizes() const {
    using Attention = sCIspMetaDataSharedAttention;
    const struct {
        const char* name;
        std::size_t size;
    } records[] = {
        {"sCIspMetaDataSharedFDDCN", sizeof(sCIspMetaDataSharedFD)},
        {"sCIspMetaDataSharedAttention", sizeof(Attention)},
        {"sCIspFwDetectorADMetaData", sizeof(Attention::Judgement)},
        {"sCIspFwDetectorAdPostProcCheckpoint", sizeof(sCIspFwDetectorAdPostProcCheckpoint)},
        {"sCIspFwDetectorUxFeedbackMetaData", sizeof(sCIspFwDetectorUxFeedbackMetaData)},
        {"sCIspFwDetectorUxFeedbackProcCheckpoint",
         sizeof(sCIspFwDetectorUxFeedbackProcCheckpoint)},
        {"sCIspFwDetectorOdMetaData", sizeof(sCIspFwDetectorOdResults)},
        {"sCIspFwDetectorOdPostProcCheckpoint", sizeof(sCIspFwDetectorOdPostProcCheckpoint)},
        {"sCIspFwDetectorTemporalFilterCheckpoint",
         sizeof(sCIspFwDetectorTemporalFilterCheckpoint)},
    };
    for (const auto& [name, size] : records)
        CLogger::Print("%-40s | %zu\n", name, size);
    for (std::uint32_t i = 0; i < NEXO_NET_TOT; ++i)
        CLogger::Print("net[%d] 0x%x\n", i, kNexoModelContracts::versions[i]);
}

void CFDDcnProcFiske::ShowMemory() const {
    std::uint64_t memory = 0, test = 0;
    CLogger::Print("FD Meta data size: %d\n", static_cast<int>(sizeof(sCIspMetaDataSharedFD)));
    kvzMemCount(memory, "FD Filter Obj", sizeof(*this));
    kvzMemCount(memory, "FD Resource Obj", sizeof(Resource));
    kvzMemCount(memory, "FD ControlBlock Obj", sizeof(ControlBlock));
    kvzMemCount(memory, "FD shared memory Obj", pRes->link.Memory().size);
    kvzMemCount(memory, "FD Proc Obj", sizeof(FwDetectorFdPostProc));
    kvzMemCount(memory, "FD Config", sizeof(FwDetectorFdPostProcConfig));
    kvzMemCount(test, "FD testVector",
                network_samples::face_input().size() + network_samples::face_output().size());
    CLogger::Print("FD: mem %zu test %zu\n", static_cast<std::size_t>(memory),
                   static_cast<std::size_t>(test));
}

/// Writes to memory that is shared with the accelerator.
void CFDDcnProcFiske::testIpcAllocate() {
    constexpr std::size_t size = 4096;
    if (Enable() < 0) return;
    std::uint32_t index = 0;
    void* const memory = CNexoClient::instance->GetIpcSharedBuffer(size, index);
    CLogger::Print("Ipc allocation %p index %d", memory, index);
    if (memory == nullptr) return;
    {
        const NeuralLink::Use use(pRes->link);
        if (!use) return;
        CLogger::Print("memory access start");
        for (std::size_t i = 0; i < size; ++i)
            static_cast<std::uint8_t*>(memory)[i] = static_cast<std::uint8_t>(i + i / 255);
    }
    CNexoClient::instance->ReturnIpcSharedBuffer(memory, index);
    CLogger::Print("memory access done, memory returned.");
}

void CFDDcnProcFiske::VerifyNetwork() const {
    CKvzNetworkTest::verifyNet(
        {NEXO_NET_Z415_FD2D, network_samples::face_input(), network_samples::face_output()});
}

namespace {

/// Judges what the sample network has written, apart from all frames.
class SampleJudge {
  public:
    explicit SampleJudge(SysPlatformId device)
        : state_(new (std::nothrow) FwDetectorFdPostProcState) {
        isReady = state_ != nullptr &&
                  processor_.start(fwDetectorFaceModel, {}, *state_, true, {}, device);
    }
    ~SampleJudge() { processor_.stop(); }

    bool Run(sCIspFwDetectorFDResults& results) {
        results = {};
        return processor_.process(face_network::output(network_samples::face_output().data()), 0,
                                  CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT, results);
    }
    bool isReady = false;

  private:
    const std::unique_ptr<FwDetectorFdPostProcState> state_;
    FwDetectorFdPostProc processor_;
};

} // namespace

/// 0: each pass finds the same faces.
int CFDDcnProcFiske::testPostProcessing(std::uint32_t passes) const {
    struct Run {
        sCIspFwDetectorFDResults first, results;
    };
    SampleJudge judge(this_device(debugLevel_));
    const auto it = pellum::try_make<Run>();
    if (!judge.isReady || !it || !judge.Run(it->first)) return -1;
    int rc = 0;
    for (std::uint32_t pass = 0; pass < passes; ++pass) {
        const bool isSame = judge.Run(it->results) && compareFDResult(it->results, it->first) == 0;
        CLogger::Print("%s FD Pass[%d] v.s Ref", detector_verdict(isSame), pass);
        if (!isSame) rc = -1;
    }
    return rc;
}

/// The frame has been judged by the sample picture.
void CFDDcnProcFiske::CompareWithReference(const void* output) const {
    constexpr int level = 255;
    sBufferDiffStat stat;
    BufferDiff(output, network_samples::face_output().data(), face_network::size, 1,
               face_network::size, stat, level);
    CLogger::Print("%s FD Net output verification", detector_verdict(stat.numDiff == 0));
    SampleJudge judge(this_device(debugLevel_));
    const auto reference = pellum::try_make<sCIspFwDetectorFDResults>();
    const bool isSame = judge.isReady && reference && judge.Run(*reference) &&
                        compareFDResult(pRes->results, *reference) == 0;
    CLogger::Print("%s FD final result verification", detector_verdict(isSame));
    CLogger::Print("FD Version: Model %s", pRes->results.version);
}
