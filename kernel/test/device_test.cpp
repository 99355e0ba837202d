/*
 * Runs kernel drivers against simulated hardware and checks interrupts, loss of power, mailboxes,
 * device dispatch, the UART and the console. Each test hands a body to run, which builds a machine
 * with its wrapper, starts the firmware side and calls the body inside it. The body plays both
 * parts: it calls drivers as firmware does and changes the simulated devices as the outside world
 * would. A raised interrupt reaches its handler when take_interrupts reads the clock. Where the
 * kernel is expected to stop, the test looks at the text that run returns.
 */
#include "arch/wrapper/mailbox_registers.h"
#include "arch/wrapper/uart_registers.h"
#include "chip/devices/core/uart.h"
#include "chip/devices/core/wrapper.h"
#include "chip/native/machine.h"
#include "kernel/console/console.h"
#include "kernel/console/uart.h"
#include "kernel/devices/core_control.h"
#include "kernel/devices/mailbox.h"
#include "kernel/devices/timebase.h"
#include "kernel/devices/wrapper.h"
#include "kernel/devices/wrapper_config.h"
#include "kernel/devices/wrapper_icu.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/image.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/interrupts/masking.h"
#include "kernel/native/start.h"
#include "kernel/power/power.h"
#include "kernel/sync/wait.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

#include <gmock/gmock.h>
#include <map>

namespace {

constexpr kor_image image{.platform = {.devices = kor_standard_devices}};

using testing::HasSubstr;
using testing::StartsWith;

/// Runs firmware on a started platform, interrupts on. Answers with its last words.
std::string run(std::function<void(chip::Wrapper&)> body, chip::Device* further = nullptr) {
    // The wrapper needs the machine and the body needs the wrapper, so the lambda gets it through
    // this pointer, which is filled in before machine.run.
    chip::Wrapper* surroundings = nullptr;
    chip::Machine machine([&](std::uint64_t) {
        _kor_native_start();
        ASSERT_EQ(KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr),
                  KOR_ST_OK);
        KOR_enable_all_interrupts();
        body(*surroundings);
    });
    chip::Wrapper wrapper(machine);
    surroundings = &wrapper;
    // Tests that pass a further device point their driver at this same address.
    if (further) machine.attach(0x2f0000000, 0x4000, *further);
    machine.run();
    return machine.stop_text();
}

constexpr std::uint32_t line = kor_interrupt::external + 37;

/// Interrupts are taken at the next look at the clock.
void take_interrupts() { (void)arch::counter(); }

// Counts handler calls. One handler adds 10 instead of 1, so that the sum tells which of two ran.
int served;
void attach(void (*handler)(void*)) { KOR_interrupt_attach(line, handler, nullptr); }
/// Counts, and makes its input quiet.
void serve_once(void* input) {
    ++served;
    static_cast<chip::Line*>(input)->set(false);
}

TEST(Interrupts, ALineWithoutHandlerComesOnceAndStaysMasked) {
    run([](chip::Wrapper& wrapper) {
        EXPECT_EQ(KOR_interrupt_enable(line), 0u);
        wrapper.interrupt(line).set(true);
        take_interrupts();
        // Enable and disable answer whether the line was enabled before. It was enabled above and
        // its input is still raised, so 0 means that the kernel masked it for want of a handler.
        EXPECT_EQ(KOR_interrupt_disable(line), 0u) << "masked itself";

        // The others still come.
        KOR_interrupt_attach(line + 1, serve_once, &wrapper.interrupt(line + 1));
        KOR_interrupt_enable(line + 1);
        wrapper.interrupt(line + 1).set(true);
        take_interrupts();
        EXPECT_EQ(served, 1);
    });
}

