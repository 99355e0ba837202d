// From the frames' statistics to the result of a pair.

#include "camera/filters/Algorithm/FingerOcclusionDetection/FOD.h"

#include "arch/saturate.h"
#include "camera/bases/intake.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/records/metadata.h"
#include "camera/records/statistics/statistics.h"

#include <cmath>

namespace {

constexpr unsigned both_in_step = 2;

/// A value of a cell on a scale on which equal ratios are equally far apart.
float logarithmic(float value) {
    // The floor keeps the logarithm finite. It takes effect below about -9902, which a mean of
    // 16-bit values can't reach. With the constants below, the ends of the range stay in place: 0
    // gives about 0, and 65535 about 65535.
    const float light = std::max((value + 10000) / 65536, 0.0015f);
    return static_cast<float>(std::log2(double{light}) * 22465.6520106863 + 60933.0);
}

} // namespace

FOD::FOD(const char* name, CObject* parent, int priority, std::size_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 0) {
    constexpr std::size_t stack_size = 2048;
    PELLUM_CHECK(PRE, channels <= chDescr.size());
    // Until a channel's statistics have told where they look, they count as seeing the whole
    // sensor.
    chDescr.fill({0, 0, 1, 1});
    Spawn(stack_size, 0, nullptr, true);
}

int FOD::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    static constexpr camera::Handlers<2> handlers{enable.on<&FOD::CmdEnable>(),
                                                  enableGet.on<&FOD::CmdEnableGet>()};
    if (handlers[opcode] == nullptr)
        PELLUM_ERROR(debugLevel_, "unsupported command=%ld\n", static_cast<long>(opcode));
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    // Nothing is queued here: the handler runs before this returns, and both commands are sent
    // with `now` set.
    handlers[opcode](static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

void FOD::CmdEnable(const camera::NowHead&, bool on) {
    // This happens even if the filter is already on, so enabling it twice drops a half pair.
    Forget();
    enabled = on;
}

/// A frame from before doesn't make a pair with one that comes later.
void FOD::Forget() {
    pending = false;
    pendingId = nobody;
    lastDiscardedFrame.reset();
}

void FOD::ChannelStopped(std::size_t channel) {
    // The window goes back to the whole sensor, and Forget clears the discarded tag, since tags
    // may begin anew after a restart.
    chDescr[channel] = {0, 0, 1, 1};
    Forget();
    CMultiFilter::ChannelStopped(channel);
}

// --- frames --------------------------------------------------------------------------------------

void FOD::Post(std::size_t channel, const sFODResult& result) {
    CPipe* const pipe = outputPipe_[out_.index(channel, 0, FOD_OUTPUT_RESULT)];
    if (pipe == nullptr) return;
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, sizeof(result));
    std::memcpy(&message.data, &result, sizeof(result));
    pipe->Post(&message, 0); // an older result may still wait
}

void FOD::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t,
                          void*) {
    const auto [statistics, metaData] = camera::take_buffers<2>({buffers, count});
    const std::size_t channel = InputPinChannel(pin);
    // While off, each frame is answered on its own channel with valid = 0, without a look at its
    // contents or its partner.
    if (!enabled) return Post(channel, {});
    PELLUM_CHECK_TEXT(ASSERT, "ref[1] != 0", metaData);
    PELLUM_CHECK_TEXT(ASSERT, "ref[0] != 0", statistics);
    const auto* const pMetaData = metaData.as<sMetaData>();
    PELLUM_CHECK(ASSERT, pMetaData != 0);
    // The second condition drops frames up to the last discarded one. If tag 7 was given up
    // because its partner was missing, the partner that arrives late with 7 is 0 frames away and
    // is skipped, while 8 passes.
    if (pMetaData->syncTag.chInSync != both_in_step ||
        (lastDiscardedFrame &&
         camera::frames_between(*lastDiscardedFrame, pMetaData->syncTag.tag) <= 0))
        return;
    // Stale cache lines have to go before the cells are read.
    statistics->Invalidate();
    Process(channel, *pMetaData,
            {static_cast<const std::byte*>(statistics->DataPointer()), statistics->Size()});
}

