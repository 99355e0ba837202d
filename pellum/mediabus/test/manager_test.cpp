/*
 * Plays both sides of a link against a manager: the peer at the far ends of two rings, and the
 * local user who calls the manager's functions. Tests build a Link, put raw bytes into the inward
 * ring, raise the interrupt and compare what appears in the outward ring, the receive callback,
 * the log and the count of mapped blocks. Many of them use up tickets, buffer references or table
 * places and then show that failures gave them back. hear() takes the oldest message, so a test
 * must drain what it doesn't check before it asks for an answer.
 */
#include "pellum/mediabus/CDMediaBusManager.h"

#include "pellum/mediabus/test/surroundings.h"
#include "pellum/port/port.h"

#include <gmock/gmock.h>
#include <random>

using namespace pellum::test;
using testing::HasSubstr;

namespace {

// --- messages, byte by byte ---

enum : std::uint32_t { ping, remap, unmap, buffers };
// Byte offsets within a message. The three arrays have eight places: handles take 52 + 8 * 4 = 84,
// offsets 84 + 8 * 8 = 148, lengths 148 + 8 * 8 = 212, where the sub-packet begins.
constexpr std::size_t cmd_at = 4, len_at = 8, seq_at = 12, ack_rc_at = 24, ack_at = 26,
                      signature_at = 32, ticket_at = 36, body_at = 44, count_at = 48,
                      handles_at = 52, offsets_at = 84, lengths_at = 148, sub_packet_at = 212;
// The access point that Link registers; messages for another number find no callback.
constexpr std::uint32_t sap = 3;
// How many tickets the manager has. They run from 0 to 79, and one is taken until its
// acknowledgement comes.
constexpr std::size_t depth = 80;

// The length field gets the size given here and doesn't follow later changes to the vector, which
// is how tests make messages that misstate their length.
Bytes command(std::uint32_t cmd, std::size_t size, std::uint16_t ticket = 7) {
    Bytes message(size);
    put(message, cmd_at, cmd);
    put(message, len_at, static_cast<std::uint32_t>(size));
    put<std::uint16_t>(message, ticket_at, ticket);
    return message;
}
// Lending and taking back share one layout of 56 bytes: the handle at 44 and a 64-bit size at 48.
// The 100 isn't what limits buffers: a test gets one delivered at offset 0x3f00.
Bytes about_block(std::uint32_t cmd, std::uint32_t handle) {
    Bytes message = command(cmd, 56);
    put(message, body_at, handle);
    put<std::uint64_t>(message, 48, 100);
    return message;
}
struct Buffer {
    std::uint32_t handle;
    std::uint64_t offset = 0, length = 16;
};
// Takes at most eight buffers. A ninth handle would land at 52 + 32 = 84, on top of the first
// offset.
Bytes with_buffers(const std::vector<Buffer>& all, const Bytes& sub_packet = {}) {
    Bytes message = command(buffers, sub_packet_at);
    put(message, body_at, sap);
    put(message, count_at, static_cast<std::uint32_t>(all.size()));
    for (std::size_t i = 0; i < all.size(); ++i) {
        put(message, handles_at + 4 * i, all[i].handle);
        put<std::uint64_t>(message, offsets_at + 8 * i, all[i].offset);
        put<std::uint64_t>(message, lengths_at + 8 * i, all[i].length);
    }
    // Appended after the length field was set, so that field still says 212 when there is a
    // sub-packet. Comparisons with real output therefore start at body_at.
    message.insert(message.end(), sub_packet.begin(), sub_packet.end());
    return message;
}
// Must be applied after with(message, ack_rc_at, ...): that one writes four bytes at 24 and so
// clears the flag at 26 again.
Bytes acknowledged(Bytes message) {
    put<std::uint16_t>(message, ack_at, 1);
    return message;
}
// Works on a copy, so a test can derive several damaged messages from one original.
Bytes with(Bytes message, std::size_t offset, std::uint32_t value) {
    put(message, offset, value);
    return message;
}

/// A manager with one endpoint bound, and the other ends of its rings. The manager's task is more
/// urgent than the test: it has done everything when a call comes back.
struct Link {
    // Tests that take a blocked or foreign endpoint use another number: 0 is never bound here, and
    // 4 is past the table.
    static constexpr unsigned endpoint = 2, irq = 6;
    struct Block {
        unsigned index, handle;
        void* address;
    };

    // The order counts: the manager runs before the endpoint is bound, and the callback is
    // registered on that endpoint last. Only the outward ring varies in size, so that a test can
    // fill it while the peer still has room to speak.
    explicit Link(std::size_t ring_size = 0x8000) : inward(0x8000), outward(ring_size) {
        manager.Start();
        bind();
        manager.RegSAP(endpoint, sap, receive, this);
    }

