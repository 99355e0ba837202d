/*
 * Two wrappers add pairs of cameras to a depth rig. Each one's streaming() runs inside the rig's:
 * it makes pools and pipes, binds them to the filter, runs the test's body, stops the channels,
 * empties the output pipes and unbinds everything before those pools and pipes go away. The
 * pointers to the pipes are therefore good only within the body. There a test posts frames for one
 * camera at a time and reads what the filter sends.
 */
#pragma once
// Pairs of cameras that stream into the depth filter, beside the infrared one's own frames.

#include "camera/filters/PDE/test/depth_rig.h"

namespace camera::test {

/// The infrared and the colour camera stream into the filter.
template <typename Rig>
struct FrontPairOf : Rig {
    using Pool = DepthStream::Pool;
    using Rig::filter, Rig::infrared, Rig::to_sink, Rig::to_faces, Rig::sent, Rig::post;

    CPipe *infrared_frames = nullptr, *color_frames = nullptr;
    // Read once when streaming starts, so a test sets it before.
    bool has_second_map = true;
    float temperature = 0; ///< of the projector, in the pairs' frames

    void streaming(const std::function<void()>& body) {
        Rig::streaming([&] {
            Pool maps("Second", Rig::buffers, 1152 * Rig::map_rows, 1152);
            CPipe infrareds("Infrared", nullptr, 32), colors("Colour", nullptr, 32);
            infrared_frames = &infrareds, color_frames = &colors;
            filter->BindInput(infrared, 0, CPDEPROC_INPUT_STEREO, &infrareds);
            filter->BindInput(RGB_CAM_CH, 0, CPDEPROC_INPUT_STEREO, &colors);
            if (has_second_map) filter->BindBufferPool(infrared, 0, CPDEPROC_POOL_6, &maps.pool);
            filter->ChannelStart(RGB_CAM_CH);
            body();
            for (const std::size_t channel : {infrared, RGB_CAM_CH})
                EXPECT_EQ(filter->ChannelStop(channel, 1500), 0);
            // Lets go of the maps that were sent; their pool checks at its end that all its
            // buffers are back.
            sent(*to_sink), sent(*to_faces);
            // The rig's own streaming() stops this channel once more when the body returns, so it
            // has to run again.
            filter->ChannelStart(infrared);
            filter->BindInput(infrared, 0, CPDEPROC_INPUT_STEREO, nullptr);
            filter->BindInput(RGB_CAM_CH, 0, CPDEPROC_INPUT_STEREO, nullptr);
            filter->BindBufferPool(infrared, 0, CPDEPROC_POOL_6, nullptr);
        });
    }
    /// The colour camera's lens is somewhere, or at rest.
    void infrared_frame(std::int16_t lens = 0, std::uint32_t pattern = Rig::sparse) {
        post(*infrared_frames, [=, this](sMetaData& meta) {
            meta.projector.evaluation = pattern;
            meta.projector.temperature = temperature;
            meta.projector.colorFocusPosition = lens;
        });
    }
    void color_frame() {
        post(
            *color_frames, [](sMetaData&) {},
            [](std::vector<CBuffer*>& all) {
                // post() clears the block, so this flag would otherwise be 0. The block is third,
                // after the image and the record.
                HostBlock(all[2]).section<sCIspMetaDataSharedAE>()->aeStable = 1;
            });
    }
    static std::span<const std::uint16_t> values(const HeldBuffer& map) {
        // Half the size in bytes, as each value takes two. The view is good only while the buffer
        // is held.
        return {static_cast<const std::uint16_t*>(map->DataPointer()), map->Size() / 2};
    }
};

/// The two rear cameras stream into the filter.
template <typename Rig>
struct RearPairOf : Rig {
    using Edit = DepthStream::Edit;
    using Pool = DepthStream::Pool;
    using Rig::filter, Rig::to_sink, Rig::sent, Rig::post;

    /// What a frame's image is at, by the engine's address.
    std::uint32_t image = 0;
    CPipe* corrections = nullptr;

    void streaming(const std::function<void()>& body) {
        Rig::streaming([&] {
            // A map holds 640 columns of two bytes in 480 rows, the size that is requested below.
            // There is only one buffer of points.
            Pool maps("RearMaps", 24, 1280 * 480, 1280), points("RearPoints", 1, 64064),
                copies("Copies", 24, Rig::points_size, Rig::points_size),
                blocks("Blocks", 24, 2048);
            CPipe aligned("Corrections", nullptr, 32);
            CObject reader("Reader", nullptr);
            aligned.AttachFilter(&reader);
            corrections = &aligned;
            // Binds and unbinds by the same list, so that nothing stays bound to a pool or pipe
            // that is about to go away.
            const auto bind = [&](bool on) {
                for (std::uint32_t slot = 0; slot < DepthOutputs::DEPTH; ++slot)
                    filter->BindBufferPool(TELE_CAM_CH, 0, slot,
                                           !on                         ? nullptr
                                           : slot == DepthOutputs::GMS ? &copies.pool
                                                                       : &maps.pool);
                filter->BindBufferPool(TELE_CAM_CH, 0, CPDEPROC_POOL_META,
                                       on ? &blocks.pool : nullptr);
                filter->BindBufferPool(WIDE_CAM_CH, 0, CPDEPROC_POOL_GMS_INTERNAL,
                                       on ? &points.pool : nullptr);
                filter->BindOutput(TELE_CAM_CH, 0, CPDEPROC_OUTPUT_FRAME, on ? to_sink : nullptr);
                filter->BindOutput(WIDE_CAM_CH, 0, CPDEPROC_OUTPUT_IC, on ? &aligned : nullptr);
            };
            bind(true);
            for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
                filter->ChannelStart(rear);
            request(640, 480);
            body();
            for (const std::size_t rear : {WIDE_CAM_CH, TELE_CAM_CH})
                EXPECT_EQ(filter->ChannelStop(rear, 1500), 0);
            sent(*to_sink), corrected();
            bind(false);
            // The reader is declared after the pipe and so is destroyed first; the pipe must have
            // let go of it by then.
            aligned.AttachFilter(nullptr);
        });
    }
    void request(std::uint16_t columns, std::uint16_t rows, std::uint32_t options = 0) {
        EXPECT_EQ(filter->OutputConfig(TELE_CAM_CH, {3, columns, rows, options}), 0);
    }
    void pass(CPipe* camera, std::uint32_t tag, const Edit& edit = nullptr) {
        post(
            *camera,
            [&](sMetaData& meta) {
                // Keeps the low 24 bits: 0x1000002 becomes 2.
                meta.syncTag.tag = tag & 0xFFFFFF;
                meta.distortion.crop = {0, 0, 640, 480};
                if (edit) edit(meta);
            },
            [&](std::vector<CBuffer*>& all) {
                // post() picks the buffer itself, so its address can be noted only here. It is cut
                // to 32 bits, the width of the engine's registers.
                image = static_cast<std::uint32_t>(
                    reinterpret_cast<std::uintptr_t>(all[0]->DataPointer()));
            });
    }
    // Empties the pipe, so each call returns only what has come since the one before.
    std::vector<sPDE_GMSCorrections> corrected() {
        std::vector<sPDE_GMSCorrections> all;
        for (pellumMsg message; corrections->Pend(&message, 0) == 0;)
            all.push_back(load<sPDE_GMSCorrections>(message.references.extra));
        return all;
    }
};

} // namespace camera::test
