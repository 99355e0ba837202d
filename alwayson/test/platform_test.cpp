/*
 * Runs firmware drivers and run loop sources in a simulated hub, and checks the generator of
 * random numbers against mbedtls. Code passed to inside() acts as firmware; between such calls the
 * test changes the board's lines, lets time go by with hub.pass() and looks at the results from
 * outside. Sources and counters that handlers use later are static, because they must outlive the
 * lambda that set them up. Misuse is expected to stop the firmware, and is recognised by its last
 * words.
 */
#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "alwayson/OSPRY/power/OSPRYPowerState.h"
#include "alwayson/kernel/timing_source.h"
#include "alwayson/test/rig.h"

#include <mbedtls/hmac_drbg.h>

namespace {

using HubPlatform = StartedHub;

TEST_F(HubPlatform, PinsInterruptOnTheirEdgeAndBounceOnlyOnce) {
    static GpioRunLoopEventSource edge, button;
    static std::string seen;
    chip::Line &edge_pin = board.pins[1].input(9), &button_pin = board.pins[0].input(40);
    inside([] {
        for (GpioRunLoopEventSource* const source : {&edge, &button}) {
            source->initWithCallback(
                [](void*, RunLoopEventSource* which) { seen += which == &edge ? 'e' : 'b'; },
                nullptr);
            RunLoop::current()->addEventSource(source);
        }
        edge.setPin(OSPRYBoard::get().pin(2));
        edge.setDefaultConfig();
        // After its first event this source stays quiet until enable() is called again, which the
        // test does between two drives.
        edge.oneShot = true;
        edge.enable();
        button.setPin(40);
        button.setConfig(1, 0xe00 | kor_gpio::both_edges);
        button.debounce = 5000;
        button.enable();
        EXPECT_EQ(radio_set_motion_gpio(2), OSPRY_OK);
    });
    // The 2 given to the radio shows up as its two bits: pin 5 low for bit 0, pin 6 high for bit
    // 1.
    EXPECT_EQ(std::pair(board.pins[0].level(5), board.pins[0].level(6)), std::pair(false, true));
    // Levels follow each other after 200, well within the button's debounce time of 5000. The
    // 10'000 at the end lets that time run out before the events are collected and cleared.
    const auto drive = [&](chip::Line& pin, std::initializer_list<bool> levels) {
        for (const bool level : levels)
            pin.set(level), hub.pass(200);
        hub.pass(10'000);
        return std::exchange(seen, "");
    };
    EXPECT_EQ(drive(edge_pin, {1}), "");
    // There are two falling edges here, but the source is one-shot.
    EXPECT_EQ(drive(edge_pin, {0, 1, 0}), "e");
    inside([] { edge.enable(); });
    EXPECT_EQ(drive(edge_pin, {1, 0}), "e");
    // The first change is reported at once. When the debounce time is over the level is still 1,
    // as reported, so nothing follows. In the next drive the 0 is reported, but the level is 1 at
    // the end, which makes a second event.
    EXPECT_EQ(drive(button_pin, {1, 0, 1, 0, 1}), "b");
    EXPECT_EQ(drive(button_pin, {0, 1}), "bb")
        << "the level has changed again when the time is over";
}

TEST_F(HubPlatform, AnExpiryThatIsCancelledBeforeItsHandlerRunsIsForgotten) {
    static TimerRunLoopEventSource timer;
    static int runs;
    inside([] {
        timer.init([](void*) { return ++runs, 0u; }, nullptr);
        RunLoop::current()->addEventSource(&timer);
        timer.arm(100, 0);
        // The timer expires after 100, in the middle of this sleep, so its expiry is already
        // waiting when cancel() is called. The handler must run for the second arming alone: not
        // by 1000, but by 4000.
        _kor_sleep(200); // the loop can't turn meanwhile
        timer.cancel();
        timer.arm(3000, 0);
    });
    hub.pass(1000);
    EXPECT_EQ(runs, 0);
    hub.pass(3000);
    EXPECT_EQ(runs, 1);
}

TEST_F(HubPlatform, TheTimingSourceTellsHowLongItsPulseWas) {
    static dev_timing_source pulse(KOR_dev_gpio[0], 23);
    static kor_event_source finished;
    inside([] {
        KOR_dev_gpio[0].configure(23, kor_gpio::output_read_back);
        pulse.start(3000, &finished);
    });
    EXPECT_TRUE(board.pins[0].level(23));
    hub.pass(5000);
    EXPECT_TRUE(finished.pending && !board.pins[0].level(23));
    // The times are in ticks, 24 to a microsecond: 72'000 are expected, give or take 240.
    EXPECT_NEAR(pulse.ended_at - pulse.began_at, 3000 * 24, 10 * 24);
}

TEST_F(HubPlatform, ThePowerManagerKeepsFieldsAndEventsApart) {
    inside([] {
        dev_pmgr& manager = KOR_dev_pmgr;
        std::uint32_t value = 0;
        bool happened = false;
        // Three refusals with a status each: an unknown domain, a field that this domain lacks,
        // and a value too large for its field.
        EXPECT_EQ(manager.set_power_state(9, dev_pmgr::on), KOR_ST_NOT_FOUND);
        EXPECT_EQ(manager.set(1, dev_pmgr::control_mode, 1), KOR_ST_NOT_SUPPORTED);
        EXPECT_EQ(manager.set(1, dev_pmgr::clock_source, 16), KOR_ST_INVALID_ARGUMENT);
        manager.set(1, dev_pmgr::clock_source, 9);
        // Setting the divider must leave the clock source at 9.
        manager.set(1, dev_pmgr::clock_divider, 3);
        manager.get(1, dev_pmgr::clock_source, &value);
        EXPECT_EQ(value, 9u);
        // A write leaves the events alone.
        manager.set(5, dev_pmgr::minimum_state, pmgr_registers::state_gated);
        // The first call finds the event that the write above has spared, and clears it, so the
        // second finds none.
        for (const bool expected : {true, false}) {
            manager.take_event(5, pmgr_registers::event_0, true, &happened);
            EXPECT_EQ(happened, expected);
        }
    });
}

TEST_F(HubPlatform, ARequestForMemoryThatIsGivenUpNeverRuns) {
    static DRAMRunLoopEventSource source;
    static int runs;
    ASSERT_TRUE(hub.sleep());
    // 600 ms in ticks, so the release below comes long before the memory could be ready.
    board.force_wake.dram.wake_time = 24 * 600'000;
    inside([] {
        source.init([](void*) { return ++runs, 0u; }, nullptr);
        RunLoop::current()->addEventSource(&source);
        source.request();
        source.release();
    });
    EXPECT_FALSE(board.force_wake.dram.is_held);
    // Two requests lead to one run, and the one given up earlier adds none.
    inside([] { source.request(), source.request(); });
    hub.pass(700'000);
    EXPECT_EQ(std::pair(runs, DRAMRunLoopEventSource::timeouts), std::pair(1, 1u));
    EXPECT_EQ(last_words(), "dram wdog (on > 10000ms)") << "nobody releases it";
}

TEST_F(HubPlatform, ADomainStaysAwakeUntilItsLastUserLetsGo) {
    ASSERT_TRUE(hub.sleep());
    inside([] {
        KOR_dev_ap_force_wake.operate(KOR_FORCE_WAKE_ASSERT);
        KOR_dev_ap_force_wake.operate(KOR_FORCE_WAKE_ASSERT);
    });
    // Two asserts need two deasserts; the domain is still held after the first.
    for (const bool still_held : {true, false}) {
        inside([] { KOR_dev_ap_force_wake.operate(KOR_FORCE_WAKE_DEASSERT); });
        EXPECT_EQ(board.force_wake.host.is_held, still_held);
    }
}

// The words are a regular expression that may match anywhere in the message. The code is a plain
// function pointer, so its lambdas can't capture.
struct Misuse {
    const char* last_words;
    void (*code)();
    // Prints exactly eight characters without looking for the end of the string, so no expression
    // may be shorter.
    friend void PrintTo(const Misuse& misuse, std::ostream* out) {
        *out << std::string_view(misuse.last_words, 8);
    }
};
struct HubMisuse : StartedHub, testing::WithParamInterface<Misuse> {};

TEST_P(HubMisuse, StopsTheFirmware) {
    inside(GetParam().code);
    EXPECT_THAT(last_words(), testing::ContainsRegex(GetParam().last_words));
}

const Misuse misuses[] = {
    {"Unbalanced force_wakeup_deassert",
     [] { KOR_dev_ap_force_wake.operate(KOR_FORCE_WAKE_DEASSERT); }},
    {"PSM: Imbalance in Power State Calls Client Type 5 Request 0",
     [] { OSPRY_ap_force_wake.netRefCount(3, true), OSPRY_ap_force_wake.netRefCount(5, false); }},
    {"dev wdog .duty cycle > 50%",
     [] {
         static dev_force_wake greedy(
             zeph::board::force_wake, 4096,
             {.domain = zeph::board::host_domain, .highest_duty_cycle = 50});
         greedy.operate(KOR_DEV_START);
         // Idle for 1000 and then held for 3000, it is awake for about 75% of the time, above its
         // limit of 50%.
         _kor_sleep(1000);
         greedy.operate(KOR_FORCE_WAKE_AND_WAIT);
         _kor_sleep(3000);
         greedy.operate(KOR_FORCE_WAKE_DEASSERT);
     }},
    {"PRNG !setup seed=.*, seed_len=31 < 32",
     [] {
         // One byte less than the 32 that the generator demands when it starts.
         const std::byte entropy[31] = {};
         const dev_prng::Seed seed{entropy, 1, 1};
         KOR_dev_prng.seed = &seed;
         KOR_dev_prng.operate(KOR_DEV_START);
     }},
    {"prng reseed",
     [] {
         // One byte more than 65536, the most that a generator of this kind may give for one
         // request.
         std::vector<std::byte> bytes(65537);
         std::size_t length = bytes.size();
         KOR_dev_prng.generate(dev_prng::read_bytes, bytes.data(), &length);
     }},
};
INSTANTIATE_TEST_SUITE_P(All, HubMisuse, testing::ValuesIn(misuses));

/// An independent generator.
struct Judge {
    // Takes entropy, nonce and personal string joined in this order. Seeded from a buffer, mbedtls
    // has no source of entropy to call, so it never reseeds on its own and the test must do it.
    explicit Judge(const chip::hub::Bytes& seed) {
        mbedtls_hmac_drbg_init(&context);
        mbedtls_hmac_drbg_seed_buf(&context, mbedtls_md_info_from_type(MBEDTLS_MD_SHA256),
                                   raw(seed), seed.size());
    }
    ~Judge() { mbedtls_hmac_drbg_free(&context); }
    static const unsigned char* raw(const chip::hub::Bytes& bytes) {
        return reinterpret_cast<const unsigned char*>(bytes.data());
    }
    // The count must stay within the limit of mbedtls for one request, 1024 by default; the tests
    // ask for 200 at most.
    chip::hub::Bytes generate(std::size_t count, const chip::hub::Bytes& additional = {}) {
        chip::hub::Bytes out(count);
        mbedtls_hmac_drbg_random_with_add(&context, reinterpret_cast<unsigned char*>(out.data()),
                                          count, raw(additional), additional.size());
        return out;
    }
    mbedtls_hmac_drbg_context context;
};

TEST(HubRandomNumbers, TheGeneratorEqualsAnIndependentOne) {
    using chip::hub::Bytes;
    std::mt19937 random(1);
    const auto some = [&](std::size_t count) {
        Bytes bytes(count);
        std::ranges::generate(bytes, [&] { return std::byte(random()); });
        return bytes;
    };
    // Every length of input, so that each way to pad a hash is met.
    for (std::size_t length = 0; length < 140; ++length) {
        // SHA-256 works on blocks of 64 bytes, so lengths up to 139 move the end of the input
        // across more than two of them.
        const Bytes entropy = some(32), nonce = some(8), name = some(length),
                    additional = some(length);
        Judge judge(chip::hub::pack(entropy, nonce, name));
        HmacDrbg ours;
        ASSERT_EQ(ours.instantiate(entropy, nonce, name), HmacDrbg::ok);
        // The second round shows that the reseeding left both generators in the same state.
        for (int round = 0; round < 2; ++round) {
            Bytes out(1 + random() % 200);
            ASSERT_EQ(ours.generate(out, additional), HmacDrbg::ok);
            ASSERT_EQ(out, judge.generate(out.size(), additional)) << length;
            ours.reseed(entropy);
            // Reseeding without additional input is an update with the new entropy, so this does
            // for the judge what reseed() does for ours.
            mbedtls_hmac_drbg_update_ret(&judge.context, Judge::raw(entropy), entropy.size());
        }
    }
}

TEST_F(HubPlatform, RandomNumbersFollowFromThePatchedSeed) {
    Judge judge(chip::hub::pack(boot.entropy, boot.nonce, boot.chip_id));
    inside([&] {
        for (int pool = 0; pool < 2; ++pool) {
            // The judge must ask for 128 bytes at once, as the firmware does to fill its pool. The
            // state changes after each request, so two requests of 64 would differ from the 65th
            // byte on.
            const chip::hub::Bytes wanted = judge.generate(128);
            for (std::size_t offset = 0; offset < 128; offset += 4)
                EXPECT_EQ(OSPRY_random_uniform(0),
                          chip::hub::unpack<std::uint32_t>(wanted, offset));
        }
        // A bound that a byte holds one and a half times: without redrawing, the low third would
        // win.
        int low = 0;
        // A byte taken modulo 170 would fall below 85 in 170 of 256 cases, which makes about 1992
        // of 3000 instead of 1500.
        for (int i = 0; i < 3000; ++i)
            low += OSPRY_random_uniform(170) < 85;
        EXPECT_NEAR(low, 1500, 100);
    });
}

} // namespace