    // Also used to bind a second time, which works only once the endpoint is idle again. The
    // manager reads from inward and writes to outward, the reverse of the peer's two ring objects.
    int bind(std::uintptr_t doorbell = reinterpret_cast<std::uintptr_t>(&far_register())) {
        return manager.IpcEndpointSet(
            endpoint, reinterpret_cast<std::uintptr_t>(inward.data()),
            static_cast<unsigned>(inward.size()), reinterpret_cast<std::uintptr_t>(outward.data()),
            static_cast<unsigned>(outward.size()), doorbell, 0x100, irq, 0, 0);
    }
    // Runs in the manager's task. It returns nothing to the peer, so the buffers stay referenced
    // until the test calls give_back().
    static int receive(sCDMediaBusManagerRecvBufMsg* msg, unsigned msgSize, void* subPacket,
                       unsigned subPacketSize, void* context) {
        auto& link = *static_cast<Link*>(context);
        EXPECT_EQ(msgSize, 188u);
        EXPECT_EQ(subPacket == nullptr, subPacketSize == 0);
        // Writing over the whole buffer makes a wrong address or size show itself as a crash. A
        // refused buffer comes with a null address, so its size must be zero to be passed over
        // here.
        for (unsigned i = 0; i < msg->bufNbr; ++i)
            if (msg->bufSize[i] != 0) std::memset(msg->bufAddr[i], 1, msg->bufSize[i]);
        // A copy, because tests hand its address, size and index arrays back long after the
        // callback has ended.
        link.received.push_back(*msg);
        auto* const bytes = static_cast<std::byte*>(subPacket);
        // Without a sub-packet this adds 0 to a null pointer, which C++ allows, and leaves the
        // vector empty.
        link.sub_packet.assign(bytes, bytes + subPacketSize);
        return 0;
    }

    // --- as the peer ---
    void tell(const Bytes& message) {
        // The writer was built with no doorbell address, so the interrupt has to be raised by
        // hand. Tests that write without raising use this to let several messages pile up.
        EXPECT_EQ(writer.WriteMessage(message.data(), message.size(), 0, 0), 0);
        interrupts.Raise(irq);
    }
    /// Empty: nothing.
    Bytes hear() {
        // Twice the largest message of 1024 bytes. A negative result from TakeMessage becomes
        // length 0, so an error and an empty ring look the same to the caller.
        Bytes message(2048);
        message.resize(static_cast<std::size_t>(std::max(reader.TakeMessage(message), 0l)));
        return message;
    }
    // Returns the oldest waiting message, which is the answer only if the outward ring was empty
    // before. Hence the bare hear() calls after lend() in the tests.
    Bytes ask(const Bytes& message) {
        tell(message);
        return hear();
    }
    /// Lends a block and sends buffers in it.
    sCDMediaBusManagerRecvBufMsg hand_over(std::uint32_t handle, std::size_t count = 1) {
        // Both acknowledgements are read and dropped, which leaves the outward ring empty for the
        // caller.
        ask(about_block(remap, handle));
        // The buffers are identical, so a count of 2 means two references to the same bytes, to be
        // returned one by one.
        ask(with_buffers(std::vector<Buffer>(count, {handle, 64})));
        return received.back();
    }

    // --- as a local user ---
    Block lend(std::size_t size = 1000) {
        // Not initialised: the manager must fill it even on failure, as tests read a null address
        // after a refused loan.
        Block block;
        manager.IpcSharedMemoryMalloc(endpoint, size, block.index, block.handle, block.address);
        return block;
    }
    // A message with a sub-packet and no buffers. It takes a ticket that is free again only when
    // the peer acknowledges, so repeated sends end after 80 unless the ring fills first.
    int send(const Bytes& packet) {
        return manager.SendBufMsg(endpoint, sap, packet.data(),
                                  static_cast<unsigned>(packet.size()), 0, nullptr, nullptr,
                                  nullptr);
    }
    int send(void* address, std::uint64_t size, unsigned index) {
        return manager.SendBufMsg(endpoint, sap, nullptr, 0, 1, &address, &size, &index);
    }
    // Passes the arrays as they were received; the index tells the manager that this is a return.
    // With the default count, a message of two buffers takes two calls.
    int give_back(const sCDMediaBusManagerRecvBufMsg& it, unsigned count = 1) {
        return manager.SendBufMsg(endpoint, sap, nullptr, 0, count, it.bufAddr, it.bufSize,
                                  it.bufIndex);
    }
    void fill_ring() {
        // A ring of 0x1000 bytes has 61 lines of data. A send of 213 bytes and its 16-byte header
        // takes four of them, so the ring is full long before the 80 tickets are gone.
        while (send(pattern(1)) == 0) {
        }
        // A ping takes two lines and may still fit where a send no longer does. After this loop
        // neither kind finds room.
        while (manager.PropertyWrite(1, 1) == 0) {
        }
    }
    // Read as a number by the tests: 0 idle, 1 running, 2 still closing while buffers are out.
    unsigned state() {
        eCDMediaBusManagerEndPointCBState it;
        manager.GetEndPointState(endpoint, it);
        return it;
    }
    // Older messages must go first, or ask() would return one of them instead of the answer to the
    // ping.
    bool is_alive() {
        while (!hear().empty()) {
        }
        return ask(command(ping, 76)).size() == 76;
    }