void FOD::Process(std::size_t channel, const sMetaData& meta,
                  std::span<const std::byte> statistics) {
    // The header must fit before any of its fields is read. The sum below is made in 64 bits,
    // because offset and size could wrap around in 32. A frame refused here leaves a waiting half
    // pair as it was.
    if (statistics.size() < sizeof(_FE_3A_Stats_Fiske)) return;
    const auto& stats = *reinterpret_cast<const _FE_3A_Stats_Fiske*>(statistics.data());
    const sStatArea& area = stats.thumbnail;
    if (std::uint64_t{area.offset} + area.size > statistics.size() || !HasGrid(stats)) return;
    // The window comes first, because TakeGrid works with the one just stored in chDescr.
    LocateWindow(channel, meta, stats);
    TakeGrid(channel, meta, stats);

    // The first frame of a pair is just kept in sides_; the result goes out with the second, on
    // the second's channel.
    if (!pending) {
        pending = true;
        pendingId = meta.masterCam;
        return;
    }
    sFODResult result = {0, 0, 1};
    // Two frames in a row from one camera use up the pair: the result is valid with probability 0,
    // and this frame isn't kept as the start of the next one. Its tag is remembered so that its
    // late partner can be told apart.
    if (meta.masterCam == pendingId) { // the other camera's frame is missing
        lastDiscardedFrame = meta.syncTag.tag;
        for (Side& it : sides_)
            it.grid = {};
    } else {
        result.probability = Compare();
        result.occlusion = arch::saturate<std::uint32_t>(result.probability * 255);
    }
    pendingId = nobody;
    pending = false;
    Post(channel, result);
}

/// Thumbnails are switched on one by one, and may be larger than the filter's planes.
bool FOD::HasGrid(const _FE_3A_Stats_Fiske& stats) {
    if (stats.thumbnailTotal < planes || stats.thumbnailDownsampleX == 0 ||
        stats.thumbnailDownsampleY == 0)
        return false;
    // The cells for which the area has room. For 6144 bytes with 4 values a cell it is 6144 / 4 /
    // 2 = 768, which is just allowed; a picture of 4032 x 3024 with steps of 126 needs 32 x 24 =
    // 768 of them.
    const std::size_t count = stats.thumbnail.size / stats.thumbnailTotal / sizeof(std::uint16_t);
    const std::size_t columns = stats.thumbnailSize.width / stats.thumbnailDownsampleX,
                      rows = stats.thumbnailSize.height / stats.thumbnailDownsampleY;
    // These limits keep TakeGrid's reads within the area and its writes within cells_.
    return count <= mostCells && columns * rows != 0 && columns * rows <= count;
}

void FOD::LocateWindow(std::size_t channel, const sMetaData& meta,
                       const _FE_3A_Stats_Fiske& stats) {
    const bool scaled = meta.zoom.rawScaling != 0;
    const auto scale = [=](std::uint8_t shift, std::uint32_t scaling) {
        // Pixels of the source for one pixel of the statistics. The scaling is a 16.16 fraction: a
        // shift of 1 with a scaling of 32768 gives 2 / 0.5 = 4, so a width of 100 becomes 400.
        const double factor = std::ldexp(1.0, shift);
        return scaled ? factor / std::ldexp(double(scaling), -16) : factor;
    };
    const double x = scale(stats.decimationX, stats.scaleX),
                 y = scale(stats.decimationY, stats.scaleY);
    const auto pixels = [](std::uint16_t size, double by) {
        return arch::saturate<std::int32_t>(size * by + 0.5);
    };
    const sBTRect window = {pixels(stats.thumbnailStartX, x), pixels(stats.thumbnailStartY, y),
                            std::uint32_t(pixels(stats.thumbnailSize.width, x)),
                            std::uint32_t(pixels(stats.thumbnailSize.height, y))};
    const CProcWindowService* const service = CProcWindowService::instance;
    // Without the service the channel keeps the window it had.
    if (service == nullptr) return;
    sBTRect raw = {};
    service->MapAbsoluteRect(meta.channel, scaled ? DOMAIN_SENSOR_CROP : DOMAIN_BASE, DOMAIN_SENSOR,
                             &window, &raw, meta.frameCount, false);
    service->NormalizeRawRect(meta.channel, &raw, &chDescr[channel], meta.frameCount);
}

