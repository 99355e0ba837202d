#include "camera/IspEngine/agent/CIspEngineAgentBesFiske.h"

#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "camera/IspEngine/agent/requests.h"
#include "camera/IspEngine/common/shared_memory.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/bases/command.h"
#include "camera/common/trace.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "rtxc/arm.h"

CIspEngineAgentBesFiske::CIspEngineAgentBesFiske(const char* name, CObject* parent, int priority,
                                                 std::size_t channels)
    : CIspEngineSubAgent(name, parent, priority, channels),
      pWarpM3DmaBuffer(static_cast<std::int32_t*>(isp::shared_memory(memorySize, memoryTag))) {
    char childName[nameSize];
    PELLUM_CHECK(ASSERT, NULL != pWarpM3DmaBuffer);
    pIspClient = pellum::make<CIspEngineClientFiske>(
        "NULL != pIspClient", NameAppend(childName, "IspEngClient", 0), this, 2u, false);
    pIspClient->Unmask(INTERRUPT_SRC_SOURCE_DONE);
    isrHandle_ = pIspClient->InterruptRegister(INTERRUPT_SRC_SOURCE_DONE, ISRBesProcDone, nullptr);
    CIspHWRegConfigFiske* image = nullptr;
    reqId = pIspClient->ReqGet(&image);
    PELLUM_CHECK(ASSERT, pIspClient->invalid_id != reqId);
    dmaId = pIspClient->DmaManagerGet(&pDmaManager);
    PELLUM_CHECK(ASSERT, NULL != pDmaManager);
    hDrv = pellum::make<CISPBESProcDrvFiske>("hDrv != 0", NameAppend(childName, "IspBesProcDrv", 0),
                                             this, image, pDmaManager);
    SpawnTask();
}

CIspEngineAgentBesFiske::~CIspEngineAgentBesFiske() {
    hDrv.reset();
    pIspClient->ReqReturn(reqId);
    pIspClient->DmaManagerReturn(dmaId, false);
    pIspClient->InterruptUnregister(isrHandle_);
    pIspClient->Mask(INTERRUPT_SRC_SOURCE_DONE);
    CSharedMemory::Free(pWarpM3DmaBuffer);
}

int CIspEngineAgentBesFiske::ISRBesProcDone(void*, unsigned int status, eQispInterruptSource,
                                            unsigned int, unsigned int semaphore) {
    return CIspOperationRuntimeResourceFiske::SignalIf(status, 0x03800000, semaphore);
}

// --- compression ---------------------------------------------------------------------------------

void CIspEngineAgentBesFiske::CompressConfigSet(const sCIspGeneralProcessCompressParam& config) {
    ISP_LOG(30, "BES GP Compress Config: received\n");
    {
        const CScopedLock lock(compressLock_);
        compressCfg = config;
    }
    PrintCompressConfig(config);
}

sCIspGeneralProcessCompressParam CIspEngineAgentBesFiske::CompressConfigGet() const {
    const CScopedLock lock(compressLock_);
    return compressCfg;
}

void CIspEngineAgentBesFiske::PrintCompressConfig(
    const sCIspGeneralProcessCompressParam& config) const {
    ISP_LOG(30, "compressCfg: inCompEn %d outCompEn %d inputTot %d outputTot %d\n",
            config.inputCompressEn, config.outputCompressEn, config.inputTot, config.outputTot);
    const auto print = [this](const char* side, const sCIspCompressPlaneConfig(&planes)[2]) {
        for (int plane = 0; const sCIspCompressPlaneConfig& it : planes) {
            ISP_LOG(30, "%sCfg[%d]: Valid=%d,TMode=%d,HMode=%d,Hdr:Stride=%d,Size=%d,Offset=%d",
                    side, plane, it.valid, it.tileMode, it.headerMode, it.headerStride,
                    it.headerSize, it.headerOffset);
            ISP_LOG(30, "%sCfg[%d]: Data:Size=%d,Offset=%d,P=%d", side, plane, it.dataSize,
                    it.dataOffset, it.dataP);
            ++plane;
        }
    };
    if (config.inputCompressEn != 0) print("in", config.inputCompressCfg[0]);
    if (config.outputCompressEn != 0) print("out", config.outputCompressCfg[0]);
}