    // Members are built in this order and destroyed in reverse: the manager goes first, while the
    // rings' memory and the interrupts it uses still exist.
    Interrupts interrupts;
    Bytes inward, outward;
    // The peer's ends: this one writes what the manager reads, the next one reads what the manager
    // writes.
    CIOPRingBuffer writer{"W", nullptr, inward.data(), inward.size(), false, -1, 0,
                          0,   0,       true,          nullptr};
    CIOPRingBuffer reader{"R", nullptr, outward.data(), outward.size(), true, -1, 0,
                          0,   0,       true,           nullptr};
    // The last argument is its clock. A constant time makes the log text predictable: a test looks
    // for "Send 4711".
    CDMediaBusManager manager{"BUS",
                              nullptr,
                              priority(Urgency::high),
                              depth,
                              !pellum::profile.strict,
                              true,
                              []() -> std::uint64_t { return 4711; }};
    std::vector<sCDMediaBusManagerRecvBufMsg> received;
    // Holds the latest sub-packet only, whereas received grows with each call.
    Bytes sub_packet;
};

// Relies on a zero byte after the text within the message. at() throws for a message that ends
// before the body, such as the empty one from hear().
std::string text_of(const Bytes& message) {
    return reinterpret_cast<const char*>(&message.at(body_at));
}

TEST(Manager, PingsAndAnswersPings) {
    run([] {
        Link link;
        // 240 pings with 80 tickets: from the 81st on this passes only if earlier acknowledgements
        // have freed theirs. Sequence numbers start at 1.
        for (std::uint32_t seq = 1; seq <= 3 * depth; ++seq) {
            ASSERT_EQ(link.manager.PropertyWrite(1, 1), 0);
            const Bytes it = link.hear();
            ASSERT_EQ(std::tuple(it.size(), get(it, cmd_at), get(it, len_at), get(it, seq_at),
                                 get(it, signature_at), text_of(it)),
                      std::tuple(76u, ping, 76u, seq, 0x5a5af0f0u, "hello DMBus\n"));
            link.tell(acknowledged(with(it, ack_rc_at, seq % 2))); // any result frees the ticket
        }
        // The value given to bind() must have been written to the peer's doorbell.
        EXPECT_EQ(far_register(), 0x100u);

        // The answer repeats the asker's ticket, here 41, so that the peer can match it.
        const Bytes answer = link.ask(command(ping, 76, 41));
        EXPECT_EQ(text_of(answer), "hello DMBus ACK\n");
        EXPECT_EQ(get<std::uint16_t>(answer, ack_at), 1);
        EXPECT_EQ(get<std::uint16_t>(answer, ticket_at), 41);
        // This ticket asks for no acknowledgement. The manager puts it into its own messages about
        // blocks.
        EXPECT_TRUE(link.ask(command(ping, 76, 0xfffe)).empty());
        link.manager.Info();
        // 240 acknowledgements, and two commands, the pings with tickets 41 and 0xfffe. The
        // acknowledgements don't count as commands.
        EXPECT_THAT(log(), HasSubstr("acked = 240\n  total command processed = 2\n"));

        link.manager.IpcEndpointUnset(Link::endpoint);
        EXPECT_EQ(link.manager.PropertyWrite(1, 1), -1);
        EXPECT_THAT(log(), HasSubstr("No Endpoint is running to send the Ping Message\n"));
    });
}

TEST(Manager, LendsMemoryAndSendsTheLargestMessage) {
    run([] {
        Link link;
        link.manager.DbgLevelSet(50);
        // Takes place 0, so the block under test gets index 1 and the second handle, and a zero
        // can't pass for the right value.
        link.lend();
        link.hear();
        const Link::Block block = link.lend(1000);
        Bytes it = link.hear();
        EXPECT_EQ(
            std::tuple(it.size(), get(it, cmd_at), get(it, body_at), get<std::uint64_t>(it, 48)),
            std::tuple(56u, remap, host::first_handle + 1, 1000u));

        void* addresses[8];
        std::uint64_t sizes[8];
        unsigned indexes[8];
        std::vector<Buffer> expected;
        // Buffers overlap but all end exactly at the block's end: the last one starts at 700 and
        // has 300 bytes, 1000 together.
        for (unsigned i = 0; i < 8; ++i) {
            addresses[i] = static_cast<std::byte*>(block.address) + 100 * i;
            sizes[i] = 1000 - 100 * i;
            indexes[i] = block.index;
            expected.push_back({block.handle, 100 * i, sizes[i]});
        }
        // The largest sub-packet: 212 + 812 = 1024.
        const Bytes packet = pattern(812);
        EXPECT_EQ(link.manager.SendBufMsg(Link::endpoint, sap, packet.data(), 812, 8, addresses,
                                          sizes, indexes),
                  0);
        it = link.hear();
        const Bytes whole = with_buffers(expected, packet);
        EXPECT_EQ(get(it, len_at), 1024u);
        EXPECT_EQ(Bytes(it.begin() + body_at, it.end()),
                  Bytes(whole.begin() + body_at, whole.end()));
        EXPECT_THAT(log(), HasSubstr("[ipc] Send 4711"));

        // The high byte 0xff says that the block belongs to the side that receives the message.
        // Without it the handle would be sought among the blocks the peer has lent.
        link.ask(with_buffers({{0xff000000 | block.handle, 10, 20}}));
        const sCDMediaBusManagerRecvBufMsg back = link.received.at(0);
        EXPECT_TRUE(back.bufAddr[0] == static_cast<std::byte*>(block.address) + 10);
        EXPECT_EQ(back.bufIndex[0], 1u);

        // The peer is told and the mapping goes at once; the one block left is the first loan.
        EXPECT_EQ(link.manager.IpcSharedMemoryFree(Link::endpoint, block.address, block.index), 0);
        it = link.hear();
        EXPECT_EQ(std::tuple(get(it, cmd_at), get(it, body_at), host::blocks),
                  std::tuple(unmap, block.handle, 1));
        link.manager.UnbindingSet(true);
        EXPECT_EQ(link.lend().address, nullptr);
    });
}

TEST(Manager, DeliversBuffersAndSendsThemBack) {
    run([] {
        Link link;
        // Fills place 0 of the table, so handle 5 stands at place 1 and index and handle differ.
        link.ask(about_block(remap, 4));
        EXPECT_EQ(link.ask(about_block(remap, 5)), acknowledged(about_block(remap, 5)));
        // Its own idea of its length doesn't count.
        const Bytes message =
            with(with_buffers({{5, 0, 10}, {5, 0x3f00, 0x100}}, pattern(30)), len_at, 0xffff);
        // A message about a block is echoed whole, but the acknowledgement of buffers carries none
        // of them: 212 bytes with an empty body.
        EXPECT_EQ(link.ask(message), acknowledged(command(buffers, 212)));
        EXPECT_EQ(link.sub_packet, pattern(30));
        const sCDMediaBusManagerRecvBufMsg it = link.received.at(0);
        EXPECT_EQ(std::tuple(it.endpoint, it.sapId, it.bufNbr, it.bufIndex[1]),
                  std::tuple(Link::endpoint, sap, 2u, 0xff000001u));

        EXPECT_EQ(link.give_back(it, 2), 0);
        const Bytes back = link.hear();
        // The index 0xff000001 that the user got has become the peer's own handle again, marked as
        // the peer's block: 0xff000005. Offset and length come back unchanged.
        EXPECT_EQ(std::tuple(get(back, handles_at + 4), get<std::uint64_t>(back, offsets_at + 8),
                             get<std::uint64_t>(back, lengths_at + 8)),
                  std::tuple(0xff000005u, 0x3f00u, 0x100u));
        EXPECT_EQ(link.ask(about_block(unmap, 5)), acknowledged(about_block(unmap, 5)));
        EXPECT_EQ(host::blocks, 1);
    });
}

TEST(Manager, KeepsABlockThatIsTakenBackUntilItsLastBufferIsReturned) {
    run([] {
        Link link;
        for (std::uint32_t handle = 1; handle <= 40; ++handle) { // more than the table has places
            const auto held = link.hand_over(handle, 2);
            // Acknowledged right away although two buffers are still in use; the unmapping waits.
            EXPECT_EQ(link.ask(about_block(unmap, handle)).size(), 56u);
            EXPECT_EQ(link.give_back(held), 0);
            // Writes through the second reference after the first was returned, which works only
            // while the block is still mapped.
            std::memset(held.bufAddr[1], 2, held.bufSize[1]);
            EXPECT_EQ(link.give_back(held), 0);
            EXPECT_EQ(host::blocks, 0);
            // The peer has already taken the block back, so returning its buffers succeeds but
            // sends nothing.
            EXPECT_TRUE(link.hear().empty());
        }
        EXPECT_THAT(log(), HasSubstr("Master asking to release the remap while it is still"));
    });
}

TEST(Manager, ClosesWhenTheLastBufferIsReturned) {
    run([] {
        Link link;
        const auto held = link.hand_over(1, 2);
        link.ask(with_buffers({{1, 64, 0}})); // an empty one can't be returned
        // This block and the loan below have no buffers out, so closing releases both at once and
        // the count below is 1.
        link.ask(about_block(remap, 2));
        link.lend();
        link.hear();
        EXPECT_EQ(link.manager.IpcEndpointUnset(Link::endpoint), 0);
        bool is_idle = false;
        // Less urgent than the manager, so the waiter gets to run during the sleep below and
        // is_idle can change there.
        spawn(Urgency::normal, [&] {
            link.manager.WaitUntilEndPointState(Link::endpoint,
                                                ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE);
            is_idle = true;
        });
        // The first return leaves one reference, so the second round must find the same state:
        // closing, one block, nobody woken.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(std::tuple(link.state(), host::blocks, is_idle), std::tuple(2u, 1, false));
            EXPECT_EQ(link.give_back(held), 0);
            pellum::port::sleep(milliseconds(3));
        }
        EXPECT_EQ(std::tuple(link.state(), host::blocks, is_idle), std::tuple(0u, 0, true));
        EXPECT_TRUE(link.hear().empty());

        EXPECT_EQ(link.bind(), 0);
        // The 80 sends go without an acknowledgement between them, so a ticket lost while closing
        // would fail the last one. At four lines each they fit the large ring.
        for (std::size_t i = 0; i < depth; ++i)
            ASSERT_EQ(link.send(pattern(1)), 0) << "every ticket is back";
        link.tell(with_buffers({}));
        // Three: the one from hand_over(), the one with the empty buffer, and this one, without
        // registering again.
        EXPECT_EQ(link.received.size(), 3u) << "the access point is still there";
    });
}