TEST(Interrupts, AHandlerDecidesAboutItsOwnLine) {
    // Static because handlers are plain function pointers: a lambda used as one can't capture,
    // only name what has static storage.
    static chip::Line* input;
    run([](chip::Wrapper& wrapper) {
        input = &wrapper.interrupt(line);
        attach([](void*) {
            ++served;
            EXPECT_EQ(KOR_DEV_CALL("test", kor_icu::current, KOR_dev_wrapper_icu), line);
            // Leaves the input raised and masks the line instead. The line still counts as enabled
            // while its handler runs, hence 1.
            EXPECT_EQ(KOR_interrupt_disable(line), 1u);
        });
        KOR_interrupt_enable(line);
        input->set(true);
        take_interrupts();
        // A second look brings nothing, since the masking lasts beyond the handler's return.
        take_interrupts();
        EXPECT_EQ(served, 1);

        attach([](void*) { // replaces the first one
            served += 10;
            input->set(false);
            KOR_interrupt_disable(line);
            EXPECT_EQ(KOR_interrupt_enable(line), 0u);
        });
        // The input has been up since the first handler, so enabling the line is enough to bring
        // the second one: 1 + 10 gives 11.
        EXPECT_EQ(KOR_interrupt_enable(line), 0u);
        take_interrupts();
        EXPECT_EQ(served, 11);
        EXPECT_EQ(KOR_interrupt_enable(line), 1u);
        EXPECT_EQ(KOR_DEV_CALL("test", kor_icu::current, KOR_dev_wrapper_icu), kor_interrupt::none);
    });
}

TEST(Interrupts, FirmwareTriggersLinesThatAreItsOwn) {
    const auto trigger = [](std::uint32_t identifier) {
        return KOR_DEV_CALL("test", kor_icu::trigger, KOR_dev_wrapper_icu, identifier);
    };
    const auto configure = [](std::uint32_t flags) {
        return KOR_DEV_CALL("test", kor_icu::configure, KOR_dev_wrapper_icu, line, flags);
    };
    run([&](chip::Wrapper&) {
        attach([](void*) { ++served; });
        KOR_interrupt_enable(line);
        // A line takes triggers only while it is configured as software. Flags of 0 are accepted
        // but don't allow them, flags of 1 are refused, and 0x100 at the end takes the permission
        // away again.
        EXPECT_EQ(configure(0), KOR_ST_OK);
        EXPECT_EQ(trigger(line), KOR_ST_NOT_SUPPORTED);
        EXPECT_EQ(trigger(kor_interrupt::internal), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(configure(1), KOR_ST_NOT_SUPPORTED);

        EXPECT_EQ(configure(kor_icu::software), KOR_ST_OK);
        EXPECT_EQ(trigger(line), KOR_ST_OK);
        take_interrupts();
        EXPECT_EQ(served, 1);
        EXPECT_EQ(configure(0x100), KOR_ST_OK);
        EXPECT_EQ(trigger(line), KOR_ST_NOT_SUPPORTED);
    });
}

TEST(Interrupts, TheFastOneStopsTheFirmware) {
    // The body is expected to stop inside take_interrupts. That stop leaves no text, so the abort
    // code and the first crash record are what tells its cause.
    EXPECT_EQ(run([](chip::Wrapper&) {
                  arch::fiq_enable();
                  arch::native::set_fiq(true);
                  take_interrupts();
                  ADD_FAILURE() << "still runs";
              }),
              "");
    EXPECT_EQ(_kor_abort_code, 6u);
    EXPECT_EQ(_kor_first_crash.type, kor_crash_type::forced_by_host);
}

TEST(Platform, GetsThroughALossOfPower) {
    run([](chip::Wrapper& wrapper) {
        KOR_interrupt_attach(line, serve_once, &wrapper.interrupt(line));
        KOR_interrupt_enable(line);
        const auto core = [&](std::uint32_t offset) { return wrapper.core()[offset]; };
        KOR_DEV_CALL("test", kor_core::set_setting_a, KOR_DEV_WISP, 0x1234u);
        KOR_DEV_CALL("test", kor_core::set_setting_b, KOR_DEV_WISP, 0x5678u);
        wrapper.configuration()[0x40] = 0xfff5ab01;
        // This register tells the states apart: bit 44 while running, bit 37 after hibernating,
        // and bit 44 again after the resume.
        EXPECT_EQ(core(0x150000), 1ull << 44);

        constexpr std::uint32_t deep_sleep = 7;
        const auto operate = [](std::uint32_t operation, std::uint32_t state) {
            KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, operation, state, nullptr);
        };
        operate(KOR_DEV_HIBERNATE, deep_sleep);
        EXPECT_EQ(core(0x150000), 1ull << 37);
        // Raised on the way down and not again later. That it is served after the resume shows
        // that the line is enabled once more without a new call to KOR_interrupt_enable.
        wrapper.interrupt(line).set(true);
        take_interrupts();
        EXPECT_EQ(served, 0) << "nothing disturbs the way down";
        wrapper.reset();
        operate(KOR_DEV_RESUME, deep_sleep);

        EXPECT_EQ(core(0x150000), 1ull << 44);
        EXPECT_EQ(core(0x120008), 0x1234u);
        EXPECT_EQ(core(0x120010), 0x5678u);
        // Of the 0xfff5ab01 written above the low 20 bits are expected back: 0xfff5ab01 & 0xfffff
        // is 0x5ab01.
        EXPECT_EQ(wrapper.configuration()[0x40], 0x5ab01u);
        EXPECT_EQ(wrapper.configuration()[0x80c], 0x60000003u);
        take_interrupts();
        EXPECT_EQ(served, 1);
    });
}

