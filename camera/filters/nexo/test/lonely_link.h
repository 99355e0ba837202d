/*
 * Lends the memory for both rings and takes the doorbell's place on the bus, then prepares the
 * rings as the neighbour would and binds the client to them. What the client sends stays unread,
 * so answers have to be passed directly to its bus callback. For tests that need networks, it
 * feeds the client a description and a load answer per slot, then makes one call to get at the
 * program's block and writes a plausible description there.
 */
#pragma once
// A client whose link is bound to a neighbour who never reads. For the body of a camera::test::Rig.

#include "camera/filters/nexo/CNexoClient.h"
#include "camera/filters/nexo/link.h"
#include "camera/neighbour/places.h"
#include "camera/test/rig.h"
#include "pellum/mediabus/CIOPRingBuffer.h"

#include <gtest/gtest.h>

#include <cstring>

namespace camera::test {

/// Before the firmware starts.
class LonelyLink final : chip::Device {
  public:
    explicit LonelyLink(chip::Machine& machine) : memory_(machine.lend(2 * length)) {
        machine.attach(neighbour::neural_doorbell.window(), 0x1000, *this);
    }
    // The read ring lies at the start of the lent memory and the write ring directly behind it,
    // 0x8000 bytes further on.
    sCIspRingPair rings() const {
        const auto first = static_cast<std::uint32_t>(memory_.address);
        return {first, length, first + length, length, neighbour::neural_doorbell.set(), 1};
    }
    /// As before the neighbour has prepared them.
    void clear_rings() { std::memset(memory_.data, 0, 2 * length); }
    int bind() {
        // Each ring object is gone at the end of its statement. What counts is the header it
        // leaves in the memory, without which bind_neural_link() answers -1.
        for (std::byte* const ring : {memory_.data, memory_.data + length})
            CIOPRingBuffer("Neighbour", nullptr, ring, length, false, CIOPRingBuffer::noInterrupt,
                           0, rings().notifierAddress, 1, true, nullptr);
        return bind_neural_link(rings());
    }

    /// To one that has these networks, with buffers of this size. Their calls end at once.
    void bind_with_networks(CNexoClient& client, std::initializer_list<std::uint32_t> slots,
                            std::uint32_t (*size_of)(std::uint32_t slot)) {
        ASSERT_EQ(bind(), 0);
        // Has to be set before the calls below: nobody would answer them, and block is read right
        // after CallProcedure() returns.
        client.PropertyWrite(CNexoClient::bypassProperty, 1);
        constexpr std::uint32_t user = 1;
        sNexoProgramBlock* block = nullptr;
        client.RegIpcSapCallBack(
            user, 0,
            [](void* record, std::size_t, void* to) {
                *static_cast<void**>(to) =
                    static_cast<sNexoIpcProgramCallParam*>(record)->bufAddr[0];
            },
            &block, nullptr);
        for (const std::uint32_t slot : slots) {
            // The client must know a program's description before it is told that the program is
            // loaded. The sleep lets its task handle one answer before the next arrives.
            for (const auto cmd : {neural::link::described, neural::link::loaded}) {
                sCDMediaBusManagerRecvBufMsg message = {};
                sNexoIpcProgDescSubPacket packet{.hdr = {0, cmd, user, sizeof(packet)},
                                                 .builtinProgramId = slot};
                CNexoClient::SAPServiceCallBackFunc(&message, sizeof(message), &packet,
                                                    sizeof(packet), &client);
                pellum::port::sleep(2);
            }
            // No address is given for the one buffer. The client puts the program's block there,
            // and the callback above picks it up.
            sNexoIpcProgramCallParam call{.bufNbr = 1};
            ASSERT_EQ(client.CallProcedure(user, 0, slot, &call), 0);
            ASSERT_NE(block, nullptr);
            std::memset(static_cast<void*>(block), 0, sizeof(*block));
            sNexoProgramDescription& it = block->description;
            using neural::input_buffer, neural::output_buffer, neural::scratch_buffer;
            it.version = neural::link::slots[slot].version;
            // One more than the table's count, for the scratch buffer in front. With 3 in the
            // table there are 4: scratch at 0, inputs at 1 and 2, the output at 3.
            it.numIoBuffers = neural::link::slots[slot].buffers + 1;
            for (std::uint32_t i = 0; i < it.numIoBuffers; ++i)
                it.iobufs[i] = sCQelBufferDescriptor::of(i,
                                                         i == 0                     ? scratch_buffer
                                                         : i + 1 == it.numIoBuffers ? output_buffer
                                                                                    : input_buffer,
                                                         0, size_of(slot));
        }
    }

  private:
    static constexpr std::uint32_t length = 0x8000;
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    // Swallows the doorbell, so nothing ever reacts to what the client has written.
    void write(std::uint64_t, unsigned, std::uint64_t) override {}

    const chip::SharedMemory memory_;
};

} // namespace camera::test
