#include "chip/host/pellum/pellum_host.h"

#include "arch/processor.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/command_sender.h"
#include "chip/native/machine.h"

#include <cstring>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// --- the firmware's half of the conversation, word by word, without a kernel ---

constexpr std::uintptr_t scratch = 0x22baa4100, host_bells = 0x22baa4a08;
constexpr std::uint32_t handshake = 0x08042006;

std::uint32_t get(unsigned number) { return arch::read32(scratch + 4 * number); }
void set(unsigned number, std::uint32_t value) { arch::write32(scratch + 4 * number, value); }
void wait_for(unsigned number, std::uint32_t value) {
    while (get(number) != value)
        arch::relax();
}
volatile std::uint32_t* words_at(std::uintptr_t address) {
    return reinterpret_cast<volatile std::uint32_t*>(address);
}

/// One end of a ring whose other end is the host's.
struct Ring {
    std::uint32_t slots, count, group;
    std::uint32_t next_out = 0, next_in = 0;

    volatile std::uint32_t* slot(std::uint32_t number) const {
        return words_at(slots + 64 * (number % count));
    }
    void put(std::uint32_t address, std::uint32_t size, std::uint32_t argument) {
        volatile std::uint32_t* const it = slot(next_out++);
        it[1] = size;
        it[2] = argument;
        it[0] = address;
        arch::write32(host_bells, 1u << group);
    }
    /// The next message of the host's, or its next answer.
    volatile std::uint32_t* take(std::uint32_t owner) {
        volatile std::uint32_t* const it = slot(next_in++);
        while ((it[0] & 1) != owner)
            arch::relax();
        return it;
    }
};

struct Firmware {
    std::uint32_t table = 0;
    Ring terminal, io, malloc;

    /// The block that the host has prepared.
    static volatile std::uint32_t* greet() {
        const std::uint32_t wishes[] = {3, 0x2000, 256, 0x100000, 1};
        for (unsigned i = 0; i < std::size(wishes); ++i)
            set(i, wishes[i]);
        set(7, handshake);
        wait_for(7, ~handshake);
        return words_at(get(0));
    }

    void build_table(std::uint32_t memory) {
        table = memory;
        terminal = add(0, "TERMINAL", 2, 0, 4);
        io = add(1, "IO", 0, 1, 2);
        malloc = add(2, "SHAREDMALLOC", 1, 3, 2);
        for (std::uint32_t i = 0; i < 4; ++i)
            terminal.slot(i)[0] = 3;
        for (std::uint32_t i = 0; i < 2; ++i)
            malloc.slot(i)[0] = 1;
        set(0, table);
        set(7, handshake);
        wait_for(3, handshake);
    }
    Ring add(unsigned index, const char* name, std::uint32_t direction, std::uint32_t group,
             std::uint32_t slots) const {
        const std::uint32_t ring = table + 0x1000 + 0x200 * index;
        std::strcpy(reinterpret_cast<char*>(std::uintptr_t{table} + 256 * index), name);
        volatile std::uint32_t* const words = words_at(table + 256 * index + 64);
        words[0] = direction;
        words[1] = group;
        words[2] = slots;
        words[3] = ring;
        return {ring, slots, group};
    }

    void boot() {
        build_table(greet()[1]);
        set(3, 0);
    }
};

struct PellumHost : testing::Test {
    void run(chip::Machine::Firmware firmware) {
        machine.emplace(std::move(firmware), chip::Starts::again);
        wrapper.emplace(*machine);
        sVersionRecord image = {};
        image.shared_base = 0x01000000;
        image.shared_size = 0x9f000000;
        host.emplace(*machine, chip::PellumHost::Link{wrapper->scratch(), wrapper->doorbells()},
                     image);
        host->log().listen([this](LogKind kind, std::string_view line) {
            log += std::to_string(static_cast<int>(kind)) + ":" + std::string(line);
        });
    }
    void finish() {
        while (!machine->stopped())
            machine->pause();
    }
    std::optional<chip::Machine> machine;
    std::optional<chip::CameraWrapper> wrapper;
    std::optional<chip::PellumHost> host;
    std::string log;
};

