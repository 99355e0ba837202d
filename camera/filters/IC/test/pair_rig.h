/*
 * Runs two capture filters against a simulated board and records both ends of the path. with_pair
 * powers the board, builds the services, the wrapper and two cameras, runs the test's body and
 * then stops both. Meanwhile listeners store what each sensor sends in `sent`, and collect, which
 * pass calls repeatedly, moves delivered frames into `seen`, so that a test can compare the two.
 * The lens and before_run hooks must be set before with_pair; start, pass and write work only
 * inside its body.
 */
#pragma once
// Two cameras of board 194 in step, and what their sensors and their filters make of each frame.

#include "camera/filters/IC/CImageCaptureFiskeDualFront.h"
#include "camera/filters/IC/test/capture_rig.h"

#include <map>

namespace camera::test {

using PairFilter = CImageCaptureFiskePair;

struct Pair : PoweredBoard {
    /// What is kept of a delivered frame.
    struct Seen {
        std::uint32_t number;
        // In ticks of 6 MHz, 6000 to the millisecond.
        std::uint64_t time;
        sSyncTag tag;
        // The gain is the product of the analogue, sensor and digital gains, with 256 for one.
        std::uint32_t microseconds, gain, lines;
        bool leads, bracket;
        std::uint32_t cropWidth;
        std::uint64_t light; ///< the total exposure that it tells
    };

    Pair() {
        offer.platform = 194;
        board.front_end().set_detail(chip::Detail::none);
    }

    template <typename Wrapper = CImageCaptureFiskeDualPrime>
    void with_pair(const std::function<void()>& body, std::uint32_t mode = video_mode) {
        // The default wrapper has channels 0 and 1, the other one 2 and 3; filters are addressed
        // by base + i.
        base = std::is_same_v<Wrapper, CImageCaptureFiskeDualPrime> ? 0 : 2;
        for (const unsigned i : {0, 1})
            cameras[base + i].listen(
                [this, i](const auto& frame) { sent[i][frame.start] = frame; });
        powered([&](Configurator& system) {
            // Mostly the infrared camera's place has a second colour sensor.
            if (!hasInfrared)
                const_cast<sConnectivities*>(system.ConnectivitiesGet(3))->sensors =
                    system.ConnectivitiesGet(2)->sensors;
            const CServices services("Services", nullptr);
            CPowerSupply::instance->TurnOnAllRail();
            CLensControllerFiske controller("Lenses", nullptr, 42, 0, 4);
            const auto wrapper = std::make_unique<Wrapper>("Pair", nullptr, 40, base, 2);
            if (before_run) before_run(*wrapper);
            wrapper->Run(false);
            for (const unsigned i : {0, 1}) {
                auto& filter = *static_cast<CImageCaptureAbrin*>(wrapper->CaptureFilterGet(i));
                filter.AttachDevice(DEVICE_FOCUS, lens ? lens(i, filter) : nullptr);
                filter.LensControllerSet(&controller);
            }
            // Both live only as long as the body runs, and `camera` points at them.
            RawCamera first(*wrapper, 0, base, mode), second(*wrapper, 1, base + 1, mode);
            camera = {&first, &second};
            for (const RawCamera* const it : camera)
                if (CAutoFocusDevice* const focus = it->filter.DevicesGet().focus)
                    controller.SetupLensDeviceByChannel(it->channel, focus, nullptr, nullptr, this);
            body();
            // The usual follower stops first. A frame that a test still holds keeps its pool from
            // being full.
            for (RawCamera* const it : {&second, &first}) {
                EXPECT_EQ(it->Stop(), 0);
                EXPECT_TRUE(it->PoolsAreFull()) << it->channel;
            }
        });
    }

    int write(std::uint32_t property, std::uint32_t value, unsigned i = 0) {
        return camera[i]->filter.PropertyWrite(base + i, property, value);
    }
    // The rate is in frames per second times 256.
    void expose(std::uint32_t microseconds, std::uint16_t gain, unsigned i = 0, unsigned rate = 0) {
        camera[i]->filter.ManualExposureGainSet(base + i, microseconds, gain, 256, 256, rate, 0,
                                                true);
    }
    /// The slave first: nothing may wait for its frames.
    void start(std::uint32_t period = 0) {
        ASSERT_EQ(write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START), 0);
        // With 0 the tele camera delivers every third frame, with 1 each.
        write(PairFilter::FRAME_PERIOD, period, 1);
        expose(4000, 256), expose(4000, 256, 1);
        ASSERT_EQ(camera[1]->Start(), 0);
        ASSERT_EQ(camera[0]->Start(), 0);
        // The first frames, while both settle, are dropped from the records.
        pass(5);
        forget();
    }
    /// Until so many more frames of one camera have been delivered, and their partners.
    void pass(std::size_t frames, unsigned of = 0) {
        // It gives up after 100 * frames + 200 tries of 2 ms, so a silent camera fails the test
        // instead of hanging it.
        const std::size_t goal = seen[of].size() + frames;
        for (std::size_t waited = 0; seen[of].size() < goal && waited < 100 * frames + 200;
             ++waited)
            collect();
        EXPECT_GE(seen[of].size(), goal);
        collect(15);
    }
    void collect(int milliseconds = 2) {
        pellum::port::sleep(milliseconds);
        for (const unsigned i : {0, 1})
            while (const auto it = camera[i]->Next(0)) {
                const sAEMetaData& ae = it->ae;
                seen[i].push_back(
                    {it->frameCount, it->timestamp, it->syncTag, ae.integrationTimeUs,
                     std::uint32_t{ae.gainAnalog} * ae.gainSensor / 256 * ae.gainDigi / 256,
                     ae.vFrameSize, it->masterCamPreview != 0, ae.bracketingCapture != 0,
                     it.info.width, ae.currentEIT});
                if (on_frame) on_frame(i, it);
            }
    }
    void forget() { seen = {}, sent = {}; }
    const Seen* partner_of(const Seen& frame, unsigned among) const {
        // The result points into `seen`, so the next collect may invalidate it. It is null if the
        // partner wasn't delivered.
        const auto found = std::ranges::find_if(
            seen[among], [&](const Seen& it) { return it.tag.tag == frame.tag.tag; });
        return found != seen[among].end() ? &*found : nullptr;
    }
    std::size_t gaps(unsigned i) const {
        // The numbers 10, 11 and 13 give 13 - 10 + 1 - 3 = 1. There must be at least one frame.
        return seen[i].back().number - seen[i].front().number + 1 - seen[i].size();
    }

    /// From one frame's start to the next one's, in milliseconds.
    double longest_period(unsigned i) const {
        std::uint64_t longest = 0;
        for (std::size_t k = 1; k < seen[i].size(); ++k)
            longest = std::max(longest, seen[i][k].time - seen[i][k - 1].time);
        return static_cast<double>(longest) / 6000;
    }

    chip::Cameras cameras{board, 194};
    std::function<void(PairFilter&)> before_run;
    std::function<CAutoFocusDevice*(unsigned, CObject&)> lens;
    std::function<void(unsigned, const RawCamera::Frame&)> on_frame;
    unsigned base = 0;
    bool hasInfrared = false;
    std::array<RawCamera*, 2> camera = {};
    std::array<std::vector<Seen>, 2> seen;
    // The keys count four to one tick of Seen::time.
    std::array<std::map<std::uint64_t, chip::SensorFrame>, 2> sent; ///< by their starts
};

} // namespace camera::test