// --- jobs ----------------------------------------------------------------------------------------

void CIspEngineAgentBesFiske::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                                              std::size_t size, void* extra) {
    PELLUM_CHECK(PRE, buffers == 5);
    TracePoint(KTRACE_EVENT_CBESBUFFERIN);
    ISP_LOG(40, "BES GP Request: received");
    HeldBuffer held[STRIP_JOB_BUFFER_TOT];
    std::ranges::transform(ref, ref + buffers, held, [](CBuffer* it) { return HeldBuffer(it); });

    const sMetaData* const meta = held[STRIP_JOB_METADATA].as<sMetaData>();
    // One camera's jobs may have overtaken another's.
    if (meta != nullptr)
        stripProcessingFrameCnt =
            std::max(stripProcessingFrameCnt.load(), meta->proc.gpStripFrameCnt);
    isp::log_refusal(*this, Process(ref, meta != nullptr ? meta->proc.gpSharpnessKnob : 0));

    // Behind the host's metadata stand a request's five outputs; a warp has only the third.
    if (size >= sizeof(sFrameExtraInfo) &&
        camera::load<sFrameExtraInfo>(extra).kind == FRAME_KIND_GENERAL_PROCESS)
        PassOn(pin, {ref[STRIP_JOB_INPUT], ref[STRIP_JOB_PARAMETERS], ref[STRIP_JOB_HOST_METADATA],
                     nullptr, nullptr, ref[STRIP_JOB_OUTPUT], nullptr, nullptr});
    ISP_LOG(50, "GPGP Command end %.3f", Milliseconds(IspTimeCodeGet()));
}

isp::Refusal CIspEngineAgentBesFiske::Process(CBuffer* const* ref, std::uint8_t sharpnessKnob) {
    WarpJob job(ref[STRIP_JOB_INPUT], ref[STRIP_JOB_OUTPUT], CompressConfigGet(), sharpnessKnob);
    ISP_TRY(job.Read(isp::bytes_of(ref[STRIP_JOB_PARAMETERS])));
    const std::span hostMeta = isp::bytes_of(ref[STRIP_JOB_HOST_METADATA]);
    std::uint32_t sizesAt = 0;
    isp::copy_from(hostMeta, Sizes::offset_at, sizesAt);
    ISP_REQUIRE_TEXT("offset + sizeof(sCIspGeneralProcessOutputCompressedSize) <= metaSize",
                     sizesAt == 0 || sizesAt + sizeof(Sizes) <= hostMeta.size());

    ISP_LOG(30, "BESAgent: tileCount %d tileMode 0x%x", job.info.tileCount, job.info.tileMode);
    for (const sCBesWarpCmd& it : job.Tiles())
        ISP_LOG(30,
                "BESAgent: input (%4d %4d w %4d h %4d), output (%4d %4d w %4d h %4d), slice "
                "(%d %d)",
                it.inputStartX, it.inputStartY, it.inputW, it.inputH, it.outputStartX,
                it.outputStartY, it.outputW, it.outputH, it.warpSliceCount, it.warpSliceHeight);
    if (job.bringsCompression) {
        ISP_LOG(30, "Setting BES GP Compress Config from GP parameter\n");
        CompressConfigSet(job.compressCfg);
    }

    const unsigned long long start = IspTimeCodeGet();
    const Sizes sizes = PicWarpTileProcess(job);
    const unsigned long long end = IspTimeCodeGet();
    ISP_LOG(30, "IspEngineAgent: Warp [%llu, %llu] %.3f", start, end, Milliseconds(end - start));
    if (sizesAt == 0) return nullptr;
    std::memcpy(&hostMeta[sizesAt], &sizes, sizeof(sizes));
    WriteBackDataCacheRange(&hostMeta[sizesAt], sizeof(sizes));
    ISP_LOG(30, "BESAgent after operation: lumaOutSize %d chromaOutSize %d", sizes.lumaOutSize,
            sizes.chromaOutSize);
    return nullptr;
}
