/*
 * Warps pictures through the agent and compares the output's bytes with the input or with ffmpeg's
 * result for the same matrix. A test describes tiles in a gp::Warp, sends them with warp() or
 * user->Post(), and looks at the output once the request has ended. Where pixels can't tell, the
 * model's on_start hook reads a job's registers, and said() and stores() show why a job was
 * refused and that it wrote nothing.
 */
#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/records/metadata.h"

#include <cmath>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace camera::test {
namespace {

struct Warps : AgentRig {
    static constexpr std::uint16_t width = 256, height = 128;
    static constexpr gp::Warp::Rect all = {0, 0, width, height};
    static constexpr gp::Matrix identity = gp::shift(0, 0);

    /// Samples of one byte, or of ten bits in two.
    static void draw(const LentPicture& it, std::size_t sampleBytes = 1) {
        // Half as many rows of chroma follow the luma, hence rows * 3 / 2. With two bytes per
        // sample the odd bytes are the high ones and stay below 4, so the largest sample, 3 * 256
        // + 250 = 1018, fits into ten bits.
        for (std::size_t y = 0; y < it.rows * 3 / 2; ++y)
            for (std::size_t x = 0; x < it.stride; ++x)
                it.Row(y)[x] =
                    (x * 7 + y * 13 + x * y) % (sampleBytes == 2 && x % 2 != 0 ? 4 : 251);
    }
    /// Counts the rows of `out` that don't show `in` from that place on, in bytes and rows of luma.
    static int rows_that_differ(const LentPicture& in, const LentPicture& out, std::size_t bytes,
                                std::size_t rows, std::size_t x = 0, std::size_t y = 0) {
        int count = 0;
        for (std::size_t row = 0; row < rows; ++row)
            count += std::memcmp(out.Row(row), in.Row(y + row) + x, bytes) != 0;
        // Chroma has half the rows, so y is halved and must be even. x stays as it is, because
        // chroma comes in pairs of samples for two pixels: 8 bytes of luma to the right are 4
        // pairs, again 8 bytes.
        for (std::size_t row = 0; row < rows / 2; ++row)
            count +=
                std::memcmp(out.Row(out.rows + row), in.Row(in.rows + y / 2 + row) + x, bytes) != 0;
        return count;
    }

