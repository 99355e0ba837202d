// How far streams miss their bitrate when a real encoder codes them with the QPs of our rate
// control, and when it controls the rate itself. One pass, no look-ahead.

#include "encoder/ratecontrol/rate_control.h"
#include "encoder/bench/bench.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <future>
#include <string>
#include <vector>
#include <x264.h>
#include <x265.h>

namespace {

// Both sides are multiples of 8, so the blocks of Measure cover a picture exactly: 44 * 36 = 1584
// of them.
constexpr int width = 352, height = 288, frameRate = 30;
// In 4:2:0 each chroma plane has a quarter of the luma samples: 101376 + 2 * 25344 = 152064 bytes
// for a picture, stored plane after plane without padding.
constexpr int lumaSize = width * height, chromaSize = lumaSize / 4;

using Picture = std::vector<std::uint8_t>;

// --- twelve seconds of mixed scenes ---

constexpr int sceneFrames = 72;
constexpr std::array scenes = {
    "testsrc2=s=352x288:r=30",                                     // motion graphics
    "mandelbrot=s=352x288:rate=30",                                // a slow zoom
    "smptebars=s=352x288:r=30,noise=alls=6:allf=t",                // a still, with noise
    "testsrc2=s=352x288:r=30,noise=alls=12:allf=t",                // motion, with noise
    "mandelbrot=s=352x288:rate=30:start_scale=0.5:end_scale=0.01", // a fast zoom
};
// 5 * 72 = 360 pictures, 12 seconds at 30 a second. This is longer than the key period of 250
// below, so a second key frame falls into each run.
constexpr int clipFrames = sceneFrames * static_cast<int>(scenes.size());

// Appends the pictures of one scene to the clip, so the scenes lie one after the other and scene n
// starts at picture n * sceneFrames. The quotes keep the shell from splitting the filter
// description.
void Draw(const char* scene, std::vector<Picture>& clip) {
    const std::string command = std::string("ffmpeg -v error -f lavfi -i '") + scene +
                                "' -frames:v " + std::to_string(sceneFrames) +
                                " -pix_fmt yuv420p -f rawvideo -";
    FILE* output = popen(command.c_str(), "r");
    for (int i = 0; i < sceneFrames; ++i) {
        clip.emplace_back(lumaSize + 2 * chromaSize);
        // Reading a picture as one item makes a partial one count as a failure, just as a pipe
        // that didn't open. The program then ends, as fewer pictures would shift the scenes
        // behind.
        if (output && std::fread(clip.back().data(), clip.back().size(), 1, output) == 1) continue;
        std::fprintf(stderr, "ffmpeg doesn't draw %s\n", scene);
        std::exit(1);
    }
    pclose(output);
}

// --- what the hardware tells of a frame ---

struct Cost {
    // Sums over the blocks of a picture. Each block adds to just one of the two, the one with the
    // cheaper prediction, so their sum is the cost of the whole picture.
    std::uint32_t intra;
    std::uint32_t inter;
};

// Transforms eight values in place that lie step apart: 1 for a row of an 8 x 8 block, 8 for a
// column.
void Hadamard(int* values, int step) {
    for (int half = 1; half < 8; half *= 2)
        for (int i = 0; i < 8; ++i) {
            // Visits each pair once, from its lower index: with half = 2 the pairs are 0-2, 1-3,
            // 4-6 and 5-7.
            if (i & half) continue;
            int& a = values[i * step];
            int& b = values[(i + half) * step];
            // Sum and difference without a temporary: a already holds the sum when b is computed,
            // so a + b - 2 * b leaves a - b. From 5 and 3 come 8 and 2.
            a += b;
            b = a - 2 * b;
        }
}

/// How much an 8 x 8 block differs from its prediction.
std::uint32_t Satd(const std::uint8_t* block, const std::uint8_t* prediction, int stride) {
    // The block lies in a picture, with rows width apart. The prediction has its own stride: 8 for
    // the arrays of IntraCost, width for a place in the picture before.
    int difference[64];
    for (int i = 0; i < 64; ++i)
        difference[i] = block[i / 8 * width + i % 8] - prediction[i / 8 * stride + i % 8];
    for (int i = 0; i < 8; ++i)
        Hadamard(difference + 8 * i, 1);
    for (int i = 0; i < 8; ++i)
        Hadamard(difference + i, 8);
    std::uint32_t sum = 0;
    for (const int coefficient : difference)
        sum += static_cast<std::uint32_t>(std::abs(coefficient));
    // Scales the sum down, rounding to the nearest. A difference of 1 in every sample leaves a
    // single coefficient of 64, which gives (64 + 2) / 4 = 16.
    return (sum + 2) / 4;
}

/// From the block's neighbours: flat, downward or to the right.
std::uint32_t IntraCost(const std::uint8_t* block, bool hasTop, bool hasLeft) {
    // Left uninitialised: down and right are filled and read under the same conditions, so an edge
    // block doesn't touch the one it lacks. The flags also keep the reads of neighbours inside the
    // picture.
    std::array<std::uint8_t, 64> flat, down, right;
    int sum = 0, count = 0;
    for (int i = 0; i < 8; ++i) {
        if (hasTop) sum += block[i - width], ++count;
        if (hasLeft) sum += block[i * width - 1], ++count;
    }
    // The mean of 16 neighbours, or of 8 at the top or left edge. The corner block has none and
    // takes the middle grey 128, which also avoids a division by zero.
    flat.fill(static_cast<std::uint8_t>(count ? sum / count : 128));
    std::uint32_t best = Satd(block, flat.data(), 8);
    for (int i = 0; i < 64; ++i) {
        if (hasTop) down[i] = block[i % 8 - width];
        if (hasLeft) right[i] = block[i / 8 * width - 1];
    }
    if (hasTop) best = std::min(best, Satd(block, down.data(), 8));
    if (hasLeft) best = std::min(best, Satd(block, right.data(), 8));
    return best;
}

/// From the picture before, by a search in ever smaller steps.
std::uint32_t InterCost(const std::uint8_t* block, const Picture& before, int x, int y) {
    const auto at = [&](int dx, int dy) {
        const int left = x + dx, top = y + dy;
        // A block that would leave the picture gets the highest cost. The comparison in the search
        // then rejects it without a check of its own.
        if (left < 0 || top < 0 || left + 8 > width || top + 8 > height) return UINT32_MAX;
        return Satd(block, &before[top * width + left], width);
    };
    int dx = 0, dy = 0;
    std::uint32_t best = at(0, 0);
    // Steps of 8, 4, 2 and 1, with four directions each. A better place is taken at once, so the
    // directions after it start from there. The vector can thus reach 8 + 4 + 2 + 1 = 15 samples
    // along each axis, though a local minimum can stop it earlier.
    for (int step = 8; step > 0; step /= 2)
        for (const auto& [sx, sy] : {std::pair{step, 0}, {-step, 0}, {0, step}, {0, -step}}) {
            const std::uint32_t cost = at(dx + sx, dy + sy);
            // On a tie the earlier place stays, so a flat area keeps the zero vector.
            if (cost >= best) continue;
            best = cost;
            dx += sx;
            dy += sy;
        }
    return best;
}

// Takes the cheaper prediction for each block, with ties going to inter.
Cost Measure(const Picture& picture, const Picture* before) {
    Cost cost = {};
    for (int y = 0; y < height; y += 8)
        for (int x = 0; x < width; x += 8) {
            const std::uint8_t* block = &picture[y * width + x];
            const std::uint32_t intra = IntraCost(block, y > 0, x > 0);
            // Without a picture before, the highest value makes intra win in every block, and
            // cost.inter stays 0.
            const std::uint32_t inter = before ? InterCost(block, *before, x, y) : UINT32_MAX;
            (inter <= intra ? cost.inter : cost.intra) += std::min(inter, intra);
        }
    return cost;
}

// --- encoders: one frame in, its bits out ---

constexpr int ownChoice = -1; ///< of the QP

// Works in two ways: with a bitrate x264 controls the rate itself, and with 0 kilobits the caller
// forces the QP and type of each frame.
class X264 {
  public:
    explicit X264(int kilobits) {
        x264_param_t params;
        x264_param_default_preset(&params, "medium", nullptr);
        params.i_width = width;
        params.i_height = height;
        params.i_fps_num = frameRate;
        params.i_fps_den = 1;
        params.i_csp = X264_CSP_I420;
        params.i_log_level = X264_LOG_ERROR;
        params.i_threads = 1;
        params.rc.i_lookahead = 0;
        params.rc.b_mb_tree = 0;
        // With 0 kilobits the method hardly matters, as each picture brings its own QP.
        params.rc.i_rc_method = kilobits ? X264_RC_ABR : X264_RC_CRF;
        params.rc.i_bitrate = kilobits;
        // A second's buffer, as our streams have to keep: without one it misses low rates by far.
        params.rc.i_vbv_max_bitrate = params.rc.i_vbv_buffer_size = kilobits;
        // Frame types and QPs now come from the caller alone: no B-frames, no key frames of x264's
        // own, and no adaptive quantisation that would vary the QP within a frame. Each frame must
        // also come out at once, since its size goes into the rate control before the next QP is
        // asked for.
        if (!kilobits) {
            params.i_bframe = 0;
            params.i_scenecut_threshold = 0;
            params.i_keyint_max = X264_KEYINT_MAX_INFINITE;
            params.rc.i_aq_mode = X264_AQ_NONE;
            params.b_vfr_input = 0; // or a frame comes out with the next one
        }
        encoder = x264_encoder_open(&params);
        x264_picture_alloc(&picture, X264_CSP_I420, width, height);
    }
    // A copy would close the same encoder and free the same planes a second time.
    X264(const X264&) = delete;
    ~X264() {
        x264_picture_clean(&picture);
        x264_encoder_close(encoder);
    }

