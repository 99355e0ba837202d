// A loaded program outlasts sleep, and a host that sends nonsense.

#include "chip/host/neural/neural_task.h"
#include "chip/host/neural/random_network.h"
#include "neural/test/firmware.h"
#include "pellum/board.h"

namespace {

struct NeuralEndurance : NeuralFirmware {
    std::optional<std::uint32_t> result_of(chip::NeuralTask& task) {
        chip::fill_randomly(task.input(), 1);
        std::ranges::fill(task.output(), std::byte{0x5a});
        return task.run() ? std::optional(chip::digest(task.output())) : std::nullopt;
    }
};

/// The firmware never switches the engine off.
struct NeuralWithoutPowerManager : NeuralEndurance {
    void SetUp() override { ASSERT_TRUE(host.boot()) << machine.stop_text(); }
};

/// Damages good commands. It keeps from what a host may do but can't expect to go on after: ending
/// the firmware, and naming addresses in the window at which there is nothing.
class Mutator {
  public:
    Mutator(chip::NeuralHost& host, const chip::NeuralTask& task, unsigned seed)
        : host_(host), task_(task), random_(seed) {}

    std::span<const std::byte> next() {
        const std::size_t size = good_command();
        const std::span words(reinterpret_cast<std::uint32_t*>(&it_), (size + 3) / 4);
        for (unsigned changes = random_() % 4; changes != 0; --changes) {
            std::uint32_t& word = words[random_() % words.size()];
            const std::uint32_t others[] = {0,
                                            word ^ 1u << random_() % 32,
                                            any() % 70,
                                            any(),
                                            ~0u - any() % 2,
                                            word + any() % 9 - 4};
            word = others[random_() % std::size(others)];
        }
        spare();
        const std::size_t sent = random_() % 8 != 0 ? size : 1 + random_() % sizeof(it_);
        return std::as_bytes(std::span(&it_, 1)).first(sent);
    }
    std::size_t room(std::size_t size) { return random_() % 8 != 0 ? size : random_() % 8; }

    /// Makes room again when the ids are used up, so that loads go on succeeding.
    void hear(std::span<const std::byte> answer) {
        sCQelCmdProcess it = {};
        if (answer.size() >= sizeof(it)) std::memcpy(&it, answer.data(), sizeof(it));
        if (it.header.id == CQEL_CMD_CREATE_PROCESS && it.header.status == 0)
            processes_.push_back(it);
        if (++answers_ % 4096 == 0) clean_up();
    }
    void clean_up() {
        host_.set(neural::property::dummy_program_commands, 0);
        for (const sCQelCmdProcess& it : std::exchange(processes_, {}))
            host_.terminate(it.programId, it.processId);
        for (std::uint32_t program = 0; program < 256; ++program)
            host_.unload(program); // not the task's, which has a process
    }

  private:
    std::uint32_t any() { return static_cast<std::uint32_t>(random_()); }

    std::size_t good_command() {
        constexpr std::uint32_t properties[] = {1,      0xA0,   0xC0,   0x10A0, 0x10A1, 0x10A2,
                                                0x10A4, 0x10A5, 0x10A6, 0x10B0, 0x10C0, 0x1101,
                                                0x1201, 0x1202, 0x1203, 0x1603, 0x1604};
        constexpr std::size_t sizes[] = {8, 8, 10, 12, 12, 12, 16, 20, 28, 36, 40, 48, 168};
        it_.procedureCall = {};
        switch (random_() % 8) {
        case 0:
            it_.programLoad = task_.load_command();
            return sizeof(it_.programLoad);
        case 1:
        case 2:
            it_.procedureCall = task_.next_call(random_() % 2, 2 + any() % 6);
            return offsetof(sCQelCmdProcedureCall, buffers[3]);
        case 3:
            it_.process = {{0, static_cast<std::uint16_t>(CQEL_CMD_UNLOAD_PROGRAM + any() % 3), 0},
                           any() % 8 != 0 ? any() % 256 : 0,
                           any() % 512};
            return sizeof(it_.process);
        case 4:
            it_.property = {{0, CQEL_CMD_CH_PROPERTY_WRITE, 0},
                            0,
                            properties[random_() % std::size(properties)],
                            any() % 3};
            return sizeof(it_.property);
        default:
            it_.word = {{0, static_cast<std::uint16_t>(any() % 40), 0}, any() % 3};
            return sizes[random_() % std::size(sizes)];
        }
    }