TEST(Manager, ReportsWhatAFullRingDropsAndLosesNothing) {
    run([] {
        Link link(0x1000);
        const auto held = link.hand_over(1);
        link.fill_ring();
        // 200 attempts exceed the 80 tickets. If a failed write kept its ticket, the supply would
        // be gone afterwards; if a failed return dropped its reference, the one below would be
        // refused.
        for (int i = 0; i < 200; ++i)
            ASSERT_EQ(i % 2 == 0 ? link.give_back(held) : link.manager.PropertyWrite(1, 1), -1);
        // Makes room and frees the tickets of the messages that did get in.
        for (Bytes it; !(it = link.hear()).empty();)
            link.tell(acknowledged(it));
        // Reading after each send keeps the ring empty, and nothing is acknowledged, so success
        // depends on all 80 tickets alone.
        for (std::size_t i = 0; i < depth; ++i) {
            ASSERT_EQ(i == 0 ? link.give_back(held) : link.send(pattern(1)), 0);
            link.hear();
        }
    });
}

TEST(Manager, SkipsAMessageThatIsTooLong) {
    run([] {
        Link link;
        // 212 + 813 = 1025, one byte over the limit.
        const Bytes too_long = with_buffers({}, pattern(813));
        // No interrupt is raised for this one. The next tell() makes the manager find both
        // messages, and the long one must not block the one behind it.
        link.writer.WriteMessage(too_long.data(), too_long.size(), 0, 0);
        link.tell(with_buffers({}, pattern(812)));
        EXPECT_EQ(link.received.size(), 1u);
        EXPECT_EQ(link.sub_packet, pattern(812));
    });
}

