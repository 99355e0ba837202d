/*
 * Checks how a pipe hands over messages and the buffer references in them. Posting takes a
 * reference for each buffer in the message, receiving passes it on to the receiver, and dropping
 * gives it back. The fixture's retain count therefore shows where the references are: 1 is the
 * fixture's own, and each message under way adds 2. Further tests block producers on a full pipe,
 * take the consumer away while they wait, and post headers that the pipe must refuse.
 */
#include "pellum/filters/CPipe.h"

#include "pellum/buffers/CBuffer.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>
#include <memory>

namespace {

namespace port = pellum::port;
using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::log;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;
using testing::HasSubstr;

constexpr std::size_t buffer_size = 64;

/// A pipe whose consumer is the test itself, and a buffer to send.
struct PipeFixture {
    explicit PipeFixture(int depth) : pipe("PIPE", nullptr, depth) {
        pipe.AttachFilter(&consumer);
        pipe.AttachSemaphore(semaphore);
    }
    ~PipeFixture() {
        // The filter has to go before the pipe is destroyed, which otherwise stops the firmware,
        // as the last fault below shows. The semaphore is detached before it returns to its pool.
        pipe.AttachFilter(nullptr);
        pipe.AttachSemaphore(0);
        // Gives back the fixture's own reference. The pool's single buffer is home again only if
        // the test has released all the others.
        buffer->Release();
        EXPECT_EQ(pool.BufferInPoolGet(), 1) << "no reference is left";
        CSemaphorePool::Instance()->Return(semaphore);
    }
    pellumMsg references() const {
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, 0, PELLUMMSG_REF_SIZE);
        message.references.count = 0xabcd'0000'0003; // only its low half counts
        // Entry 1 stays null although the count is 3, so a message holds two references, and the
        // pipe has to pass over the gap.
        message.references.buffers[0] = message.references.buffers[2] = buffer;
        return message;
    }
    std::string info() {
        log().clear();
        pipe.Info(CLogger::Print);
        return log();
    }

    // The order matters: the consumer is declared before the pipe and so outlives it, and the pool
    // exists before its buffer is taken.
    SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    CObject consumer{"CONSUMER", nullptr};
    CPipe pipe;
    CBufferPoolStatic pool{"POOL", nullptr, 1, 1, &buffer_size, &buffer_size};
    CBuffer* buffer = pool.Get(0);
};

TEST(Pipe, TheReceiverGetsAReferenceForEachBuffer) {
    run([] {
        PipeFixture it(2);
        const pellumMsg message = it.references();
        EXPECT_EQ(it.pipe.Post(&message, 0), 0);
        EXPECT_EQ(it.pipe.Post(&message, 0), 0);
        // The fixture's own and two for each of two messages: 1 + 2 * 2.
        EXPECT_EQ(it.buffer->GetRetain(), 5);
        EXPECT_THAT(it.info(), HasSubstr("  downstream filter = "));
        EXPECT_THAT(log(), HasSubstr("    posted = 2\n    exchanged = 0\n"
                                     "    in-use = 2, watermark = 2\n    free = 0\n"));
        // Still the text from info() above. This part counts references, not messages, hence 4
        // where the other has 2.
        EXPECT_THAT(log(), HasSubstr("    posted = 4\n    exchanged = 0\n"
                                     "    in-use = 4, watermark = 4\n"));

        pellumMsg received;
        EXPECT_EQ(port::wait(it.semaphore, 0), PELLUM_OK);
        EXPECT_EQ(it.pipe.Pend(&received, 0), 0);
        EXPECT_EQ(received.references.buffers[2], it.buffer);
        // Pend() neither takes nor gives back references. The receiver now owns those of the
        // message and has to release them, as the loop below does for both messages.
        EXPECT_EQ(it.buffer->GetRetain(), 5) << "they have changed hands";
        EXPECT_EQ(port::state(it.semaphore), port::signalled) << "one message is left";
        EXPECT_EQ(it.pipe.Pend(&received, 0), 0);
        EXPECT_EQ(port::state(it.semaphore), port::pending);
        EXPECT_EQ(it.pipe.Pend(&received, 3), -1);
        for (int i = 0; i < 4; ++i)
            it.buffer->Release();
        EXPECT_THAT(it.info(), HasSubstr("    posted = 4\n    exchanged = 4\n"
                                         "    in-use = 0, watermark = 4\n"));
    });
}

