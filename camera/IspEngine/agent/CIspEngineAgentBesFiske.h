#pragma once
// Warps the host's pictures through the back end's main scaler, one run of the engine for each
// tile. eStripJobBuffer has a job's buffers.

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/agent/CIspEngineSubAgent.h"
#include "camera/IspEngine/agent/WarpJob.h"
#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"

#include <atomic>

class CIspEngineAgentBesFiske final : public CIspEngineSubAgent {
  public:
    /// What it takes of the host's.
    static constexpr std::size_t memorySize = 1728;
    static constexpr std::uint32_t memoryTag = arch::tag("WARP");

    CIspEngineAgentBesFiske(const char* name, CObject* parent, int priority, std::size_t channels);
    ~CIspEngineAgentBesFiske() override;

    // For any task. A job that runs keeps the compression that it has begun with.
    void CompressConfigSet(const sCIspGeneralProcessCompressParam& config);
    /// The number that the controller has given the newest job.
    std::uint32_t StripProcessingFrameCntGet() const { return stripProcessingFrameCnt; }

    void BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t size,
                         void* extra) override;

  private:
    using Sizes = sCIspGeneralProcessOutputCompressedSize;
    static constexpr std::uint32_t stripWords = memorySize / 4;

    static int ISRBesProcDone(void*, unsigned int status, eQispInterruptSource, unsigned int,
                              unsigned int semaphore);
    isp::Refusal Process(CBuffer* const* ref, std::uint8_t sharpnessKnob);
    sCIspGeneralProcessCompressParam CompressConfigGet() const;
    void PrintCompressConfig(const sCIspGeneralProcessCompressParam& config) const;

    // CIspEngineAgentBesFiskeWarp.cpp
    Sizes PicWarpTileProcess(const WarpJob& job);
    void SetUpScaler(const WarpJob& job, const sCBesWarpCmd& tile, bool tileMode, bool withGrid);
    void SetUpChannel(const WarpJob& job, const sCBesWarpCmd& tile, WarpJob::Side side,
                      std::size_t plane, std::uint32_t written);
    void SetUpGrid(std::uint32_t words);
    void RunTile(bool tileMode);

    std::unique_ptr<CIspEngineClientFiske> pIspClient;
    int isrHandle_;
    unsigned int reqId, dmaId;
    CISPLogicalDMAManagerFiske* pDmaManager = nullptr;
    std::unique_ptr<CISPBESProcDrvFiske> hDrv;
    PooledSignal semaProcDone{"semaProcDone != (SEMA)0", "signalAvail == true"};
    std::int32_t* pWarpM3DmaBuffer;

    PooledMutex compressLock_;
    sCIspGeneralProcessCompressParam compressCfg = {};
    std::atomic<std::uint32_t> stripProcessingFrameCnt = 0;
};
