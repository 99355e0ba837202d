#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "encoder/ratecontrol/numbers.h"
#include "encoder/ratecontrol/qscale.h"
#include "encoder/ratecontrol/test/coded_stream.h"

namespace {

constexpr uint32_t oneMegabit = 1'000'000;

TEST(RateControl, InitialQpFollowsTheBitsOfAMacroblock) {
    struct Case {
        uint32_t codec, width, height, bitrate, frameRate;
        int32_t qpOffset;
        bool tight, limited;
        uint32_t qp;
    };
    const Case cases[] = {
        {0, 1920, 1080, 20 * oneMegabit, 30, 0, false, false, 23},
        {1, 1920, 1080, 20 * oneMegabit, 30, 0, false, false, 26},
        {1, 1920, 1080, 20 * oneMegabit, 30, 12, false, false, 38},
        {0, 1920, 1080, 20 * oneMegabit, 30, 12, false, false, 23}, // an offset is H.265's
        {0, 1920, 1080, 20 * oneMegabit, 0, 0, false, false, 23},   // no frame rate: 30
        {0, 1920, 1080, 90 * oneMegabit, 30, 0, false, false, 20},  // bits enough
        {0, 352, 288, oneMegabit / 5, 30, 0, false, false, 20},
        {1, 352, 288, oneMegabit / 5, 30, 0, false, false, 23},
        {0, 640, 480, oneMegabit, 30, 0, false, false, 21},
        {0, 1280, 720, oneMegabit, 30, 0, false, false, 22},
        {0, 3840, 2160, oneMegabit, 30, 0, false, false, 24},
        {0, 1920, 1080, 20 * oneMegabit, 30, 0, true, false, 26},
        {1, 1920, 1080, 20 * oneMegabit, 30, 0, true, false, 29},
        {1, 1920, 1080, oneMegabit / 2, 30, 0, false, true, 41}, // 2.9 bits: 15 more
        {1, 1920, 1080, 4 * oneMegabit, 30, 0, false, true, 36}, // 23.3 bits: 10 more
    };
    for (const Case& c : cases) {
        sCRCInitParams params = CodedStream::Session(c.bitrate);
        params.codec = c.codec;
        params.width = c.width;
        params.height = c.height;
        params.frameRate = c.frameRate;
        params.qpOffset = c.qpOffset;
        params.tightRateMode = c.tight;
        params.dataRateLimitMode = c.limited;
        CRateControl rateControl;
        ASSERT_EQ(rateControl.Init(params), MIREL_STATUS_SUCCESS);
        EXPECT_EQ(rateControl.Pass(0).initialQp, static_cast<int32_t>(c.qp))
            << c.width << " x " << c.height << ", codec " << c.codec << ", " << c.bitrate;
    }
}

TEST(RateControl, FixedModes) {
    sCRCInitParams params = CodedStream::Session(oneMegabit);
    params.cqp = 33;
    params.initialQpI = 21;
    params.initialQpP = 24;
    params.initialQpB = 28;
    const QpRequest frames[] = {{.sliceType = SLICE_TYPE_P},
                                {.sliceType = SLICE_TYPE_P, .encodeOrder = 1, .displayOrder = 1},
                                {.sliceType = SLICE_TYPE_B, .encodeOrder = 2, .displayOrder = 2},
                                {.sliceType = SLICE_TYPE_I, .encodeOrder = 3, .displayOrder = 3}};
    const uint32_t fixed[] = {21, 24, 28, 21}; // the first frame is intra, whatever its slices say

    CRateControl rateControl;
    for (uint32_t lookahead : {0u, 10u}) {
        params.lookaheadDepth = lookahead;
        params.lookAheadPassRcIndex = lookahead != 0;
        for (size_t i = 0; i < std::size(frames); ++i) {
            params.rcMode = MIREL_RC_OFF;
            rateControl.Init(params);
            EXPECT_EQ(rateControl.RateControl(frames[i]), 33u);
            params.rcMode = MIREL_RC_FIXQP;
            rateControl.Init(params);
            EXPECT_EQ(rateControl.RateControl(frames[i]), fixed[i]);
            QpRequest allIntra = frames[i];
            allIntra.useIntraQpForAll = true;
            EXPECT_EQ(rateControl.RateControl(allIntra), 21u);
        }
    }
}

TEST(RateControl, RefusesDepthsWithoutQuantiserSteps) {
    sCRCInitParams params = CodedStream::Session(oneMegabit);
    params.codec = 1;
    CRateControl rateControl;
    for (int32_t offset : {-6, 13, 24, 36}) {
        params.qpOffset = offset;
        EXPECT_EQ(rateControl.Init(params), MIREL_STATUS_INVALID_PARAMETERS) << offset;
    }
}

// The quantiser's steps against their closed form.
TEST(RateControl, QuantiserSteps) {
    for (int32_t offset : {0, 6, 12}) {
        const QScale qscale(offset);
        for (int32_t qp = 0; qp <= 51 + offset; ++qp) {
            EXPECT_NEAR(qscale.OfQp(qp) / (0.85 * std::exp2((qp - 12.0 - offset) / 6)), 1, 1e-6);
            EXPECT_EQ(qscale.ToQp(qscale.OfQp(qp)), qp);
            if (qp < 51 + offset) {
                EXPECT_EQ(qscale.ToQp(qscale.OfQp(qp) * 1.05), qp);
                EXPECT_EQ(qscale.ToQp(qscale.OfQp(qp) * 1.07), qp + 1);
            }
        }
        EXPECT_EQ(qscale.ToQp(0), 0);
        EXPECT_EQ(qscale.ToQp(-1), 0);
        EXPECT_EQ(qscale.ToQp(std::numeric_limits<double>::infinity()), 51 + offset);
    }
    for (float complexity = 1; complexity < 4e9f; complexity *= 1.37f)
        EXPECT_NEAR(ComplexityPower(complexity) / std::pow(complexity, 0.75), 1, 1e-6)
            << complexity;
}

TEST(RateControl, ConversionsSaturate) {
    const double nothing = std::numeric_limits<double>::quiet_NaN();
    const double everything = std::numeric_limits<double>::infinity();
    EXPECT_EQ(toInteger(nothing), 0);
    EXPECT_EQ(toInteger(everything), INT32_MAX);
    EXPECT_EQ(toInteger(-everything), INT32_MIN);
    EXPECT_EQ(toInteger(-1.6), -1);
    EXPECT_EQ(toUnsigned(nothing), 0u);
    EXPECT_EQ(toUnsigned(-3), 0u);
    EXPECT_EQ(toUnsigned(1e10), UINT32_MAX);
}

TEST(RateControl, KeepsTheBitrate) {
    for (uint32_t codec : {0u, 1u})
        for (uint32_t megabits : {6u, 12u, 20u})
            for (bool hasTime : {false, true}) {
                sCRCInitParams params = CodedStream::Session(megabits * oneMegabit);
                params.codec = codec;
                CodedStream stream(params);
                if (!hasTime) stream.timescale = [](uint32_t) { return 0; };
                // Scenes of ten seconds, the second one four times as complex.
                stream.complexity = [](uint32_t number) {
                    return number / 300 % 2 ? 1600.0 : 400.0;
                };
                stream.CodeSeconds(20);
                EXPECT_NEAR(stream.CodeSeconds(20) / params.bitrate, 1, 0.05)
                    << megabits << " Mbit/s, codec " << codec << ", time stamps " << hasTime;
            }
}

TEST(RateControl, TakesANewBitrateAtOnce) {
    CodedStream stream(CodedStream::Session(8 * oneMegabit));
    stream.CodeSeconds(20);
    const uint32_t before = stream.Code(); // an I frame, finer than those around it
    const uint32_t usual = stream.Code();
    ASSERT_LT(before, usual);
    stream.requestedBitrate = 12 * oneMegabit;
    EXPECT_EQ(stream.Code(), usual - 3); // one QP for each eighth but the first
    stream.CodeSeconds(2);
    // The account starts anew: there is neither a debt nor a credit from the time before.
    EXPECT_NEAR(stream.CodeSeconds(5) / stream.requestedBitrate, 1, 0.06);
    stream.requestedBitrate = 5 * oneMegabit;
    stream.CodeSeconds(2);
    EXPECT_NEAR(stream.CodeSeconds(5) / stream.requestedBitrate, 1, 0.06);
}

TEST(RateControl, RampsToANewBitrate) {
    for (uint32_t idrPeriod : {1u, 30u})
        for (uint32_t target : {10u, 40u}) {
            sCRCInitParams params = CodedStream::Session(20 * oneMegabit);
            params.idrPeriod = idrPeriod;
            CodedStream stream(params);
            stream.request.rampBitrateChange = true;
            stream.CodeSeconds(20);
            stream.requestedBitrate = target * oneMegabit;

            const PassState& pass = stream.rateControl.Pass(0);
            uint32_t last = pass.bitrate, frames = 0;
            while (pass.bitrate != stream.requestedBitrate && frames < 11) {
                stream.Code();
                ++frames;
                if (target < 20)
                    EXPECT_LT(pass.bitrate, last);
                else
                    EXPECT_GT(pass.bitrate, last);
                last = pass.bitrate;
            }
            EXPECT_EQ(pass.bitrate, stream.requestedBitrate) << "after " << frames << " frames";
            stream.CodeSeconds(2);
            EXPECT_NEAR(stream.CodeSeconds(5) / stream.requestedBitrate, 1, 0.06) << idrPeriod;

            // The next change is taken too.
            stream.requestedBitrate = 15 * oneMegabit;
            stream.CodeSeconds(2);
            EXPECT_EQ(pass.bitrate, 15 * oneMegabit);
        }
}

TEST(RateControl, SmallChangesAtIntraFramesAreIgnored) {
    CodedStream stream(CodedStream::Session(10 * oneMegabit));
    stream.request.bitrateChangeAtIntraOnly = true;
    const PassState& pass = stream.rateControl.Pass(0);
    stream.CodeSeconds(2);
    stream.Code();
    stream.requestedBitrate = 10'200'000;
    stream.CodeSeconds(2);
    EXPECT_EQ(pass.bitrate, 10'000'000u);
    stream.requestedBitrate = 10'400'000; // by now it is worth it
    stream.Code();
    EXPECT_EQ(pass.bitrate, 10'000'000u); // but waits for the I frame
    stream.CodeSeconds(1);
    EXPECT_EQ(pass.bitrate, 10'400'000u);
}

} // namespace