// --- mailbox ----------------------------------------------------------------------------------

kor_status send(std::uint64_t message, std::uint32_t time) {
    const arch::Word128 entry{message, 0};
    return KOR_DEV_CALL("test", kor_mbox::send, KOR_DEV_WRAPPER_OUTBOX, &entry, time);
}
kor_status operate(kor_device* device, std::uint32_t operation, std::uint64_t argument = 0,
                   void* out = nullptr) {
    return KOR_DEV_CALL("test", kor_dispatch, device, operation, argument, out);
}

TEST(MailboxDevice, AFullOneTakesNothingMore) {
    run([](chip::Wrapper& wrapper) {
        KOR_thread_create(
            "main", [](void*) {}, nullptr, nullptr, 0, 15);
        // Eight messages fill the outbox. A ninth fails at once with a time of 0, after about 500
        // microseconds with 500, and goes through with KOR_FOREVER once the timer below has read
        // an entry.
        for (std::uint64_t i = 0; i < 8; ++i)
            EXPECT_EQ(send(i, 0), KOR_ST_OK);
        EXPECT_EQ(send(8, 0), KOR_ST_FULL);
        const std::uint64_t start = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
        EXPECT_EQ(send(8, 500), KOR_ST_TIMED_OUT);
        EXPECT_NEAR(KOR_timebase_get_time(KOR_DEV_TIMEBASE) - start, 500, 50);

        static chip::Mailbox& mailbox = wrapper.mailbox();
        static kor_timer host{};
        host.callback = [](void*) { mailbox.read128(mailbox_registers::outbox_dequeue); };
        KOR_timer_call_after(&host, 1000);
        EXPECT_EQ(send(8, KOR_FOREVER), KOR_ST_OK);
        // The timer has taken message 0, so 1 is next: entries leave in the order in which they
        // were sent.
        EXPECT_EQ(mailbox.read128(mailbox_registers::outbox_dequeue).low, 1u);
    });
}

TEST(MailboxDevice, TellsOnceOfRoomThatSomebodyAskedFor) {
    run([](chip::Wrapper& wrapper) {
        static int told;
        const auto ask = [] {
            return KOR_DEV_CALL(
                "test", kor_mbox::ask_for_room, KOR_DEV_WRAPPER_OUTBOX, [](void*) { ++told; },
                nullptr);
        };
        // With room there the answer is 1 and the callback isn't called: told is still 0 once the
        // outbox has filled.
        EXPECT_EQ(ask(), 1u);
        while (send(0, 0) == KOR_ST_OK) {
        }
        // Now the callback is kept, and the first entry read out brings its one call. The second
        // makes room as well, but told stays at 1.
        EXPECT_EQ(ask(), 0u);
        take_interrupts();
        EXPECT_EQ(told, 0);
        for (int i = 0; i < 2; ++i) {
            wrapper.mailbox().read128(mailbox_registers::outbox_dequeue);
            take_interrupts();
            EXPECT_EQ(told, 1);
        }
    });
}

