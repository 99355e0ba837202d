#pragma once
// Each of the filters of shading and tone with its pools and pipes, and what its neighbours would
// send. They are more urgent than their caller, so each has answered when a call comes back.

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/drivers/Algorithm/LTM/test/scenes.h"
#include "camera/drivers/Algorithm/LensShading/test/grids.h"
#include "camera/filters/Algorithm/3A/CLTMFiske.h"
#include "camera/filters/Algorithm/3A/CToneCurve.h"
#include "camera/filters/Algorithm/LensShading/CLSC2.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/records/statistics/statistics.h"
#include "pellum/buffers/CBufferPoolStatic.h"

namespace tone_test {

inline constexpr int filter_priority = 10;

struct Pool : CBufferPoolStatic {
    Pool(std::size_t buffers, std::size_t size)
        : CBufferPoolStatic("Pool", nullptr, buffers, size) {}

    HeldBuffer take_clear() {
        HeldBuffer it = HeldBuffer::From(this);
        std::memset(it->DataPointer(), 0, it->Size());
        return it;
    }
};

template <typename Filter, typename Result, std::size_t pins>
struct Station {
    Station() {
        for (std::size_t pin = 0; pin < pins; ++pin)
            filter.BindInput(pin, &in[pin]);
        out.AttachFilter(&results);
        filter.BindOutput(0, &out);
        filter.BindBufferPool(0, &results);
        meta.frameCount = 10;
        meta.ae.gainAnalog = meta.ae.gainSensor = meta.ae.gainDigi = meta.ae.hdrRatio = 256;
        meta.ae.integrationTimeUs = 10000;
        meta.ae.luxLevel = 800;
        meta.ae.brightness = 75;
        meta.awb.stable = 1;
    }
    ~Station() {
        filter.Stop();
        out.Drop();
        out.AttachFilter(nullptr);
    }
    void send(std::size_t pin, std::initializer_list<CBuffer*> buffers, const auto& extra) {
        camera::post_buffers(&in[pin], sent, buffers, extra);
    }
    /// Null: there is none. It stays until the next.
    const Result* answer() {
        HeldBuffer it = camera::drop_oldest(out);
        if (!it) return nullptr;
        last = std::move(it);
        return last.template as<Result>();
    }

    Pool results{3, sizeof(Result)}, metas{1, sizeof(sMetaData)};
    const HeldBuffer metaBuffer = metas.take_clear();
    sMetaData& meta = *metaBuffer.as<sMetaData>();
    HeldBuffer last;
    CPipe in[2] = {{"In", nullptr, 2}, {"In", nullptr, 2}}, out{"Out", nullptr, 1};
    Filter filter{"Filter", nullptr, filter_priority};
    std::size_t sent = 0;
};

struct ShadingStation : Station<CLSC2, sLensShadingMeta, 2> {
    explicit ShadingStation(std::uint16_t columns = 17, std::uint16_t rows = 13) {
        filter.LensShadingEnableSet(true, true);
        filter.ALSCCTFilterSet(ALSC_CCT_FILTER_IIR, true);
        filter.ALSCCTThresholdSet(50, true);
        filter.ALSCCTConvSpeedSet(64, 256, true);
        filter.LSParamsFullImageSet(shading_test::calibration(columns, rows).get());
        filter.Start();
    }
    const sLensShadingMeta* crop(const sLSParamsCropped& it = shading_test::whole_sensor()) {
        filter.LSParamsCroppedImageSet(it, true);
        return answer();
    }
    const sLensShadingMeta* frame() {
        sFrameExtraInfo info = {};
        info.frameCount = ++meta.frameCount;
        send(CLSC_INPUT_FRAME, {metaBuffer.get(), last.get()}, info);
        return answer();
    }
    /// Measures a grey wall under one of the lamps, without their correction. The sensor may halve
    /// its picture, or leave rows out above and below it.
    void gather(int lamp, std::uint8_t binning = 0, int top = 0) {
        meta.binW = meta.binH = binning;
        auto& it = *statistics.as<_FE_3A_Stats_Fiske>();
        it.thumbnailSize.width = shading_test::width >> binning;
        it.thumbnailSize.height = std::uint16_t((shading_test::height - 2 * top) >> binning);
        it.thumbnailDownsampleX = it.thumbnailDownsampleY = 126 >> binning;
        it.scaleX = it.scaleY = 65536;
        it.thumbnailTotal = 4;
        it.thumbnail = {sizeof(it), thumbnail_bytes, {}};
        auto* sample = it.At<std::uint16_t>(sizeof(it));
        for (int pixel = 0; pixel < 768; ++pixel, sample += 4) {
            std::fill_n(sample, 4, 20000);
            sample[0] = std::uint16_t(20000 / shading_test::lamp_gain(lamp, 63 + pixel % 32 * 126,
                                                                      top + 63 + pixel / 32 * 126));
        }
    }
    void thumbnail() {
        send(CLSC_INPUT_STATS, {statistics.get(), metaBuffer.get()}, sFrameExtraInfo{});
    }

