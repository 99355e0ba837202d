#pragma once
// The infrared camera's two detectors, one behind the other, and buffers for frames that somebody
// paints: for the demonstration and the tests.

#include "camera/bases/HeldBuffer.h"
#include "camera/filters/DCN/attention/CDcnAttnFiske.h"
#include "camera/filters/DCN/faces/CFDDcnProcFiske.h"
#include "camera/filters/PDE/patterns.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"
#include "pellum/link/CSharedMemory.h"

#include <algorithm>
#include <cstring>

namespace camera {

class DetectorPair {
  public:
    static constexpr std::size_t buffers = 16, channel = CFDDcnProcFiske::kKVZChlNumber;
    static constexpr std::size_t raw_stride = 1408, raw_size = raw_stride * 1315,
                                 small_stride = 448, small_size = small_stride * 256;
    using FD = sCIspMetaDataSharedFD;
    using Attention = sCIspMetaDataSharedAttention;

    struct Pool {
        Pool(const char* name, std::size_t size, std::size_t stride)
            : bytes(CBufferPoolStatic::PoolSizeGet(buffers, 1, &size, &alignment)),
              memory(CSharedMemory::Malloc(bytes, 0)),
              pool(name, nullptr, memory, bytes, buffers, 1, &size, &alignment, &stride) {}
        static constexpr std::size_t alignment = 64;
        const std::size_t bytes;
        void* const memory; ///< stays the host's
        CBufferPoolStatic pool;
    };

    /// With the sections that the detectors write to.
    static HostLayout whole_layout() {
        HostLayout it;
        for (const std::size_t section :
             {FD::section, Attention::section, std::size_t{sCIspMetaDataSharedDepth::section},
              std::size_t{CISP_META_DATA_CRC}})
            it.enable(section, true);
        return it;
    }

    explicit DetectorPair(const HostLayout& layout = whole_layout(),
                          std::uint32_t itsFlow = KVZ_FLOW_ATTENTION)
        : blocks("Blocks", layout.size(), 0), flow(itsFlow), layout_(layout) {
        exposure.AttachFilter(&reader_);
        faces.BindInput(channel, 0, 0, &infrared);
        faces.BindInput(channel, 0, 1, &depths);
        faces.BindOutput(channel, 0, CFDDCNPROC_OUTPUT_FRAME, &found_);
        faces.BindOutput(channel, 0, CFDDCNPROC_OUTPUT_FRAME_D, &passed_);
        attention.BindInput(channel, 0, 0, &found_);
        attention.BindInput(channel, 0, 1, &passed_);
        attention.BindOutput(channel, 0, CDCNPROC_OUTPUT_1, &exposure);
        for (CDcnProcFiske* const it : Filters()) {
            it->Start();
            it->ChannelStart(channel);
        }
    }
    ~DetectorPair() {
        for (CDcnProcFiske* const it : Filters()) {
            it->ChannelStop(channel);
            it->Stop();
        }
        Told();
        exposure.AttachFilter(nullptr);
    }

    struct Frame {
        HeldBuffer raw, meta, block, small;

        explicit operator bool() const { return raw && meta && block && small; }
        sMetaData& record() const { return *meta.as<sMetaData>(); }
        HostBlock host() const { return HostBlock(block.get()); }
        FD& faces() const { return *host().section<FD>(); }
        Attention& attention() const { return *host().section<Attention>(); }
    };
    /// An infrared one that flood light has lit. Its pictures are still whatever was there.
    Frame Next() {
        Frame it = {HeldBuffer::From(&raws.pool), HeldBuffer::From(&metas.pool),
                    HeldBuffer::From(&blocks.pool), HeldBuffer::From(&smalls.pool)};
        if (!it) return it;
        std::memset(it.meta->DataPointer(), 0, it.meta->Size());
        std::memset(it.block->DataPointer(), 0, it.block->Size());
        auto& header = *it.block.as<sCIspMetaDataShared>();
        layout_.write_directory(header);
        sMetaData& meta = it.record();
        header.frameCount = meta.frameCount = number++;
        meta.timestamp = 200'000 * std::uint64_t{number};
        meta.ae.bracketMode = 255;
        meta.ae.irMarker = static_cast<std::int32_t>(flow);
        meta.ae.strobePattern = 3;
        meta.projector.evaluation = CISP_PROJECTOR_SUBMODE_IRFLOOD;
        meta.imageDataRegion = {0, 2, 1104, 1312};
        it.host().section<sCIspMetaDataSharedAE>()->faceLight = meta.ae.strobePattern;
        return it;
    }
    /// An empty one of depths.
    Frame NextDepths() {
        Frame it = Next();
        it.record().projector.evaluation = CISP_PROJECTOR_SUBMODE_SPARSE;
        it.record().projector.bPDEFrame = 1;
        return it;
    }
    static void Post(CPipe& pipe, const Frame& it) {
        CBuffer* const all[] = {it.raw.get(), it.meta.get(), it.block.get(), it.small.get()};
        const pellumMsg message = pellumMsgOfBuffers(0, all, sFrameExtraInfo{});
        pipe.Post(&message, PELLUM_FOR_EVER);
    }
    /// How many frames exposure has heard of since.
    std::size_t Told(int timeout = 0) {
        std::size_t count = 0;
        for (pellumMsg message; exposure.Pend(&message, count == 0 ? timeout : 0) == 0; ++count)
            HeldBuffer(message.buffers()[0]).Release();
        return count;
    }
    std::array<CDcnProcFiske*, 2> Filters() { return {&faces, &attention}; }

    Pool raws{"Raws", raw_size, raw_stride}, metas{"Metas", sizeof(sMetaData), 0},
        smalls{"Smalls", small_size, small_stride}, blocks;
    CPipe infrared{"In", nullptr, 20}, depths{"Depths", nullptr, 8}, exposure{"FD2AE", nullptr, 64};

  private:
    CPipe found_{"FD2AD", nullptr, 8}, passed_{"FD2AD_D", nullptr, 8};
    CObject reader_{"Reader", nullptr};

  public:
    CFDDcnProcFiske faces{"FDDcn", nullptr, 80, 96, 4};
    CDcnAttnFiske attention{"ADDcn", nullptr, 79, 96, 4};
    std::uint32_t number = 0, flow;

  private:
    const HostLayout layout_;
};

} // namespace camera