TEST(MailboxDevice, ReadsAsManyEntriesAsThereIsRoomFor) {
    run([](chip::Wrapper& wrapper) {
        const auto fill = [&](std::uint64_t count) {
            for (std::uint64_t i = 0; i < count; ++i)
                wrapper.mailbox().write128(mailbox_registers::inbox_enqueue, {i, 6});
        };
        arch::Word128 entries[8];
        std::uint32_t count = 0;
        // The variable count goes in as the room in entries and comes out as the number read.
        const auto receive = [&](std::uint32_t room) {
            count = room;
            return KOR_DEV_CALL("test", kor_mbox::receive_many, KOR_DEV_WRAPPER_INBOX, entries,
                                &count);
        };
        // No room and no entries are different answers: room for 0 gives KOR_ST_FULL, an empty
        // inbox KOR_ST_NO_MEMORY with a count of 0.
        EXPECT_EQ(receive(0), KOR_ST_FULL);
        EXPECT_EQ(receive(8), KOR_ST_NO_MEMORY);
        EXPECT_EQ(count, 0u);
        fill(3);
        // Three entries and room for two: one stays behind, and with the two filled in next it
        // makes the 3 of the following call.
        EXPECT_EQ(receive(2), kor_mbox::more_waiting);
        EXPECT_EQ(count, 2u);
        EXPECT_EQ(entries[1].low, 1u);
        fill(2);
        EXPECT_EQ(receive(8), KOR_ST_OK);
        EXPECT_EQ(count, 3u);

        const auto receive_one = [&] {
            return KOR_DEV_CALL("test", kor_mbox::receive, KOR_DEV_WRAPPER_INBOX, entries);
        };
        fill(1);
        EXPECT_EQ(receive_one(), KOR_ST_OK);
        EXPECT_EQ(receive_one(), KOR_ST_NO_MEMORY);
        // Reading an empty inbox also clears the caller's entry, which held a message after the
        // call before.
        EXPECT_EQ(entries[0], arch::Word128{});
        fill(8);
        operate(KOR_DEV_WRAPPER_INBOX, KOR_MBOX_DRAIN);
        EXPECT_EQ(receive_one(), KOR_ST_NO_MEMORY);
    });
}

/// The second inbox of a block, with a place beside it where the firmware rings.
struct SecondInbox final : chip::Device {
    std::uint64_t read(std::uint64_t offset, unsigned) override {
        EXPECT_EQ(offset, 0x110u);
        // Bit 17 tells the driver that nothing waits. Reading the entry at 0x850 brings it back.
        return waiting ? 0 : 1 << 17;
    }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        written[offset] = value;
    }
    chip::Word128 read128(std::uint64_t offset) override {
        EXPECT_EQ(offset, 0x850u);
        waiting = false;
        return {7, 0};
    }
    std::map<std::uint64_t, std::uint64_t> written;
    bool waiting = false;
};

TEST(MailboxDevice, AFurtherInboxAsksForEntriesWhenItIsEmpty) {
    static SecondInbox registers;
    run(
        [](chip::Wrapper&) {
            constexpr std::uint64_t place = 0x2f0000000, doorbell = 0x2000;
            const auto make = [](dev_mailbox128::Direction direction) {
                // Starts from the ordinary inbox and moves it to bank 1 of the simulated window.
                // The doorbell lies at 0x2000 in the same window, so that SecondInbox records a
                // ring as a write of 1 << 5 there.
                dev_mailbox128 mailbox = _kor_inbox;
                mailbox.direction = direction;
                mailbox.bank = 1;
                KOR_dev_configure_mmio(&mailbox, place, 0);
                KOR_dev_configure_mmio(&mailbox.remote_doorbell_reg, place + doorbell, 4);
                mailbox.remote_doorbell_bit = 5;
                return mailbox;
            };
            static dev_mailbox128 outbox = make(dev_mailbox128::Direction::sending);
            EXPECT_EQ(operate(&outbox, KOR_DEV_START), KOR_ST_INVALID_ARGUMENT);
            static dev_mailbox128 inbox = make(dev_mailbox128::Direction::receiving);
            ASSERT_EQ(operate(&inbox, KOR_DEV_START), KOR_ST_OK);
            EXPECT_EQ(registers.written[0x100], 1u << 16 | 1u << 18);

            arch::Word128 entry;
            const auto receive = [&] {
                return KOR_DEV_CALL("test", kor_mbox::receive, &inbox, &entry);
            };
            registers.waiting = true;
            EXPECT_EQ(receive(), KOR_ST_OK);
            EXPECT_EQ(entry.low, 7u);
            // An entry was there, so nobody had to be asked. The empty read that follows is the
            // one that rings.
            EXPECT_FALSE(registers.written.contains(doorbell));
            EXPECT_EQ(receive(), KOR_ST_NO_MEMORY);
            EXPECT_EQ(registers.written[doorbell], 1u << 5);
        },
        &registers);
}

