// Requests are written word by word here, so that the records of wire.h are put to the test, too.

#include "pellum/debug/CDebugAgent.h"

#include "pellum/debug/test/random_requests.h"
#include "pellum/objects/CFSM.h"
#include "pellum/objects/CRoot.h"
#include "pellum/port/port.h"
#include "pellum/test/loopback.h"

#include <gmock/gmock.h>

using namespace pellum::test;
using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

struct Thing final : CObject {
    using CObject::CObject;
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t d) override {
        return a ^ b ^ c ^ d;
    }
};

constexpr sCFSMElem lamp[] = {sCFSMElem::Header("LAMP"), sCFSMElem::State(0, "OFF"),
                              sCFSMElem::Transition(0, "KICK", 0, "OFF"), sCFSMElem::End()};

struct Session {
    static constexpr std::uint32_t plenty = 1 << 16;

    explicit Session(bool pageWiring = false) : firmware(pageWiring) {
        new Thing("Leaf", new Thing("Old", CRoot::Instance()));
        new Thing("a name of exactly 31 characters", CRoot::Instance());
    }
    ~Session() {
        machines.Delete(machine);
        delete CRoot::instance;
    }

    /// With these words from 12 on. The status.
    unsigned ask(std::uint16_t code, std::initializer_list<std::uint32_t> words = {},
                 std::uint32_t size = plenty) {
        std::memset(bytes, 0xee, 256);
        std::ranges::copy(words, &word(12));
        return send(code, size);
    }
    unsigned ask(std::uint16_t code, const char* name) {
        std::strcpy(bytes + 12, name);
        return send(code, plenty);
    }
    unsigned send(std::uint16_t code, std::uint32_t size) {
        word(4) = 0xffff0000 | code;
        word(8) = prints;
        const Slot slot{firmware.host_address(0), size, 0xabcd};
        EXPECT_EQ(host.ask(slot), slot);
        return word(4) >> 16;
    }
    std::uint32_t& word(std::size_t offset) {
        return *reinterpret_cast<std::uint32_t*>(bytes + offset);
    }
    const char* text(std::size_t offset) { return bytes + offset; }
    std::uint32_t handle(const char* name) { return ask(5, name) == 0 ? word(44) : 0; }
    std::uint32_t machine_handle() { return ask(16, "LAMP") == 0 ? word(44) : 0; }

    Loopback firmware;
    HostEnd host{"DEBUG"};
    CFSM machines{"FSMMan", nullptr};
    void* machine = machines.Create(lamp, "Desk lamp", nullptr, 0, 4, 4, 10);
    CDebugAgent* agent =
        new CDebugAgent("DEBUG AGENT", &firmware, 35, firmware.ChannelManagerGet("DEBUG"),
                        firmware.ChannelIndexGet("DEBUG"));
    char* const bytes = reinterpret_cast<char*>(firmware.host_memory().data());
    bool prints = false;
};

const auto usual_level = static_cast<std::uint32_t>(pellum::profile.debug_level);

} // namespace

TEST(DebugAgent, WalksTheTree) {
    run([] {
        Session it;
        ASSERT_EQ(it.ask(4), 0u);
        const std::uint32_t root = it.word(12);
        EXPECT_STREQ(it.text(16), "ROOT");
        EXPECT_EQ(it.word(48), usual_level);
        EXPECT_EQ(it.word(52), 2u);
        EXPECT_EQ(it.ask(6, {root}), 0u);
        EXPECT_EQ(it.word(16), 2u);

        EXPECT_EQ(it.ask(7, {root, 1}), 0u);
        const std::uint32_t old = it.word(20);
        EXPECT_STREQ(it.text(24), "Old");
        EXPECT_EQ(it.word(56), usual_level);
        EXPECT_EQ(it.word(60), 1u);
        EXPECT_EQ(it.handle("Old"), old);
        EXPECT_EQ(it.word(52), 1u);
        for (const std::uint32_t beyond : {2u, ~0u}) {
            EXPECT_EQ(it.ask(7, {root, beyond}), pellum::profile.strict ? 0u : 1u);
            if (pellum::profile.strict) {
                EXPECT_EQ(it.word(20), 0u);
            }
        }

        EXPECT_NE(it.handle("DEBUG AGENT"), 0u);
        EXPECT_NE(it.handle("a name of exactly 31 characters"), 0u);
        EXPECT_EQ(it.ask(27), 0u);
        EXPECT_STREQ(it.text(16), "LOOP");
        EXPECT_EQ(it.ask(8, {0, 1000}), 0u);
        EXPECT_THAT(it.text(20),
                    ContainsRegex("^\n- LOOP -+\n\n  .000. \\+ 0x[0-9a-f]+ - ROOT\n.*\n"
                                  "  .002. \\|\\+ 0x[0-9a-f]+ - Old\n"
                                  "  .003. \\|\\|\\+ 0x[0-9a-f]+ - Leaf\n\n-+\n\n$"));
    });
    EXPECT_EQ(log(), "");
}