    /// Each plane has 1,024 bytes of header, and its payload behind them.
    static sCIspGeneralProcessCompressParam compression(bool input, std::uint32_t lumaBytes) {
        sCIspGeneralProcessCompressParam it = {};
        (input ? it.inputCompressEn : it.outputCompressEn) = 1;
        const std::uint16_t mode =
            input ? CISP_COMPRESS_TILE_MODE_32x4 : CISP_COMPRESS_TILE_MODE_16x8;
        sCIspCompressPlaneConfig* const planes =
            input ? it.inputCompressCfg[0] : it.outputCompressCfg[0];
        for (const std::uint32_t plane : {0, 1})
            planes[plane] = {mode, 0, 0, 128, 1024, 1024, lumaBytes >> plane, 0, 1};
        return it;
    }
};

TEST_F(Warps, IdentityMatricesLeaveThePictureAsItIs) {
    const struct {
        std::uint16_t tiles, tileMode, sliceHeight, sampleBytes, x;
    } cases[] = {{1, 1, 64, 1, 0},  {2, 1, 16, 1, 0},  {1, 0, 32, 1, 0},
                 {2, 0, 128, 2, 0}, {1, 1, 64, 1, 10}, {2, 1, 16, 2, 10}};
    with_agent([&] {
        for (const auto& it : cases) {
            const LentPicture in(320 * it.sampleBytes, height), out(320 * it.sampleBytes, height);
            draw(in, it.sampleBytes);
            gp::Warp job;
            job.info.tileMode = it.tileMode;
            job.info.inputFormat = it.sampleBytes == 2 ? CISP_INPUT_FORMAT_YCC420_10 : 0;
            job.info.outputFormat = it.sampleBytes == 2 ? GENERAL_PROCESS_OUTPUT_YCC420_10 : 0;
            const std::uint16_t across = width / it.tiles;
            for (std::uint16_t x = 0; x < width; x += across)
                job.add({std::uint16_t(it.x + x), 0, across, height}, {x, 0, across, height},
                        identity, it.sliceHeight);
            warp({.warp = job}, in, out);
            EXPECT_EQ(
                rows_that_differ(in, out, width * it.sampleBytes, height, it.x * it.sampleBytes), 0)
                << "case " << &it - cases << log;
            // The pictures are 320 samples wide and the job fills 256 of them, so the first byte
            // behind those must still hold the unwritten pattern.
            EXPECT_EQ(out.Row(5)[width * it.sampleBytes], Lent::unwritten);
        }
    });
}

TEST_F(Warps, AShiftMovesItAndATileWithoutSlicesIsScaled) {
    with_agent([&] {
        const LentPicture in(width, height), out(width, height);
        draw(in);
        // The matrix leads from output to input: output (0, 0) shows input (8, 4). The last 8
        // columns and 4 rows would need pixels from outside the input, so they aren't compared.
        warp({.warp = gp::Warp().add(all, all, gp::shift(8, 4))}, in, out);
        EXPECT_EQ(rows_that_differ(in, out, width - 8, height - 4, 8, 4), 0);

        // Without a matrix the tile scales its input to its output, here 2 to 1, so output (30,
        // 10) shows input (60, 20).
        warp({.warp = gp::Warp().add(all, {0, 0, 128, 64}, std::nullopt)}, in, out);
        EXPECT_EQ(out.Row(10)[30], in.Row(20)[60]);
    });
}

TEST_F(Warps, AnInputInOnePlaneMayBeginAtAnyPair) {
    with_agent([&] {
        const Lent in(640 * height), block([] {
            gp::Warp job;
            job.info.inputFormat = CISP_INPUT_FORMAT_YCC422;
            return gp::parameter_block({.warp = job.add({10, 0, width, height}, all, identity)});
        }());
        const LentPicture out(width, height);
        std::ranges::generate(in.bytes, [n = 0]() mutable { return n++ % 251; });
        user->Post({user->Link({in.Plane(640)}).get(), out.Link(*user).get(),
                    user->Link({block.Plane()}).get()});
        user->Await();
        // A pixel takes two bytes here and the tile's input starts at column 10, so output column
        // 40 comes from byte 6 * 640 + 2 * 50 = 3940. The four bytes there are luma and chroma in
        // turn for two pixels. Luma row 6 has its chroma in row 6 / 2 = 3 behind the output's
        // luma.
        const std::uint8_t* const pair = &in.bytes[6 * 640 + 2 * (10 + 40)];
        EXPECT_THAT((std::array{out.Row(6)[40], out.Row(height + 3)[40], out.Row(6)[41],
                                out.Row(height + 3)[41]}),
                    testing::ElementsAreArray(pair, 4));
    });
}

TEST_F(Warps, ATurnAgreesWithFfmpeg) {
    const gp::Matrix m = gp::turn(5, width / 2, height / 2);
    std::vector<std::uint8_t> source, ours;
    with_agent([&] {
        const LentPicture in(width, height), out(width, height);
        // The picture is smooth, with values from 28 to 228, so small differences in interpolation
        // cost little in the score; hard edges would cost more.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                in.Row(y)[x] = std::lround(128 + 100 * std::sin(x / 9.0) * std::cos(y / 7.0));
        warp({.warp = gp::Warp().add(all, all, m, 16)}, in, out);
        source.assign(in.Row(0), in.Row(height));
        ours.assign(out.Row(0), out.Row(height));
    });

    const auto file = std::filesystem::temp_directory_path() / ("warp" + std::to_string(getpid()));
    // The temporary stream closes at the end of this statement, so the file is complete before
    // ffmpeg opens it.
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<char*>(source.data()), source.size());
    std::string command = "ffmpeg -nostdin -v error -f rawvideo -pix_fmt gray -s 256x128 -i " +
                          file.string() + " -f rawvideo -vf perspective=";
    // The perspective filter takes the input points to show at the output's corners, in the order
    // top left, top right, bottom left, bottom right. The matrix gives just these: for (256, 0)
    // they are m[0] * 256 + m[2] and m[3] * 256 + m[5].
    for (const auto& [x, y] : {std::pair<int, int>{0, 0}, {width, 0}, {0, height}, {width, height}})
        command += std::to_string(m[0] * x + m[1] * y + m[2]) + ":" +
                   std::to_string(m[3] * x + m[4] * y + m[5]) + ":";
    std::FILE* const judge = popen((command + "linear -").c_str(), "r");
    std::vector<std::uint8_t> theirs(ours.size());
    EXPECT_EQ(std::fread(theirs.data(), 1, theirs.size(), judge), source.size());
    pclose(judge);
    std::filesystem::remove(file);