TEST(MailboxDevice, KeepsTheHostsInterruptsOverALossOfPower) {
    run([](chip::Wrapper& wrapper) {
        const auto host_control = [] {
            std::uint32_t value = 0;
            EXPECT_EQ(operate(KOR_DEV_WRAPPER_OUTBOX, KOR_MBOX_READ_REGISTER, 3, &value),
                      KOR_ST_OK);
            return value;
        };
        EXPECT_EQ(operate(KOR_DEV_WRAPPER_OUTBOX, KOR_MBOX_AP_DOORBELL, 1), KOR_ST_OK);
        EXPECT_EQ(operate(KOR_DEV_WRAPPER_INBOX, KOR_MBOX_AP_DOORBELL, 1), KOR_ST_INVALID_ARGUMENT);
        // The order matters: state 7 keeps the setting made above and state 1 loses it, so with 1
        // first the check for 7 would find 0.
        for (const std::uint32_t sleep : {7u, 1u}) {
            _kor_power.callbacks.call_in_reverse(KOR_POWER_ON, sleep);
            wrapper.reset();
            _kor_power.callbacks.call_in_order(sleep, KOR_POWER_ON);
            EXPECT_EQ(host_control(), sleep == 7) << "after state 1 the host begins anew";
        }
    });
}

TEST(MailboxDevice, AnOverflowStopsTheKernel) {
    EXPECT_THAT(run([](chip::Wrapper& wrapper) {
                    for (int i = 0; i < 9; ++i)
                        wrapper.mailbox().write128(mailbox_registers::inbox_enqueue, {});
                    take_interrupts();
                }),
                AllOf(StartsWith("Mbox:overflow (h="), HasSubstr(" 108=")));
}

TEST(Devices, EmptySlotsStopTheKernel) {
    EXPECT_THAT(
        run([](chip::Wrapper&) {
            // Asking for a method that the device lacks answers with _kor_dev_bad_method, and an
            // unknown operation with an error. Neither stops the kernel; calling an empty slot, as
            // the last line does, is what brings the text checked below.
            kor_method method = nullptr;
            KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_WISP, KOR_DEV_GET_METHOD, 1, &method);
            EXPECT_EQ(method, _kor_dev_bad_method);
            EXPECT_EQ(KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_WISP, 99, 0, nullptr),
                      KOR_ST_UNKNOWN_OPERATION);
            KOR_DEV_CALL("test", kor_icu::service, &KOR_dev_wisp_config, kor_icu::Kind::irq);
        }),
        StartsWith("!Mthd:"));
}

TEST(Devices, RegistersWantAMappedWindow) {
    EXPECT_THAT(run([](chip::Wrapper&) {
                    KOR_dev_configure_mmio(KOR_DEV_WISP, 0x236000000, 0);
                    KOR_DEV_CALL("test", kor_core::get_control, KOR_DEV_WISP);
                }),
                HasSubstr("(handle)->rdi_mapped"));
}

kor_status uart(std::uint32_t operation, std::uint64_t argument = 0, void* out = nullptr) {
    return KOR_dev_uart_dispatch(KOR_DEV_UART_0, operation, argument, out);
}