TEST(Manager, FindsWhatHasComeWhileItWasStopped) {
    run([] {
        Link link;
        link.manager.Stop();
        EXPECT_TRUE(link.ask(command(ping, 76)).empty());
        // Starting has to look into the ring by itself: the interrupt for this ping came while no
        // task was there.
        link.manager.Start();
        EXPECT_EQ(link.hear().size(), 76u);
    });
}

// --- faults ---

struct Fault {
    // Part of the failed condition. For a plain "0" it identifies nothing, so such rows must also
    // set instead.
    const char* text;
    std::function<void(Link&)> commit;
    const char* instead = nullptr; ///< what the images that go on say
};

/// Strict images stop, after the same error line if there is one; the others are still of use.
void expect_faults(const std::vector<Fault>& faults) {
    for (const Fault& fault : faults) {
        const auto body = [&] {
            Link link;
            fault.commit(link);
            // An endpoint that the fault left running must still answer a ping; one that the test
            // closed is excused.
            EXPECT_TRUE(link.state() != 1 || link.is_alive());
        };
        expect_fault(fault.text, body, fault.instead);
        // Compares the text, not the pointer. The log line is then what tells these faults apart.
        if (fault.text == std::string("0")) {
            EXPECT_THAT(log(), HasSubstr(fault.instead));
        }
    }
}

