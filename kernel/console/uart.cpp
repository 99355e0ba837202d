#include "kernel/console/uart.h"

#include "arch/change.h"
#include "arch/processor.h"
#include "arch/wrapper/uart_registers.h"
#include "kernel/devices/timebase.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/memory/malloc.h"
#include "kernel/sync/semaphore.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

using namespace uart_registers;

constexpr std::uint16_t usual_oversampling = 13;
constexpr std::array settings{line_control, control,      fifo_control, modem_control,
                              baud_divisor, adjustment_0, adjustment_1};

/// Keeps the port's interrupt handler away while it lives.
class LineDisabled {
  public:
    explicit LineDisabled(std::uint32_t line)
        : line_(line), was_enabled_(line != 0 && KOR_interrupt_disable(line) != 0) {}
    ~LineDisabled() {
        if (was_enabled_) KOR_interrupt_enable(line_);
    }
    LineDisabled(const LineDisabled&) = delete;
    LineDisabled& operator=(const LineDisabled&) = delete;

  private:
    const std::uint32_t line_;
    const bool was_enabled_;
};

class Port {
  public:
    explicit Port(kor_device* device) : uart_(*static_cast<dev_uart*>(device)) {}

    kor_status operate(std::uint32_t operation, std::uint64_t argument, void* out);
    kor_status transfer(std::uint32_t flags, std::uint8_t* buffer, std::size_t& count);
    kor_status set_baud_rate(std::uint32_t baud);
    void serve_interrupt();

  private:
    std::uint32_t get(std::uint32_t offset) const {
        return arch::read32(KOR_DEV_REGISTER("uart", &uart_, offset));
    }
    void put(std::uint32_t offset, std::uint32_t value) const {
        arch::write32(KOR_DEV_REGISTER("uart", &uart_, offset), value);
    }
    /// The interrupt handler changes the control register too.
    kor_status change(std::uint32_t offset, std::uint32_t field, std::uint32_t value) const {
        const arch::IrqMask masked;
        arch::change32(KOR_DEV_REGISTER("uart", &uart_, offset), field, value & field);
        return KOR_ST_OK;
    }
    kor_status set(std::uint32_t offset, std::uint32_t bits, bool on) const {
        return change(offset, bits, on ? bits : 0);
    }
    void wait_for(std::uint32_t flag) const {
        while (!(get(status) & flag))
            arch::relax();
    }

    bool has_fifos() const { return get(fifo_control) & use_fifos; }
    std::uint32_t receive_count() const {
        const std::uint32_t levels = get(fifo_status);
        return levels & receive_fifo_full ? fifo_size : levels % fifo_size;
    }
    std::uint32_t transmit_count() const {
        const std::uint32_t levels = get(fifo_status);
        return levels & transmit_fifo_full ? fifo_size : levels / fifo_size % fifo_size;
    }

    kor_status start();
    kor_status stop();
    kor_status suspend();
    kor_status resume();
    kor_status switch_fifos(bool on);
    kor_status install(kor_uart_callback& place, std::uint64_t argument, std::uint32_t enable);
    kor_status set_trigger(std::uint32_t field, std::uint32_t lowest, std::uint64_t level,
                           void* out);
    kor_status set_dma(std::uint32_t mode, std::uint32_t trigger, std::uint32_t request);
    bool wait_for_empty_fifo(std::int64_t limit);
    kor_status drain(std::int64_t limit);

    dev_uart& uart_;
};

kor_status answer(void* out, std::uint32_t value) {
    if (out) *static_cast<std::uint32_t*>(out) = value;
    return KOR_ST_OK;
}

void call(const kor_uart_callback& callback, std::uint32_t error = 0) {
    if (callback.function) callback.function(callback.argument, error);
}

