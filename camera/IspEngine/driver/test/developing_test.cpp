// The blocks' drivers against the model's stages: raw pixels in, a picture out.

#include "camera/IspEngine/demo/Developer.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/records/pipeline/tone_tables.h"
#include "camera/system/test/board.h"

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <random>
#include <sys/wait.h>

namespace camera::test {
namespace {

using chip::Detail;
using Light = RawChart::Light;
using Ycc = std::array<double, 3>;

// The picture that a light should become: 959 is full scale, the square root is the tone curve,
// and the matrix is that of full-range BT.601. A grey of 480 gives 255 * sqrt(480 / 959), about
// 180.4, with both chroma values at 128.
Ycc ycc_of(Light light) {
    const auto [r, g, b] = Ycc{255 * std::sqrt(light[0] / 959.0), 255 * std::sqrt(light[1] / 959.0),
                               255 * std::sqrt(light[2] / 959.0)};
    const double luma = 0.299 * r + 0.587 * g + 0.114 * b;
    return {luma, 128 + (b - luma) / 1.772, 128 + (r - luma) / 1.402};
}

struct Darkroom {
    Darkroom(sSize16 raw, sSize16 out)
        : in(raw.width, raw.height), luma(out.width, out.height), chroma(out.width, out.height) {}

    void expose(eFEFirstPixelType first, auto light_at) const {
        std::memset(in.bytes, 0, in.size());
        for (unsigned y = 0; y < in.height; ++y)
            for (unsigned x = 0; x < in.width; ++x)
                in.PutPacked10(x, y, RawChart::raw_of(light_at(x, y), first, x, y));
    }
    void develop(const Recipe& recipe = {}, const std::function<void(Darkroom&)>& change = {}) {
        // The change comes after the recipe has been programmed, so that it overrides the recipe's
        // settings, and before the run that uses them.
        developer.Program(recipe);
        if (change) change(*this);
        developer.Run();
    }
    Ycc at(unsigned x, unsigned y) const {
        // Chroma has half the rows, and two neighbouring pixels share a pair of bytes: (61, 31)
        // reads its luma at byte 61 of row 31 and its chroma at bytes 60 and 61 of row 15.
        const std::uint8_t* const pair = &chroma.bytes[y / 2 * chroma.stride + (x & ~1u)];
        return {double(luma.bytes[y * luma.stride + x]), double(pair[0]), double(pair[1])};
    }
    double error_at(unsigned x, unsigned y, Light light) const {
        const Ycc seen = at(x, y), wanted = ycc_of(light);
        return std::max({std::abs(seen[0] - wanted[0]), std::abs(seen[1] - wanted[1]),
                         std::abs(seen[2] - wanted[2])});
    }
    /// The largest, near the corners of the chart's patches.
    double chart_error() const {
        double worst = 0;
        // Takes two by two points in each patch, at a quarter and three quarters of its width and
        // height, which keeps them off the edges where scaling mixes neighbours.
        for (unsigned y = 0; y < 2 * RawChart::rows; ++y)
            for (unsigned x = 0; x < 2 * RawChart::columns; ++x)
                worst = std::max(worst, error_at((2 * x + 1) * luma.width / (4 * RawChart::columns),
                                                 (2 * y + 1) * luma.height / (4 * RawChart::rows),
                                                 RawChart::light_of(x / 2, y / 2)));
        return worst;
    }
    /// Has a table's channel read `table`, whose rows have so many entries.
    void load(unsigned channel, std::uint16_t columns, auto entry_at) {
        for (unsigned y = 0; y < table.height; ++y)
            for (unsigned x = 0; x < columns; ++x) {
                // An entry may be computed with more than 16 bits; only the low 16 are stored.
                const auto entry = static_cast<std::uint16_t>(entry_at(x, y));
                std::memcpy(&table.bytes[y * table.stride + 2 * x], &entry, 2);
            }
        // The channel's width is then replaced by the columns in use, while the loop above has
        // filled all the rows of the picture.
        table.On(&developer.Dma(channel), DMA_PIXEL_FORMAT_RAW16).width = columns;
    }

