// The filter on the vision pipe's model, with the test in the place of capture and the history.

#include "arch/round_up.h"
#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspOperationVisPipeFiske.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/bases/post.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/filters/VisionResize/CVisionResizeFiske.h"
#include "camera/filters/VisionResize/subsampling.h"
#include "camera/records/channels.h"
#include "camera/records/metadata.h"
#include "camera/system/test/board.h"
#include "chip/devices/front_end/vision_pipe.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/link/CSharedMemory.h"

namespace camera::test {
namespace {

// The output is 216x256 throughout. The whole 4032x3024 gives ratios of 18 and 11, so each
// direction is quartered to 1008x756. At 4224 the source is wider than 4096, so the width is
// halved once more, to 528. A crop of 500x3024 has ratios 2 and 11 and is halved both ways, since
// 756 / 216 is below 4; at 4000 rows 1000 / 216 reaches 4, and both are quartered to 125x1000. A
// crop of 4034 leaves the source, and an empty one is out of the resizer's reach.
TEST(VisionSubsampling, TheSubsamplerLeavesTheResizerAStepBelowEight) {
    const struct {
        sRectSize source, crop;
        bool force;
        sRectSize seen; ///< 0: refused
    } cases[] = {
        {{4032, 3024}, {4032, 3024}, true, {1008, 756}},
        {{4032, 3024}, {216, 256}, true, {108, 128}},
        {{4032, 3024}, {216, 256}, false, {216, 256}},
        {{4224, 3024}, {4224, 3024}, true, {528, 756}},
        {{4032, 3024}, {500, 3024}, true, {250, 1512}},
        {{4032, 4000}, {500, 4000}, true, {125, 1000}},
        {{4032, 3024}, {4034, 3024}, true, {}},
        {{4032, 3024}, {0, 3024}, true, {}},
    };
    for (const auto& [source, crop, force, seen] : cases) {
        const auto plan =
            vision_subsampling(source, {0, 0, crop.width, crop.height}, {216, 256}, force);
        // A refused plan counts as 0x0, which no accepted plan can have, so one table covers both
        // outcomes.
        EXPECT_EQ(plan ? plan->crop.width : 0, seen.width) << crop.width << "x" << crop.height;
        EXPECT_EQ(plan ? plan->crop.height : 0, seen.height) << crop.width << "x" << crop.height;
    }
}

struct VisionResize : PoweredBoard {
    static constexpr std::uint32_t width = 4032, height = 3024;
    // A row is 216 samples of two bytes, 432 bytes, which the alignment of 64 makes 448. Tests
    // that step through rows as 16-bit samples therefore advance by stride / 2, which is 224, and
    // not by 216.
    static constexpr std::size_t meta_size = sizeof(sMetaData), stride = 448,
                                 image_size = 256 * stride, alignment = 64;

    // The filter with its pools and pipes, started for as long as the object lives. The filter is
    // declared after what it is bound to, so it is destroyed before them.
    struct Parts {
        explicit Parts(bool infrared = false)
            : filter("VisionRes", nullptr, 46, 4, infrared ? IR_CAM_CH : WIDE_CAM_CH, infrared) {
            out.AttachFilter(&metas);
            infraredOut.AttachFilter(&metas);
            filter.BindInput(0, &in);
            filter.BindOutput(CVISIONRESIZE_OUTPUT_0, &out);
            filter.BindOutput(CVISIONRESIZE_OUTPUT_1, &infraredOut);
            filter.BindBufferPool(CVISIONRESIZE_POOL_OUTPUT_INTERNAL_0, &images);
            filter.InputCropSet({0, 0, width, height});
            filter.Start();
        }
        // Stopping comes first, so that the filter gives up a frame it still holds. Then the 4
        // metas and 2 images must be back, which makes each test a check for leaked buffers too. A
        // test has to drop the messages it doesn't read, and let go of its own buffers before this
        // runs.
        ~Parts() {
            filter.Stop();
            out.AttachFilter(nullptr);
            infraredOut.AttachFilter(nullptr);
            EXPECT_EQ(metas.BufferInPoolGet() + images.BufferInPoolGet(), 6);
        }
        /// Whether the capture filter may arm the frame.
        bool announce(sRectSize sensor = {width, height}) {
            return announce(sensor, {0, 0, sensor.width, sensor.height});
        }
        /// `cut` is what the sensor interface lets pass.
        bool announce(sRectSize sensor, const sBTRect& cut) {
            // This hold ends when the function returns. From then on a meta that is missing from
            // the pool is with the filter or in a message.
            const HeldBuffer meta = HeldBuffer::From(&metas);
            // The buffers are used again from frame to frame, so what isn't set below has to be
            // zero and not a leftover.
            sMetaData& it = *meta.as<sMetaData>() = {};
            it.sensorWidth = sensor.width;
            it.sensorHeight = sensor.height;
            const sRect16 passes = sRect16::of(cut);
            std::memcpy(it.zoom.inputCrop, &passes, sizeof(passes));
            it.projector.kind = 1;
            it.statInputIndex = DATA_SOURCE_VELMO_SENS0;
            sFrameExtraInfo info = {};
            info.semaAckReady = ready;
            post_buffers(&in, sent, {meta.get(), nullptr, nullptr}, info);
            // The filter raises the semaphore when the capture filter may go on, so a true answer
            // means it did so within the timeout of 3. It doesn't mean that an image will follow:
            // a refused crop is acknowledged as well.
            return pellum::port::wait(ready, 3) == PELLUM_OK;
        }