    double Code(const Picture& pixels, int qp, bool isKey) {
        // One copy per plane is enough, as x264_picture_alloc lays out the rows without padding
        // for this format, just as Picture does.
        std::memcpy(picture.img.plane[0], pixels.data(), lumaSize);
        std::memcpy(picture.img.plane[1], pixels.data() + lumaSize, chromaSize);
        std::memcpy(picture.img.plane[2], pixels.data() + lumaSize + chromaSize, chromaSize);
        picture.i_pts = frames++;
        // x264 takes 0 as its own choice, which is what ownChoice becomes: -1 + 1 = 0. A forced QP
        // of 30 is passed as 31.
        picture.i_qpplus1 = qp + 1;
        picture.i_type = qp == ownChoice ? X264_TYPE_AUTO : isKey ? X264_TYPE_IDR : X264_TYPE_P;
        return Take(&picture);
    }

    // Fetches the frames still held back, as happens with B-frames when x264 chooses the types.
    // Without their bits the stream would seem smaller than it is.
    double Finish() {
        double bits = 0;
        while (x264_encoder_delayed_frames(encoder))
            bits += Take(nullptr);
        return bits;
    }

  private:
    double Take(x264_picture_t* input) {
        x264_nal_t* units;
        int count;
        x264_picture_t output;
        // x264 returns the size in bytes, and 0 while it holds a frame back. A null input asks for
        // a delayed frame.
        return 8.0 * x264_encoder_encode(encoder, &units, &count, input, &output);
    }

