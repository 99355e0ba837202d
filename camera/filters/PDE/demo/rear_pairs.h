#pragma once
// The two rear cameras before the depth filter: both see the same grain, far away.

#include "camera/filters/PDE/CPDEProc.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"

class RearPairs : public CObject {
  public:
    static constexpr std::uint16_t width = 640, height = 480;

    explicit RearPairs(CPDEProc& filter) : CObject("Pairs", nullptr), filter_(filter) {
        results_.AttachFilter(this);
        for (const std::size_t camera : {WIDE_CAM_CH, TELE_CAM_CH}) {
            filter.BindInput(camera, 0, CPDEPROC_INPUT_STEREO, &frames_[camera]);
            filter.ChannelStart(camera);
            picture_[camera] = HeldBuffer::From(&pictures_);
            record_[camera] = HeldBuffer::From(&records_);
            block_[camera] = HeldBuffer::From(&blocks_);
            std::uint32_t grain = 1;
            for (std::uint32_t& word :
                 std::span(picture_[camera].as<std::uint32_t>(), picture_size_ / 4))
                word = grain = grain * 1664525 + 1013904223;
            sMetaData& meta = *record_[camera].as<sMetaData>() = {};
            meta.distortion.crop = {0, 0, width, height};
            HostLayout().write_directory(*block_[camera].as<sCIspMetaDataShared>());
        }
        filter.BindBufferPool(TELE_CAM_CH, 0, DepthOutputs::NORMALISED, &maps_);
        filter.BindBufferPool(WIDE_CAM_CH, 0, CPDEPROC_POOL_GMS_INTERNAL, &points_);
        filter.BindOutput(TELE_CAM_CH, 0, CPDEPROC_OUTPUT_FRAME, &results_);
    }

    bool request() { return filter_.OutputConfig(TELE_CAM_CH, {3, width, height, 0}) == 0; }

    /// False: no disparities come.
    bool measure() {
        constexpr int patience = 1000;
        ++tag_;
        for (const std::size_t camera : {WIDE_CAM_CH, TELE_CAM_CH}) {
            record_[camera].as<sMetaData>()->syncTag.tag = tag_ & 0xFFFFFF;
            CBuffer* const buffers[] = {picture_[camera].get(), record_[camera].get(),
                                        block_[camera].get()};
            const pellumMsg message = pellumMsgOfBuffers(0, buffers, sFrameExtraInfo{});
            if (frames_[camera].Post(&message, patience) != 0) return false;
        }
        pellumMsg answer;
        if (results_.Pend(&answer, patience) != 0) return false;
        bool good = false;
        for (CBuffer* const buffer : answer.buffers())
            good |= HeldBuffer(buffer).as<std::uint16_t>() != nullptr;
        return good;
    }

  private:
    static constexpr std::size_t alignment_ = 64, picture_stride_ = 896, map_stride_ = 2 * width,
                                 picture_size_ = picture_stride_ * height,
                                 map_size_ = map_stride_ * height, record_size_ = sizeof(sMetaData),
                                 block_size_ = HostLayout().size(), points_size_ = 64064;
    CBufferPoolStatic pictures_{"Pictures",  nullptr,         2, 1, &picture_size_,
                                &alignment_, &picture_stride_};
    CBufferPoolStatic records_{"PairRecords", nullptr, 2, 1, &record_size_, &alignment_};
    CBufferPoolStatic blocks_{"PairBlocks", nullptr, 2, 1, &block_size_, &alignment_};
    CBufferPoolStatic maps_{"Disparities", nullptr, 2, 1, &map_size_, &alignment_, &map_stride_};
    CBufferPoolStatic points_{"Points", nullptr, 1, 1, &points_size_, &alignment_};
    CPipe frames_[2] = {{"Wide", nullptr, 2}, {"Tele", nullptr, 2}}, results_{"Pairs", nullptr, 2};
    HeldBuffer picture_[2], record_[2], block_[2];
    std::uint32_t tag_ = 0;
    CPDEProc& filter_;
};
