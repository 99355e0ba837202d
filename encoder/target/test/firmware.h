#pragma once

#include "arch/native/memory.h"
#include "chip/native/machine.h"
#include "encoder/target/main.h"
#include "encoder/test/recording.h"

#include <gmock/gmock.h>

/// The whole firmware with its board and host. It starts once in a process: run these tests through
/// ctest, or one at a time.
class EncoderFirmware : public testing::Test {
  protected:
    void SetUp() override {
        // In this process the firmware's memory is wherever the host's isn't.
        system.board.hardware().limit_reach([this](std::uint64_t address, std::size_t size) {
            return address >= arch::native::memory_space.begin && !host.is_firmwares(address, size);
        });
        ASSERT_TRUE(system.boot()) << machine.stop_text() << system.log;
    }
    void TearDown() override { EXPECT_FALSE(machine.stopped()) << machine.stop_text(); }

    static chip::SessionSettings small(std::uint32_t client = 1) {
        return {.client = client, .width = 48, .height = 48};
    }
    /// The firmware's status, or 0 when it doesn't answer.
    template <typename Command>
    std::uint32_t ask(const Command& command) {
        const auto answer = host.ask(command);
        return answer ? answer->error : 0;
    }
    /// The bytes of a session that has the encoder to itself.
    std::vector<std::uint8_t> alone(const chip::SessionSettings& settings, unsigned pictures) {
        Recording recording(system, settings);
        EXPECT_TRUE(recording.record(pictures));
        EXPECT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
        return recording.stream();
    }
    /// Looks at all commands up to this tag, since the start.
    void expectEachAnsweredOnce(std::uint32_t lastTag) {
        std::vector<unsigned> answers(lastTag + 1);
        for (const auto& answer : host.answers())
            answers.at(answer.tag) += answer.what != CMIREL_DONE_SLICE;
        for (std::uint32_t tag = 1; tag <= lastTag; ++tag)
            ASSERT_EQ(answers[tag], 1u) << "tag " << tag;
    }

    chip::Machine machine{[](std::uint64_t) { encoder_main(); }};
    chip::EncoderSystem system{machine};
    chip::EncoderHost& host = system.host;
};

/// A command that is no more than its header.
inline sCMirelCmdHeader bare(MirelCommandId id, std::uint32_t client, std::uint32_t codec = 0) {
    return {0, id, 0, client, codec, 0, 0};
}