TEST(DebugAgent, KeepsWhatItDescribes) {
    struct Slow final : CObject {
        using CObject::CObject;
        using CObject::Info;
        int Info() const override {
            pellum::port::sleep(milliseconds(5));
            Outputter()("%zu machines\n", CFSM::Instance()->TotGet());
            return CObject::Info();
        }
    };
    run([] {
        Session it;
        auto* const slow = new Slow("Slow", CRoot::Instance());
        void* const machine = it.machines.Create(lamp, nullptr, 0, 1, 1, 10);
        const std::uint32_t handle = it.handle("Slow");
        spawn(Urgency::high, [&] {
            pellum::port::sleep(milliseconds(2));
            it.machines.Delete(machine);
            delete slow;
        });
        it.word(4) = 9;
        it.word(8) = 0;
        it.word(12) = handle;
        it.word(16) = 1000;
        const Slot slot{it.firmware.host_address(0), it.plenty, 0};
        EXPECT_TRUE(it.host.send(slot));
        pellum::port::sleep(milliseconds(10));
        EXPECT_EQ(it.host.receive(), slot);
        EXPECT_THAT(it.text(20), HasSubstr("2 machines\nOBJECT: Slow child of ROOT\n"));
        EXPECT_EQ(it.handle("Slow"), 0u);
        EXPECT_EQ(it.machines.TotGet(), 1u);
    });
}

TEST(DebugAgent, SetsLevels) {
    run([] {
        Session it;
        const std::uint32_t old = it.handle("Old"), leaf = it.handle("Leaf"),
                            lamp = it.machine_handle();
        const struct {
            std::uint16_t code;
            std::uint32_t handle, value, answer;
        } steps[] = {{12, old, 1000, usual_level},
                     {12, old, 1000, 255},
                     {11, leaf, 0, usual_level},
                     {13, old, 7, 255},
                     {11, leaf, 0, 7},
                     {13, 0, ~0u, usual_level},
                     {11, leaf, 0, 255},
                     {18, lamp, 256, 10},
                     {17, lamp, 0, 255}};
        for (const auto& step : steps) {
            EXPECT_EQ(it.ask(step.code, {step.handle, step.value}), 0u);
            EXPECT_EQ(it.word(16), step.answer) << "step " << &step - steps;
        }
    });
}

TEST(DebugAgent, KnowsStateMachinesAndSelfTests) {
    run([] {
        Session it;
        const std::uint32_t handle = it.machine_handle();
        EXPECT_EQ(it.ask(14), 0u);
        EXPECT_EQ(it.word(12), 1u);
        EXPECT_EQ(it.ask(15, {0u}), 0u);
        EXPECT_EQ(it.word(16), handle);
        EXPECT_STREQ(it.text(20), "Desk lamp");
        CFSM::PostCallback(it.machine, 0, nullptr);
        EXPECT_EQ(it.ask(19, {handle, 1000}), 0u);
        if (pellum::profile.state_history)
            EXPECT_THAT(it.text(20), HasSubstr("[T:0, KICK]"));
        else
            EXPECT_STREQ(it.text(20), "");

        it.firmware.unitTests_ = {true, 2, 3, 4};
        EXPECT_EQ(it.ask(26), 0u);
        EXPECT_THAT(std::vector(&it.word(12), &it.word(28)), testing::ElementsAre(1, 2, 3, 4));
    });
}

TEST(DebugAgent, ReportsIntoTheRequestOrTheLog) {
    run([] {
        Session it(true);
        const std::uint32_t old = it.handle("Old");
        const bool keeps_times = pellum::profile.strict; // the other kernel doesn't
        const char* const times = keeps_times ? "- LOOP -" : "";
        const struct {
            std::uint16_t code;
            std::optional<std::uint32_t> handle;
            bool only_with_flag;
            const char* text;
        } reports[] = {
            {0, {}, false, "  no host\n"},
            {1, {}, !keeps_times, times},
            {2, {}, !keeps_times, times},
            {3, {}, false, "DEBUG AGENT"},
            {8, old, false, " - Leaf\n"},
            {9, old, false, "OBJECT: Old child of ROOT\n"},
            {10, 0, false, "OBJECT: Leaf child of Old\n"},
            {21, {}, true, "  IRQs lines = 1\n"},
            {22, {}, true, "  Signals: Total: 1536, Available = 1520\n"},
            {25, {}, true, "vir = "},
        };
        for (const auto& report : reports) {
            const auto ask = [&](std::uint32_t capacity, bool prints) {
                log().clear();
                it.prints = prints;
                EXPECT_EQ(it.ask(report.code, {report.handle.value_or(capacity), capacity}), 0u);
                return log();
            };
            EXPECT_EQ(ask(it.plenty, false), "") << report.code;
            EXPECT_THAT(it.text(report.handle ? 20 : 16), HasSubstr(report.text));
            EXPECT_THAT(ask(0, true), HasSubstr(report.text));
            EXPECT_EQ(ask(0, false).empty(), report.only_with_flag) << report.code;
        }
    });
}