TEST(Manager, DoesNotTrustItsPeer) {
    // Captures the message by value, since the returned function runs after the argument is gone.
    const auto undelivered = [](Bytes message) {
        return [=](Link& link) {
            link.tell(message);
            EXPECT_TRUE(link.received.empty());
        };
    };
    // The message still arrives, with a null address for the bad buffer. The good one from
    // hand_over() is message 0, the bad one message 1.
    const auto left_empty = [](Buffer buffer, bool taken_back = false) {
        return [=](Link& link) {
            const auto held = link.hand_over(1);
            if (taken_back) link.ask(about_block(unmap, 1));
            link.ask(with_buffers({buffer}));
            EXPECT_TRUE(link.received.at(1).bufAddr[0] == nullptr);
            link.give_back(held);
        };
    };
    // The blocks fill the table beforehand: with 32 there is no place for another, with two the
    // handle sought is not among them. The result goes in before the flag.
    const auto answered = [](Bytes message, std::uint16_t result, std::uint32_t blocks = 0) {
        return [=](Link& link) {
            for (std::uint32_t handle = 100; handle < 100 + blocks; ++handle)
                link.ask(about_block(remap, handle));
            EXPECT_EQ(link.ask(message), acknowledged(with(message, ack_rc_at, result)));
        };
    };
    const char* const no_buffer = "ERROR: couldn't find shared buffer item\n";
    // Sizes are one byte short of 44, 76, 56 and 212. Offset block_size - 15 with length 16 ends
    // one byte too far. Offset 2^64 - 8 plus 16 wraps to 8, as does offset 16 plus that length, so
    // a plain sum would look in range.
    expect_faults({
        {"EndPointCmdHdr)", undelivered(Bytes(43))},
        {"EndPointPingCmd)", undelivered(command(ping, 75))},
        {"EndPointRemapCmd)", undelivered(command(unmap, 55))},
        {"EndPointSendBufMsgCmd)", undelivered(command(buffers, 211))},
        {"0", undelivered(command(4, 76)), "Got an unknown EndPoint command 4\n"},
        {"ticket < cmdDepth", undelivered(acknowledged(command(ping, 76, depth)))},
        {"0 == rc", undelivered(acknowledged(command(ping, 76)))},
        {"bufNbr <= maxNexoIpcBufMsg", undelivered(with(with_buffers({}), count_at, 9))},
        {"0", undelivered(with(with_buffers({}), body_at, 4)), "couldn't find SAP callback"},
        {"0", left_empty({2}), no_buffer},
        {"0", left_empty({1, host::block_size - 15}), no_buffer},
        {"0", left_empty({1, ~0ull - 7}), no_buffer},
        {"0", left_empty({1, 16, ~0ull - 7}), no_buffer},
        {"pItem->refCount", left_empty({1}, true)},
        {"0", answered(about_block(remap, 1), 1, 32), "ERROR: Remap out of space : handle 0x1 "},
        {"NULL != pItem->pBase", answered(about_block(remap, host::unknown_handle), 1)},
        {"0", answered(about_block(unmap, 1), 3, 2), "ERROR: UnRemap out of space : handle 0x1 "},
    });
}

