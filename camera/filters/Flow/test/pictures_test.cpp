// Pictures from the pipeline's model, with registers that the test sets.

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/filters/Flow/test/flow_bench.h"

namespace camera::test {
namespace {

// The tests put a known picture through the model: set writes fields into the requests' register
// images, expose paints the raw buffers, and byte_at reads single bytes of what comes out.
struct FlowPictures : FlowBench {
    FlowPictures() : FlowBench(true) {}

    // Each request has its own register image, so a setting goes into all of them and holds
    // whichever one a frame is given. It is applied to the word already there, so that several
    // fields can share a word.
    static void set(FlowChannel& it, std::initializer_list<isp::Setting> settings) {
        for (unsigned int request = 0; request < it.requests; ++request)
            for (const isp::Setting setting : settings)
                it.client.ReqImage(request)->WriteRegValue(
                    setting.offset,
                    setting.applied_to(it.client.ReqImage(request)->Word(setting.offset)));
    }
    /// A grey that needs white balance; from column 40 on there is only the pedestal.
    static void expose(FlowChannel& it, std::uint32_t firstPixel) {
        // Less the pedestal of 64 the levels are 480, 240, 160 and 480. The white balance gains
        // make them equal: 240 * 8192 and 160 * 12288 are both 480 * 4096.
        constexpr std::uint16_t levels[] = {544, 304, 224, 544}, black = 64;
        // Holding on to the buffers makes the loop end: one that went back to the pool at once
        // could be taken again and again. All return when the function does.
        std::vector<HeldBuffer> all;
        while (HeldBuffer raw = it.raws.Take()) {
            // The stride counts bytes and the samples have two each, hence the division by 2 in
            // the index. The column's parity flips bit 0 of the index into levels and the row's
            // flips bit 1, so firstPixel 1 puts 304 at the top left.
            auto* const samples = static_cast<std::uint16_t*>(raw->DataPointer());
            for (std::uint32_t y = 0; y < it.height; ++y)
                for (std::uint32_t x = 0; x < it.width; ++x)
                    samples[y * raw->Stride() / 2 + x] =
                        x < 40 ? levels[firstPixel ^ x % 2 ^ y % 2 * 2] : black;
            all.push_back(raw);
        }
    }
    static void set_up(FlowChannel& it, std::uint32_t firstPixel) {
        const isp::GainStage level = isp::raw_scaler::black_level,
                             balance = isp::bayer::white_balance;
        // This scaler steps two pixels for each one it puts out, so the edge at column 40 of the
        // raw picture comes out at column 20.
        const auto& scaler = isp::back_end_scaler::scalers[0];
        // The offset of -4096 is 64 times the pedestal of 64, and is the same for all four
        // colours.
        for (std::uint32_t colour = 0; colour < 4; ++colour)
            set(it, {level.first_offset[colour].in(isp::raw_scaler::bases[0])(-4096),
                     level.gain[colour].in(isp::raw_scaler::bases[0])(3805)});
        CISPBESProcDrvFiske::LoadWarpM3();
        const std::uint32_t width = it.width, height = it.height;
        set(it, {isp::raw_scaler::source_size.in(isp::raw_scaler::bases[0])(width, height),
                 isp::bayer::source_size(width, height), isp::demosaic::source_size(width, height),
                 isp::noise::source_size(width, height), isp::colour::source_size(width, height),
                 scaler.source_size(width, height)});
        set(it, {isp::demosaic::first_pixel(firstPixel), balance.gain[COLOR_CHANNEL_R](8192),
                 balance.gain[COLOR_CHANNEL_B](12288), scaler.step_x(2 * isp::unit_step),
                 scaler.step_y(2 * isp::unit_step)});
        // This must agree with expose, which stores every sample in 16 bits of its own.
        it.setup.input.packType = FE_PIXEL_UNPACKED;
        expose(it, firstPixel);
    }
    // x counts bytes, not pixels: in an interleaved chroma plane two neighbours belong to the same
    // pair.
    static int byte_at(const HeldBuffer& picture, std::size_t plane, std::size_t x, std::size_t y) {
        return static_cast<std::uint8_t*>(
            picture->DataPointer(plane))[y * picture->Stride(plane) + x];
    }
};

// Half of white in linear light; the reset values have no gamma at the end.
TEST_F(FlowPictures, GreyComesOutGreyAndItsEdgeIsScaledWhateverTheFirstPixel) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        // The same number goes to the demosaic register and into the painted pattern, so all four
        // rounds must give the same grey.
        for (std::uint32_t firstPixel = 0; firstPixel < 4; ++firstPixel) {
            // expose reaches only the raw buffers that are in the pool at that moment, so this
            // comes before a frame is sent.
            set_up(it, firstPixel);
            it.Start();
            it.Send(it.Frame(1));
            const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
            // This has to be an ASSERT, since out[0] is read next.
            ASSERT_EQ(out.size(), 1u);
            const HeldBuffer& picture = out[0].buffers[FLOW_FRAME_STREAM0];
            EXPECT_NEAR(byte_at(picture, 0, 0, 0), 128, 1);
            // Columns 19 and 21 lie on either side of the scaled edge at 20. Column 20 itself
            // isn't checked, as the scaler may mix both sides there.
            EXPECT_NEAR(byte_at(picture, 0, 19, 23), 128, 1);
            EXPECT_EQ(byte_at(picture, 0, 21, 23), 0);
            // Bytes 8 and 9 are the two chroma values of one pair; 128 in both means no colour.
            EXPECT_NEAR(byte_at(picture, 1, 8, 11), 128, 1);
            EXPECT_NEAR(byte_at(picture, 1, 9, 11), 128, 1);
            it.Stop();
        }
    });
}