        CBufferPoolStatic metas{"Metas", nullptr, 4, 1, &meta_size, &alignment};
        // Only two small images exist, so a filter that kept the image of a lost frame would soon
        // have none left.
        CBufferPoolStatic images{"Images", nullptr, 2, 1, &image_size, &alignment, &stride};
        CPipe in{"In", nullptr, 4}, out{"Out", nullptr, 4}, infraredOut{"IROut", nullptr, 4};
        PooledSemaphore ready;
        CVisionResizeFiske filter;
        std::size_t sent = 0;
    };

    // Bits of the mask that routes a sensor frame. The last two can be combined to feed both pipes
    // from one frame; the first reaches neither of them.
    static constexpr std::uint32_t elsewhere = 1, to_pipe = 1 << 10, to_infrared_pipe = 1 << 11;

    // Plays one frame of the scene through the model. Announce it first, for the pipe's settings
    // have to be in place when the pixels come.
    void pass_frame(std::uint32_t destinations, sRectSize sensor = {width, height},
                    chip::Cutout cut = {}) {
        chip::SensorFrame frame;
        frame.array_width = frame.width = sensor.width;
        frame.array_height = frame.height = sensor.height;
        frame.exposure.seconds = 0.004;
        chip::resize_for_vision(machine, wrapper.isp_config(), board.isp().bank(0), board.scene(),
                                {{DATA_SOURCE_VELMO_SENS0, 0, destinations}, frame, cut, {}});
        // Gives the filter's task time to send the image on, because the tests then look into the
        // output pipes without waiting.
        pellum::port::sleep(2);
    }
};

// The dark surface begins at the centre of the scene, so the edge belongs at column 108 of 216:
// column 106 is bright and 109 black. The samples are taken from row 255, the last, which shows
// that the image was written to its end.
TEST_F(VisionResize, AFrameThatIsRoutedToThePipeBecomesASmallImageOfTheScene) {
    board.scene().surfaces = {{.colour = chip::grey(0.8f)},
                              {.area = {0, -100, 100, 100}, .colour = chip::grey(0)}};
    powered([&](Configurator&) {
        Parts it;
        ASSERT_TRUE(it.announce());
        const auto source = isp::vision::resizer::source_size.in(isp::vision::pipe_bases[0] +
                                                                 isp::vision::resizer_stage);
        // The registers must hold the frame's settings as soon as it is acknowledged. A quarter of
        // 4032x3024 is 1008x756.
        EXPECT_EQ(board.isp().bank(0).read(source.x.offset), source(1008, 756).bits);

        pellumMsg message;
        // A frame that isn't routed to the pipe must neither complete the announced one nor use it
        // up: the next frame still fills it.
        pass_frame(elsewhere);
        EXPECT_NE(it.out.Pend(&message, 0), 0);
        pass_frame(to_pipe);
        ASSERT_EQ(it.out.Pend(&message, 0), 0);
        const HeldBuffer meta(message.buffers()[1]), image(message.buffers()[3]);
        const auto* const row =
            static_cast<std::uint16_t*>(image->DataPointer()) + 255 * stride / 2;
        EXPECT_GT(row[106], 1000);
        EXPECT_EQ(row[109], 0);
    });
}

// The crop is given in the sensor's coordinates, whatever part of the picture the sensor interface
// lets pass. Its centre is 1584 + 864 / 2 = 2016, the middle of 4032, so the edge stays at column
// 108 for both cuts.
TEST_F(VisionResize, AZoomedCamerasImageShowsTheSamePartOfTheScene) {
    board.scene().surfaces = {{.colour = chip::grey(0.8f)},
                              {.area = {0, -100, 100, 100}, .colour = chip::grey(0)}};
    powered([&](Configurator&) {
        Parts it;
        it.filter.InputCropSet({1584, 1000, 864, 1024});
        // The second cut starts at 1200, so the crop has to move to 1584 - 1200 = 384 within it.
        // Left at 1584 it would end at 2448, beyond the cut's width of 2016.
        for (const sBTRect& cut : {sBTRect{0, 0, width, height}, {1200, 800, 2016, 1512}}) {
            ASSERT_TRUE(it.announce({width, height}, cut));
            pass_frame(to_pipe, {width, height}, {std::uint32_t(cut.x), std::uint32_t(cut.y)});
            pellumMsg message;
            ASSERT_EQ(it.out.Pend(&message, 0), 0) << cut.x;
            // All four are held just for this turn of the loop, so that they are back in the pools
            // before the next announcement.
            const HeldBuffer raw(message.buffers()[0]), meta(message.buffers()[1]),
                block(message.buffers()[2]), image(message.buffers()[3]);
            const auto* const row = image.as<std::uint16_t>() + 128 * stride / 2;
            EXPECT_GT(row[106], 1000) << cut.x;
            EXPECT_EQ(row[109], 0) << cut.x;
        }
    });
}

TEST_F(VisionResize, TheInfraredCameraAlsoGivesItsWholeImage) {
    constexpr sRectSize sensor = {1104, 1312};
    // 1104 samples of two bytes are 2208 bytes, which the alignment makes 2240.
    constexpr std::size_t whole_stride = 2240, whole_size = whole_stride * sensor.height;
    board.scene().surfaces = {{.colour = chip::grey(0.8f)}};
    powered([&](Configurator&) {
        // Declared before the parts, so that it outlives the filter that is bound to it.
        CBufferPoolStatic whole("Whole", nullptr, 1, 1, &whole_size, &alignment, &whole_stride);
        Parts it(true);
        it.filter.BindBufferPool(CVISIONRESIZE_POOL_OUTPUT_INFRARED, &whole);
        it.filter.PropertyWrite(IR_CAM_CH, it.filter.PROPERTY_INFRARED_OUTPUT, 1);
        // The engine has cut a face out.
        constexpr std::uint32_t subsampling = isp::vision::pipe_bases[1] + 0x1F8;
        constexpr std::uint32_t weights = isp::vision::pipe_bases[1] + 0x200;
        // The second pipe is left with settings other than the filter's. The announcement has to
        // clear them, or the whole image would be subsampled and weighted as the engine last
        // wanted it.
        board.isp().bank(0).write(subsampling, 0xF1F);
        board.isp().bank(0).write(weights, 0x101010);
        ASSERT_TRUE(it.announce(sensor));
        EXPECT_EQ(board.isp().bank(0).read(subsampling), 0);
        EXPECT_EQ(board.isp().bank(0).read(weights), 0);
        const auto source = isp::vision::resizer::source_size.in(isp::vision::pipe_bases[0] +
                                                                 isp::vision::resizer_stage);
        EXPECT_EQ(board.isp().bank(0).read(source.x.offset), source(276, 328).bits)
            << "whatever the crop: the detector knows only this size";

        pass_frame(to_pipe | to_infrared_pipe, sensor);
        pellumMsg message;
        ASSERT_EQ(it.infraredOut.Pend(&message, 0), 0);
        const HeldBuffer image(message.buffers()[0]), meta(message.buffers()[1]);
        // The small image of the same frame isn't looked at, but its buffers must go back before
        // the parts count them.
        it.out.Drop();
        const auto* const row = static_cast<std::uint16_t*>(image->DataPointer()) +
                                (sensor.height - 1) * whole_stride / 2;
        // The last pixel of the last row is lit only if the image was written in full size.
        EXPECT_NE(row[sensor.width - 1], 0);
    });
}

/// As the attention filter cuts a face out, with the second pipe.
void scale_a_picture() {
    using Operation = CIspOperationVisPipeFiske;
    constexpr std::uint16_t across = 512;
    // The operation's own memory comes first in the block, rounded up so that the picture behind
    // it is aligned to 64 as well.
    const std::size_t own = arch::round_up(Operation::GetPIOMemroySize(), 64);
    const std::unique_ptr<void, void (*)(void*)> memory(
        CSharedMemory::Malloc(own + across * across, arch::tag("TEST")), CSharedMemory::Free);
    const auto config = std::make_unique<Operation::Config>();
    Operation::RunTimeResource resource;
    resource.Acquire();
    Operation operation("resize", nullptr, nullptr, memory.get(), Operation::GetPIOMemroySize());
    Operation::ResizeConfig resize;
    Operation::getResizeConfig(resize,
                               {across | across << 16, across, across, 0, 0, across, across});
    Operation::configReset(*config);
    Operation::configRes(*config, resize, 1);
    operation.setConfig(*config);
    // Input and output are the same 512x512 picture of one byte a pixel. Its content is never set
    // or looked at: what matters is that the engine has used the pipe.
    const sCIspBuffer picture = {static_cast<std::byte*>(memory.get()) + own,
                                 1,
                                 across,
                                 across,
                                 across,
                                 CISP_INPUT_FORMAT_RAW8};
    operation.Operate(resource, &picture, &picture, 1, 1);
}

// The engine's job falls between the announcement and the frame, when the filter's settings are
// already in the pipes. They have to survive it, or be put back, for the whole image to come out.
TEST_F(VisionResize, TheEngineRunsAPipeBesideTheFrameThatIsToCome) {
    constexpr sRectSize sensor = {1104, 1312};
    constexpr std::size_t whole_stride = 2240, whole_size = whole_stride * sensor.height;
    board.scene().surfaces = {{.colour = chip::grey(0.8f)}};
    powered([&](Configurator& system) {
        system.CreateISPEngine(20);
        CBufferPoolStatic whole("Whole", nullptr, 1, 1, &whole_size, &alignment, &whole_stride);
        Parts it(true);
        it.filter.BindBufferPool(CVISIONRESIZE_POOL_OUTPUT_INFRARED, &whole);
        it.filter.PropertyWrite(IR_CAM_CH, it.filter.PROPERTY_INFRARED_OUTPUT, 1);
        for (int frame = 0; frame < 3; ++frame) {
            ASSERT_TRUE(it.announce(sensor));
            // The pool of whole images has a single buffer, so the frame that is replaced must
            // give it back before this one can have an image.
            ASSERT_TRUE(it.announce(sensor)) << "the sensor has lost the one before";
            scale_a_picture();
            pass_frame(to_pipe | to_infrared_pipe, sensor);
            pellumMsg message;
            ASSERT_EQ(it.infraredOut.Pend(&message, 0), 0);
            const HeldBuffer image(message.buffers()[0]), meta(message.buffers()[1]);
            it.out.Drop();
            auto* const last = static_cast<std::uint16_t*>(image->DataPointer()) +
                               (sensor.height - 1) * whole_stride / 2 + sensor.width - 1;
            // The pixel is cleared after the look, because the next round gets the same buffer and
            // would otherwise pass on this round's value.
            EXPECT_NE(std::exchange(*last, 0), 0) << frame;
        }
    });
}

TEST_F(VisionResize, ABadCropOrALostFrameCostsOneImageAndAStopOutlastsASilentSensor) {
    powered([&](Configurator&) {
        Parts it;
        // 2 + 4032 is beyond the sensor's width, so the frame gets no image. It is acknowledged
        // all the same, and its meta is back at once.
        it.filter.InputCropSet({2, 0, width, height});
        EXPECT_TRUE(it.announce());
        EXPECT_THAT(said(), HasSubstr("no image of 216x256"));
        EXPECT_EQ(it.metas.BufferInPoolGet(), 4);

        it.filter.InputCropSet({0, 0, width, height});
        EXPECT_TRUE(it.announce());
        EXPECT_TRUE(it.announce()) << "the sensor has lost the one before";
        // Of the 6 buffers one meta and one image are out, those of the second frame; the first
        // frame's have come back.
        EXPECT_EQ(it.metas.BufferInPoolGet() + it.images.BufferInPoolGet(), 4);
        pass_frame(to_pipe);
        EXPECT_EQ(it.out.Drop().messages, 1u);
        // No frame follows this one. The destructor's stop has to return without it and still find
        // the 6 buffers in their pools.
        EXPECT_TRUE(it.announce());
    });
}

} // namespace
} // namespace camera::test