    x264_t* encoder;
    // Its planes are allocated once and overwritten for each frame.
    x264_picture_t picture;
    std::int64_t frames = 0;
};

/// Always with forced QPs.
class X265 {
  public:
    // The argument has no use here; it lets MissByUs construct either encoder the same way. The
    // zerolatency tune lets each frame come out with the call that brings it, as the rate control
    // needs its size at once.
    explicit X265(int) : params(x265_param_alloc()) {
        x265_param_default_preset(params, "veryfast", "zerolatency");
        params->sourceWidth = width;
        params->sourceHeight = height;
        params->fpsNum = frameRate;
        params->fpsDenom = 1;
        params->logLevel = X265_LOG_NONE;
        params->frameNumThreads = 1;
        params->bEnableWavefront = 0;
        params->scenecutThreshold = 0;
        // Means no periodic key frames, so the later ones come from the forced types.
        params->keyframeMax = -1;
        params->rc.cuTree = 0;
        params->rc.aqMode = X265_AQ_NONE;
        encoder = x265_encoder_open(params);
    }
    X265(const X265&) = delete;
    ~X265() {
        x265_encoder_close(encoder);
        x265_param_free(params);
    }

    double Code(const Picture& pixels, int qp, bool isKey) {
        x265_picture picture;
        x265_picture_init(params, &picture);
        // The planes are void pointers, which forces the const away. The pixels are handed over in
        // place, hence the strides of 352 and 176 set below.
        std::uint8_t* luma = const_cast<std::uint8_t*>(pixels.data());
        picture.planes[0] = luma;
        picture.planes[1] = luma + lumaSize;
        picture.planes[2] = luma + lumaSize + chromaSize;
        picture.stride[0] = width;
        picture.stride[1] = picture.stride[2] = width / 2;
        picture.pts = frames++;
        // As with x264, the value is the QP plus one, and 0 would leave the choice to the encoder.
        picture.forceqp = qp + 1;
        picture.sliceType = isKey ? X265_TYPE_IDR : X265_TYPE_P;

        x265_nal* units = nullptr;
        std::uint32_t count = 0;
        x265_encoder_encode(encoder, &units, &count, &picture, nullptr);
        double bits = 0;
        // The sizes have to be added up, as x265_encoder_encode returns a status and not a byte
        // count.
        for (std::uint32_t i = 0; i < count; ++i)
            bits += 8.0 * units[i].sizeBytes;
        return bits;
    }