TEST(Manager, RefusesWhatCannotBe) {
    constexpr unsigned endpoint = Link::endpoint;
    // Adds to an integer because a pointer before the block would be undefined in C++. Rows try
    // one byte before the block, an end at 1001, and 1 + (2^64 - 1), which wraps to 0.
    const auto in_block = [](std::ptrdiff_t offset, std::uint64_t size, unsigned index) {
        return [=](Link& link) {
            const auto base = reinterpret_cast<std::intptr_t>(link.lend(1000).address);
            EXPECT_EQ(link.send(reinterpret_cast<void*>(base + offset), size, index), -1);
        };
    };
    expect_faults({
        {"pCmd->endPointId < maxEndpoint",
         [](Link& link) {
             eCDMediaBusManagerEndPointCBState state;
             EXPECT_EQ(link.manager.GetEndPointState(4, state), -1);
             // The output is set even on failure. The plus turns the enumeration into a number.
             EXPECT_EQ(+state, 0xffffu);
         }},
        {"STATE_IDLE == endPointCb", [](Link& link) { EXPECT_EQ(link.bind(), -1); }},
        {"STATE_RUNNING == endPointCb",
         [](Link& link) { EXPECT_EQ(link.manager.IpcEndpointUnset(0), -1); }},
        {"(0 != pCmd->readRingBufferAddr)",
         [](Link& link) {
             EXPECT_EQ(link.manager.IpcEndpointSet(0, 0, 0, 0, 0, 0, 0, 0, 0, 0), -1);
         }},
        {"&0xF0000000) == 0xF0000000",
         [](Link& link) {
             // Binding is refused unless the endpoint is idle, so it must be closed before the
             // address itself is checked.
             link.manager.IpcEndpointUnset(endpoint);
             link.bind(reinterpret_cast<std::uintptr_t>(&far_register()) & ~0xf0000000ul);
         },
         ""},
        {"STATE_IDLE != endPointCb",
         [](Link& link) {
             link.manager.IpcEndpointUnset(endpoint);
             EXPECT_EQ(link.send(pattern(1)), -1);
         },
         "Recieved a SendBufMsg command during idle state"},
        {"bufMsg->hdr.len <= sizeof(msg)",
         [](Link& link) { EXPECT_EQ(link.send(pattern(813)), -1); }},
        {"bufNbr <= maxNexoIpcBufMsg", [](Link& link) { EXPECT_EQ(link.give_back({}, 9), -1); }},
        {"pBufAddr[i] && pBufSize[i]", in_block(0, 0, 0)},
        {"maxSharedMemInfo", in_block(0, 1, 32)},
        {"pItem->used", in_block(0, 1, 0xff000000)},
        {"pItem->pBase <= addr", in_block(-1, 1, 0)},
        {"addr + size <=", in_block(1, 1000, 0)},
        {"addr + size <=", in_block(1, ~0ull, 0)},
        {"pItem->bufferRefCount",
         [](Link& link) {
             const auto held = link.hand_over(1, 2);
             link.give_back(held);
             // One reference is left for two returns. The call must fail as a whole and use up
             // nothing, or the single return after it would fail too.
             EXPECT_EQ(link.give_back(held, 2), -1);
             EXPECT_EQ(link.give_back(held), 0);
         }},
        {"0",
         [](Link& link) {
             // 32 loans succeed and the 33rd gets a null address.
             for (int i = 0; i <= 32; ++i)
                 EXPECT_EQ(link.lend().address != nullptr, i < 32);
         },
         "Run out of Shared Mem Info !!!\n"},
        {"pItem->pBase == pCmd->sharedMemPtr",
         [](Link& link) { EXPECT_EQ(link.manager.IpcSharedMemoryFree(endpoint, nullptr, 0), -1); },
         "Couldn't find ShareMemInfoItem to free !!!\n"},
        {"0",
         [](Link& link) {
             // One place is already taken by Link. Fifteen more calls succeed, even the one for id
             // 3, which is registered twice then, and the sixteenth is refused.
             for (unsigned id = 1; id <= 16; ++id)
                 EXPECT_EQ(link.manager.RegSAP(endpoint, id, nullptr, nullptr), id < 16 ? 0 : -1);
         },
         "Couldn't find spare SapInfo !!!\n"},
        {"0",
         [](Link& link) {
             EXPECT_EQ(link.manager.UnRegSAP(endpoint, sap), 0);
             EXPECT_EQ(link.manager.UnRegSAP(endpoint, sap), -1);
         },
         "Couldn't find SapId 3 registered !!!\n"},
    });
}

TEST(Manager, NeedsRoomToLendAndToAcknowledge) {
    // Takes a plain function pointer, to which the lambdas convert because they capture nothing.
    // The final check demands that a failed step leaves no block mapped.
    const auto on_full_ring = [](void (*commit)(Link&)) {
        return [=] {
            Link link(0x1000);
            link.fill_ring();
            commit(link);
            EXPECT_EQ(host::blocks, 0);
        };
    };
    const auto answer = [](Link& link) { link.tell(command(ping, 76)); };
    // The callback runs before the acknowledgement is written, so the failure comes too late to
    // withhold the message.
    const auto receive = [](Link& link) {
        link.tell(with_buffers({}));
        EXPECT_EQ(link.received.size(), 1u) << "it may end what somebody waits for";
    };
    expect_fault("0 == rc", on_full_ring(answer), "IPC Endpoint cmd failed 0");
    expect_fault("0 == rc", on_full_ring(receive), "IPC Endpoint cmd failed 3");
    run([&] {
        // Not a fault but a refusal: the block is released again because the peer couldn't be told
        // of it.
        on_full_ring([](Link& link) { EXPECT_FALSE(link.lend().address); })();
        EXPECT_THAT(log(), HasSubstr("remap WriteMessage failed"));
    });
}