    void spare() {
        std::uint16_t& id = it_.header.id;
        const sCQelCmdProcedureCall own = task_.next_call();
        const bool is_own = it_.process.programId == own.programId;
        if (id == CQEL_CMD_POWER_DOWN || id == CQEL_CMD_SUSPEND ||
            (id == CQEL_CMD_TERMINATE_PROCESS && is_own && it_.process.processId == own.processId))
            id = CQEL_CMD_STOP;
        if (id == CQEL_CMD_SET_QEL_PMU_BASE && it_.word.value >= 1 << 24)
            it_.word.value = any() % 2 ? chip::NeuralHardware::pmu_base : own.buffers[0].buffer;
        if (id == CQEL_CMD_CH_PROPERTY_WRITE || id == CQEL_CMD_CH_BUFFER_POOL_CONFIG_SET) {
            auto& [header, unused, property, value] = it_.property;
            if (property == neural::property::inject_fault) value = 0;
            if (property == 0x1101) value %= 4; // repetitions
        }
        if (id == CQEL_CMD_LOAD_PROGRAM)
            for (auto& section : std::span(&it_.programLoad.genericSection, 9))
                spare(section);
        if (id == CQEL_CMD_PROCEDURE_CALL)
            for (auto& buffer : std::span(&it_.procedureCall.statsBuffer, 4))
                spare(buffer, true);
    }
    void spare(sCQelBufferDescriptor& it, bool is_written = false) {
        if (!pellum::board.takes(it.buffer, it.size)) return;
        const std::byte* const place = host_.coprocessor().memory(it.buffer, it.size).data();
        const bool is_buffer = it.buffer >= task_.next_call().buffers[0].buffer &&
                               it.buffer <= task_.next_call(true).statsBuffer.buffer;
        if (place == nullptr || (is_written && !is_buffer)) it.buffer = 4;
    }

    chip::NeuralHost& host_;
    const chip::NeuralTask& task_;
    std::mt19937 random_;
    uCQelCmd it_ = {};
    std::vector<sCQelCmdProcess> processes_;
    unsigned answers_ = 0;
};

} // namespace

TEST_F(NeuralEndurance, AProgramGivesTheSameNumbersAfterEachSleep) {
    chip::NeuralTask task(host, chip::random_network(5));
    const std::optional before = result_of(task);
    ASSERT_TRUE(before);
    for (const std::uint32_t powered : {0, 1}) {
        host.set(neural::property::engine_power, powered);
        const sCQelCmdProcedureCall last = task.next_call();
        ASSERT_TRUE(host.call(last) && host.suspend()) << machine.stop_text();
        ASSERT_TRUE(host.resume()) << machine.stop_text();
        EXPECT_EQ(host.wait_for_end(last.uuid), sCQelCmdProgramEvent::completed);
        EXPECT_EQ(host.hardware().domains_on(), 0u);
        EXPECT_EQ(result_of(task), before);
    }
    EXPECT_THAT(log, testing::HasSubstr("1 programs are NOT unloaded!"));
}

TEST_F(NeuralWithoutPowerManager, AProgramRunsAlsoAfterASleep) {
    chip::NeuralTask task(host, chip::random_network(5));
    const std::optional before = result_of(task);
    ASSERT_TRUE(before && host.suspend() && host.resume()) << machine.stop_text();
    EXPECT_EQ(result_of(task), before);
}

// NEURAL_COMMANDS says how many, NEURAL_SEED which.
TEST_F(NeuralEndurance, EveryDamagedCommandIsAnsweredAndAGoodProgramStillRuns) {
    const auto number = [](const char* variable, long usual) {
        const char* const wanted = std::getenv(variable);
        return wanted != nullptr ? std::atol(wanted) : usual;
    };
    const long count = number("NEURAL_COMMANDS", 3000);
    const auto seed = static_cast<unsigned>(number("NEURAL_SEED", 7));
    std::cout << "NEURAL_SEED=" << seed << std::endl;
    const chip::Network network = chip::random_network(5);
    chip::NeuralTask task(host, network);
    const std::optional before = result_of(task);
    Mutator mutator(host, task, seed);
    host.link().memory().refuses = 2;
    for (long n = 0; n < count; ++n) {
        const std::span command = mutator.next();
        const auto answer = host.commands().ask(command, mutator.room(command.size()));
        ASSERT_TRUE(answer) << n << ": " << machine.stop_text() << log;
        mutator.hear(*answer);
        chip::BackChannel& back = host.back_channel();
        log.clear(), back.events.clear(), back.traces.clear(), back.files.clear();
    }

    host.link().memory().refuses = 0;
    for (const auto& [property, value] : {std::pair(0x10C0u, 1u), {0x1101, 1}, {0x10A4, 0}})
        host.set(property, value);
    ASSERT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
    EXPECT_EQ(host.hardware().domains_on(), 0u);
    mutator.clean_up();
    chip::NeuralTask fresh(host, network);
    EXPECT_EQ(result_of(fresh), before) << log;
}