  private:
    // Kept for the encoder's lifetime, as every picture is initialised from it.
    x265_param* params;
    x265_encoder* encoder;
    std::int64_t frames = 0;
};

// --- the measurement ---

/// The scenes in one of their orders: each follows the same one in all of them, or comes first.
struct Clip {
    std::vector<Picture> pictures;
    std::vector<Cost> costs;
    std::array<Cost, scenes.size()> firstCosts;

    Clip() {
        for (const char* scene : scenes)
            Draw(scene, pictures);
        // The picture before the first is the last one, 359, because in the other orders the first
        // scene follows the last. One table of costs thus serves all five orders.
        for (int i = 0; i < clipFrames; ++i)
            costs.push_back(Measure(pictures[i], &pictures[(i + clipFrames - 1) % clipFrames]));
        // The picture that opens an order has nothing before it, so it is measured once more for
        // intra alone.
        for (std::size_t scene = 0; scene < scenes.size(); ++scene)
            firstCosts[scene] = Measure(pictures[scene * sceneFrames], nullptr);
    }
};

double Miss(double bits, int kilobits) {
    // The bits become kbit/s, then a signed percentage. For 3,690,000 bits: 3690 / 360 * 30 =
    // 307.5 kbit/s, which is 2.5 % above a target of 300.
    return 100 * (bits / 1000 / clipFrames * frameRate / kilobits - 1);
}

double MissOfX264(const Clip& clip, std::size_t firstScene, int kilobits) {
    X264 encoder(kilobits);
    double bits = 0;
    for (int i = 0; i < clipFrames; ++i)
        bits += encoder.Code(clip.pictures[(firstScene * sceneFrames + i) % clipFrames], ownChoice,
                             false);
    return Miss(bits + encoder.Finish(), kilobits);
}

// Closes the loop between our rate control and an encoder: each frame gets its QP, is coded with
// it, and its size and costs go back before the next QP is asked for.
template <typename Encoder>
double MissByUs(const Clip& clip, std::size_t firstScene, int kilobits) {
    constexpr std::uint32_t keyPeriod = 250;
    sCRCInitParams params = {};
    // 1 for X265 and 0 for X264.
    params.codec = std::is_same_v<Encoder, X265>;
    params.width = width;
    params.height = height;
    params.rcMode = MIREL_RC_ON;
    params.bitrate = 1000 * kilobits;
    params.frameRate = params.baseFrameRate = frameRate;
    params.idrPeriod = keyPeriod;
    params.softMaxQp = 51;
    params.tightRateMode = 1; // unless the host asks for perceptual quality
    CRateControl rateControl;
    rateControl.Init(params);

    Encoder encoder(0);
    double bits = 0;
    for (std::uint32_t i = 0; i < clipFrames; ++i) {
        // Pictures and costs are looked up by place, which wraps around the clip, while frame
        // numbers and times run on with i. With firstScene 3 the run starts at picture 216 and
        // reaches picture 0 at i = 144.
        const std::size_t place = (firstScene * sceneFrames + i) % clipFrames;
        const bool isKey = i % keyPeriod == 0;
        RCFrameInfo info = {};
        info.frameNumber = i;
        info.frameType = isKey ? FRAME_TYPE_IDR : FRAME_TYPE_P;
        // 3000 ticks of a 90000 Hz clock are 1/30 s, in keeping with frameRate.
        info.pts = 3000 * i;
        info.timescale = 90000;
        // True for frames 1 and 251, right after the key frames 0 and 250.
        info.followsIntraFrame = i % keyPeriod == 1;
        rateControl.updatePTS(info);
        rateControl.calcFPSinstantaneous(info, 0);
        rateControl.setRateControlFrameInfo(info, {}, 0);

        const SliceType type = isKey ? SLICE_TYPE_I : SLICE_TYPE_P;
        const std::uint32_t qp =
            rateControl.RateControl({.sliceType = type, .encodeOrder = i, .displayOrder = i});
        const double frameBits = encoder.Code(clip.pictures[place], static_cast<int>(qp), isKey);
        bits += frameBits;

        // The stored costs of a scene's first picture compare it with the scene before, which this
        // stream doesn't have at its start.
        const Cost& cost = i == 0 ? clip.firstCosts[firstScene] : clip.costs[place];
        sCRCStatPerFrame statistics = {};
        statistics.bitsFromTranscode = static_cast<std::uint32_t>(frameBits);
        statistics.SATDIntraCodedLumaSum = cost.intra;
        statistics.SATDInterCodedLumaSum = cost.inter;
        statistics.statisticsMode = STATISTICS_FINAL_CABAC;
        rateControl.Accumulate(type, i, i, statistics);
    }
    return Miss(bits, kilobits);
}

void Run() {
    // Drawn and measured once, then only read, so the threads below share it without a lock.
    const Clip clip;
    const struct {
        int kilobits;
        double x264; // to beat, in per cent; with the same buffer
        int sketch;
    } targets[] = {{300, 2.5, 12}, {600, 2.7, 12}, {1200, 1.8, 11}};

    using Measurement = double (*)(const Clip&, std::size_t, int);
    // In the order of the column titles printed below. The common signature lets one loop run all
    // three.
    constexpr Measurement measurements[] = {MissByUs<X264>, MissByUs<X265>, MissOfX264};
    std::printf("  bitrate             ours, H.264         ours, H.265      x264 by itself   to "
                "beat: x264, "
                "a sketch\n");
    for (const auto& target : targets) {
        std::printf("  %4d kbit/s   ", target.kilobits);
        for (const Measurement measurement : measurements) {
            // The five orders run at the same time, each with its own encoder. The results are
            // awaited before the next column, so clip outlives the threads that refer to it.
            std::vector<std::future<double>> misses;
            for (std::size_t scene = 0; scene < scenes.size(); ++scene)
                misses.push_back(std::async(std::launch::async, measurement, std::cref(clip), scene,
                                            target.kilobits));
            const double first = misses[0].get();
            // Absolute values keep misses in opposite directions from cancelling out: +3 % and -3
            // % average 3 %, not 0. The first order is printed with its sign as well.
            double sum = std::abs(first);
            for (std::size_t scene = 1; scene < scenes.size(); ++scene)
                sum += std::abs(misses[scene].get());
            std::printf(" %+6.1f %% (%5.1f %%)", first, sum / static_cast<double>(scenes.size()));
        }
        std::printf("   %12.1f %%, %d %%\n", target.x264, target.sketch);
    }
}

const bench::Subject rateControl{
    "Bitrate missed over 12 s of mixed scenes (in brackets: mean over five orders of the scenes)",
    Run};

} // namespace