void Port::serve_interrupt() {
    const std::uint32_t flags = get(status);
    put(status, flags);
    if (flags & error_flag) {
        const std::uint32_t errors = get(error_status);
        if (errors & break_received) call(uart_.on_break);
        for (const std::uint32_t kind : {1u, 2u, 4u})
            if (errors & kind) call(uart_.on_error, kind);
    }
    if (flags & transmit_flag) call(uart_.on_transmit);
    if (flags & receive_flag) call(uart_.on_receive);
    if (flags & timeout_flag) {
        call(uart_.on_receive_timeout);
        // The time-out starts over only when it is switched on anew.
        set(control, timeout_interrupts, false);
        set(control, timeout_interrupts, uart_.on_receive_timeout.function != nullptr);
    }
}

kor_status Port::start() {
    if (uart_.interrupt != 0) {
        const auto handler = [](void* device) {
            Port(static_cast<kor_device*>(device)).serve_interrupt();
        };
        if (const kor_status failure = KOR_interrupt_attach(uart_.interrupt, handler, &uart_))
            return failure;
        KOR_interrupt_enable(uart_.interrupt);
    }
    if (uart_.oversampling == 0) uart_.oversampling = usual_oversampling;
    put(line_control, eight_bits);
    if (uart_.option) set(control, option, true);
    switch_fifos(true);
    change(control, transmit_mode, transmit_by_processor);
    return set(modem_control, request_to_send | automatic_flow_control, false);
}

kor_status Port::stop() {
    if (uart_.interrupt != 0) {
        KOR_interrupt_disable(uart_.interrupt);
        KOR_interrupt_attach(uart_.interrupt, nullptr, nullptr);
    }
    _kor_free(std::exchange(uart_.saved, nullptr));
    return KOR_ST_OK;
}

kor_status Port::suspend() {
    if (!KOR_dev_is_mapped(&uart_)) return KOR_ST_NOT_PRESENT;
    if (!uart_.saved)
        uart_.saved = static_cast<decltype(uart_.saved)>(_kor_malloc(sizeof *uart_.saved));
    if (!uart_.saved) return KOR_ST_NO_MEMORY;
    std::ranges::transform(settings, uart_.saved->begin(), [this](auto at) { return get(at); });

    set(fifo_control, reset_receive_fifo, true);
    set(control, receive_mode, false);
    while (has_fifos() && transmit_count() != 0)
        arch::relax();
    wait_for(transmitter_empty);
    return set(control, transmit_mode | all_interrupts, false);
}

kor_status Port::resume() {
    if (!KOR_dev_is_mapped(&uart_)) return KOR_ST_NOT_PRESENT;
    if (!uart_.saved) return KOR_ST_NOT_ACTIVE;
    for (std::size_t i = 0; i < settings.size(); ++i)
        put(settings[i], (*uart_.saved)[i]);
    return KOR_ST_OK;
}

kor_status Port::switch_fifos(bool on) {
    return set(fifo_control, use_fifos | reset_receive_fifo | reset_transmit_fifo, on);
}

kor_status Port::install(kor_uart_callback& place, std::uint64_t argument, std::uint32_t enable) {
    if (uart_.interrupt == 0) return KOR_ST_NOT_SUPPORTED;
    const LineDisabled disabled(uart_.interrupt);
    place = argument ? *reinterpret_cast<const kor_uart_callback*>(argument) : kor_uart_callback{};
    if (enable == transmit_interrupt) put(status, transmit_flag);
    // Errors and breaks share one interrupt.
    return set(control, enable,
               enable == error_interrupt ? uart_.on_error.function || uart_.on_break.function
                                         : place.function != nullptr);
}

kor_status Port::set_trigger(std::uint32_t field, std::uint32_t lowest, std::uint64_t level,
                             void* out) {
    constexpr std::uint32_t step = 4;
    if (level < lowest || level > lowest + 3 * step || level % step != 0)
        return KOR_ST_INVALID_ARGUMENT;
    const int shift = std::countr_zero(field);
    answer(out, lowest + ((get(fifo_control) & field) >> shift) * step);
    return change(fifo_control, field,
                  static_cast<std::uint32_t>((level - lowest) / step) << shift);
}

kor_status Port::set_dma(std::uint32_t mode, std::uint32_t trigger, std::uint32_t request) {
    change(fifo_control, trigger, request);
    set(control, mode, request & 1);
    return set(control, dma_option, request & 2);
}

