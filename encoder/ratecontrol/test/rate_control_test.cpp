/*
 * Checks the rate control from outside: the QPs it returns, the bits that a stream coded with them
 * takes, and the accounts in its PassState. Some tests call CRateControl directly, while others
 * drive it through a CodedStream, whose complexity, time stamps and timescale are functions of the
 * frame number. The long runs follow one scheme: code some seconds to settle, change something,
 * let it settle again, then compare the measured rate with the requested one. A reference to a
 * PassState is taken once and read after each frame, as it shows the current state. With
 * look-ahead, pass 1 has to see a frame before pass 0 codes it.
 */
#include "encoder/ratecontrol/qscale.h"
#include "encoder/ratecontrol/test/coded_stream.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <random>
#include <tuple>
#include <utility>

namespace {

constexpr std::uint32_t oneMegabit = 1'000'000;

// Each row runs Init on a fresh object and reads the QP it would start with, without coding a
// frame. The first row has 20,000,000 / 30 = 666,667 bits a frame, about 82 for each 16 x 16
// macroblock.
TEST(RateControl, InitialQpFollowsTheBitsOfAMacroblock) {
    struct Case {
        std::uint32_t codec, width, height, bitrate, frameRate;
        std::int32_t qpOffset;
        bool tight, limited;
        std::uint32_t qp;
    };
    // The rows are to be read against each other. With the rest equal, H.265 starts 3 higher than
    // H.264 (26 against 23), its offset of 12 is added whole (38), and the tight mode adds 3 (26
    // and 29). At 1 Mbit/s the QP rises with the picture size: 21, 22, 24.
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
        EXPECT_EQ(rateControl.Pass(0).initialQp, static_cast<std::int32_t>(c.qp))
            << c.width << " x " << c.height << ", codec " << c.codec << ", " << c.bitrate;
    }
}

// With rate control off each frame gets cqp, and the hierarchical mode is none although
// hierarchicalB is set. With fixed QPs the slice type picks one of the three initial QPs and the
// hierarchy stays. Look-ahead must make no difference to either.
TEST(RateControl, FixedModes) {
    sCRCInitParams params = CodedStream::Session(oneMegabit);
    params.allowFrameReordering = params.hierarchicalB = 1;
    params.cqp = 33;
    params.initialQpI = 21;
    params.initialQpP = 24;
    params.initialQpB = 28;
    const QpRequest frames[] = {{.sliceType = SLICE_TYPE_P},
                                {.sliceType = SLICE_TYPE_P, .encodeOrder = 1, .displayOrder = 1},
                                {.sliceType = SLICE_TYPE_B, .encodeOrder = 2, .displayOrder = 2},
                                {.sliceType = SLICE_TYPE_I, .encodeOrder = 3, .displayOrder = 3}};
    const std::uint32_t fixed[] = {21, 24, 28,
                                   21}; // the first frame is intra, whatever its slices say

    CRateControl rateControl;
    for (std::uint32_t lookahead : {0u, 10u}) {
        params.lookaheadDepth = lookahead;
        params.lookAheadPassRcIndex = lookahead != 0;
        // Init runs before each mode, so each of the requests is the first one after an Init.
        // Still only frames[0] turns from P to intra: it is the request that decides, not the
        // place of the call.
        for (std::size_t i = 0; i < std::size(frames); ++i) {
            params.rcMode = MIREL_RC_OFF;
            rateControl.Init(params);
            EXPECT_EQ(rateControl.RateControl(frames[i]), 33u);
            EXPECT_EQ(rateControl.getHierarchicalMode(), HIERARCHY_NONE);
            params.rcMode = MIREL_RC_FIXQP;
            rateControl.Init(params);
            EXPECT_EQ(rateControl.RateControl(frames[i]), fixed[i]);
            EXPECT_EQ(rateControl.getHierarchicalMode(), HIERARCHY_B);
            // The flag outranks the slice type: the P and B requests get the intra QP of 21 as
            // well.
            QpRequest allIntra = frames[i];
            allIntra.useIntraQpForAll = true;
            EXPECT_EQ(rateControl.RateControl(allIntra), 21u);
        }
    }
}

TEST(RateControl, RefusesDepthsWithoutQuantiserSteps) {
    sCRCInitParams params = CodedStream::Session(oneMegabit);
    // The offset has to be tried with H.265, because H.264 ignores it, as the table of initial QPs
    // shows.
    params.codec = 1;
    CRateControl rateControl;
    // Being a multiple of six is not enough: 24 and 36 are refused like 13, and so is a negative
    // offset. The offsets in use by the other tests are 0, 6 and 12.
    for (std::int32_t offset : {-6, 13, 24, 36}) {
        params.qpOffset = offset;
        EXPECT_EQ(rateControl.Init(params), MIREL_STATUS_INVALID_PARAMETERS) << offset;
    }
}

/// The quantiser's steps against their closed form.
TEST(RateControl, QuantiserSteps) {
    for (std::int32_t offset : {0, 6, 12}) {
        const QScale qscale(offset);
        for (std::int32_t qp = 0; qp <= 51 + offset; ++qp) {
            // A step is 0.85 at QP 12 + offset and doubles every six QPs, so QP 24 without an
            // offset has 0.85 * 4 = 3.4. The ratio is compared with 1 to make the tolerance
            // relative, as the steps span several orders of magnitude.
            EXPECT_NEAR(qscale.OfQp(qp) / (0.85 * std::exp2((qp - 12.0 - offset) / 6)), 1, 1e-6);
            EXPECT_EQ(qscale.ToQp(qscale.OfQp(qp)), qp);
            // Neighbouring steps differ by a factor of 2^(1/6), about 1.122, and the middle
            // between them on a logarithmic scale is 2^(1/12), about 1.059. So 1.05 has to round
            // back to the same QP and 1.07 up to the next. The highest QP has no next one and is
            // left out.
            if (qp < 51 + offset) {
                EXPECT_EQ(qscale.ToQp(qscale.OfQp(qp) * 1.05), qp);
                EXPECT_EQ(qscale.ToQp(qscale.OfQp(qp) * 1.07), qp + 1);
            }
        }
        // Values without a logarithm, or beyond the table, end at the nearest QP there is instead
        // of an index out of range.
        EXPECT_EQ(qscale.ToQp(0), 0);
        EXPECT_EQ(qscale.ToQp(-1), 0);
        EXPECT_EQ(qscale.ToQp(std::numeric_limits<double>::infinity()), 51 + offset);
    }
    // Growing by 1.37 each time, about 70 values cover the range up to nearly 2^32 without staying
    // on powers of two. The result is again judged by its ratio to the exact power.
    for (float complexity = 1; complexity < 4e9f; complexity *= 1.37f)
        EXPECT_NEAR(ComplexityPower(complexity) / std::pow(complexity, 0.75), 1, 1e-6)
            << complexity;
}

