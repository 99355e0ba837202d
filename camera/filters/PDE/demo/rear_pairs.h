/*
 * Plays two rear cameras to the depth filter and reads back its disparity map, closing the loop by
 * which the filter corrects a drifted camera. The constructor binds pipes and pools to the filter
 * and draws undrifted cards. After request(), each measure() posts one frame per camera under a
 * common tag, then keeps the map for at() and the newest correction. That correction changes the
 * pictures at the next show(), so a caller has to alternate the two to see the drift shrink.
 */
#pragma once
// The two rear cameras before the depth filter, and two cards before them. Their frames follow the
// filter's corrections, as those of the capture filter do.

#include "camera/filters/PDE/CPDEProc.h"
#include "camera/filters/PDE/demo/paired_cards.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"

class RearPairs : public CObject {
  public:
    static constexpr std::uint16_t width = 640, height = 480;

    explicit RearPairs(CPDEProc& filter) : CObject("Pairs", nullptr), filter_(filter) {
        results_.AttachFilter(this);
        corrections_.AttachFilter(this);
        // The channels also index the arrays of two below, so they have to be 0 and 1.
        for (const std::size_t camera : {WIDE_CAM_CH, TELE_CAM_CH}) {
            filter.BindInput(camera, 0, CPDEPROC_INPUT_STEREO, &frames_[camera]);
            filter.ChannelStart(camera);
            picture_[camera] = HeldBuffer::From(&pictures_);
            record_[camera] = HeldBuffer::From(&records_);
            block_[camera] = HeldBuffer::From(&blocks_);
            sMetaData& meta = *record_[camera].as<sMetaData>() = {};
            meta.distortion.crop = {0, 0, width, height};
            // The filter drops a rear camera's frame that comes without a host block, so each
            // camera gets one with its directory written.
            HostLayout().write_directory(*block_[camera].as<sCIspMetaDataShared>());
        }
        filter.BindBufferPool(TELE_CAM_CH, 0, DepthOutputs::NORMALISED, &maps_);
        filter.BindBufferPool(WIDE_CAM_CH, 0, CPDEPROC_POOL_GMS_INTERNAL, &points_);
        filter.BindOutput(TELE_CAM_CH, 0, CPDEPROC_OUTPUT_FRAME, &results_);
        filter.BindOutput(WIDE_CAM_CH, 0, CPDEPROC_OUTPUT_IC, &corrections_);
        show({});
    }

    void show(const PairedCards& cards) {
        cards_ = cards;
        // What the filter sees is the drift plus its own correction: 1.5 rows with a y of -1.4
        // leave 0.1. An efl of 1 changes nothing, hence the - 1.
        cards_.low += correction_.y;
        cards_.large += correction_.efl - 1;
        for (const std::size_t camera : {WIDE_CAM_CH, TELE_CAM_CH}) {
            cards_.draw(camera == WIDE_CAM_CH, picture_[camera]->DataPointer(), picture_stride_);
            // Tells the filter which correction these pictures already contain.
            record_[camera].as<sMetaData>()->distortion.correction = correction_.corrId;
        }
    }
    /// As the filter sees them.
    const PairedCards& cards() const { return cards_; }

    bool request() { return filter_.OutputConfig(TELE_CAM_CH, {3, width, height, 0}) == 0; }

    /// False: no disparities come.
    bool measure() {
        constexpr int patience = 1000;
        ++tag_;
        for (const std::size_t camera : {WIDE_CAM_CH, TELE_CAM_CH}) {
            // Both frames need the same tag, or the filter takes the second for a new pair and
            // drops the first. The tag is kept to 24 bits.
            record_[camera].as<sMetaData>()->syncTag.tag = tag_ & 0xFFFFFF;
            CBuffer* const buffers[] = {picture_[camera].get(), record_[camera].get(),
                                        block_[camera].get()};
            const pellumMsg message = pellumMsgOfBuffers(0, buffers, sFrameExtraInfo{});
            if (frames_[camera].Post(&message, patience) != 0) return false;
        }
        pellumMsg answer;
        if (results_.Pend(&answer, patience) != 0) return false;
        // Gives the old map back to its pool before a new one is kept.
        map_.Release();
        std::size_t place = 0;
        // The slots begin at place 1 of the answer. The loop goes on past the map, so that each
        // buffer passes through a holder.
        for (CBuffer* const buffer : answer.buffers())
            if (HeldBuffer held(buffer); place++ == 1 + DepthOutputs::NORMALISED) map_ = held;
        pellum::port::sleep(1); // the filter looks at the matches when it has sent the map
        // Empties the pipe without waiting; of several corrections the last one stays.
        while (corrections_.Pend(&answer, 0) == 0)
            std::memcpy(&correction_, answer.references.extra, sizeof(correction_));
        return static_cast<bool>(map_);
    }

    /// In millimetres; 0: unknown.
    unsigned at(unsigned x, unsigned y) const {
        // The disparity of something endlessly far. A card at 500 mm adds 13.05 / 0.5 = 26.1
        // pixels, which makes 85.05, stored as 2722 in steps of 1/32; that reads back as 500 mm.
        constexpr double infinity = 58.95;
        constexpr std::uint16_t hole = 0x1FFF;
        const std::uint16_t value = map_.as<std::uint16_t>()[y * width + x];
        const double disparity = value / 32.0;
        // A hole would otherwise read as 66 mm, and a disparity at or below infinity would divide
        // by zero or give a negative distance.
        return value != hole && disparity > infinity
                   ? static_cast<unsigned>(
                         1000 * PairedCards::pixels_at_one_metre / (disparity - infinity) + 0.5)
                   : 0;
    }

  private:
    // A wide row takes 672 * 10 / 8 = 840 bytes, and 896 is the next multiple of 64. The map's
    // rows have no gaps, which at() relies on when it multiplies by the width.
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
    CPipe frames_[2] = {{"Wide", nullptr, 2}, {"Tele", nullptr, 2}}, results_{"Pairs", nullptr, 2},
          corrections_{"Corrections", nullptr, 2};
    // Declared after the pools, so that the buffers are let go before their pools are destroyed.
    HeldBuffer picture_[2], record_[2], block_[2], map_;
    sPDE_GMSCorrections correction_ = {0, 0, 1, 0, {}};
    PairedCards cards_;
    std::uint32_t tag_ = 0;
    CPDEProc& filter_;
};