TEST(Pipe, WhatDoesNotGetInLeavesNoTrace) {
    run([] {
        PipeFixture it(1);
        const pellumMsg message = it.references();
        EXPECT_EQ(it.pipe.Post(&message, 0), 0);
        for (const int timeout : {0, 3}) {
            EXPECT_EQ(it.pipe.Post(&message, timeout), -1);
            // One message's two references and the fixture's own. A refused post, whether at once
            // or after waiting, leaves no reference behind.
            EXPECT_EQ(it.buffer->GetRetain(), 3);
        }
        EXPECT_THAT(it.info(), HasSubstr("  messages:\n    posted = 1\n"));
        EXPECT_EQ(it.pipe.Drop().buffers, 2u);

        it.pipe.AttachFilter(nullptr);
        // Without a consumer Post() reports success but keeps nothing, so even a depth of 1 is
        // never used up.
        EXPECT_EQ(it.pipe.Post(&message, 0), 0);
        EXPECT_EQ(it.pipe.Post(&message, 0), 0) << "nobody consumes, nothing fills";
        EXPECT_EQ(it.buffer->GetRetain(), 1);
        EXPECT_THAT(it.info(), HasSubstr("[<NONE>]"));
        // Two references for each of three accepted posts. The two refused ones aren't counted.
        EXPECT_THAT(log(), HasSubstr("  buffer ref messages:\n    posted = 6\n"));
    });
}

TEST(Pipe, AProducerThatWaitsForRoomDoesNotKeepTheConsumer) {
    run([] {
        PipeFixture it(1);
        const pellumMsg message = it.references();
        int posted = 0;
        for (const Urgency urgency : {Urgency::high, Urgency::normal, Urgency::high})
            spawn(urgency, [&] { posted += it.pipe.Post(&message, PELLUM_FOR_EVER) == 0; });
        // Each task runs as soon as it is spawned: the first fills the single place, the other two
        // wait for room.
        EXPECT_EQ(posted, 1);
        // Detached before the drop, so that a producer let in by it doesn't fill the place again
        // and leave the next one waiting.
        it.pipe.AttachFilter(nullptr);
        it.pipe.Drop();
        EXPECT_EQ(posted, 3);
        EXPECT_EQ(it.buffer->GetRetain(), 1) << "all of it";
    });
}

TEST(Pipe, AMessageThatComesTooLateForItsConsumerIsDropped) {
    run([] {
        PipeFixture it(1);
        const pellumMsg message = it.references();
        it.pipe.Post(&message, 0);
        bool gone = false;
        spawn(Urgency::low, [&] {
            EXPECT_EQ(it.pipe.Post(&message, PELLUM_FOR_EVER), 0);
            gone = true;
        });
        // The producer has its place before it can see that nobody consumes any more.
        spawn(Urgency::high, [&] {
            pellumMsg received;
            it.pipe.AttachFilter(nullptr);
            EXPECT_EQ(it.pipe.Pend(&received, 0), 0);
            // The references came with the message, so this task releases them. The entry between
            // the two buffers is null.
            for (CBuffer* const buffer : received.buffers())
                if (buffer != nullptr) buffer->Release();
        });
        // Even a task of low urgency runs before the body goes on, so the late post has already
        // ended here.
        EXPECT_TRUE(gone);
        EXPECT_EQ(it.buffer->GetRetain(), 1);
    });
}

/// A message with nothing but this header isn't posted, though its pipe is free.
void refuse(std::uint32_t header) {
    PipeFixture it(1);
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, 0, pellum::profile.message_payload);
    // A valid message gets through first and is removed again, so the refusal that follows is due
    // to the header and not to a full pipe.
    EXPECT_EQ(it.pipe.Post(&message, 0), 0);
    EXPECT_EQ(it.pipe.Drop().messages, 1u);
    message.header = header;
    EXPECT_EQ(it.pipe.Post(&message, 0), -1);
    EXPECT_EQ(it.pipe.Drop().messages, 0u);
}

// Each row has a test's name, the text of the condition that has to fail, and the code that breaks
// it. In the headers the kind starts at bit 24 and the payload's size is at the bottom: 1 << 24 |
// 161 is kind 1 with 161 bytes.
const Fault pipe_faults[] = {
    {"AMessageOfKind3", "0", [] { refuse(3 << 24); }},
    {"TooMuchData", "PELLUMMSG_PAYLOAD_GET(pMsg) <= sizeof(struct pellumMsgData)",
     [] { refuse(1 << 24 | 161); }},
    {"TooLongACommand", "PELLUMMSG_PAYLOAD_GET(pMsg) <= sizeof(struct pellumMsgCmd)",
     [] { refuse(4 << 24 | 161); }},
    {"SomebodyStillConsumes", "filter == (class CObject *)0",
     [] {
         CPipe pipe("PIPE", nullptr, 1);
         // The pipe serves as its own consumer and goes out of scope still attached, which its
         // destruction doesn't allow.
         pipe.AttachFilter(&pipe);
     }},
};
INSTANTIATE_TEST_SUITE_P(Pipe, Faults, testing::ValuesIn(pipe_faults), fault_name);

} // namespace