    double squares = 0;
    for (std::size_t i = 0; i < ours.size(); ++i)
        squares += std::pow(ours[i] - theirs[i], 2);
    // This is the peak signal-to-noise ratio. More than 30 decibels mean a mean squared error
    // below 255 * 255 / 1000, about 65. Equal pictures divide by zero, which gives infinity here
    // and passes.
    const double decibels = 10 * std::log10(255.0 * 255 * ours.size() / squares);
    RecordProperty("decibels", std::to_string(decibels));
    EXPECT_GT(decibels, 30);
}

TEST_F(Warps, FullHDInSeventeenSlicesSendsItsStripBufferAndReportsTheJobsNumber) {
    model.set_detail(chip::Detail::none);
    std::array<std::uint32_t, 4> seen = {};
    model.on_start = [&](const chip::isp::Job& job) {
        seen = {job.source, get(job.bank, isp::dma::linear_size.in(isp::map.channels[153].offset)),
                get(job.bank, isp::back_end_scaler::warp::line_config),
                get(job.bank, isp::dma::replicate.in(isp::map.channels[158].offset +
                                                     isp::dma::writing.scale))};
    };
    with_agent([&] {
        const LentPicture picture(1920, 1080);
        const Lent meta(sizeof(sMetaData)),
            block(gp::parameter_block(
                {.warp = gp::Warp().add({0, 0, 1920, 1080}, {0, 0, 1920, 1080}, identity)}));
        meta.Wipe(0);
        reinterpret_cast<sMetaData*>(meta.bytes.data())->proc.gpStripFrameCnt = 41;
        user->Post({picture.Link(*user).get(), picture.Link(*user).get(),
                    user->Link({block.Plane()}).get(), user->Link({meta.Plane()}).get()});
        user->Await();
        // The plain input shows as source 37, where the next test's compressed one shows as 38.
        // The strip buffer's size counts words of four bytes, so 110 stands for 440 bytes.
        EXPECT_THAT(seen, testing::ElementsAre(37, 110, 1, 0));
        std::uint32_t count = 0;
        user->agent.StripProcessingFrameCntGet(&count);
        EXPECT_EQ(count, 41u);
    });
}

TEST_F(Warps, CompressedTilesLieBackToBackAndCanBeReadAgain) {
    with_agent([&] {
        const LentPicture in(384, height), packed(512, height), out(384, height);
        const Lent hostMeta(64);
        const auto sizes = [&](std::size_t word) {
            return reinterpret_cast<std::uint32_t*>(hostMeta.bytes.data())[word];
        };
        hostMeta.Wipe(0);
        hostMeta.bytes[8] = 32;
        draw(in);
        gp::Warp job;
        for (std::uint16_t x = 0; x < 384; x += 128)
            job.add({x, 0, 128, height}, {x, 0, 128, height}, identity);
        warp({.warp = job, .compression = compression(false, 384 * height)}, in, packed, &hostMeta);
        EXPECT_EQ(std::pair(sizes(8), sizes(9)), std::pair(384u * height, 192u * height));
        // A tile's luma takes 128 * 128 = 16384 bytes, so the three begin at 1024, 17408 and
        // 33792, behind the header. The first 128 bytes of each are compared with the top row of
        // its part of the input.
        for (std::size_t tile = 0; tile < 3; ++tile)
            EXPECT_EQ(std::memcmp(packed.Row(0) + 1024 + tile * 128 * height,
                                  in.Row(0) + 128 * tile, 128),
                      0);

        // The block's compression stays for the next job, until the command brings another.
        const gp::Warp whole = gp::Warp().add(all, all, identity);
        // This job brings no compression of its own; the luma size of 256 * 128 = 32768 shows that
        // the earlier setting still applies.
        warp({.warp = whole}, in, packed, &hostMeta);
        EXPECT_EQ(sizes(8), std::uint32_t{width} * height);
        const sCIspCmdChGeneralProcessCompressConfig command = {{},
                                                                compression(true, width * height)};
        user->agent.StripProcessingCompressConfigSet(&command);
        std::uint32_t source = 0;
        model.on_start = [&](const chip::isp::Job& started) { source = started.source; };
        warp({.warp = whole}, packed, out, &hostMeta);
        EXPECT_EQ(source, 38u) << "only tiles can be compressed";
        EXPECT_EQ(rows_that_differ(in, out, width, height), 0);
        EXPECT_EQ(std::pair(sizes(8), sizes(9)), std::pair(0u, 0u));
    });
}

