#pragma once
// Writes one frame's faces for the host, and tells the region service of them. Over 2 KB: too large
// for the filter's stack.

#include "camera/bases/HeldBuffer.h"
#include "camera/filters/AICam/AcV1FrameInput.h"
#include "camera/filters/AICam/wire.h"
#include "camera/records/regions.h"

struct sMetaData;

class CAICamMetaKesto1 {
  public:
    /// The frame's own metadata, which stays as long as its results are written.
    void Initialize(const sMetaData& meta, int level);
    /// -1: the pool has no buffer, and the frame has no record. A buffer that was made for faces
    /// alone gets them without the debug data.
    int AcquireKestoMeta(CBufferPool* pool, bool debug);

    void ReportROI(const AcV1Result& results, std::size_t channel);
    int WriteResult(const AcV1Result& results, sCIspFDProcMsgExtraInfo& extra, std::size_t channel);
    int WriteReplayData(const AcV1FrameInput& input);
    void SaveResult(const AcV1Result& result, eKestoAcResult stage);

    std::uint32_t FrameNumber() const { return frameNumber_; }
    std::size_t PayloadSize() const {
        return hasDebugData_ ? kesto::size_with_debug_data : sizeof(sCIspKestoResults);
    }
    /// Null: the frame's buffer has none.
    template <typename Section>
    Section* DebugSection(eKestoDebugSection section) const {
        if (!hasDebugData_) return nullptr;
        return reinterpret_cast<Section*>(reinterpret_cast<std::byte*>(debug()) +
                                          kesto::debug_layout.sections[section].offset);
    }

    HeldBuffer fdMeta;

  private:
    sCIspKestoResults* results() const {
        return static_cast<sCIspKestoResults*>(fdMeta->DataPointer());
    }
    sCIspKestoDebugData* debug() const {
        return reinterpret_cast<sCIspKestoDebugData*>(results() + 1);
    }

    bool hasDebugData_ = false; ///< the host may write into the buffer at any time
    std::uint64_t timeStamp_ = 0;
    std::uint32_t frameNumber_ = 0xFFFFFFFF;
    int dbgLevel = 20;
    _sROIInfoNode node_ = {};
};