/// Sleeps until the transmit FIFO is empty. False when the time has passed.
bool Port::wait_for_empty_fifo(std::int64_t limit) {
    _kor_semaphore empty;
    const kor_uart_callback before = uart_.on_transmit;
    const kor_uart_callback wake{[](void* semaphore, std::uint32_t) {
                                     KOR_semaphore_signal(static_cast<_kor_semaphore*>(semaphore));
                                 },
                                 &empty};
    if (install(uart_.on_transmit, wake.as_argument(), transmit_interrupt) != KOR_ST_OK)
        return true; // no interrupt: the caller polls
    std::uint32_t level = 0;
    set_trigger(transmit_trigger, 0, 0, &level);
    kor_status result = KOR_ST_OK;
    if (transmit_count() != 0)
        result = limit > 0 ? KOR_semaphore_wait_timeout(&empty, limit) : KOR_semaphore_wait(&empty);
    set_trigger(transmit_trigger, 0, level, nullptr);
    install(uart_.on_transmit, before.as_argument(), transmit_interrupt);
    return result == KOR_ST_OK;
}

kor_status Port::drain(std::int64_t limit) {
    const auto now = [] { return KOR_timebase_get_time(KOR_DEV_TIMEBASE); };
    const std::uint64_t deadline = limit > 0 ? now() + static_cast<std::uint64_t>(limit) : ~0ull;
    if (has_fifos() && !wait_for_empty_fifo(limit)) return KOR_ST_TIMED_OUT;
    while (!(get(status) & transmitter_empty)) {
        if (now() > deadline) return KOR_ST_TIMED_OUT;
        arch::relax();
    }
    return KOR_ST_OK;
}

kor_status Port::transfer(std::uint32_t flags, std::uint8_t* buffer, std::size_t& count) {
    const bool reads = flags & kor_uart::read;
    const bool writes = flags & (kor_uart::write | kor_uart::repeat);
    if (!reads && !writes) return KOR_ST_INVALID_ARGUMENT;
    const bool fifos = has_fifos();
    const auto has_room = [&] {
        if (!fifos) wait_for(holding_register_empty);
        while (fifos && transmit_count() == fifo_size) {
            if (!(flags & kor_uart::wait_for_room)) return false;
            arch::relax();
        }
        return true;
    };

    std::size_t done = 0;
    for (; done < count; ++done) {
        if (reads && !(fifos ? receive_count() != 0 : get(status) & data_ready)) break;
        if (writes && !has_room()) break;
        if (reads) buffer[done] = static_cast<std::uint8_t>(get(receive_data));
        if (writes) put(transmit_data, buffer[flags & kor_uart::repeat ? 0 : done]);
    }
    count = done;
    return KOR_ST_OK;
}

kor_status Port::set_baud_rate(std::uint32_t baud) {
    if (baud == 0) return KOR_ST_INVALID_ARGUMENT;
    // This rate divides no clock that the port gets, and needs the fractional adjustment.
    constexpr std::uint32_t odd_rate = 1'250'000, odd_adjustment = 209'100;
    const bool is_odd = uart_.oversampling == usual_oversampling && baud == odd_rate;
    const std::int64_t samples = is_odd ? 10 : baud >= 1'000'000 ? 4 : uart_.oversampling;
    put(adjustment_0, is_odd ? odd_adjustment : 0);
    put(adjustment_1, is_odd ? odd_adjustment : 0);

    const auto rate = [&](std::int64_t divisor) { return uart_.clock / (samples * divisor); };
    std::int64_t divisor = std::max<std::int64_t>(rate(baud), 1);
    if (baud - rate(divisor + 1) < rate(divisor) - baud) ++divisor;
    put(baud_divisor, static_cast<std::uint32_t>((16 - samples) << 16 | (divisor - 1)));
    return KOR_ST_OK;
}