    // Members are made in this order, and the developer is given the pictures and the user, so it
    // has to come last.
    const RawPicture in, luma, chroma, table{256, 32};
    EngineUser user{"Darkroom", 1};
    Developer developer{user, in, luma, chroma};
};

struct Developing : PoweredBoard {
    void in_darkroom(sSize16 raw, sSize16 out, const std::function<void(Darkroom&)>& body) {
        // Power, configurator and engine must stand before the darkroom is made. The darkroom is a
        // temporary that lives until `body` returns, so it goes first, and the others follow in
        // reverse order. A stop comes back as text, and a good run leaves none.
        const std::string stop = stop_of([&] {
            BackEndSwitch power;
            const auto system = std::make_unique<Configurator>();
            power.SetUp(chip::IspPowerManager::address);
            system->CreateISPEngine(20);
            body(*std::make_unique<Darkroom>(raw, out));
        });
        EXPECT_EQ(stop, "") << log;
    }
    void with_chart(const std::function<void(Darkroom&)>& body) {
        in_darkroom({576, 384}, {288, 192}, [&](Darkroom& it) {
            std::memset(it.in.bytes, 0, it.in.size());
            RawChart::draw(it.in);
            body(it);
        });
    }
    /// What the model refuses in a job that is run in a copy of this process; empty if nothing.
    /// The sanitizers' complaints come the same way.
    static std::string refusal_of(const std::function<void()>& job) {
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        // The job runs in the child, so that a refusal which ends the process ends only the copy,
        // and the test can go on to its next case.
        const pid_t child = fork();
        if (child == 0) {
            dup2(ends[1], STDERR_FILENO);
            job();
            // Leaves without running exit handlers or the destructors of objects that the child
            // has only inherited.
            _exit(0);
        }
        // The parent must close its own writing end, or read() would never report the end of the
        // text. It reads everything before it waits, since a child with more to say than the pipe
        // holds would otherwise block for ever.
        close(ends[1]);
        std::string text;
        for (char letter; read(ends[0], &letter, 1) == 1;)
            text += letter;
        close(ends[0]);
        waitpid(child, nullptr, 0);
        return text;
    }
    /// Runs the last job again, as the model sees it, after a change to its bank.
    std::string refusal_after(Darkroom& room, const std::function<void(chip::isp::Bank&)>& change) {
        return refusal_of([&] {
            // The hook is set in the child, so it is gone when the case is over and doesn't add to
            // the next one.
            board.isp().on_start = [&](const chip::isp::Job& job) { change(job.bank); };
            room.developer.Run();
        });
    }
};

TEST_F(Developing, AGreyFieldIsGreyWhicheverColourComesFirst) {
    in_darkroom({128, 64}, {128, 64}, [](Darkroom& it) {
        for (const auto first :
             {FE_FIRST_PIXEL_GR, FE_FIRST_PIXEL_R, FE_FIRST_PIXEL_B, FE_FIRST_PIXEL_GB}) {
            // The raw values are 64 + 480 / 2, 64 + 480 and 64 + 480 / 3, which development has to
            // bring back to one grey.
            it.expose(first, [](unsigned, unsigned) {
                return Light{480, 480, 480};
            }); // 304, 544 and 224
            it.develop({.firstPixel = first});
            // The places are (1, 0), (63, 31) and (127, 63): the middle and two opposite ends, so
            // the treatment of borders is covered too.
            for (const unsigned place : {0, 31, 63}) {
                const auto [luma, cb, cr] = it.at(2 * place + 1, place);
                EXPECT_LE(std::max({std::abs(luma - 181), std::abs(cb - 128), std::abs(cr - 128)}),
                          2)
                    << first << " at " << place << ": " << luma << " " << cb << " " << cr;
            }
        }
    });
}

/// Debian's ffmpeg makes 16-bit RGB of the same raw pixels.
std::vector<std::uint16_t> judged(const std::vector<std::uint16_t>& raw, const char* from,
                                  const char* to) {
    // The process id keeps test processes that run at the same time from sharing a file.
    const std::string name =
        std::filesystem::temp_directory_path() / ("raw" + std::to_string(getpid()));
    // The stream is a temporary, so the file is written out and closed before ffmpeg opens it.
    std::ofstream(name).write(reinterpret_cast<const char*>(raw.data()), 2 * raw.size());
    // The format filter stands before the scaling, so ffmpeg demosaics at full size and scales the
    // finished colours.
    FILE* const output = popen(("ffmpeg -v error -nostdin -f rawvideo -pix_fmt bayer_rggb16le -s " +
                                std::string(from) + " -i " + name +
                                " -vf format=rgb48le,scale=" + to + " -f rawvideo -")
                                   .c_str(),
                               "r");
    // There is room for an output as large as the input, and it is then cut to what arrived. If
    // ffmpeg fails, too little arrives, and the caller's check of the size stops the test.
    std::vector<std::uint16_t> rgb(3 * raw.size());
    rgb.resize(std::fread(rgb.data(), 2, rgb.size(), output));
    pclose(output);
    std::filesystem::remove(name);
    return rgb;
}

TEST_F(Developing, ASmoothSceneComesOutAsFfmpegDemosaicsAndScalesIt) {
    constexpr unsigned width = 384, height = 256;
    const auto scene = [](unsigned x, unsigned y) {
        // Stays between 180 and 780, clear of black and of the white at 959. The three periods
        // differ, so that the colours change independently.
        const auto wave = [](double phase) { return 6 * unsigned(80 + 50 * std::sin(phase)); };
        return Light{wave(x / 23.0), wave(y / 19.0), wave((x + y) / 31.0)};
    };
    std::vector<std::uint16_t> balanced;
    // The mosaic is RGGB: x % 2 + y % 2 is 0 for red, 1 for both greens and 2 for blue. ffmpeg
    // gets the light itself, stretched to 16 bits, without the offset and the colour gains of the
    // raw picture.
    for (unsigned y = 0; y < height; ++y)
        for (unsigned x = 0; x < width; ++x)
            balanced.push_back(std::uint16_t(scene(x, y)[x % 2 + y % 2] * 65535 / 959));
    const std::vector wanted = judged(balanced, "384x256", "192:128");
    ASSERT_EQ(wanted.size(), 3 * 192 * 128);

    in_darkroom({width, height}, {192, 128}, [&](Darkroom& it) {
        it.expose(FE_FIRST_PIXEL_R, scene);
        for (const Detail detail : {Detail::fine, Detail::exact})
            for (const bool early : {false, true}) {
                board.isp().set_detail(detail);
                it.develop({.scaleEarly = early});
                double squares = 0;
                for (std::size_t n = 0; n < wanted.size(); ++n) {
                    // n counts ffmpeg's samples: n / 3 is the pixel, with 192 to a row, and n % 3
                    // its colour.
                    const auto [luma, cb, cr] = it.at(n / 3 % 192, n / 3 / 192);
                    const Ycc rgb = {luma + 1.402 * (cr - 128),
                                     luma - 0.344 * (cb - 128) - 0.714 * (cr - 128),
                                     luma + 1.772 * (cb - 128)};
                    // Squaring undoes the tone curve, so both sides are linear light from 0 to 1.
                    // At the limit of 30 dB the mean square error is 0.001, which is about 3% of
                    // full scale.
                    squares += std::pow(std::pow(rgb[n % 3] / 255, 2) - wanted[n] / 65535.0, 2);
                }
                const double decibels = -10 * std::log10(squares / wanted.size());
                std::printf("%.1f dB\n", decibels);
                EXPECT_GE(decibels, 30) << early;
            }
    });
}

TEST_F(Developing, OnlyAllTapsAverageAPatternThatIsTooFineForTheOutput) {
    in_darkroom({512, 256}, {128, 64}, [&](Darkroom& it) {
        // The stripes repeat every four pixels, just the step from one output pixel to the next.
        // Their mean of 480 makes a luma of about 180, while the bright stripe alone would make
        // 221.
        it.expose(FE_FIRST_PIXEL_R, [](unsigned x, unsigned) {
            return x % 4 < 2 ? Light{720, 720, 720} : Light{240, 240, 240};
        });
        board.isp().set_detail(Detail::fine);
        it.develop();
        // A luma this far above that of the mean shows that the bright stripes weigh too much at
        // this level of detail.
        EXPECT_GT(it.at(60, 30)[0], 195);
        board.isp().set_detail(Detail::exact);
        for (const bool early : {false, true}) {
            it.develop({.scaleEarly = early});
            EXPECT_NEAR(it.at(60, 30)[0], 178, 6) << early;
        }
    });
}

// Each row adds up to 4100, so a grey stays grey while colours move towards it.
constexpr std::int16_t dull[] = {3000, 600, 500, 500, 3000, 600, 600, 500, 3000};
constexpr std::uint32_t doubled[] = {8192, 8192, 8192};

// Keeps the source text of a mistake beside a function that makes it, so that a failure can name
// it. The variadic argument lets commas through, both those inside a call and those that join two
// calls into one expression.
#define MISTAKE(...)                                                                               \
    {                                                                                              \
#__VA_ARGS__, [](Darkroom& room) { [[maybe_unused]] Developer& it = room.developer; __VA_ARGS__; } \
    }
// clang-format off
const struct {
    const char* text;
    void (*make)(Darkroom&);
} mistakes[] = {
    MISTAKE(it.raw.SlinEnable(true), it.raw.SLinOffsetInSet(COLOR_CHANNEL_R, 2000)),
    MISTAKE(it.raw.BLCGet(0)->Enable(false)),
    MISTAKE(it.raw.BLCGet(0)->RegionSet(0, 0, 300, 384)),
    MISTAKE(it.raw.LSCDrvGet()->Enable(true), room.load(74, 8, [](unsigned, unsigned) { return 4096; })),
    MISTAKE(it.raw.WBGDrvGet()->GainShiftSet(COLOR_CHANNEL_B, 1)),
    MISTAKE(it.raw.WBGDrvGet()->ClipsSet(COLOR_CHANNEL_ALL, 0, 32767)),
    MISTAKE(it.raw.SetFirstPixel(FE_FIRST_PIXEL_B)),
    MISTAKE(it.raw.GammaBypass(true)),
    MISTAKE(it.raw.CSCBypass(true)),
    MISTAKE(it.raw.SetPictureSize(64, 0, 576, 384, 576, 384, 0, false)),
    MISTAKE(it.noise.CSCBypass(NOI_PROC_CSC1, true)),
    MISTAKE(it.noise.GammaBypass(NOI_PROC_GAMMA1, true)),
    MISTAKE(it.noise.CSCBypass(NOI_PROC_CSC2, true)),
    MISTAKE(it.noise.CSCBypass(NOI_PROC_CSC3, true)),
    MISTAKE(it.noise.GammaMemAccess(NOI_PROC_GAMMA2, std::vector<std::uint16_t>(64).data(), 0, 0, 64, true)),
    MISTAKE(it.noise.CSCBypass(NOI_PROC_CSC4, true)),
    MISTAKE(it.colour.LTMBypass(false), it.colour.LTMLinFiltCoeffSet(dull)),
    MISTAKE(it.colour.GOC1GainsSet(doubled)),
    MISTAKE(it.colour.CCMCoefficientsSet(dull)),
    MISTAKE(it.colour.CLUTBypass(false)),
    MISTAKE(it.colour.GOC2GainsSet(doubled)),
    MISTAKE(it.colour.GammaBypass(true)),
    MISTAKE(it.colour.CSCBypass(true)),
    MISTAKE(it.scaler.SetDDAStep(0x20000, 0x1C000, 0)),
    MISTAKE(it.scaler.ScalerCoeffYVertAccess(std::vector<std::int16_t>(72, 800).data(), 0, true)),
    MISTAKE(it.Dma(it.rawInput).stride -= 64),
    MISTAKE(it.Dma(it.rawInput).addr += 64),
    MISTAKE(it.Dma(it.chromaOutput).stride -= 64),
};
// clang-format on

TEST_F(Developing, EverySingleMistakeShowsInTheChart) {
    with_chart([&](Darkroom& it) {
        std::vector<std::uint16_t> straight(257);
        std::ranges::generate(straight,
                              [i = 0u]() mutable { return isp::curves::straight(0, i++); });
        for (const auto& [text, make] : mistakes) {
            board.isp().set_detail(Detail::coarse);
            // One of the mistakes zeroes the first 64 points of this curve, so it is made straight
            // again before each round.
            it.developer.noise.GammaMemAccess(NOI_PROC_GAMMA2, straight.data(), 0, 0, 257, true);
            it.develop();
            // The chart must be right before each mistake, or the error seen afterwards could be
            // left over from the previous one. The gap between 3 and 6 keeps ordinary inaccuracy
            // from counting as a mistake shown.
            ASSERT_LE(it.chart_error(), 3) << "before " << text;
            it.develop({}, make);
            EXPECT_GT(it.chart_error(), 6) << text;
        }
    });
}

TEST_F(Developing, SizesThatDisagreeAndMissingTablesAreRefused) {
    using namespace isp;
    // Each setting spoils a job that is otherwise good: a stage is told a size other than the one
    // it gets, a split has no merge, or a table is wanted whose channel is off. The text must
    // occur in the refusal.
    const std::pair<Setting, const char*> cases[] = {
        {raw_scaler::source_size.x.in(raw_scaler::bases[0])(574),
         "+0xf: it expects 574 x 384 pixels and gets 576 x 384"},
        {bayer::source_size.y(380), "+0x14: it expects 576 x 380"},
        {demosaic::source_size.x(512), "+0x15: it expects 512 x 384"},
        {isp::noise::source_size.x(288), "+0x16: it expects 288 x 384"},
        {colour::source_size.y(192), "+0x19: it expects 576 x 192"},
        {back_end_scaler::scalers[0].source_size.x(640), "+0x1a: it expects 640 x 384"},
        {demosaic::split::bypass(false), "split and not merged"},
        {raw_scaler::defects::static_table_on.in(raw_scaler::bases[0])(3), "a channel that is off"},
        {bayer::shading.bypass(false), "a channel that is off"},
        {bayer::highlights::bypass(false) | bayer::highlights::grid_on(true),
         "a channel that is off"},
        {colour::tone::bypass(false) | colour::tone::local_curves_on(true),
         "a channel that is off"},
    };
    with_chart([&](Darkroom& it) {
        // This run leaves the good job that refusal_after() starts again for each case.
        it.develop();
        for (const auto& [setting, text] : cases)
            EXPECT_THAT(refusal_after(it, [&](chip::isp::Bank& bank) { set(bank, setting); }),
                        HasSubstr(text));
        // No register changes here; stopping the core is enough for a refusal.
        EXPECT_THAT(refusal_after(it, [](chip::isp::Bank&) { CISPBESProcDrvFiske::StopWarpM3(); }),
                    HasSubstr("its core isn't loaded"));
    });
}

TEST_F(Developing, RandomBanksAreRefusedOrStayInsideTheirBuffers) {
    const char* const wanted = std::getenv("ISP_BANKS");
    with_chart([&](Darkroom& it) {
        // Both table channels read the same picture, so that banks which happen to switch the
        // tables on have something to read.
        it.load(74, 64, [](unsigned x, unsigned y) { return x * y * 999; });
        it.table.On(&it.developer.Dma(133), DMA_PIXEL_FORMAT_RAW16);
        it.develop({.scaleEarly = true});
        // ISP_BANKS sets how many seeds are tried, counting from 0; without it there are 20. A
        // failure prints its seed.
        for (int seed = 0; seed < (wanted != nullptr ? std::atoi(wanted) : 20); ++seed) {
            const std::string text = refusal_after(it, [seed](chip::isp::Bank& bank) {
                constexpr isp::Range blocks[] = {
                    {0x30004, 0x30288}, {0x384D8, 0x385E0}, {0x3C1E8, 0x3CB9C}, {0x40054, 0x4015C},
                    {0x4060C, 0x40710}, {0x50030, 0x50558}, {0x4C010, 0x4C4F0}, {0x78000, 0x7CD00}};
                std::mt19937 random(seed);
                for (int count = 0; count < 150; ++count) {
                    const isp::Range block = blocks[random() % std::size(blocks)];
                    // The address is rounded down to a multiple of 4 and stays in its block. The
                    // value is shifted right by 0 to 31 bits, so small numbers turn up far more
                    // often than among plain random words.
                    bank.write((block.first + random() % (block.last - block.first)) & ~3u,
                               random() >> random() % 32);
                }
            });
            // The model's own refusals start with ISP. Another text, such as a sanitizer's report,
            // means that the job went wrong without being refused.
            EXPECT_TRUE(text.empty() || text.starts_with("ISP")) << seed << ": " << text;
        }
    });
}

TEST_F(Developing, AnEdgeKeepsItsPlaceThroughCropsTwoRawScalersAndBands) {
    in_darkroom({4032, 3024}, {1008, 756}, [&](Darkroom& it) {
        // Only the first two rows are made pixel by pixel; for the others the inner loop ends at
        // once. The mosaic repeats every two rows, so the rest are copied from the row of the same
        // parity, which is much quicker.
        for (unsigned y = 0; y < it.in.height; ++y)
            for (unsigned x = 0; y < 2 && x < it.in.width; ++x)
                it.in.PutPacked10(
                    x, y,
                    RawChart::raw_of(x < 3000 ? Light{60, 60, 60} : Light{900, 900, 900},
                                     FE_FIRST_PIXEL_R, x, y));
        for (unsigned y = 2; y < it.in.height; ++y)
            std::memcpy(it.in.bytes + y * it.in.stride, it.in.bytes + y % 2 * it.in.stride,
                        it.in.stride);
        board.isp().set_detail(Detail::fine);
        constexpr sBTRect middle = {1008, 756, 2016, 1512};
        // The edge lies at raw column 3000. The whole width shrinks by 4032 / 1008 = 4, which puts
        // it at 750. The crop starts at 1008 and shrinks by 2016 / 1008 = 2, which puts it at
        // (3000 - 1008) / 2 = 996.
        const std::pair<Recipe, unsigned> cases[] = {{{}, 750},
                                                     {{.crop = middle}, 996},
                                                     {{.crop = middle, .scaleEarly = true}, 996},
                                                     {{.twoRawScalers = true}, 750},
                                                     {{.splitBands = true}, 750}};
        for (const auto& [recipe, edge] : cases) {
            it.develop(recipe, [](Darkroom& room) {
                // A few rows tell as much as all.
                for (const unsigned channel : {Developer::lumaOutput, Developer::chromaOutput})
                    room.developer.Dma(channel).height = 16;
            });
            // The dark side should have a luma of about 64 and the bright one about 247, so an
            // edge that is off by a whole pixel fails one of these two checks.
            EXPECT_LT(it.at(edge - 1, 8)[0], 100) << edge;
            EXPECT_GT(it.at(edge, 8)[0], 200) << edge;
        }
        EXPECT_EQ(it.developer.job.image->Word(0x4C4D8), 0x40000u);
    });
}

TEST_F(Developing, TheCalculationsAgreeWithTheImages) {
    in_darkroom({4032, 3024}, {1008, 756}, [](Darkroom& it) {
        const auto sensor = std::make_unique<PlainSensor>();
        it.developer.Program({});
        // One number stands for the results, so a deliberate change to a calculation that goes
        // into it needs a new knownDigest.
        EXPECT_EQ(it.developer.DigestOfCalculations(), Developer::knownDigest);
    });
}

TEST_F(Developing, AGridEvensOutDarkCornersAndAHistogramCountsItsRegion) {
    constexpr unsigned width = 512, height = 384, cell = 32; // in pixels
    const auto falloff = [](double x, double y) {
        // This is 1 at the centre and 0.5 in the corners, so the light falls from 840 to 420.
        return 1 - (std::pow(2 * x / width - 1, 2) + std::pow(2 * y / height - 1, 2)) / 4;
    };
    in_darkroom({width, height}, {128, 96}, [&](Darkroom& it) {
        it.expose(FE_FIRST_PIXEL_R, [&](unsigned x, unsigned y) {
            const auto level = unsigned(840 * falloff(x, y) + 0.5);
            return Light{level, level, level};
        });
        const auto unevenness = [&] {
            double least = 255, most = 0;
            for (unsigned n = 0; n < 128 * 96; ++n) {
                least = std::min(least, it.at(n % 128, n / 128)[0]);
                most = std::max(most, it.at(n % 128, n / 128)[0]);
            }
            // Luma follows the square root of the light, so the squared ratio is one of light
            // again. Without correction this gives 1 - 420 / 840 = 0.5.
            return 1 - std::pow(least / most, 2);
        };
        it.develop();
        EXPECT_NEAR(unevenness(), 0.5, 0.02);
        it.develop({}, [&](Darkroom&) {
            // There are 17 points across the 512 pixels, each with two entries in each of two
            // rows, all four alike. The gain undoes the falloff: 8192 at the centre, 16384 in the
            // corners. Table rows beyond the picture's lower edge repeat the gains at that edge.
            it.load(74, 2 * (width / cell + 1), [&](unsigned x, unsigned y) {
                return 8192 / falloff(x / 2 * cell, std::min(y / 2 * cell, height));
            });
            CISPLSCDrv& shading = *it.developer.raw.LSCDrvGet();
            shading.Enable(true);
            // The interval goes in as a reciprocal scaled by 2 to the 33: a cell of 32 pixels
            // gives 2 to the 28.
            shading.GridIntervalSet((1ull << 33) / cell, (1ull << 33) / cell);
            it.developer.colour.HistBypass(false);
            // The second corner lies just outside the region: 364 - 64 by 232 - 32 makes the 300 x
            // 200 pixels that the bins must add up to.
            it.developer.colour.HistRegionSet(64, 32, 364, 232);
        });
        EXPECT_LE(unevenness(), 0.02);
        std::uint32_t bins[256];
        it.developer.colour.HistMemAccess(bins, 256, 256);
        EXPECT_EQ(std::reduce(bins, bins + 256), 300 * 200);
    });
}

TEST_F(Developing, TheToneGridsCellsHaveTheirOwnCurvesAndMatrices) {
    in_darkroom({384, 64}, {384, 64}, [&](Darkroom& it) {
        it.expose(FE_FIRST_PIXEL_R, [](unsigned, unsigned) { return Light{240, 120, 60}; });
        board.isp().set_detail(Detail::fine);
        it.develop({}, [](Darkroom& room) {
            // The second cell doubles the light; the third takes green from red.
            room.load(133, 4 * LTM_CCM_CELL_ENTRIES, [](unsigned x, unsigned) {
                // A cell's entries are its curve first and then its matrix. The rows of the table
                // are all alike, as the lambda ignores y.
                const unsigned cell = x / LTM_CCM_CELL_ENTRIES, entry = x % LTM_CCM_CELL_ENTRIES;
                if (entry < LTM_CURVE_ENTRIES)
                    return std::min(entry * (cell == 1 ? 4096 : 2048), 65535u);
                // Each coefficient stands three times in a row. They run by matrix rows, so 0, 4
                // and 8 are the diagonal, where 4096 is 1. Coefficient 1 is green's share in red:
                // 65535 - 4096 = 61439 is -4097 in 16 signed bits, about -1.
                const unsigned coefficient = (entry - LTM_CURVE_ENTRIES) / 3;
                return coefficient % 4 == 0            ? 4096
                       : cell == 2 && coefficient == 1 ? 65535 - 4096
                                                       : 0u;
            });
            CISPCLRProcDrvFiske& colour = room.developer.colour;
            colour.LTMBypass(false);
            colour.LTCEnable(true);
            colour.LTMCCMEnable(true);
            colour.LTMGridConfig(0, 0, 128, 64);
        });
        EXPECT_LE(it.error_at(0, 10, {240, 120, 60}), 2);
        // The cells take full effect at x = 0, 128 and 256, and pixels between them get a mixture:
        // 64 lies halfway between the plain and the doubled cell, so 240 becomes 360.
        EXPECT_LE(it.error_at(64, 10, {360, 180, 90}), 2);
        EXPECT_LE(it.error_at(128, 10, {480, 240, 120}), 2);
        // Here the third cell's matrix acts alone: red is 240 - 120 = 120, and the other two
        // colours stay.
        EXPECT_LE(it.error_at(256, 10, {120, 120, 60}), 2);
    });
}

} // namespace
} // namespace camera::test