TEST(Uart, DividesItsClockAndKeepsItsSettingsOverASuspend) {
    using namespace uart_registers;
    chip::Uart port;
    run(
        [&](chip::Wrapper&) {
            KOR_dev_configure_mmio(KOR_DEV_UART_0, 0x2f0000000, chip::Uart::size);
            // Hibernating needs a started port, and further down resuming needs a hibernated one;
            // each call out of turn has its own error.
            EXPECT_EQ(uart(KOR_DEV_HIBERNATE), KOR_ST_NOT_PRESENT);
            ASSERT_EQ(uart(KOR_DEV_START), KOR_ST_OK);
            const struct {
                std::uint16_t oversampling;
                std::uint32_t baud, divisor, adjustment;
            } rates[] = {{16, 115'200, 12, 0},
                         {16, 57'000, 25, 0},
                         {16, 56'000, 26, 0},
                         {13, 1'250'000, 6 << 16 | 1, 209'100},
                         {13, 1'500'000, 12 << 16 | 3, 0}};
            // The rows run on one port in turn. The divisor steps from 25 to 26 between 57,000 and
            // 56,000 baud. The last row expects 0 where the row before left 209,100, so a new rate
            // has to write the adjustment even when it needs none.
            for (const auto& rate : rates) {
                KOR_dev_uart_0.oversampling = rate.oversampling;
                uart(KOR_UART_SET_BAUD_RATE, rate.baud);
                EXPECT_EQ(port.read(baud_divisor, 4), rate.divisor) << rate.baud;
                EXPECT_EQ(port.read(adjustment_1, 4), rate.adjustment);
            }

            std::uint32_t before = 0;
            EXPECT_EQ(uart(KOR_UART_RECEIVE_TRIGGER, 12), KOR_ST_OK);
            // The refused 6 must not disturb the 12, which the last call of this test gets back as
            // the former value.
            EXPECT_EQ(uart(KOR_UART_RECEIVE_TRIGGER, 6), KOR_ST_INVALID_ARGUMENT);
            EXPECT_EQ(uart(KOR_UART_ON_RECEIVE), KOR_ST_NOT_SUPPORTED) << "it has no interrupt";
            EXPECT_EQ(uart(KOR_DEV_RESUME), KOR_ST_NOT_ACTIVE);
            EXPECT_EQ(uart(KOR_DEV_HIBERNATE), KOR_ST_OK);
            EXPECT_EQ(port.read(control, 4) & transmit_mode, 0u);
            // A fresh port stands for registers lost during the suspend. It is assigned in place,
            // so that the device attached to the machine stays the same object.
            port = chip::Uart();
            EXPECT_EQ(uart(KOR_DEV_RESUME), KOR_ST_OK);
            EXPECT_EQ(port.read(control, 4) & transmit_mode, transmit_by_processor);
            uart(KOR_UART_RECEIVE_TRIGGER, 4, &before);
            EXPECT_EQ(before, 12u);
        },
        &port);
}

TEST(Console, WritesToThePortAndHearsOfInput) {
    chip::Uart port;
    run(
        [&](chip::Wrapper& wrapper) {
            // Made anew here because its interrupt input belongs to the wrapper, which exists only
            // inside run.
            port = chip::Uart({.receive = &wrapper.interrupt(line)});
            KOR_dev_configure_mmio(KOR_DEV_UART_0, 0x2f0000000, chip::Uart::size);
            KOR_dev_uart_0.interrupt = line;
            ASSERT_EQ(uart(KOR_DEV_START), KOR_ST_OK);
            // No output device is set yet: the character is answered but doesn't reach the port,
            // whose output below begins with the a.
            EXPECT_EQ(_kor_putchar('-'), '-');
            KOR_console_add_output_device(&KOR_console_default, KOR_DEV_UART_0);
            KOR_console_set_input_device(&KOR_console_default, KOR_DEV_UART_0);
            EXPECT_EQ(_kor_putchar('a'), 'a');
            // The answer is the byte as a signed char: 0xe4 is 228, and 228 - 256 is -28.
            EXPECT_EQ(_kor_putchar(0xe4), -28);
            EXPECT_EQ(uart(KOR_UART_DRAIN, 1000), KOR_ST_OK);
            EXPECT_EQ(port.output(), "a\xe4");

            port.type("hi");
            take_interrupts();
            EXPECT_EQ(KOR_semaphore_try(&KOR_console_default.input_arrived), KOR_ST_OK);
            char text[8];
            // Goes in as the size of the buffer, 8, and comes back as the 2 bytes read.
            std::size_t count = sizeof text;
            KOR_DEV_CALL("test", kor_uart::transfer, KOR_DEV_UART_0, kor_uart::read, text, &count);
            EXPECT_EQ(std::string(text, count), "hi");
        },
        &port);
}

} // namespace

KOR_IMAGE(image)