TEST(Manager, GoesOnWhenTheHostHasNoMemory) {
    run([] {
        Link link;
        EXPECT_EQ(link.lend(1 << 20).address, nullptr);
        EXPECT_THAT(log(), HasSubstr("Run out of CSharedMemory !!!\n"));
        EXPECT_NE(link.lend().address, nullptr);
    });
}

TEST(Manager, OutlivesAPeerThatHasCrashed) {
    run([] {
        constexpr std::size_t line = 64, head = 3 * line;
        // Pings of 76 and messages of 56 bytes both take two lines with their headers. The extra
        // line stays free, since a write pointer that met the read pointer would mean empty: 167
        // lines of data.
        Link link(head + (2 * depth + 2 * 3 + 1) * line); // for all pings, and three about blocks
        for (std::size_t i = 0; i < depth; ++i)
            ASSERT_EQ(link.manager.PropertyWrite(1, 1), 0);
        // Room remains for three messages, so it is the tickets that have run out.
        EXPECT_EQ(link.manager.PropertyWrite(1, 1), -1);
        EXPECT_EQ(link.send(pattern(1)), -1);
        EXPECT_THAT(log(), HasSubstr("Run out of cmdDepth !!!\n"));

        const auto free = [&](const Link::Block& it) {
            return link.manager.IpcSharedMemoryFree(Link::endpoint, it.address, it.index);
        };
        const Link::Block first = link.lend(), second = link.lend();
        EXPECT_EQ(free(first), 0);
        // Two loans and one release have used the three places. The block whose release can't be
        // announced stays mapped.
        EXPECT_EQ(free(second), -1);
        EXPECT_EQ(host::blocks, 1);
        for (std::size_t i = 0; i < depth; ++i)
            link.hear();
        EXPECT_EQ(get<std::uint16_t>(link.hear(), ticket_at), 0xfffe);
        // Nothing was acknowledged, yet closing doesn't wait for tickets: the endpoint is idle at
        // once and the remaining block is gone.
        EXPECT_EQ(link.manager.IpcEndpointUnset(Link::endpoint), 0);
        EXPECT_EQ(std::pair(link.state(), host::blocks), std::pair(0u, 0));
    });
}

/// A strict profile ends at the first fault, so its manager meets nobody.
struct PeersOfAManager : testing::TestWithParam<unsigned> {};
// With a strict profile the list of seeds is empty, which GoogleTest would otherwise report as a
// failure.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(PeersOfAManager);
INSTANTIATE_TEST_SUITE_P(Seeds, PeersOfAManager,
                         testing::ValuesIn(pellum::profile.strict ? std::vector<unsigned>{}
                                                                  : std::vector<unsigned>{7}));

TEST_P(PeersOfAManager, ReachNothingButItsOwnWhateverTheySend) {
    run([] {
        Link link;
        link.manager.DbgRecursiveSet(0);
        link.lend();
        std::mt19937 random(GetParam());
        // Only three handles, so that loans, returns and buffers often meet the same block.
        const auto handle = [&] { return static_cast<std::uint32_t>(1 + random() % 3); };
        for (int step = 0; step < 20'000; ++step) {
            const Bytes kinds[] = {about_block(remap, handle()), about_block(unmap, handle()),
                                   with_buffers({{handle(), 0x3ff0}, {host::first_handle, 984}})};
            Bytes message = kinds[random() % 3];
            // One changed byte leaves the rest valid, so many messages get past the first checks.
            // Roughly every eighth is also cut or stretched, up to 1100 bytes, past the limit of
            // 1024.
            message[random() % message.size()] = static_cast<std::byte>(random());
            if (random() % 8 == 0) message.resize(1 + random() % 1100);
            link.ask(message);
            // Empties the list before returning the buffers, so none is returned twice. Only
            // blocks lent by the peer have indexes from 0xff000000 up, and a size of 0 would be
            // refused.
            for (const auto& it : std::exchange(link.received, {}))
                for (unsigned i = 0; i < it.bufNbr; ++i)
                    if (it.bufIndex[i] >= 0xff000000)
                        link.send(it.bufAddr[i], std::max(+it.bufSize[i], 1ul), it.bufIndex[i]);
            // Without this the ring would fill and the tickets run out, and later steps would test
            // only refusals.
            for (Bytes it; !(it = link.hear()).empty();)
                link.tell(acknowledged(it));
        }
        EXPECT_TRUE(link.is_alive());
    });
}

} // namespace
