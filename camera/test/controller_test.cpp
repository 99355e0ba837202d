// What a controller's base offers besides answering at once.

#include "camera/test/machine.h"
#include "pellum/link/CController.h"
#include "pellum/memory/heap.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "platform/lindu/CPlatformEnvironment.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

/// Keeps the host's commands until its semaphore is signalled, and answers the last one first.
struct Procrastinator : CController {
    // The semaphore `now` is a member with an initialiser, so it exists before this body hands its
    // address to `Spawn`.
    explicit Procrastinator(std::vector<std::string>& events)
        : CController("LATER", nullptr, 56, true, CEnvironment::ChannelManagerGet("IO"),
                      CEnvironment::ChannelIndexGet("IO"), nullptr, 0),
          done(events) {
        CSignalPool::Instance()->Acquire();
        Spawn(2048, {&now, 1}, true);
    }
    void CmdInternalProcessor(std::uint32_t code) override {
        done.push_back("internal " + std::to_string(code));
    }
    // An `outsize` of 0 here means no answer yet. The pointer is kept, and `SignalProcessor` posts
    // it later with the one byte that the host waits for.
    int CmdProcessor(void* message, std::uint32_t, std::uint32_t* outsize) override {
        done.push_back("command");
        kept.push_back(message);
        return *outsize = 0;
    }
    int SignalProcessor(SEMA) override {
        // Works from the back, so the newest command is answered first: 1 and 2 are kept, 2 and 1
        // go out.
        for (; !kept.empty(); kept.pop_back())
            Post(kept.back(), 1);
        return 0;
    }

    std::vector<std::string>& done;
    std::vector<void*> kept;
    const SEMA now = CSemaphorePool::Instance()->ObjectAcquire();
};

struct Controller : camera::test::CameraMachine {};

TEST_F(Controller, WaitsForItsSetUpAnswersLaterAndGivesItsChannelBack) {
    std::vector<std::string> done;
    bool sent = false, ended = false;
    firmware = [&](std::uint64_t) {
        BSP_heap_init(nullptr, 0);
        CPlatformEnvironment::Create(0, false, false, false);
        const std::size_t semaphores = CSemaphorePool::Instance()->Available();
        auto* const controller = new Procrastinator(done);
        // Waits until the host has queued both commands. They still come after "internal 7" in the
        // record, which shows that the controller leaves its channel alone until its first
        // internal command.
        do
            pellum::port::sleep(5);
        while (!sent);
        controller->CmdInternal(7);
        pellum::port::signal(controller->now);
        std::uint32_t word = 0;
        // This controller has no channel to the host, as its constructor passed null for it, so
        // the call answers -1 instead of waiting.
        EXPECT_EQ(controller->PostCmdSynchronous(&word, sizeof(word), &word), -1);
        delete controller;
        // Uses the same IO channel again, so the first controller must have given it up. The count
        // of free semaphores then shows that both have returned theirs, `now` included, even
        // without a set-up.
        delete new Procrastinator(done); // ended before its set-up
        EXPECT_EQ(CSemaphorePool::Instance()->Available(), semaphores);
        ended = true;
        CEnvironment::instance->Idle();
    };
    ASSERT_TRUE(host.start());
    std::vector<std::byte> answers;
    for (const std::byte command : {std::byte{1}, std::byte{2}})
        io.send({&command, 1}, 1, [&](auto answer) { answers.push_back(answer[0]); });
    sent = true;
    ASSERT_TRUE(host.wait([&] { return ended && answers.size() == 2; }));
    EXPECT_THAT(done, ElementsAre("internal 7", "command", "command"));
    EXPECT_THAT(answers, ElementsAre(std::byte{2}, std::byte{1}));
}

TEST_F(Controller, CanHaveAChannelOfItsOwnToTheHost) {
    struct Asker : CController {
        Asker()
            : CController("ASKS", nullptr, 56, false, CEnvironment::ChannelManagerGet("IO"),
                          CEnvironment::ChannelIndexGet("IO"),
                          CEnvironment::ChannelManagerGet("IO_T2H"),
                          CEnvironment::ChannelIndexGet("IO_T2H")) {
            Spawn(2048, {}, true);
        }
        // The host's command is passed back to it as it is, and its reply becomes the answer: the
        // host's handler shifts the byte in place, 21 << 1 = 42, and returns the message with its
        // address and sizes unchanged.
        int CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) override {
            return PostCmdSynchronous(message, insize, outsize);
        }
    };
    firmware = [&](std::uint64_t) {
        BSP_heap_init(nullptr, 0);
        CPlatformEnvironment::Create(0, false, false, false);
        static const Asker* const asker = new Asker;
        EXPECT_NE(asker, nullptr);
        CEnvironment::instance->Idle();
    };
    host.serve("IO_T2H", [this](const chip::RingMessage& message) {
        machine.memory(message.address, 1)[0] <<= 1;
        return message;
    });
    ASSERT_TRUE(host.start());
    EXPECT_EQ(io.ask(std::byte{21}), std::byte{42});
}

} // namespace