TEST(DebugAgent, CutsReportsToTheCapacityAndToTheRequest) {
    run([] {
        Session it;
        for (const auto& [capacity, size] : {std::pair{16u, 200u}, {~0u, 36u}}) {
            EXPECT_EQ(it.ask(8, {0, capacity}, size), 0u);
            EXPECT_STREQ(it.text(20), "\n- LOOP -------");
            EXPECT_EQ(it.word(36), 0xeeeeeeeeu);
        }
        EXPECT_EQ(it.ask(8, {0, 16}, 20), 0u);
        EXPECT_EQ(it.word(20), 0xeeeeeeeeu);
    });
}

TEST(DebugAgent, RefusesWhatItDoesNotKnow) {
    run([] {
        Session it;
        const std::uint32_t object = it.handle("Leaf"), machine = it.machine_handle();
        delete CObject::GetByName("Leaf");
        for (const std::uint16_t code : {6, 7, 8, 9, 10, 11, 12, 13, 28})
            for (const std::uint32_t wild : {0xdeadbeef, 1u, object, machine})
                EXPECT_EQ(it.ask(code, {wild, 0}), 1u) << code;
        for (const std::uint16_t code : {17, 18, 19})
            for (const std::uint32_t wild : {0xdeadbeef, 0u, it.handle("Old")})
                EXPECT_EQ(it.ask(code, {wild, 0}), 1u) << code;
        EXPECT_EQ(it.ask(15, {1u}), 1u);
        EXPECT_EQ(it.ask(16, "Nobody"), 1u);
        for (const std::uint16_t code :
             {20, 23, 24, 29, 0xffff}) { // no platform has the first three
            EXPECT_EQ(it.ask(code), code < 29 ? 0u : 2u);
            EXPECT_EQ(std::string(it.text(12), 64), std::string(64, '\xee'));
        }
    });
    EXPECT_EQ(log(), "");
}

TEST(DebugAgent, StaysWithinRequestsAndTheHostsMemory) {
    run([] {
        Session it;
        const std::uint32_t old = it.handle("Old");
        const std::pair<std::uint16_t, std::uint32_t> least[] = {
            {0, 16}, {4, 56}, {7, 64}, {8, 20}, {12, 20}, {14, 16}, {26, 28}, {28, 48}, {29, 12}};
        for (const auto& [code, size] : least) {
            EXPECT_EQ(it.ask(code, {old, 0}, size - 1), 1u) << code;
            EXPECT_NE(it.ask(code, {old, 0}, size), 1u) << code;
        }
        const std::uint32_t end = it.firmware.host_address(it.firmware.host_memory().size());
        for (const Slot& wrong : {Slot{0, 64, 1},
                                  {16, 64, 1},
                                  {it.firmware.kept_address(), 64, 1},
                                  {end - 60, 64, 1},
                                  {end - 64, ~0u, 1},
                                  {end - 64, 7, 1}})
            EXPECT_EQ(it.host.ask(wrong), (Slot{wrong.address, 0, 1}));
    });
}

TEST(DebugAgent, TellsTheLogWhenAsked) {
    run([] {
        Session it;
        const std::uint32_t old = it.handle("Old");
        it.prints = true;
        it.ask(28, {old, 1, 0, 2, 0, 4, 0, 8, 0xf0});
        it.ask(5, "a name of exactly 31 characters!");
        it.ask(5, "Nobody");
        it.ask(12, {16u});
        it.ask(15, {3u});
        it.ask(14);
    });
    EXPECT_THAT(log(),
                testing::EndsWith(" - return = F00000000F \n"
                                  "DEBUG AGENT: CMD = 5 - String name too long [> 31]\n"
                                  "DEBUG AGENT: CMD = 5 - No object with such name : Nobody\n"
                                  "DEBUG AGENT: CMD = c - Wrong component handle : 0x10\n"
                                  "DEBUG AGENT:  CMD = f - Wrong FSM index: 3 > 1\n"
                                  "FSM TOT = 1\n"));
}

TEST(DebugAgent, SurvivesAMillionRandomRequests) {
    run([] {
        Session it(!pellum::profile.strict); // the neural image wires memory page by page
        RandomRequests requests({it.handle("ROOT"), it.handle("Leaf"), it.handle("LOOP"),
                                 it.handle("DEBUG AGENT"), it.machine_handle()},
                                1);
        constexpr std::size_t at_once = 8, room = 256;
        std::uint32_t sizes[at_once];
        const auto memory = [&](std::size_t i) {
            return it.firmware.host_memory().subspan(i * room, room);
        };
        for (int round = 0; round < 1'000'000 / int{at_once}; ++round) {
            for (std::size_t i = 0; i < at_once; ++i)
                sizes[i] = requests.next(memory(i));
            {
                const pellum::port::Section one_wake_up;
                for (std::size_t i = 0; i < at_once; ++i)
                    it.host.send({it.firmware.host_address(i * room), sizes[i], 0});
            }
            for (std::size_t i = 0; i < at_once; ++i)
                ASSERT_TRUE(it.host.receive() && requests.is_answered(memory(i), sizes[i]))
                    << round;
            log().clear();
        }
    });
}