void FOD::TakeGrid(std::size_t channel, const sMetaData& meta, const _FE_3A_Stats_Fiske& stats) {
    // What the second camera sees lies in the middle of the first one's picture.
    float corners[4][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
    if (channel == WIDE_CAM_CH) {
        // With a ratio of 0.5 the margin is 0.25, so if both windows are whole, the corners move
        // from 0 and 1 to 0.25 and 0.75. Subtracting `own` and dividing by its size turns that
        // into fractions of this window. The other window is from the second camera's latest
        // frame, or the default if there was none.
        const float ratio = meta.msFovRatio[1], margin = (1 - ratio) / 2;
        const sFloatRect &own = chDescr[WIDE_CAM_CH], &other = chDescr[TELE_CAM_CH];
        for (auto& [x, y] : corners) {
            x = (margin + ratio * (other.x + x * other.width) - own.x) / own.width;
            y = (margin + ratio * (other.y + y * other.height) - own.y) / own.height;
        }
    }
    const auto columns = std::uint16_t(stats.thumbnailSize.width / stats.thumbnailDownsampleX),
               rows = std::uint16_t(stats.thumbnailSize.height / stats.thumbnailDownsampleY);
    Side& it = sides_[channel != WIDE_CAM_CH];
    // Resize2 adds to what it finds, so the old values have to go.
    it.grid = {};
    const auto* const values = stats.At<std::uint16_t>(stats.thumbnail.offset);
    for (std::size_t plane = 0; plane < planes; ++plane) {
        // The values of a cell lie next to each other, and this picks one plane out: with 6 values
        // a cell, plane 1 of cell 2 is value 13.
        for (std::size_t cell = 0; cell < std::size_t{columns} * rows; ++cell)
            cells_[cell] = values[cell * stats.thumbnailTotal + plane];
        Resize2(cells_.data(), columns, rows, side, side, it.grid[plane].data(), corners);
        // The logarithm follows the averaging, so the means are of light and not of its logarithm.
        std::ranges::transform(it.grid[plane], it.grid[plane].begin(), logarithmic);
    }
    it.exposure = std::uint32_t{meta.ae.gainAnalog} * meta.ae.gainSensor * meta.ae.gainDigi;
    it.integration = meta.ae.integrationTimeUs; // the sensors' clocks may differ
}

/// How likely it is that one of the lenses is covered. Nothing is certain when the cameras don't
/// get the same light.
float FOD::Compare() {
    constexpr double tolerance = 3; // percent
    auto& [first, second] = sides_;
    const double ratio =
        second.exposure * double(second.integration) / (first.exposure * double(first.integration));
    // Written as a negation so that a NaN, as from 0 / 0 when both exposures are zero, ends here
    // too.
    if (!(std::fabs(ratio - syncExposureRatio) / syncExposureRatio * 100 < tolerance)) {
        PELLUM_MESSAGE(debugLevel_, "%s: Integration x Gain is too low, skip processing.\n",
                       NameGet());
        return 0;
    }
    // Copies, because OcclusionDetection changes its pictures in place.
    Planes a = first.grid, b = second.grid;
    const std::uint32_t score =
        OcclusionDetection(a[0].data(), a[1].data(), a[2].data(), a[3].data(), b[0].data(),
                           b[1].data(), b[2].data(), b[3].data(), side, side);
    const float s = float(score) / 16000;
    // The two lines meet at s = 0.6, where both give about 0.826. A score of 8000 is s = 0.5 and
    // gives 2.183 * 0.5 - 0.4836 = 0.608. Scores below about 3545 end at 0, those above about
    // 15290 at 1.
    return std::clamp(s >= 0.6f ? 0.4887f * s + 0.533f : 2.183f * s - 0.4836f, 0.0f, 1.0f);
}