TEST_F(PellumHost, LendsWhatTheFirmwareWantsAndServesItFromTheStart) {
    run([](std::uint64_t) {
        EXPECT_THAT(std::vector({get(0), get(3), get(7)}), testing::Each(0u));
        volatile std::uint32_t* const block = Firmware::greet();
        EXPECT_EQ(block[2], 0x01000000u);
        EXPECT_EQ(block[3], 0x9f000000u);
        EXPECT_NE(block[4], 0u);
        EXPECT_EQ(block[5], 0x100000u);
        words_at(block[4] + 0xffffc)[0] = 1; // it is there to its end
        EXPECT_EQ(block[6], 0x26u);
        EXPECT_THAT(std::vector({block[7], block[8], block[9]}), testing::Each(0u));
        EXPECT_EQ(block[10], 0x2000u);
        EXPECT_THAT(std::vector({block[15], block[16], block[17]}), ElementsAre(2u, 11u, 12u));

        Firmware firmware;
        firmware.build_table(block[1]);
        EXPECT_THAT(std::vector({firmware.io.slot(0)[0], firmware.io.slot(1)[0]}),
                    testing::Each(1u));
        firmware.malloc.put(0, 0x18000, 0x4c4f47);
        volatile std::uint32_t* const memory = firmware.malloc.take(1);
        const std::uint32_t pool = memory[0] & ~3u;
        const std::uint32_t handle = memory[2];
        EXPECT_NE(pool, 0u);
        set(3, 0);

        std::strcpy(reinterpret_cast<char*>(std::uintptr_t{pool}), "hello\n");
        firmware.terminal.put(pool | 2, 6, 4);
        firmware.terminal.take(1);

        firmware.malloc.put(0, 0, handle); // once more, by its handle
        EXPECT_EQ(firmware.malloc.take(1)[0], pool | 1);
        firmware.malloc.put(0, 0, handle + 1);
        EXPECT_EQ(firmware.malloc.take(1)[0], 1u) << "there is no such block";
        firmware.malloc.put(pool, 0, 0);
        firmware.malloc.take(1);
        words_at(pool)[0] = 0; // one user is left
        firmware.malloc.put(pool, 0, 0);
        firmware.malloc.take(1);
    });
    ASSERT_TRUE(host->start({.platform = 0x26, .words = {11, 12}}));
    EXPECT_EQ(host->wishes().published, 1u);
    EXPECT_EQ(host->memory().blocks()[0].tag, 0x4c4f47u);
    host->wait([] { return false; }); // until the firmware has gone
    EXPECT_EQ(log, "4:hello\n");
    EXPECT_TRUE(host->memory().blocks().empty());
}

TEST_F(PellumHost, CommandsFindTheirAnswers) {
    run([](std::uint64_t) {
        Firmware firmware;
        firmware.boot();
        // Two at a time, answered in the wrong order: the last one first.
        for (int pair = 0; pair < 2; ++pair) {
            std::uint32_t commands[2];
            for (std::uint32_t& command : commands)
                command = firmware.io.take(0)[0];
            for (const std::uint32_t command : {commands[1], commands[0]}) {
                words_at(command)[0] = words_at(command)[0] + 1;
                firmware.io.put(command | 1, 4, 0);
            }
        }
        firmware.io.put(firmware.io.take(0)[0] | 1, 0, 0);
        firmware.io.take(0);
    });
    ASSERT_TRUE(host->start());
    chip::CommandSender sender(*host, "IO");
    std::vector<std::uint32_t> answers;
    const auto send = [&](std::uint32_t value) {
        return sender.send(std::as_bytes(std::span(&value, 1)), 4, [&](auto answer) {
            answers.emplace_back();
            std::memcpy(&answers.back(), answer.data(), answer.size());
        });
    };
    EXPECT_TRUE(send(10) && send(20));
    EXPECT_FALSE(send(30)) << "both slots are on their way";
    host->wait([&] { return answers.size() == 2; });
    EXPECT_TRUE(send(30) && send(40));
    host->wait([&] { return answers.size() == 4; });
    EXPECT_THAT(answers, ElementsAre(21, 11, 41, 31));
    EXPECT_FALSE(sender.ask(50u)) << "refused";
    EXPECT_FALSE(sender.ask(60u)) << "the firmware has gone";
}

TEST_F(PellumHost, ReadsLinesFromTheLogBuffer) {
    run([](std::uint64_t) {
        volatile std::uint32_t* const block = Firmware::greet();
        volatile std::uint32_t* const header = words_at(block[7]);
        const std::uint32_t entry = block[9], size = block[8];
        EXPECT_EQ(size, 4 * entry);
        Firmware firmware;
        firmware.build_table(block[1]);
        header[0] = entry;
        header[1] = entry;
        const auto next = [=](std::uint32_t place) {
            return place + 2 * entry > size ? entry : place + entry;
        };
        const auto print = [=](const char* line) {
            std::strcpy(reinterpret_cast<char*>(std::uintptr_t(header)) + header[0], line);
            header[0] = next(header[0]);
            if (header[0] == header[1]) header[1] = next(header[1]);
        };
        for (const char* const line : {"a", "b", "c", "d"})
            print(line);
        set(3, 0);
        while (header[0] != header[1])
            arch::relax();
        print("e");
    });
    ASSERT_TRUE(host->start({.log_entries = 4, .log_entry_size = 32}));
    finish();
    host->poll();
    EXPECT_EQ(log, "0:c0:d0:e") << "the oldest were dropped before the host looked";
}

TEST_F(PellumHost, StartsAnewOrWhereTheFirmwareWas) {
    static int lives = 0;
    run([](std::uint64_t) {
        ++lives;
        if (get(7) != 0) {
            set(7, handshake);
            arch::stop();
        }
        Firmware firmware;
        firmware.boot();
        firmware.io.take(0);
        set(0, handshake);
    });
    for (int cold = 0; cold < 2; ++cold) {
        ASSERT_TRUE(host->start());
        EXPECT_EQ(host->table()[1].name, "IO");
        chip::CommandSender sender(*host, "IO");
        EXPECT_TRUE(sender.post({0x1000, 4, 4}, [](const chip::RingMessage&) {}));
        EXPECT_TRUE(host->wait_for_sleep());
        EXPECT_TRUE(host->resume());
    }
    EXPECT_EQ(lives, 4);
}

} // namespace