kor_status Port::operate(std::uint32_t operation, std::uint64_t argument, void* out) {
    const auto word = static_cast<std::uint32_t>(argument);
    const bool on = argument != 0;
    switch (operation) {
    case KOR_DEV_START:
        if (const kor_status failure = KOR_dev_map_registers(&uart_)) return failure;
        return start();
    case KOR_UART_STOP:
        return stop();
    case KOR_DEV_RESTART:
        return start();
    case KOR_DEV_HIBERNATE:
        return suspend();
    case KOR_DEV_RESUME:
        return resume();
    case KOR_UART_GET_VERSION:
        return answer(out, get(version));
    case KOR_UART_SET_BAUD_RATE:
        return set_baud_rate(word);
    case KOR_UART_ON_RECEIVE:
        return install(uart_.on_receive, argument, receive_interrupt);
    case KOR_UART_ON_TRANSMIT:
        return install(uart_.on_transmit, argument, transmit_interrupt);
    case KOR_UART_ON_BREAK:
        return install(uart_.on_break, argument, error_interrupt);
    case KOR_UART_ON_RECEIVE_TIMEOUT:
        return install(uart_.on_receive_timeout, argument, timeout_interrupts);
    case KOR_UART_ON_ERROR:
        return install(uart_.on_error, argument, error_interrupt);
    case KOR_UART_ENABLE_RECEIVER:
        return change(control, receive_mode, on ? receive_by_processor : 0);
    case KOR_UART_ENABLE_TRANSMITTER:
        return change(control, transmit_mode, on ? transmit_by_processor : 0);
    case KOR_UART_STOP_BITS:
        return set(line_control, two_stop_bits, argument == 2);
    case KOR_UART_SEND_BREAK:
        if (!on) return KOR_ST_OK;
        return get(control) & send_break ? KOR_ST_NOT_ACTIVE : set(control, send_break, true);
    case KOR_UART_RECEIVE_DMA:
        return set_dma(receive_mode, receive_trigger, word);
    case KOR_UART_TRANSMIT_DMA:
        return set_dma(transmit_mode, transmit_trigger, word);
    case KOR_UART_LOOP_BACK:
        return set(control, loop_back, on);
    case KOR_UART_LINE_OPTION:
        return set(line_control, line_option, on);
    case KOR_UART_TRANSMIT_TRIGGER:
        return set_trigger(transmit_trigger, 0, argument, out);
    case KOR_UART_RECEIVE_TRIGGER:
        return set_trigger(receive_trigger, 4, argument, out);
    case KOR_UART_DRAIN:
        return drain(static_cast<std::int64_t>(argument));
    case KOR_UART_USE_FIFOS:
        return switch_fifos(on);
    case KOR_UART_FLOW_CONTROL:
        return set(modem_control, automatic_flow_control | (on ? 0 : request_to_send), on);
    case KOR_UART_RECEIVE_COUNT:
        return answer(out, receive_count());
    case KOR_UART_TRANSMIT_COUNT:
        return answer(out, transmit_count());
    default:
        return _kor_dev_common_dispatch(&uart_, operation, argument, out);
    }
}

kor_status uart_transfer(kor_device* device, std::uint32_t flags, void* buffer,
                         std::size_t* count) {
    return Port(device).transfer(flags, static_cast<std::uint8_t*>(buffer), *count);
}

kor_status uart_set_baud_rate(kor_device* device, std::uint32_t baud) {
    return Port(device).set_baud_rate(baud);
}

} // namespace

kor_status KOR_dev_uart_dispatch(kor_device* device, std::uint32_t operation,
                                 std::uint64_t argument, void* out) {
    return Port(device).operate(operation, argument, out);
}

KOR_METHOD_TABLE kor_method _kor_uart_methods[] = {
    KOR_METHOD(KOR_dev_uart_dispatch),
    _kor_dev_bad_method,
    _kor_dev_bad_method,
    KOR_METHOD(uart_transfer),
    KOR_METHOD(uart_set_baud_rate),
};

constinit dev_uart KOR_dev_uart_0;
constinit kor_device* const KOR_DEV_UART_0 = &KOR_dev_uart_0;
