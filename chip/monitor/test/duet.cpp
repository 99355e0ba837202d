// duet IMAGE [trespass]: two coprocessors at once, each with the same image at the same address of
// its own memory. With "trespass" one of them writes to memory that the host has taken back.
#include "arch/wrapper/mailbox_registers.h"
#include "chip/devices/core/wrapper.h"
#include "chip/host/pellum/memory_server.h"
#include "chip/monitor/core.h"

#include <cstdio>
#include <cstring>

using chip::Mailbox;

namespace {

constexpr std::uint64_t microsecond = 24;

struct Player {
    Player(const char* called, const char* image) : core({.name = called}), name(called) {
        if (!core.load(image)) std::printf("there is no %s\n", image);
    }
    std::uint64_t ask(std::uint64_t value, std::uint64_t kind = 1) {
        auto& mailbox = wrapper.mailbox();
        mailbox.write128(mailbox_registers::inbox_enqueue, {value, kind});
        while (mailbox.read(mailbox_registers::outbox_control, 4) & mailbox_registers::empty)
            core.pause();
        return mailbox.read128(mailbox_registers::outbox_dequeue).low - value;
    }
    void wait(std::uint64_t microseconds) {
        const auto end = core.now() + microseconds * microsecond;
        while (core.now() < end)
            core.pause();
    }

    chip::monitor::Core core;
    chip::Wrapper wrapper{core};
    const char* name;
};

} // namespace

int main(int, char** arguments) {
    Player first("first", arguments[1]), second("second", arguments[1]);
    first.core.start(100 * microsecond);
    second.core.start(700 * microsecond);

    for (std::uint64_t i = 1; i <= 1000; ++i) {
        first.ask(i << 32);
        second.ask(i << 33);
    }
    const auto before_first = first.ask(1), before_second = second.ask(1);
    first.wait(70'000);
    std::printf("in 70 ms %lu ticks of 100 us, %lu ticks of 700 us\n", first.ask(1) - before_first,
                second.ask(1) - before_second);

    second.core.fiq().set(true);
    second.wait(10); // it may be busy with a tick
    std::printf("fast interrupts: %lu and %lu\n", first.ask(0, 3), second.ask(0, 3));

    chip::MemoryServer lender(first.core), borrower(second.core);
    const auto [lent, handle, tag, users] = lender.lend(sizeof(std::uint64_t));
    for (int i = 0; i < 3; ++i)
        first.ask(lent.address, 2);
    const auto shared = borrower.answer({0, 0, handle});
    second.ask(shared.address, 2);
    lender.release(lent.address);
    second.ask(shared.address, 2); // it still has the memory
    std::uint64_t count;
    std::memcpy(&count, second.core.memory(shared.address, sizeof count).data(), sizeof count);
    std::printf("%lu written to lent memory\n", count);
    borrower.take_back_all();
    if (arguments[2] != nullptr) first.ask(lent.address, 2);

    for (Player* player : {&first, &second}) {
        player->wrapper.mailbox().write128(mailbox_registers::inbox_enqueue, {});
        while (!player->core.stopped())
            player->core.pause();
        std::printf("%s has stopped\n", player->name);
    }
    return 0;
}