TEST(RateControl, KeepsTheBitrate) {
    for (std::uint32_t codec : {0u, 1u})
        for (std::uint32_t megabits : {6u, 12u, 20u})
            for (bool hasTime : {false, true}) {
                sCRCInitParams params = CodedStream::Session(megabits * oneMegabit);
                params.codec = codec;
                CodedStream stream(params);
                // With a timescale of 0 the stamps have no unit, so the length of a frame cannot
                // come from them.
                if (!hasTime) stream.timescale = [](std::uint32_t) { return 0; };
                // Scenes of ten seconds, the second one four times as complex.
                stream.complexity = [](std::uint32_t number) {
                    return number / 300 % 2 ? 1600.0 : 400.0;
                };
                // The first 20 seconds let the accounts settle and are not measured. The next 20
                // hold one easy and one complex scene of 300 frames each, so the mean has to even
                // out over both.
                stream.CodeSeconds(20);
                EXPECT_NEAR(stream.CodeSeconds(20) / params.bitrate, 1, 0.05)
                    << megabits << " Mbit/s, codec " << codec << ", time stamps " << hasTime;
            }
}

/// At whatever rate the frames come, the host has said 30.
TEST(RateControl, KeepsTheBitrateWithLookahead) {
    // The stamps are 3,000 ticks apart, so the timescale alone sets the rate: 45,000 / 3,000 is 15
    // frames a second, and 360,000 / 3,000 is 120.
    const std::pair<std::uint32_t, std::int32_t (*)(std::uint32_t)> rates[] = {
        {15, [](std::uint32_t) { return 45000; }},
        {30, [](std::uint32_t) { return 90000; }},
        {120, [](std::uint32_t) { return 360000; }}};
    for (const auto& [rate, timescale] : rates) {
        sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
        params.lookaheadDepth = 15;
        params.lookAheadPassRcIndex = 1;
        CodedStream stream(params);
        stream.timescale = timescale;
        double bits[2] = {};
        for (std::uint32_t number = 0; number < 40 * rate; ++number)
            for (const std::uint32_t pass : {1u, 0u}) {
                // Pass 0 runs 15 frames behind pass 1 and has nothing to code until frame 15 has
                // been through the look-ahead. The order 1, 0 in the loop matters for the same
                // reason.
                if (pass == 0 && number < params.lookaheadDepth) continue;
                stream.Code(pass ? number : number - params.lookaheadDepth, pass);
                // Both passes are summed over the last 20 of the 40 seconds, each over the same
                // number of frames, since each has to keep the bitrate by itself.
                if (number >= 20 * rate) bits[pass] += stream.bits;
            }
        for (const double sum : bits)
            EXPECT_NEAR(sum / 20 / params.bitrate, 1, 0.05) << rate;
    }
}

TEST(RateControl, TakesANewBitrateAtOnce) {
    CodedStream stream(CodedStream::Session(8 * oneMegabit));
    stream.CodeSeconds(20);
    const std::uint32_t before = stream.Code(); // an I frame, finer than those around it
    const std::uint32_t usual = stream.Code();
    ASSERT_LT(before, usual);
    // From 8 to 12 Mbit/s is a change of four eighths of the old bitrate. The first one is free,
    // which leaves the 3 QPs expected below.
    stream.requestedBitrate = 12 * oneMegabit;
    EXPECT_EQ(stream.Code(), usual - 3); // one QP for each eighth but the first
    stream.CodeSeconds(2);
    // The account starts anew: there is neither a debt nor a credit from the time before.
    EXPECT_NEAR(stream.CodeSeconds(5) / stream.requestedBitrate, 1, 0.06);
    stream.requestedBitrate = 5 * oneMegabit;
    stream.CodeSeconds(2);
    EXPECT_NEAR(stream.CodeSeconds(5) / stream.requestedBitrate, 1, 0.06);
}

/// As a host does that follows a link: each change is worth less than a QP, all together twelve.
TEST(RateControl, FollowsABitrateThatMovesWithEveryFrame) {
    // Sixty cuts of 2.3 percent leave 0.977^60, about a quarter of the bitrate: 8 Mbit/s become 2.
    // Two halvings are twelve QPs, yet no single cut comes near an eighth, so a control that looks
    // at one change at a time would miss them.
    CodedStream stream(CodedStream::Session(8 * oneMegabit));
    stream.CodeSeconds(20);
    const std::uint64_t before = stream.totalBits;
    double granted = 0;
    for (int i = 0; i < 60; ++i) {
        // The factor is 64 bits wide because 8,000,000 * 977 does not fit into 32.
        stream.requestedBitrate = stream.requestedBitrate * 977ull / 1000;
        // The bits allowed are summed frame by frame, a thirtieth of the bitrate of that moment,
        // as no single bitrate holds for the two seconds.
        granted += stream.requestedBitrate / 30.0;
        stream.Code();
    }
    EXPECT_NEAR(static_cast<double>(stream.totalBits - before) / granted, 1, 0.2);
}