TEST_F(FlowPictures, BothPartsOfAMultiScaleJobMakeOnePictureAndItsPyramid) {
    with_channel([](FlowChannel& it) {
        for (const std::size_t pin : {0, 21, 22, 23})
            it.Lend(pin, 2, 4);
        // set_up gives every block the full size. The settings below replace some of those sizes,
        // so they have to come later.
        set_up(it, FE_FIRST_PIXEL_R);
        // The second scaler makes the pyramid's first level: 64 by 48 in steps of two gives 32 by
        // 24, with the edge at column 20 again.
        const auto& aux = isp::back_end_scaler::scalers[1];
        set(it, {isp::demosaic::split::bypass(false), isp::colour::merge::bypass(false),
                 isp::noise::source_size(32, 24), isp::colour::source_size(32, 24),
                 isp::colour::merge::output_size(64, 48), aux.source_size(64, 48),
                 aux.bypass(false), aux.output_size(32, 24), aux.step_x(2 * isp::unit_step),
                 aux.step_y(2 * isp::unit_step)});
        it.setup.dstEn |= FLOW_DST_MS_DOWN | FLOW_DST_MS_UP;
        it.Start();
        const sMsMbnrM$ConfigInfo scales = {{1, 1}, 2, {8, 4}, 2, {128, 128}, 64, {48, 24}, {}, 12};
        const sFlowBasePyramidConfig pyramid = {
            DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, 64, 48, true, false, 2};
        it.flow.SetMsMBNRM$Config(&scales, 0);
        it.flow.SetPyramidConfig(&pyramid, 0);
        it.flow.EnableDma(FLOWFISKE_DMA_GROUP_BES, 15, true, 0);
        sFrameExtraInfo frame = it.Frame(1);
        frame.bMsMbnrEn = true;
        it.Send(frame, [](sMetaData& meta) { meta.out.pyramidEnable = 1; });

        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME),
                          levels = it.Receive(VFLOWFISKE_OUTPUT_PYR);
        ASSERT_EQ(out.size() + levels.size(), 2u);
        EXPECT_NEAR(byte_at(out[0].buffers[0], 0, 19, 5), 128, 1);
        EXPECT_EQ(byte_at(out[0].buffers[0], 0, 21, 5), 0);
        // Each level is half as wide as the one before, so the edge moves from column 20 to 10.
        // The bytes checked are 18 and 22 in level 0, and 9 and 11 in level 1.
        for (const std::size_t level : {0, 1}) {
            EXPECT_NEAR(byte_at(levels[0].buffers[2], level, 18 >> level, 5), 128, 1);
            EXPECT_EQ(byte_at(levels[0].buffers[2], level, 22 >> level, 5), 0);
        }
    });
}

} // namespace
} // namespace camera::test
