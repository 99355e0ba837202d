/*
 * Follows three buffers from the host to a firmware pool and back. The host lends them through the
 * lender, test commands make the firmware take, fill and release them, and the lender reports the
 * returns to a callback that prints them. Success needs each command obeyed and no buffer left
 * with the firmware.
 */
#include "camera/demo/subjects.h"
#include "camera/test_controller/lending_commands.h"
#include "chip/host/pellum/buffer_lender.h"

#include <cstdio>

namespace camera::demo {

namespace {

using Action = LendingCommand::Action;
constexpr std::uint32_t pool = 5, size = 4096;

void tell(const chip::BufferLender::Return& back) {
    // Only a return under a pin has this heading and the byte counts below; a buffer that comes
    // back alone is named by its tag and pool.
    if (back.pin) std::printf("firmware: all of pin %u are done:\n", *back.pin);
    for (const chip::BufferLender::Buffer& it : back.buffers) {
        std::printf("firmware: %#llx of pool %u is yours again",
                    static_cast<unsigned long long>(it.tag), it.pool);
        // The mask keeps just the bits of the length word that count bytes. Without a pin the
        // format has no place for this argument, and printf ignores it.
        std::printf(back.pin ? ", with %u bytes in it\n" : "\n", it.length[0] & it.payload);
    }
}

struct Firmware {
    /// Its place.
    std::uint32_t take(std::uint32_t bytes) {
        const LendingCommand it = order({.action = Action::take, .pool = pool, .count = bytes});
        std::printf("firmware: I take %#llx and write %u bytes\n",
                    static_cast<unsigned long long>(it.tag), bytes);
        return it.value;
    }
    void release(std::uint32_t place) {
        std::printf("firmware: I release one\n");
        order({.action = Action::release, .value = place});
    }
    // A missing or refused answer clears `obeys`, and nothing sets it again. The caller then gets
    // its own command back, so the later steps still run, and the end of lend judges them all
    // together.
    LendingCommand order(const LendingCommand& command) {
        const auto answer = io.ask(command);
        obeys = obeys && answer && answer->value != command.refused;
        return answer.value_or(command);
    }

    chip::CommandSender& io;
    bool obeys = true;
};

} // namespace

bool lend(chip::PellumHost& host, chip::CommandSender& io) {
    std::printf("\nThe host lends buffers and gets every one back.\n");
    Firmware firmware{io};
    chip::BufferLender lender(host, tell);
    // One block serves all three buffers, at offsets 0, 4096 and 8192.
    const chip::SharedMemory memory = host.coprocessor().lend(3 * size);
    const auto first = static_cast<std::uint32_t>(memory.address);
    // The pool gets its number and buffer size before the first buffer is lent to it.
    firmware.order({.action = Action::configure, .pool = pool, .value = size, .count = 4});

    std::printf("host:     for pool %u: 0x1234 at %#x\n", pool, first);
    if (!lender.lend(pool, first, 0x1234) || !lender.settle()) return false;
    firmware.release(firmware.take(100));

    std::printf("host:     for pool %u: 0xa and 0xb, in one message\n", pool);
    const chip::BufferLender::Buffer pair[] = {{{first + size}, {}, 1, pool, 0xa},
                                               {{first + 2 * size}, {}, 1, pool, 0xb}};
    if (!lender.lend(pair) || !lender.settle()) return false;
    const std::uint32_t a = firmware.take(size), b = firmware.take(64);
    std::printf("firmware: these two belong together, under pin 7\n");
    // Both places must be known before they can be tied to one pin, so the two takes come first
    // and the releases last.
    firmware.order({.action = Action::show, .value = 7, .count = 2, .place = {a, b}});
    firmware.release(a);
    firmware.release(b);

    // The count is asked for while the memory is still lent, and has to be 0 for success.
    const std::uint32_t left = firmware.order({.action = Action::in_flight, .pool = pool}).value;
    std::printf("firmware: I have %u of your buffers\n", left);
    host.coprocessor().take_back(memory);
    return firmware.obeys && left == 0;
}

} // namespace camera::demo
