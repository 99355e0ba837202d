// Data on their way between memory and the devices.

#include "arch/cache.h"
#include "dmaio/shim.h"
#include "dmaio/test/host.h"

#include <random>

namespace dmaio_test {
namespace {

using namespace dmaio;
using testing::Optional;

// Moves data through the modelled FIFOs and checks that each byte arrives once, in order and in
// its place, and that reports and answers count what the device has really taken or given. A test
// configures an endpoint, queues pieces of memory under a tag, plays the device with take, drain
// or give, and then receives the reports in the order of the buffers. Most of the counting cases
// turn on the difference between bytes copied into the FIFO and bytes that have left it. The last
// two tests are about the levels at which a shim asks for service.
std::string random_text(std::size_t size) {
    // Begins with the default seed, so a run can be repeated. It lives on between calls, so two
    // texts differ and a mix-up shows.
    static std::minstd_rand random;
    std::string text(size, ' ');
    for (char& letter : text)
        letter = static_cast<char>('a' + random() % 26);
    return text;
}

struct Transfer : Dmaio {
    Transfer() { set_up(); }
    /// Lets the device send so many bytes, a few at a time.
    std::string drain(std::uint32_t shim, std::size_t size) {
        std::string text;
        host.wait([&] {
            // Takes no more than is lacking, so that the rest stays in the FIFO: after drain(255)
            // of a buffer of 256, one byte must still be there.
            text += take(shim, std::min<std::size_t>(24, size - text.size()));
            return text.size() == size;
        });
        return text;
    }
    // The answer carries the request's tag 9, the tag of the current buffer as its parameter and
    // the bytes as its data. A missing answer becomes an empty message, which fails the
    // comparison.
    Message query(std::uint8_t endpoint) {
        return ask({endpoint, 9, dma_request::query, 0, 0}).value_or(Message{});
    }
    // Returns the first report after the acknowledgement. If more buffers were queued, theirs are
    // still to be received by the caller.
    Message stop(std::uint8_t endpoint) {
        const Message request{endpoint, 9, dma_request::stop, 0, 0};
        EXPECT_EQ(ask(request), ack(request));
        return receive().value_or(Message{});
    }
};

TEST_F(Transfer, ABufferIsReportedWhenTheDeviceHasAllOfIt) {
    configure(uart_tx, 64, 16, 64);
    const std::string text = random_text(256);
    write_at(data.address, text);
    const std::uint64_t before = machine.now();
    queue(uart_tx, 1, {{data.address, 256}});
    EXPECT_EQ(drain(uart_shim, 255), text.substr(0, 255));
    EXPECT_TRUE(is_quiet());
    EXPECT_EQ(drain(uart_shim, 1), text.substr(255));
    // Spelled out as a raw word to pin its layout: the lowest byte 0x3c is endpoint 60, the next
    // is tag 1, and the upper half 0x100 is the 256 bytes.
    EXPECT_EQ(receive(), from_word(0x000001008068013c));

    dma_response times;
    // The times aren't in the message but in a record in shared memory, at the slot for this
    // endpoint and tag.
    std::memcpy(&times, responses.data + response_slot(uart_tx, 1) * sizeof times, sizeof times);
    EXPECT_GT(times.queue_time, before);
    EXPECT_GT(times.completion_time, times.queue_time);
}

TEST_F(Transfer, TheFifoHoldsNoMoreThanTheLimit) {
    configure(uart_tx, 64, 16, 32);
    queue(uart_tx, 1, {{data.address, 256}});
    EXPECT_TRUE(is_quiet());
    // The FIFO has 64 bytes and 256 are waiting, but the limit of 32 in the configuration decides.
    EXPECT_EQ(take(uart_shim).size(), 32u);
}

TEST_F(Transfer, ReceivedBytesLeaveTheCacheBeforeTheHostHearsOfThem) {
    constexpr std::size_t size = 2048, line = 64;
    // A reference to the running counter; only the copy below stands still.
    const std::uint64_t& lines =
        arch::native::cache_work
            .lines[static_cast<std::size_t>(arch::CacheOperation::clean_invalidate)];
    configure(uart_rx, 64, 16, 64);
    queue(uart_rx, 1, {{data.address, size}});
    EXPECT_TRUE(is_quiet());
    // Copied once the queueing has come to rest, so that its own cache work isn't counted.
    const std::uint64_t before = lines;
    give(uart_shim, random_text(size));
    EXPECT_EQ(receive(), done(uart_rx, 1, size));
    // 2048 bytes are 32 lines of 64. More may be counted, as other cache work goes into the same
    // counter.
    EXPECT_GE(lines - before, size / line);
}

// Pieces that begin and end anywhere, over page ends, some of them empty.
std::vector<Segment> scatter(std::uint64_t address) {
    // The first piece has 8 bytes before a page end and 70 after it. The fourth ends exactly with
    // a page, at 0x5000. The fifth takes the last byte of one page, a full page and 903 bytes
    // more. Together they have 13210 bytes, don't overlap and stay below 0xa000.
    return {{address + 0xff8, 8 + 70},  {address + 0x2001, 3},    {address, 0},
            {address + 0x3040, 0x1fc0}, {address + 0x6fff, 5000}, {address + 0x9002, 1}};
}

TEST_F(Transfer, ScatteredPiecesAreSentInOrder) {
    configure(spi_tx, 512, 256, 512);
    write_at(data.address, random_text(0xa000));
    std::string expected;
    for (const Segment& piece : scatter(data.address))
        expected += text_at(piece.address, piece.length);
    queue(spi_tx, 1, scatter(data.address));
    // The same list again, so the second buffer begins in the FIFO directly behind the end of the
    // first.
    queue(spi_tx, 2, scatter(data.address));
    const auto size = static_cast<std::uint32_t>(expected.size());
    EXPECT_EQ(drain(spi_shim, 2 * size), expected + expected);
    EXPECT_EQ(receive(), done(spi_tx, 1, size));
    EXPECT_EQ(receive(), done(spi_tx, 2, size));
}

TEST_F(Transfer, WhatArrivesFillsItsPiecesAndNothingElse) {
    configure(uart_rx, 128, 32, 64);
    std::string memory = random_text(0xa000);
    write_at(data.address, memory);
    std::size_t size = 0;
    for (const Segment& piece : scatter(data.address))
        size += piece.length;
    const std::string sent = random_text(size);
    std::size_t from = 0;
    for (const Segment& piece : scatter(data.address)) {
        // Builds what memory should look like afterwards. Comparing all 0xa000 bytes also shows a
        // write between the pieces.
        memory.replace(piece.address - data.address, piece.length, sent, from, piece.length);
        from += piece.length;
    }
    queue(uart_rx, 3, scatter(data.address));
    give(uart_shim, sent);
    EXPECT_EQ(receive(), done(uart_rx, 3, static_cast<std::uint32_t>(size)));
    EXPECT_EQ(text_at(data.address, memory.size()), memory);
}

TEST_F(Transfer, ThirtyOneBuffersAndNoMoreUntilTheHostHasSeenIt) {
    configure(uart_tx, 64, 16, 64);
    const std::vector<Segment> piece{{data.address, 100}};
    for (std::uint8_t tag = 1; tag <= 31; ++tag)
        EXPECT_EQ(queue(uart_tx, tag, piece)->opcode, dma_reply::ack) << int{tag};
    const auto refused = [](std::uint8_t tag) {
        // The opcode of the request plays no part in the error expected, so it is left at 0.
        return error({uart_tx, tag, 0, 0, 0}, dma_error::no_buffer_slot);
    };
    EXPECT_EQ(queue(uart_tx, 32, piece), refused(32));
    drain(uart_shim, 31 * 100);
    for (std::uint8_t tag = 1; tag <= 31; ++tag)
        EXPECT_EQ(receive(), done(uart_tx, tag, 100));
    // All 31 reports have been received, but that alone frees no slot. The firmware learns of it
    // from the flag accept_again on a later buffer.
    EXPECT_EQ(queue(uart_tx, 1, piece), refused(1));
    EXPECT_EQ(queue(uart_tx, 1, piece, accept_again)->opcode, dma_reply::ack);
}

TEST_F(Transfer, ALoopGoesOnUntilItIsStopped) {
    configure(uart_tx, 64, 16, 64);
    const std::string text = random_text(100);
    write_at(data.address, text);
    queue(uart_tx, 1, {{data.address, 100}}, loop);
    // 1000 bytes are ten rounds of 100, and the last of them must still be the whole text from its
    // beginning.
    EXPECT_EQ(drain(uart_shim, 1000).substr(900), text);
    EXPECT_TRUE(is_quiet());
    EXPECT_EQ(stop(uart_tx).opcode, dma_reply::done);
}

TEST_F(Transfer, BuffersWithoutBytesAreDoneAtOnce) {
    configure(uart_tx, 64, 16, 64);
    queue(uart_tx, 1, {});
    EXPECT_EQ(receive(), done(uart_tx, 1, 0));
    // A loop without bytes could go round forever without giving the device anything, so it must
    // end like a plain buffer.
    queue(uart_tx, 2, {{data.address, 0}, {data.address, 0}}, loop);
    EXPECT_EQ(receive(), done(uart_tx, 2, 0));
}

TEST_F(Transfer, BuffersWithoutMemorySendZerosAndKeepNothing) {
    configure(uart_tx, 64, 16, 64);
    configure(uart_rx, 64, 16, 64);
    write_at(data.address, random_text(8));
    const std::string before = text_at(data.address, 8);
    const auto describe_without = [&] {
        // The segment is given a real address, off by one, so that a firmware that ignored the
        // flag would read or change the eight bytes compared at the end.
        const std::uint32_t unit = describe({{data.address + 1, 4}});
        // The flag is put into the header after the list is written and before its unit is queued,
        // which is when the firmware gets to know of it.
        list.data[unit * segment_unit + offsetof(dma_buffer_header, flags)] =
            std::byte{without_memory};
        return unit;
    };
    for (const std::uint8_t endpoint : {uart_tx, uart_rx})
        ask({endpoint, 1, dma_request::queue_buffer, 0, describe_without()});
    give(uart_shim, "data");
    EXPECT_EQ(drain(uart_shim, 4), std::string(4, '\0'));
    // Which of the two endpoints reports first isn't fixed here, so only the lengths are compared.
    EXPECT_EQ(receive()->data, 4u);
    EXPECT_EQ(receive()->data, 4u);
    EXPECT_EQ(text_at(data.address, 8), before);
}

// --- in the middle ----------------------------------------------------------------------------

TEST_F(Transfer, TellsToTheByteHowFarItIs) {
    configure(uart_tx, 64, 16, 64);
    queue(uart_tx, 1, {{data.address, 100}});
    queue(uart_tx, 2, {{data.address, 9000}});
    const auto progress = [](std::uint8_t tag, std::uint32_t bytes) {
        return Message{uart_tx, 9, dma_reply::query_answer, tag, bytes};
    };
    drain(uart_shim, 10);
    // The FIFO may have taken 64 bytes by now, but only the 10 that have left it count.
    EXPECT_EQ(query(uart_tx), progress(1, 10));
    // 90 bytes finish the first buffer, and 4500 go into the second.
    drain(uart_shim, 90 + 4500);
    EXPECT_EQ(receive(), done(uart_tx, 1, 100));
    // More than a page of the second buffer has been copied, but a part of that is in the FIFO.
    EXPECT_EQ(query(uart_tx), progress(2, 4500));
    drain(uart_shim, 4500);
    EXPECT_EQ(receive(), done(uart_tx, 2, 9000));
    // Tag 0 with 0 bytes says that nothing is in progress.
    EXPECT_EQ(query(uart_tx), progress(0, 0));
}

// These FIFOs are set up anew for the first buffer after a rest.
TEST_F(Transfer, AQuestionDoesNotEndABufferThatIsStillInTheFifo) {
    constexpr std::uint8_t link_tx = 140;
    constexpr std::uint32_t link_shim = 28;
    give_windows();
    configure(link_tx, 64, 16, 64);
    const std::string text = random_text(60);
    write_at(data.address, text);
    // All 40 bytes fit into the FIFO of 64, so copying is over long before the device has them.
    queue(link_tx, 1, {{data.address, 40}});
    EXPECT_TRUE(is_quiet());
    EXPECT_EQ(take(link_shim, 10), text.substr(0, 10));
    EXPECT_EQ(query(link_tx), (Message{link_tx, 9, dma_reply::query_answer, 1, 10}));
    EXPECT_TRUE(is_quiet());
    // If the question had ended the first buffer, this one would count as the first after a rest,
    // and the new setup would lose the 30 bytes still in the FIFO. The device must get those 30
    // and then these 20.
    queue(link_tx, 2, {{data.address + 40, 20}});
    EXPECT_EQ(drain(link_shim, 50), text.substr(10));
    EXPECT_EQ(receive(), done(link_tx, 1, 40));
    EXPECT_EQ(receive(), done(link_tx, 2, 20));
}

TEST_F(Transfer, NothingMovesDuringAPause) {
    configure(uart_tx, 64, 16, 64);
    const std::string text = random_text(70000);
    write_at(data.address, text);
    // More pages than there are records for, so that some must wait for others.
    queue(uart_tx, 1, {{data.address, 70000}});
    std::string sent = drain(uart_shim, 5000);
    const Message pause{uart_tx, 5, dma_request::pause, 0, 0};
    EXPECT_EQ(ask(pause), ack(pause));
    EXPECT_EQ(ask(pause), error(pause, dma_error::wrong_state, 4));
    // The device may still empty the FIFO during the pause, and the answer below counts these
    // bytes. What must not happen is a refill.
    const std::string rest = take(uart_shim);
    sent += rest;
    EXPECT_EQ(query(uart_tx).data, sent.size());
    EXPECT_TRUE(is_quiet());
    EXPECT_EQ(take(uart_shim), "");

    const Message resume{uart_tx, 5, dma_request::resume, 0, 0};
    EXPECT_EQ(ask(resume), ack(resume));
    EXPECT_EQ(ask(resume), error(resume, dma_error::wrong_state, 3));
    sent += drain(uart_shim, text.size() - sent.size());
    EXPECT_EQ(sent, text);
    EXPECT_EQ(receive(), done(uart_tx, 1, 70000));
}

// The host may change the list while the buffer is being cut.
TEST_F(Transfer, ABufferThatGrowsMeanwhileIsStillInProgress) {
    configure(uart_tx, 64, 16, 64);
    // Remembered so that the second list can be written over the first.
    const std::uint32_t unit = next_unit;
    queue(uart_tx, 1, std::vector<Segment>(40, {data.address, 10}));
    EXPECT_TRUE(is_quiet());
    next_unit = unit;
    // The pieces grow from 10 to 3000 bytes, the buffer from 400 to 120000. After 4000 bytes it is
    // past the length it had when it was queued, and must still be neither finished nor
    // miscounted.
    describe(std::vector<Segment>(40, {data.address, 3000}));
    arch::data_cache_all(arch::CacheOperation::clean_invalidate); // as it may happen at any time
    drain(uart_shim, 4000);
    EXPECT_EQ(query(uart_tx), (Message{uart_tx, 9, dma_reply::query_answer, 1, 4000}));
    EXPECT_EQ(stop(uart_tx), done(uart_tx, 1, 4000));
}

TEST_F(Transfer, AFurtherBufferEndsThePause) {
    configure(uart_tx, 64, 16, 64);
    queue(uart_tx, 1, {{data.address, 70000}}); // has all pages
    ask({uart_tx, 5, dma_request::pause, 0, 0});
    const std::size_t in_fifo = take(uart_shim).size();
    // No resume is sent: queueing alone must set the endpoint going again, with the first buffer
    // before the second.
    queue(uart_tx, 2, {{data.address, 10}});
    drain(uart_shim, 70010 - in_fifo);
    EXPECT_EQ(receive(), done(uart_tx, 1, 70000));
    EXPECT_EQ(receive(), done(uart_tx, 2, 10));
}

TEST_F(Transfer, AStopReportsWhatHasLeftTheFifo) {
    configure(uart_tx, 64, 16, 64);
    for (const std::uint8_t tag : {1, 2, 3})
        queue(uart_tx, tag, {{data.address, 200}});
    drain(uart_shim, 70);
    // The FIFO has been filled beyond the 70 bytes, but what the device hasn't taken isn't
    // reported. The buffers that never began follow in their order with 0 bytes.
    EXPECT_EQ(stop(uart_tx), done(uart_tx, 1, 70));
    EXPECT_EQ(receive(), done(uart_tx, 2, 0));
    EXPECT_EQ(receive(), done(uart_tx, 3, 0));
    // With nothing queued, a stop is still followed by a report, with tag 0 instead of a buffer's.
    EXPECT_EQ(stop(uart_tx), (Message{uart_tx, 0, dma_reply::done, 0, 0}));

    // Nothing is left of it.
    queue(uart_tx, 1, {{data.address + 7, 10}});
    EXPECT_EQ(drain(uart_shim, 10), text_at(data.address + 7, 10));
    EXPECT_EQ(receive(), done(uart_tx, 1, 10));
}

// A buffer is reported when the FIFO has taken all of it and there is more to send.
TEST_F(Transfer, AStopWhileReportedBytesAreStillInTheFifo) {
    configure(uart_tx, 64, 16, 64);
    queue(uart_tx, 1, {{data.address, 10}});
    queue(uart_tx, 2, {{data.address, 200}});
    EXPECT_EQ(receive(), done(uart_tx, 1, 10));
    // With the 10 reported bytes still in a FIFO of 64, at most 54 of the second buffer can be
    // there. Those 54 less the 64 in the FIFO would be below zero, so the count must stop at 0.
    EXPECT_EQ(query(uart_tx), (Message{uart_tx, 9, dma_reply::query_answer, 2, 0}));
    EXPECT_EQ(stop(uart_tx), done(uart_tx, 2, 0));
}

TEST_F(Transfer, AStopTakesBackWhatIsStillInTheFifo) {
    configure(uart_tx, 64, 16, 64);
    queue(uart_tx, 1, {{data.address, 40}}); // all of it fits
    drain(uart_shim, 15);
    // All 40 bytes were copied, but 25 of them never reached the device, which leaves 15.
    EXPECT_EQ(stop(uart_tx), done(uart_tx, 1, 15));
}

TEST_F(Transfer, AStopKeepsWhatHasArrived) {
    configure(uart_rx, 64, 32, 64);
    queue(uart_rx, 1, {{data.address, 100}});
    give(uart_shim, "more than nothing");
    is_quiet();
    // 17 bytes are below the threshold of 32, so no interrupt has called for them, and the
    // question must count them itself.
    EXPECT_EQ(query(uart_rx).data, 17u);
    give(uart_shim, ", even now"); // below the threshold
    // 17 and 10 make 27, still below the threshold. The stop has to bring them to memory before it
    // reports.
    EXPECT_EQ(stop(uart_rx), done(uart_rx, 1, 27));
    EXPECT_EQ(text_at(data.address, 27), "more than nothing, even now");
}

// --- thresholds -------------------------------------------------------------------------------

// Whenever the FIFO runs empty while the next buffer is being cut, the device must not have to wait
// for an empty FIFO from then on.
TEST_F(Transfer, TheThresholdIsBackWhenThereIsMoreToSend) {
    configure(uart_tx, 64, 16, 64);
    chip::DmaChannel& channel = hardware.channel(uart_shim, chip::DmaDirection::to_device);
    // Each pace lets the FIFO run empty at another moment of the cutting, which covers the order
    // of events that a single speed would miss.
    for (std::uint32_t pace = 20; pace < 600; pace += 4) {
        queue(uart_tx, 1, {{data.address, 1}});
        is_quiet();
        // With nothing more to send, the threshold is the whole FIFO, so that the interrupt means
        // that it is empty.
        ASSERT_EQ(channel.read(shim_register::threshold), 64u);
        // Sent without waiting for its answer, so that the device's pace is set while the firmware
        // is still at work on it.
        send({uart_tx, 2, dma_request::queue_buffer, 0, describe({{data.address + 1, 20000}})});
        channel.set_pace(pace);
        is_quiet();
        channel.set_pace(chip::DmaChannel::halted);
        ASSERT_EQ(channel.read(shim_register::threshold), 16u) << pace;
        // Ends the long buffer and throws its messages away, so that the next pace starts from
        // rest.
        send({uart_tx, 9, dma_request::stop, 0, 0});
        is_quiet();
        received.clear();
    }
}

TEST(ShimLevels, AnInterruptFindsSomethingToMove) {
    const auto of = [](Direction direction, std::uint32_t size, std::uint32_t trigger,
                       std::uint32_t limit) {
        const ShimLevels levels = shim_levels(direction, {0, size, trigger, limit, 0});
        return std::pair(levels.threshold, levels.reserve);
    };
    // The limit of 8 is below the trigger here. The reserve still stays 4 under the threshold, 44
    // under 48 and 36 under 40.
    EXPECT_EQ(of(Direction::to_device, 64, 16, 8), std::pair(48u, 44u));
    EXPECT_EQ(of(Direction::to_device, 64, 40, 8), std::pair(40u, 36u));
    // A FIFO that is to hold only 8 bytes wouldn't reach a trigger of 16, so the threshold comes
    // down to 8.
    EXPECT_EQ(of(Direction::from_device, 64, 16, 8).first, 8u);
    // Goes through all triggers and limits for small FIFOs, with a trigger of 0 and of the full
    // size among them.
    for (const Direction direction : directions)
        for (std::uint32_t size = 4; size <= 32; size += 4)
            for (std::uint32_t trigger = 0; trigger <= size; ++trigger)
                for (std::uint32_t limit = 1; limit <= size; ++limit) {
                    const auto [threshold, reserve] = of(direction, size, trigger, limit);
                    // If the two were equal, an interrupt could come with nothing to move, and
                    // come again at once.
                    EXPECT_GT(threshold, reserve);
                    // A threshold above the size couldn't be reached, and the transfer would stand
                    // still.
                    EXPECT_LE(threshold, size);
                }
}

} // namespace
} // namespace dmaio_test