    static constexpr std::uint32_t thumbnail_bytes = 768 * 4 * 2;
    Pool statisticsPool{1, sizeof(_FE_3A_Stats_Fiske) + thumbnail_bytes};
    const HeldBuffer statistics = statisticsPool.take_clear();
};

struct LtmStation : Station<CLTMFiske, sLTMMetaDataBuffer, 2> {
    /// With the statistics of the room.
    LtmStation() {
        constexpr std::uint16_t width = 1920, height = 1080;
        constexpr sRectSize block = GetLTMBlockSize(width, height).histogramBlock;
        meta.ae.hdrRatio = 1024;
        const auto seen = std::make_unique<ltm_test::Gathered>();
        seen->Of(ltm_test::room, 4);
        header.planes = ltm::Thumbnail::samples;
        header.block = {block.width, block.height};
        header.image = {width, height};
        header.thumbnailOffset = header.thumbnailStart;
        header.thumbnailStatSize = sizeof(seen->thumbnail);
        header.localHistOffset = header.localHistStart;
        header.localHistStatSize = header.localHistRoom;
        header.globalHistOffset = header.globalHistStart;
        auto* const bytes = static_cast<std::byte*>(statistics->DataPointer());
        std::memcpy(bytes + header.thumbnailOffset, seen->thumbnail, sizeof(seen->thumbnail));
        for (auto* bin = reinterpret_cast<std::uint16_t*>(bytes + header.localHistOffset);
             const auto& shares : seen->local)
            for (const float share : shares)
                bin = std::fill_n(bin, 2, std::uint16_t(share * block.width * block.height / 4));
        for (auto* bin = reinterpret_cast<std::uint32_t*>(bytes + header.globalHistOffset);
             const auto& shares : seen->global)
            for (const float share : shares)
                *bin++ = std::uint32_t(share * width * height / 2);
        filter.InitParamsSet(width, height, eLTMMode{4});
        filter.Start();
    }
    void frame(eFrameKind kind = FRAME_KIND_PREVIEW, bool shaded = true) {
        sFrameExtraInfo info = {};
        info.frameCount = ++meta.frameCount;
        info.kind = kind;
        send(CLTM_INPUT_HITH,
             {statistics.get(), metaBuffer.get(), nullptr, shaded ? shading.get() : nullptr}, info);
    }

    Pool statisticsPool{1, sHITHStatBuffer::size}, shadingPool{1, sizeof(sLensShadingMeta)};
    const HeldBuffer statistics = statisticsPool.take_clear(), shading = shadingPool.take_clear();
    sHITHStatBuffer& header = *statistics.as<sHITHStatBuffer>();
};

struct CurveStation : Station<CToneCurve, sToneCurveMetaData, 1> {
    CurveStation() {
        ratios.AttachFilter(&results);
        filter.BindOutput(CTONECURVE_OUTPUT_1, &ratios);
        meta.rgbHistWidth = meta.rgbHistHeight = 1000;
        request.lux = 800;
        request.gain = request.hdrRatio = 256;
        filter.Start();
    }
    ~CurveStation() {
        filter.BindOutput(CTONECURVE_OUTPUT_1, nullptr);
        ratios.Drop();
        ratios.AttachFilter(nullptr);
    }
    /// A million pixels, spread evenly from one bin to another.
    void gather(int first, int last) {
        sRGBHistStats& it = *statistics.as<sRGBHistStats>() = {};
        for (auto& bins : it.bins)
            std::fill(bins + first, bins + last + 1, 1'000'000 / (last - first + 1));
    }
    const sToneCurveMetaData* frame(CBuffer* host = nullptr) {
        send(0, {statistics.get(), host, metaBuffer.get()}, request);
        return answer();
    }

    sToneCurveRequest request = {};
    Pool statisticsPool{1, sizeof(sRGBHistStats)};
    const HeldBuffer statistics = statisticsPool.take_clear();
    CPipe ratios{"Ratios", nullptr, 4};
};

} // namespace tone_test