TEST_F(Warps, AJobThatBreaksALimitInItsLastTileTouchesNothing) {
    using P = gp::Parameters;
// A change works on a copy of a valid job. As tile is the second of two, a check that looked at
// the first alone would let the job pass. Having no capture, the lambda converts to the table's
// plain function pointer.
#define BREAK(...)                                                                                 \
    [](P& p) {                                                                                     \
        [[maybe_unused]] sCBesWarpCmd& tile = p.warp->info.tiles[1];                               \
        __VA_ARGS__;                                                                               \
    }
    // The text is a piece of the message that the refusal must log, so a refusal for another
    // reason fails the test. An input start of 130, for example, ends at 130 + 128 = 258 in a
    // picture of 256. Compressed planes of 32768 and 16384 bytes with two headers of 1024 need
    // 51200, more than the picture's 49152.
    const std::pair<const char*, void (*)(P&)> cases[] = {
        {"NULL != pPicTileInfo", BREAK(p.warp.reset())},
        {"0 < (pPicTileInfo", BREAK(p.warp->info.tileCount = 0)},
        {"SCBESWARPCMD_MAXIMUM_NBR >=", BREAK(p.warp->info.tileCount = 33)},
        {"0 == isPicOut422", BREAK(p.warp->info.outputFormat = 25)},
        {"inputFormat <=", BREAK(p.warp->info.inputFormat = 4)},
        {"MAX_BES_WARP_SLICES", BREAK(tile.warpSliceCount = 49)},
        {"sizeof(warpArray)", BREAK(++tile.warpSliceCount)},
        {"warpSliceHeight", BREAK(tile.warpSliceHeight = 48)},
        {"outWidth >= 128", BREAK(tile.outputW = 126)},
        {"outHeight % 2", BREAK(tile.outputH = 65)},
        {"hScale >= 0x4000", BREAK(tile.inputW = 30)},
        {"inside its picture", BREAK(tile.inputStartX = 130)},
        {"inside its picture", BREAK(tile.outputStartY = 2)},
        {"== 0x1", BREAK(p.compression = compression(true, 1024))},
        {"cmpSize <= size", BREAK(p.compression = compression(false, width * height))},
        {"MODE_16x8",
         BREAK((p.compression = compression(false, 1024))->outputCompressCfg[0][1].tileMode = 1)},
        {"addr>>7",
         BREAK((p.compression = compression(false, 1024))->outputCompressCfg[0][1].headerOffset =
                   64)},
    };
#undef BREAK
    with_agent([&] {
        const LentPicture in(width, height), out(width, height);
        const P good = {.warp = gp::Warp()
                                    .add({0, 0, 128, height}, {0, 0, 128, height}, identity)
                                    .add({128, 0, 128, height}, {128, 0, 128, height}, identity)};
        draw(in);
        // The count is taken before the first bad job and compared after the last, ahead of the
        // good one, whose own writes would change it.
        const std::size_t before = stores();
        for (const auto& [text, change] : cases) {
            P parameters = good;
            change(parameters);
            warp(parameters, in, out);
            EXPECT_THAT(said(), HasSubstr(text));
        }
        // The job itself is good here, but a metadata buffer of 16 bytes is too small for the
        // compressed sizes.
        const Lent hostMeta(16);
        warp(good, in, out, &hostMeta);
        EXPECT_THAT(said(), HasSubstr("OutputCompressedSize) <= metaSize"));
        user->Post(
            {in.Link(*user).get(), nullptr, nullptr, nullptr, nullptr, out.Link(*user).get()});
        user->Await();
        EXPECT_THAT(said(), HasSubstr("Obsolete GP command no longer supported"));
        EXPECT_EQ(stores(), before);
        EXPECT_TRUE(out.IsUnwritten());

        // No refused block's compression has stayed.
        warp(good, in, out);
        EXPECT_EQ(rows_that_differ(in, out, width, height), 0);
    });
}

} // namespace
} // namespace camera::test