TEST(RateControl, KeepsTheBitrateWhenNumbersBeginAgain) {
    CodedStream stream(CodedStream::Session(10 * oneMegabit));
    stream.CodeSeconds(60);
    // The exchange returns the old count and sets frames to 0. As first falls by the same 1,800,
    // the difference between the two stays what it was while the frame number starts again from 0.
    stream.first -= std::exchange(stream.frames, 0);
    EXPECT_NEAR(stream.CodeSeconds(10) / stream.requestedBitrate, 1, 0.1);
}

// A ramp has to move the bitrate with each frame, in one direction, and arrive at exactly the
// requested value within eleven frames. It is tried downward (20 to 10 Mbit/s) and upward (20 to
// 40), with intra frames alone and with one in thirty.
TEST(RateControl, RampsToANewBitrate) {
    for (std::uint32_t idrPeriod : {1u, 30u})
        for (std::uint32_t target : {10u, 40u}) {
            sCRCInitParams params = CodedStream::Session(20 * oneMegabit);
            params.idrPeriod = idrPeriod;
            CodedStream stream(params);
            stream.request.rampBitrateChange = true;
            stream.CodeSeconds(20);
            stream.requestedBitrate = target * oneMegabit;

            const PassState& pass = stream.rateControl.Pass(0);
            std::uint32_t last = pass.bitrate, frames = 0;
            // The limit on frames ends the loop even if the target is not reached. The comparison
            // behind the loop then fails and reports the count.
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
            // A ramp that has ended must leave nothing behind that blocks another one, so a third
            // bitrate follows on the same stream.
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

/// Time stamps come from outside: whatever they do, the rate control goes on.
TEST(RateControl, BadTimeStamps) {
    // The functions get the frame number and keep no state, so a case behaves the same however
    // often a stamp is asked for.
    struct Case {
        const char* name;
        std::uint64_t (*pts)(std::uint32_t number);
        std::int32_t (*timescale)(std::uint32_t number);
    };
    const auto steady = [](std::uint32_t) { return 90000; };
    // In some cases only the stamps are odd and in others the unit too. With another unit, 3,000
    // ticks of 90,000 and 20 ticks of 600 are both a thirtieth of a second, but the stamp falls
    // from 897,000 at frame 299 to 6,000 at frame 300. The extremes include a negative timescale
    // and steps as wide as 64 bits.
    const Case cases[] = {
        {"each stamp twice", [](std::uint32_t n) -> std::uint64_t { return n / 2 * 6000ull; },
         steady},
        {"one stamp for all", [](std::uint32_t) -> std::uint64_t { return 77; }, steady},
        {"set back by an hour",
         [](std::uint32_t n) -> std::uint64_t { return n * 3000ull + (n < 300 ? 324000000 : 0); },
         steady},
        {"running backward",
         [](std::uint32_t n) -> std::uint64_t { return (1ull << 40) - n * 3000; }, steady},
        {"another unit",
         [](std::uint32_t n) -> std::uint64_t { return n < 300 ? n * 3000ull : n * 20ull; },
         [](std::uint32_t n) { return n < 300 ? 90000 : 600; }},
        {"a unit now and then", [](std::uint32_t n) -> std::uint64_t { return n * 3000ull; },
         [](std::uint32_t n) { return n % 7 ? 90000 : 0; }},
        {"extremes", [](std::uint32_t n) -> std::uint64_t { return n % 2 ? UINT64_MAX : 0; },
         [](std::uint32_t n) { return n % 3 ? INT32_MAX : INT32_MIN; }},
    };
    for (const Case& c : cases) {
        const sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
        CodedStream stream(params);
        stream.pts = c.pts;
        stream.timescale = c.timescale;
        // The changes come at frame 300, so 900 frames leave 600 to show what follows from them.
        for (std::uint32_t i = 0; i < 900; ++i) {
            const std::uint32_t qp = stream.Code();
            ASSERT_GE(qp, 12u) << c.name << ", frame " << i;
            ASSERT_LE(qp, 51u) << c.name << ", frame " << i;
            // Stamps that repeat or fall give frames of no or negative length. If one of these got
            // into a division, the rate could become infinite or NaN and stay so, which the QP
            // alone might hide.
            ASSERT_TRUE(std::isfinite(stream.rateControl.Pass(0).clock.Rate())) << c.name;
        }
    }
}

TEST(RateControl, KeepsTheBitrateWhenTheClockIsSetBack) {
    CodedStream stream(CodedStream::Session(10 * oneMegabit));
    // The offset of 324,000,000 ticks is an hour at 90,000 a second. It ends at frame 300, so the
    // stamps jump back after ten seconds and the measurement starts two seconds later.
    stream.pts = [](std::uint32_t number) -> std::uint64_t {
        return number * 3000ull + (number < 300 ? 324000000 : 0);
    };
    stream.CodeSeconds(12);
    EXPECT_NEAR(stream.CodeSeconds(10) / stream.requestedBitrate, 1, 0.05);
    // The jump itself must not count as a frame: the rate measured has to be back at 30.
    EXPECT_NEAR(stream.rateControl.Pass(0).clock.Rate(), 30, 0.1);
}

TEST(RateControl, KeepsTheBitrateBehindAPauseAndAStillPicture) {
    // Three streams with the tight mode of H.265: one whose stamps pause for ten minutes, one that
    // is still for 60 of every 70 seconds, and one that is still for its first minute. Unused bits
    // must not pile up into a burst when the picture moves again.
    sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
    params.codec = params.tightRateMode = 1;
    CodedStream paused(params), still(params), stillAtFirst(params);
    paused.pts = [](std::uint32_t number) -> std::uint64_t {
        return number * 3000ull + (number < 300 ? 0 : 54000000); // ten minutes
    };
    still.complexity = [](std::uint32_t number) { return number / 300 % 7 == 0 ? 400.0 : 1.0; };
    stillAtFirst.complexity = [](std::uint32_t number) { return number < 1800 ? 1.0 : 400.0; };
    // Each stream stops two seconds behind its event: the pause comes at 10 seconds, the moving
    // scene returns at 70, and the still start ends at 60. The next 8 seconds are then measured,
    // and for the second stream they end with its moving scene at frame 2,400.
    paused.CodeSeconds(12);
    still.CodeSeconds(72);
    stillAtFirst.CodeSeconds(62);
    for (CodedStream* const stream : {&paused, &still, &stillAtFirst})
        EXPECT_NEAR(stream->CodeSeconds(8) / stream->requestedBitrate, 1, 0.1);
}

/// A debt of the highest QPs is forgiven: what follows has neither several times the bitrate nor
/// half of it.
TEST(RateControl, KeepsTheBitrateBehindHardScenes) {
    sCRCInitParams params = CodedStream::Session(4 * oneMegabit);
    params.width = 1280, params.height = 720;
    // With the QP held to 48, a hard scene costs more than the bitrate allows and the control
    // cannot prevent it. That is how the debt arises.
    params.softMaxQpEnable = 1, params.softMaxQp = 48;
    CodedStream lowered(params);
    lowered.complexity = [](std::uint32_t number) {
        return number >= 7200 && number < 7260 ? 1600.0 : 300.0;
    };
    // Coding stops at frame 7,200, where the two hard seconds begin, and the bitrate falls from 4
    // to 0.9 Mbit/s at the same moment. The following 14 seconds hold the hard scene and the
    // recovery from it.
    lowered.CodeSeconds(240);
    lowered.requestedBitrate = 900'000;
    lowered.CodeSeconds(14);

    // The second stream is built from the changed parameters and has its hard scene at the start:
    // 150 frames, five seconds, at 600 kbit/s.
    params.bitrate = 600'000;
    CodedStream low(params);
    low.complexity = [](std::uint32_t number) { return number < 150 ? 600.0 : 80.0; };
    low.CodeSeconds(25);
    for (CodedStream* const stream : {&lowered, &low})
        EXPECT_NEAR(stream->CodeSeconds(20) / stream->requestedBitrate, 1, 0.1);
}

TEST(RateControl, AnUnknownFrameRateCountsAs30) {
    sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
    // Together with the timescale of 0 below, nothing is left that tells the frame rate: neither
    // the session nor the stamps.
    params.frameRate = 0, params.baseFrameRate = NOT_GIVEN;
    CodedStream stream(params);
    stream.timescale = [](std::uint32_t) { return 0; };
    for (int i = 0; i < 600; ++i)
        stream.Code();
    // The 600 frames count as 20 seconds only if 30 a second is assumed, hence the division by 20.
    EXPECT_NEAR(static_cast<double>(stream.totalBits) / 20 / params.bitrate, 1, 0.1);
}

TEST(RateControl, AStreamThatBeginsLaterKnowsHowLongItsFirstFrameLasts) {
    CodedStream stream(CodedStream::Session(10 * oneMegabit));
    // The first stamp is then that of frame 30, not 0. With no earlier stamp to subtract, the
    // length has to come from the frame rate: 90,000 / 30 = 3,000 ticks. Taking the stamp itself
    // as a length would give a whole second.
    stream.frames = 30;
    stream.Code();
    float rate, duration;
    stream.rateControl.getFpsAndDuration(90000, rate, duration);
    EXPECT_EQ(duration, 3000);
}

TEST(RateControl, ResetKeepsTheFrameRateInWholeFrames) {
    CodedStream stream(CodedStream::Session(10 * oneMegabit));
    stream.pts = [](std::uint32_t number) -> std::uint64_t { return number * 3003ull; };
    stream.CodeSeconds(2);
    float rate, duration;
    stream.rateControl.getFpsAndDuration(90000, rate, duration);
    EXPECT_NEAR(rate, 29.97, 0.01);
    EXPECT_NEAR(duration, 3003, 0.1);

    RCFrameInfo info = {};
    // Frames 0 to 59 are coded, so this describes the frame that the stream brings next.
    info.frameNumber = 60;
    info.pts = 60 * 3003;
    info.timescale = 90000;
    stream.rateControl.Reset(info);
    stream.rateControl.getFpsAndDuration(90000, rate, duration);
    // The measured 29.97 is cut to 29, not rounded to 30. The stream then starts over with the
    // initial QP and must still keep its bitrate, although it starts from a rate that is too low.
    EXPECT_EQ(rate, 29);
    EXPECT_EQ(stream.Code(), static_cast<std::uint32_t>(stream.rateControl.Pass(0).initialQp));
    EXPECT_NEAR(stream.CodeSeconds(20) / stream.requestedBitrate, 1, 0.05);
}

/// The host has flagged a frame that never gets as far as the pipe.
TEST(RateControl, AStreamBeginsWithoutItsFirstFrame) {
    CodedStream stream(CodedStream::Session(10 * oneMegabit));
    stream.CodeSeconds(60);
    RCFrameInfo info = {};
    info.frameNumber = stream.frames;
    // The increment uses up the number, so stream.Code goes on with the frame after it. The rate
    // control sees this frame's stamp and the reset, but no request for a QP and no bits.
    info.pts = stream.pts(stream.frames++);
    info.timescale = 90000;
    stream.rateControl.updatePTS(info);
    stream.rateControl.Reset(info);
    EXPECT_NEAR(stream.CodeSeconds(20) / stream.requestedBitrate, 1, 0.1);
}

/// Bits are counted after the pipe first: two frames later the entropy coder's count replaces them.
TEST(RateControl, EstimatedBitsComeRight) {
    sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
    params.useCAVLCBits = params.lowerInitialBitsRatio = 1;
    CRateControl rateControl;
    rateControl.Init(params);
    const PassState& pass = rateControl.Pass(0);
    EXPECT_DOUBLE_EQ(pass.bitsRatio, 0.9);

    double trueBits = 0, estimates[2] = {};
    for (std::uint32_t frame = 0; frame < 40; ++frame) {
        // The steps of a frame keep this order: ask for the QP, report the count after the pipe,
        // accumulate, then report the entropy coder's count. The total is looked at only after the
        // last of them.
        rateControl.RateControl({.sliceType = frame ? SLICE_TYPE_P : SLICE_TYPE_I,
                                 .encodeOrder = frame,
                                 .displayOrder = frame});
        sCRCStatPerFrame statistics = {};
        statistics.statisticsMode = STATISTICS_ESTIMATE_CABAC;
        statistics.bitsFromCAVLC = 100000 + 1000 * frame;
        statistics.SATDInterCodedLumaSum = 8160 * 400;
        rateControl.UpdateBits(frame, statistics, CRateControl::pipe, 0);
        const double before = pass.totalBits;
        rateControl.Accumulate(SLICE_TYPE_P, frame, frame, statistics);

        // The true count, a fifth lower, comes when the next frame is in the pipe.
        statistics.bitsFromTranscode = statistics.bitsFromCAVLC * 4 / 5;
        rateControl.UpdateBits(frame, statistics, CRateControl::transcode, 0);
        // The true count of a frame enters the total two frames later. At frame 2 the total is the
        // 80,000 bits of frame 0 plus the estimates for frames 1 and 2.
        if (frame >= 2) trueBits += (100000 + 1000 * (frame - 2)) * 4 / 5;
        // The first frame is counted at 78 percent, and the missing 22 percent stay missing when
        // its true count comes. If the total is 70,200 here, the full estimate was 90,000, and
        // 19,800 are taken off the expected sum once.
        if (frame == 0) trueBits -= 0.22 * pass.totalBits / 0.78; // the first one counts less
        // Two places are enough, since only the latest two frames are still estimates. The history
        // itself is a ring of eight.
        estimates[frame % 2] = pass.history[frame % 8].estimatedBits;
        if (frame >= 2) {
            EXPECT_NEAR(pass.totalBits, trueBits + estimates[0] + estimates[1], 1) << frame;
        }
        EXPECT_GT(pass.totalBits, before);
    }
    // From its start at 0.9 the ratio has to learn what the true counts say: four fifths of the
    // count after the pipe.
    EXPECT_NEAR(pass.bitsRatio, 0.8, 1e-3);
}

/// A scene that no QP fits into the limit: frames are dropped, but never a key frame and never more
/// than five in a row.
TEST(RateControl, DataRateLimitsHold) {
    sCRCInitParams params = CodedStream::Session(8 * oneMegabit);
    params.codec = 1;
    params.dataRateLimitMode = params.useFrameDrop = 1;
    for (std::uint32_t frameRate : {30u, 240u}) {
        // The intra period equals the frame rate, so there is a key frame each second at 30 and at
        // 240 frames a second.
        params.frameRate = params.baseFrameRate = params.idrPeriod = frameRate;
        CodedStream stream(params);
        stream.frame.limitSeconds[1] = 4;
        // Four seconds at the session's own 8 Mbit/s: 32,000,000 bits. The limit leaves nothing
        // above the mean bitrate.
        stream.frame.limitBits[1] = 4 * 8 * oneMegabit;
        if (frameRate == 240)
            stream.pts = [](std::uint32_t number) -> std::uint64_t { return number * 375; };
        const PassState& pass = stream.rateControl.Pass(0);
        stream.complexity = [](std::uint32_t) { return 300.0; };
        // An easy scene first, to show that limits which are kept cause neither drops nor
        // pressure. The scene after it is 200 times as complex.
        stream.CodeSeconds(10);
        EXPECT_EQ(pass.totalDrops, 0u);
        EXPECT_EQ(pass.pressureLevel, 0u);

        stream.complexity = [](std::uint32_t) { return 60000.0; };
        std::uint32_t inARow = 0;
        for (std::uint32_t frame = 0; frame < 20 * frameRate; ++frame) {
            const double owed = pass.drlBuffer;
            stream.Code();
            // A dropped frame takes its share of the bitrate off what is owed: 266,666 bits at 30
            // frames a second, 33,333 at 240. It is checked only where something was owed before.
            if (pass.dropFlag && owed > 0) {
                ASSERT_NEAR(owed - pass.drlBuffer, pass.bitrate / frameRate, 1)
                    << "a drop saves bits";
            }
            inARow = pass.dropFlag ? inARow + 1 : 0;
            ASSERT_LE(inARow, 5u);
            // Ten whole seconds were coded before this loop, so multiples of the frame rate are
            // the key frames here too.
            EXPECT_FALSE(pass.dropFlag && frame % frameRate == 0);
        }
        EXPECT_GT(pass.totalDrops, 20u);
        EXPECT_EQ(pass.pressureLevel, 7u);
    }
}

TEST(RateControl, DataRateLimitsHoldForIntraFramesAlone) {
    sCRCInitParams params = CodedStream::Session(40 * oneMegabit);
    params.codec = params.dataRateLimitMode = params.idrPeriod = 1;
    CodedStream stream(params);
    stream.frame.limitSeconds[0] = 1;
    // The limit is a tenth above the bitrate for a window of one second. It must not push the rate
    // below the bitrate just because each frame is intra.
    stream.frame.limitBits[0] = 44 * oneMegabit;
    stream.CodeSeconds(10);
    EXPECT_NEAR(stream.CodeSeconds(1) / params.bitrate, 1, 0.05);
}

TEST(RateControl, DataRateWindowsEndAtTheLatestFrameShown) {
    // Two windows over the same frames, one second and a quarter of a second. The bits 1, 10 and
    // 100 are chosen so that a sum shows which frames are in it.
    const float seconds[] = {1, 0.25f}, bits[] = {1e6f, 1e6f};
    DataRateLimits limits;
    limits.Set(seconds, bits);
    const auto sums = [&] {
        return std::pair{limits.BitsWithin(limits.begin()[0]),
                         limits.BitsWithin(limits.begin()[1])};
    };
    limits.updateDataRateLimitsBuffer(1, 0);
    limits.updateDataRateLimitsBuffer(10, 0.5);
    limits.updateDataRateLimitsBuffer(100, 0.375); // a B frame
    // The B frame at 0.375 comes after the one at 0.5 but does not move the end of the windows
    // back. The long one holds all three frames, 111; the short one begins at 0.25 and misses the
    // first, 110.
    EXPECT_EQ(sums(), std::pair(111ul, 110ul));
    limits.updateDataRateLimitsBuffer(0, 1);
    // With the end at 1, the frame at 0 is exactly one second old and has left the long window.
    // The short one begins at 0.75 and holds nothing but the empty frame.
    EXPECT_EQ(sums(), std::pair(110ul, 0ul));
}

/// Bitrates too far apart for 32 bits, or too low for an eighth to count, move the QP by its limit.
TEST(RateControl, ExtremeChangesOfBitrate) {
    for (const auto& [from, to] : {std::pair{1u, UINT32_MAX}, {UINT32_MAX, 1u}}) {
        CodedStream stream(CodedStream::Session(from));
        stream.CodeSeconds(1);
        stream.Code();
        const std::uint32_t before = stream.Code();
        stream.requestedBitrate = to;
        const std::uint32_t qp = stream.Code();
        // At the low bitrate hardly any QP is worth its bits.
        const std::uint32_t worthIt = stream.rateControl.Pass(0).bitsMinQp;
        // The move is five QPs at most in either direction. Downward the result may be higher than
        // that, as bitsMinQp is a floor that goes before the limit on steps.
        EXPECT_EQ(qp, to == 1 ? std::max(before + 5, worthIt) : before - 5) << from;
    }
}

/// The look-ahead pass has seen the hard frame: the final pass gives it more bits, and takes them
/// back where the frames are easy. A new bitrate on the way changes nothing about it.
TEST(RateControl, LookaheadFavoursHardFrames) {
    sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
    params.idrPeriod = 1000;
    params.lookaheadDepth = 15;
    params.lookAheadPassRcIndex = 1;
    CodedStream stream(params);
    stream.complexity = [](std::uint32_t number) {
        // In each fifty frames, frame 20 has half the usual complexity and frame 40 twice as much.
        return number % 50 == 40 ? 800.0 : number % 50 == 20 ? 200.0 : 400.0;
    };
    const PassState& pass = stream.rateControl.Pass(0);
    std::uint32_t before = 0;
    for (std::uint32_t number = 0; number < 400; ++number) {
        stream.Code(number, 1);
        if (number < params.lookaheadDepth) continue;
        const std::uint32_t frame = number - params.lookaheadDepth;
        // This falls between frame 321, where the last loan has been paid back, and the next hard
        // frame, 340. The hard frame at 340 and the return at 371 are thus checked at the new
        // bitrate.
        if (frame == 322) stream.requestedBitrate = params.bitrate / 2;
        // Copied before the call, because pass refers to the live state and Code changes it.
        const double borrowed = pass.borrowedBits, returned = pass.returnedBits;
        const std::uint32_t qp = stream.Code(frame, 0);
        // The first hundred frames are left out while the accounts settle. Bits are borrowed with
        // the hard frame itself, which gets a QP two below that of the frame before it.
        if (frame > 100 && frame % 50 == 40) {
            EXPECT_EQ(qp, before - 2) << frame;
            EXPECT_GT(pass.borrowedBits, borrowed);
        } else if (frame > 100 && frame % 50 == 21) {
            // The return is booked one frame behind the easy one: returnedBits grows while frame
            // 21 is coded, and by then nothing is owed.
            EXPECT_EQ(pass.returnedBits, pass.borrowedBits) << frame;
            EXPECT_GT(pass.returnedBits, returned);
        }
        before = qp;
    }
}

/// A frame is hard compared with those before it, and the first ones have too few of them, whatever
/// their numbers.
TEST(RateControl, LookaheadFindsNoHardFrameAtTheStart) {
    sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
    params.idrPeriod = 1000;
    params.lookaheadDepth = 15;
    params.lookAheadPassRcIndex = 1;
    for (const std::uint32_t first : {0u, 500u}) {
        CodedStream stream(params);
        stream.first = first;
        // The hard frame is the ninth of the stream with both starts, number 8 or 508. It would
        // stand out if the test counted by number instead of by frames seen.
        stream.complexity = [](std::uint32_t number) { return number % 500 == 8 ? 800.0 : 400.0; };
        for (std::uint32_t number = first; number < first + params.lookaheadDepth; ++number)
            stream.Code(number, 1);
        for (std::uint32_t number = first; number < first + 30; ++number) {
            stream.Code(number + params.lookaheadDepth, 1);
            const std::uint32_t qp = stream.Code(number, 0);
            // lastQp is the QP before what is added or taken off for a single frame. Equal values
            // mean that the frame at 8 or 508 got no favour.
            EXPECT_EQ(qp, static_cast<std::uint32_t>(stream.rateControl.Pass(0).lastQp)) << number;
        }
    }
}

/// Frames that the host may drop are coarser than those it has to keep, by more in a simple scene.
TEST(RateControl, DroppableFramesAreCoarser) {
    sCRCInitParams params = CodedStream::Session(40 * oneMegabit);
    params.frameRate = 120;
    params.baseFrameRate = 30;
    params.idrPeriod = 1000;
    // The plus turns each lambda into a plain function pointer, so both entries have one type. The
    // simple scene expects a raise of 4, the complex one a raise of 2.
    for (const auto& [complexity, raise] : {std::pair{+[](std::uint32_t) { return 300.0; }, 4},
                                            {+[](std::uint32_t) { return 2500.0; }, 2}}) {
        CodedStream stream(params);
        // A frame lasts 8,333 or 8,334 of them.
        stream.timescale = [](std::uint32_t) { return 1'000'000; };
        stream.pts = [](std::uint32_t number) -> std::uint64_t { return number * 25'000ull / 3; };
        stream.complexity = complexity;
        stream.CodeSeconds(4);
        const PassState& pass = stream.rateControl.Pass(0);
        // At 120 frames a second and a base rate of 30, one frame in four is kept. The four
        // seconds before are 480 frames, so place 0 is a kept one.
        for (std::int32_t place : {0, 1, 2, 3, 0, 1, 2, 3}) {
            const std::int32_t qp = static_cast<std::int32_t>(stream.Code());
            const std::int32_t byDistance[] = {0, 1, 0, -1};
            // The first droppable frame is one QP coarser than the raise and the last one finer.
            // With a raise of 4 the four places expect 0, 5, 4 and 3; with 2 they expect 0, 3, 2
            // and 1.
            const std::int32_t expected = place ? raise + byDistance[place] : 0;
            EXPECT_EQ(qp - pass.lastQp, expected) << place;
        }
    }
}

// A base rate of 0 and one that is not given must lead to the same QPs, frame by frame.
TEST(RateControl, WithoutARateOfFramesToKeepNoneIsCoarser) {
    sCRCInitParams params = CodedStream::Session(10 * oneMegabit);
    params.baseFrameRate = NOT_GIVEN;
    CodedStream expected(params);
    params.baseFrameRate = 0;
    CodedStream stream(params);
    for (int frame = 0; frame < 100; ++frame)
        EXPECT_EQ(stream.Code(), expected.Code()) << frame;
}

/// Which frames stand where in the decoded picture buffer: with B frames behind the next P frame,
/// that one is the newest.
TEST(RateControl, ReferencePatterns) {
    // The questions are put in the same order for each frame, and the frames in coding order,
    // since an answer depends on the references before it. The answers are places in the buffer
    // counted from the newest, not frame numbers.
    const auto ask = [](CRateControl& rateControl, std::uint32_t number, std::uint32_t type,
                        bool isReference) {
        RCFrameInfo info = {};
        info.frameNumber = number;
        info.frameType = type;
        info.notReferenceCandidate = !isReference;
        const std::uint32_t l0 = rateControl.getFrameIndexReferenceFrameL00(&info);
        const std::uint32_t l01 = rateControl.getFrameIndexReferenceFrameL01(&info);
        return std::tuple{l0, l01, rateControl.getFrameIndexReferenceFrameL10(&info)};
    };
    sCRCInitParams params = CodedStream::Session(oneMegabit);
    CRateControl rateControl;
    rateControl.Init(params);
    constexpr std::uint32_t none = NO_REFERENCE;
    EXPECT_EQ(ask(rateControl, 0, FRAME_TYPE_IDR, true), (std::tuple{0u, none, none}));
    EXPECT_EQ(ask(rateControl, 3, FRAME_TYPE_P, true), (std::tuple{0u, none, none}));
    // P frame 3 was coded before B frame 1 and is the newest, place 0, so the past reference,
    // frame 0, is at place 1. Frame 1 is no reference and changes nothing for frame 2.
    EXPECT_EQ(ask(rateControl, 1, FRAME_TYPE_B, false), (std::tuple{1u, none, 0u}));
    EXPECT_EQ(ask(rateControl, 2, FRAME_TYPE_B, false), (std::tuple{1u, none, 0u}));
    EXPECT_EQ(ask(rateControl, 6, FRAME_TYPE_P, true), (std::tuple{0u, none, none}));
    // B frames that others refer to push the P frame back.
    EXPECT_EQ(ask(rateControl, 4, FRAME_TYPE_B, true), (std::tuple{1u, none, 0u}));
    // Frame 4 is now a reference and the newest, so the past is at place 0 and P frame 6 has moved
    // to place 1.
    EXPECT_EQ(ask(rateControl, 5, FRAME_TYPE_B, true), (std::tuple{0u, none, 1u}));

    // With a count of three, a P frame may get a second past reference. Frame 1 has only the IDR
    // frame to refer to; frame 2 has frame 1 at place 0 and the IDR frame at place 1.
    params.refPatternCounts[0] = 3;
    rateControl.Init(params);
    EXPECT_EQ(ask(rateControl, 0, FRAME_TYPE_IDR, true), (std::tuple{0u, none, none}));
    EXPECT_EQ(ask(rateControl, 1, FRAME_TYPE_P, true), (std::tuple{0u, none, none}));
    EXPECT_EQ(ask(rateControl, 2, FRAME_TYPE_P, true), (std::tuple{0u, 1u, none}));
}

/// Half of the frames may be dropped at twice the base rate, and whoever asks gets the same answer.
TEST(RateControl, FramesBeyondTheBaseRateAreNotReferences) {
    // A frame at 60 a second lasts 16.67 ticks of the coarse clock, so its stamps are 16 or 17
    // apart. That error must not change how many frames are marked.
    constexpr std::int32_t fine = 1'000'000, coarse = 1000; // ticks a second
    for (const auto& [baseRate, lowDelay, timescale, expected] : {std::tuple{30u, false, fine, 300},
                                                                  {30u, true, fine, 300},
                                                                  {30u, false, coarse, 300},
                                                                  {60u, false, fine, 0},
                                                                  {60u, false, coarse, 0},
                                                                  {0u, false, fine, 0}}) {
        SCOPED_TRACE(testing::Message()
                     << baseRate << (lowDelay ? ", low delay, " : ", ") << timescale);
        sCRCInitParams params = CodedStream::Session(oneMegabit);
        params.frameRate = 60;
        params.baseFrameRate = baseRate;
        params.lowDelay = lowDelay;
        CodedStream stream(params);
        // Static, so that the lambdas can read it without a capture. It is set again for each row.
        static std::int32_t ticks;
        ticks = timescale;
        // Whole ones, so frames are a little too short or too long.
        stream.timescale = [](std::uint32_t) { return ticks; };
        stream.pts = [](std::uint32_t number) -> std::uint64_t {
            return static_cast<std::uint64_t>(ticks) * number / 60;
        };
        std::int32_t flag = 0;
        std::uint32_t nonReferences = 0;
        for (std::uint32_t number = 0; number < 600; ++number) {
            RCFrameInfo info = {};
            info.frameNumber = number;
            info.frameType = number == 0               ? FRAME_TYPE_IDR
                             : lowDelay && number != 1 ? FRAME_TYPE_B
                                                       : FRAME_TYPE_P;
            info.pts = stream.pts(number);
            info.timescale = stream.timescale(number);
            stream.Code();
            const bool first = stream.rateControl.getIsThisFrameMarkedAsNonReference(&info, &flag);
            // Asked twice for the same frame, the answer must not change: a question must not
            // count as another frame.
            EXPECT_EQ(stream.rateControl.getIsThisFrameMarkedAsNonReference(&info, &flag), first);
            nonReferences += first;
        }
        EXPECT_NEAR(nonReferences, expected, 2);
        // The flag tells whether the session has such frames at all, not whether this one is. It
        // is read after the last frame.
        EXPECT_EQ(flag, expected != 0);
        EXPECT_FALSE(stream.rateControl.getIsThisFrameMarkedAsNonReference(nullptr, &flag));
    }
}

/// Whatever a host asks for and an encoder reports, the QP is one that the quantiser has.
TEST(RateControl, AnyInputGivesAQp) {
    // The seed is fixed, so the engine gives the same numbers in each run and a failure can be
    // repeated from its session and frame.
    std::mt19937 random(1);
    const auto any = [&](std::initializer_list<std::uint32_t> values) {
        // One choice more than there are values: the last one takes a random 32-bit number
        // instead. With five values that happens one time in six, and a value listed twice comes
        // twice as often.
        const std::uint32_t choice = random() % (values.size() + 1);
        return choice < values.size() ? values.begin()[choice]
                                      : static_cast<std::uint32_t>(random());
    };
    for (int session = 0; session < 300; ++session) {
        sCRCInitParams params = {};
        params.codec = random() % 2;
        params.width = any({0, 16, 352, 1920, 8192}) % 16384;
        params.height = any({0, 16, 288, 1080, 4320}) % 16384;
        params.rcMode = MIREL_RC_ON;
        params.bitrate = any({0, 1, 300000, 20000000});
        params.frameRate = any({0, 1, 30, 240});
        params.baseFrameRate = any({0, 1, 30, NOT_GIVEN});
        params.idrPeriod = any({0, 1, 30});
        // Only 0, 6 or 12, because Init refuses other offsets and has to succeed here.
        params.qpOffset = random() % 3 * 6;
        params.softMaxQp = 51;
        params.softMinQpEnable = random() % 2;
        params.softMaxQpEnable = random() % 2;
        params.tightRateMode = random() % 2;
        params.useFrameDrop = random() % 2;
        params.useCAVLCBits = random() % 2;
        params.allowFrameReordering = random() % 2;
        params.hierarchicalB = random() % 2;
        params.temporalLayerCount = random() % 4;
        params.temporalLayerMode = random() % 3;
        params.lookaheadDepth = any({0, 0, 10, 50});
        params.lookAheadPassRcIndex = params.lookaheadDepth != 0;
        params.dataRateLimitMode = random() % 2;
        CRateControl rateControl;
        ASSERT_EQ(rateControl.Init(params), MIREL_STATUS_SUCCESS);

        // The offset widens the range of QPs for H.265 only: up to 63 with an offset of 12, and 51
        // for H.264 whatever qpOffset says.
        const std::int32_t offset = params.codec ? params.qpOffset : 0;
        for (std::uint32_t frame = 0; frame < 200; ++frame) {
            RCFrameInfo info = {};
            info.frameNumber = frame;
            info.frameType = any({0, 1, 2, 3});
            info.pts = any({0, frame * 3000});
            info.timescale = static_cast<std::int32_t>(any({0, 90000}));
            info.requestedBitrate = any({0, 1, params.bitrate, params.bitrate});
            info.passIndex = random() % 2;
            info.hold = random() % 8 == 0;
            info.followsIntraFrame = random() % 8 == 0;
            info.intraCount = any({0, 100});
            _sMIRELFrameInfo limits = {};
            limits.limitSeconds[0] = static_cast<float>(any({0, 1, 8}));
            limits.limitBits[0] = static_cast<float>(any({0, params.bitrate}));
            // The pass, the stamp, the frame rate and the frame's settings are all reported before
            // the QP is asked for; the counts of bits come after it. The values are random, but
            // this order is kept.
            rateControl.SetActivePass(info.passIndex);
            rateControl.updatePTS(info);
            rateControl.calcFPSinstantaneous(info, info.passIndex);
            rateControl.getIsThisFrameMarkedAsNonReference(&info, nullptr);
            rateControl.setRateControlFrameInfo(info, limits, info.passIndex);
            rateControl.updateTempID(random() % 4, random() % 4);

            const SliceType type = static_cast<SliceType>(random() % 3);
            const std::uint32_t qp =
                rateControl.RateControl({.isNotB = random() % 2 == 0,
                                         .sliceType = type,
                                         .encodeOrder = frame,
                                         .displayOrder = frame,
                                         .dSSD = any({0, 2500}),
                                         .rampBitrateChange = random() % 2 == 0,
                                         .bitrateChangeAtIntraOnly = random() % 2 == 0,
                                         .staticFrame = random() % 2 == 0});
            // These run after each request, so a bad value that an earlier frame left in the
            // accounts is caught at the first QP it spoils.
            ASSERT_LE(qp, static_cast<std::uint32_t>(51 + offset)) << session << ", " << frame;
            ASSERT_GE(qp, 4u) << session << ", " << frame;

            sCRCStatPerFrame statistics = {};
            statistics.bitsFromCAVLC = any({0, 5000});
            statistics.bitsFromTranscode = any({0, 5000});
            statistics.SATDIntraCodedLumaSum = any({0, 100000});
            statistics.SATDInterCodedLumaSum = any({0, 100000});
            statistics.activity = any({0, 1000});
            statistics.statisticsMode = random() % 4;
            rateControl.UpdateBits(frame, statistics, random() % 3, info.passIndex);
            rateControl.Accumulate(type, frame, frame, statistics);
        }
    }
}

} // namespace
