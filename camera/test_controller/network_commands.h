#pragma once
// What the host can have the users of the neural accelerator's client do. The answer has the
// command's shape.

#include "camera/test_controller/test_commands.h"
#include "camera/wire/system_commands.h"
#include "neural/server/wire.h"

namespace camera {

struct NetworkCommand {
    enum Verb : std::uint32_t {
        bind,     ///< to the rings
        unbind,   ///< endpoint `value`
        add_user, ///< the last user has no down callback
        open,     ///< describes and loads the packet's network
        get_buffer,
        call,     ///< `value` times, `window` at a time, and waits; 0: once, without waiting
        bypass,   ///< on or off
        listen,   ///< what arrives is only noted, until the next binding: the client never sees it
        send,     ///< the packet's first `value` bytes and the buffers, as they are
        describe, ///< the client prints itself
        report,   ///< only the answer
    };
    static constexpr std::uint32_t users = 3; ///< numbered from 0, which is also their userId

    struct Buffer {
        std::uint32_t address = 0, size = 0, index = 0;
    };
    struct Arrival {
        std::uint32_t user; ///< whose callback has heard of it
        std::uint32_t buffers;
        sNexoIpcProgCallSubPacket packet;
    };

    TestOpcode opcode = TestOpcode::networks;
    Verb verb = report;
    std::uint32_t value = 0, window = 1;
    sCIspRingPair rings = {};
    sNexoIpcProgCallSubPacket packet = {}; ///< names the user and the network
    std::byte behind_packet[8] = {};
    std::uint32_t buffer_count = 0;
    Buffer buffers[maxNexoIpcBufMsg] = {}; ///< get_buffer takes the first's size, and fills it in

    // The answer.
    std::int32_t result = 0;
    struct Network {
        std::uint32_t version, buffer_count;
        sCQelBufferDescriptor buffers[4];
        std::int32_t program, process;
    } network = {};
    std::uint32_t downs = 0; ///< down callbacks so far
    std::uint32_t arrival_count = 0;
    Arrival arrivals[24] = {}; ///< the oldest that no answer has told of yet
};

} // namespace camera
