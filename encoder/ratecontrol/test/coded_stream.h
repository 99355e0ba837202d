#pragma once

#include "encoder/ratecontrol/rate_control.h"

#include <cmath>
#include <cstdint>

/// A stream through rate control and a model of an encoder: the bits of a frame follow its
/// complexity and fall with the quantiser step, as those of real encoders do. It computes the same
/// on every processor.
class CodedStream {
  public:
    /// 1080p at 30 frames a second, an IDR frame each second.
    static sCRCInitParams Session(std::uint32_t bitrate) {
        sCRCInitParams params = {};
        params.width = 1920;
        params.height = 1080;
        params.rcMode = MIREL_RC_ON;
        params.bitrate = bitrate;
        params.frameRate = params.baseFrameRate = 30;
        params.idrPeriod = 30;
        params.softMaxQp = 51;
        return params;
    }

    explicit CodedStream(const sCRCInitParams& params)
        : session(params), requestedBitrate(params.bitrate) {
        rateControl.Init(params);
    }

    /// Codes the next frame. Returns its QP.
    std::uint32_t Code() { return Code(frames++, 0); }

    std::uint32_t Code(std::uint32_t number, std::uint32_t pass) {
        const bool isIntra = number % session.idrPeriod == 0;
        const SliceType type = isIntra ? SLICE_TYPE_I : SLICE_TYPE_P;
        RCFrameInfo info = {};
        info.frameNumber = number;
        info.frameType = isIntra ? FRAME_TYPE_IDR : FRAME_TYPE_P;
        info.timescale = timescale(number);
        info.pts = pts(number);
        info.requestedBitrate = requestedBitrate;
        info.passIndex = pass;
        info.followsIntraFrame = number % session.idrPeriod == 1;
        info.intraCount = 1;
        rateControl.SetActivePass(pass);
        rateControl.updatePTS(info);
        rateControl.calcFPSinstantaneous(info, pass);
        rateControl.setRateControlFrameInfo(info, frame, pass);

        request.isNotB = true;
        request.sliceType = type;
        request.encodeOrder = number - first;
        request.displayOrder = number;
        const std::uint32_t qp = rateControl.RateControl(request);

        const std::uint32_t macroblocks =
            ((session.width + 15) / 16) * ((session.height + 15) / 16);
        const double satd = complexity(number);
        sCRCStatPerFrame statistics = {};
        statistics.SATDInterCodedLumaSum = static_cast<std::uint32_t>(satd * macroblocks);
        statistics.activity = static_cast<std::uint32_t>(satd);
        statistics.statisticsMode = STATISTICS_FINAL_CAVLC;
        statistics.bitsFromTranscode =
            static_cast<std::uint32_t>(200 + 3 * (isIntra ? 5 : 1) * macroblocks *
                                                 std::sqrt(satd * std::sqrt(satd)) / Step(qp));
        rateControl.Accumulate(type, number - first, number, statistics);
        bits = statistics.bitsFromTranscode;
        totalBits += bits;
        return qp;
    }

    /// Bits per second of the next so many seconds.
    double CodeSeconds(std::uint32_t seconds) {
        const std::uint64_t before = totalBits;
        for (std::uint32_t i = 0; i < seconds * session.frameRate; ++i)
            Code();
        return static_cast<double>(totalBits - before) / seconds;
    }

    sCRCInitParams session;
    CRateControl rateControl;
    std::uint32_t first = 0; ///< the host's number of the first frame to be coded
    std::uint32_t frames = 0;
    std::uint32_t bits = 0; ///< of the last frame
    std::uint64_t totalBits = 0;

    /// What a test may change on the way.
    QpRequest request = {};
    _sMIRELFrameInfo frame = {};
    std::uint32_t requestedBitrate;
    std::int32_t (*timescale)(std::uint32_t number) = [](std::uint32_t) { return 90000; };
    std::uint64_t (*pts)(std::uint32_t number) = [](std::uint32_t number) -> std::uint64_t {
        return 3000ull * number;
    };
    double (*complexity)(std::uint32_t number) = [](std::uint32_t) { return 400.0; };

  private:
    static double Step(std::uint32_t qp) {
        constexpr double sixths[] = {0.85, 0.954, 1.071, 1.202, 1.349, 1.514}; // from QP 12 on
        return sixths[qp % 6] * static_cast<double>(1u << (qp / 6)) / 4;
    }
};
