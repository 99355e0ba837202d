#include "platform/lindu/CSerialHx.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "arch/wrapper/uart_registers.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/make.h"
#include "pellum/port/port.h"
#include "platform/lindu/registers.h"

#include <algorithm>

namespace {

using namespace uart_registers;

constexpr std::uint32_t both_ways = receive_by_processor | transmit_by_processor | option;
constexpr std::uint32_t reset = 0x100000;
constexpr std::uint32_t buffers_on = use_fifos | reset_receive_fifo | reset_transmit_fifo | 1 << 6;

constexpr std::uint32_t divisor(std::uint32_t clock, std::uint32_t baud) {
    constexpr std::uint32_t source = 0xc0000;
    return ((clock + 2 * baud) / (4 * baud) - 1) | source;
}

template <typename Condition>
void wait_for(Condition condition) {
    while (!condition())
        arch::relax();
}

} // namespace

std::uint32_t CSerialHx::Register(std::uintptr_t offset) const {
    return arch::read32(base_ + offset);
}
void CSerialHx::Set(std::uintptr_t offset, std::uint32_t value) {
    arch::write32(base_ + offset, value);
}

CSerialHx::CSerialHx(const char* name, CObject* parent, std::uintptr_t base, int txInterrupt,
                     int rxInterrupt, int errInterrupt)
    : CObject(name, parent), base_(base), rx_(Attach(rxInterrupt, ISRRxCallback)),
      tx_(Attach(txInterrupt, ISRTxCallback)), err_(Attach(errInterrupt, ISRErrCallback)) {
    if (!rx_.IsUsed()) return;
    buffer_ = pellum::create<std::array<char, 2048>>("NULL != buffer");
}

CSerialHx::~CSerialHx() {
    for (const Interrupt& interrupt : {rx_, tx_, err_})
        if (interrupt.IsUsed()) CISRManager::Instance()->Unregister(interrupt.handle);
    delete buffer_;
}

CSerialHx::Interrupt CSerialHx::Attach(int line, int (*callback)(void*)) {
    if (line == no_interrupt) return {line, 0};
    const std::uint32_t intId =
        CISRManager::Instance()->Register(static_cast<unsigned>(line), callback, this);
    PELLUM_CHECK(ASSERT, intId != 0);
    return {line, intId};
}

void CSerialHx::Enable(const Interrupt& interrupt) {
    CISRManager::Instance()->Unmask(static_cast<unsigned>(interrupt.line));
}

void CSerialHx::Init(std::uint32_t clock, std::uint32_t baud, bool loop) {
    read_ = write_ = 0;
    Set(control, reset);
    Set(status, error_flag);
    Set(baud_divisor, divisor(clock, baud));
    Set(line_control, eight_bits);
    std::uint32_t mode = both_ways | (loop ? loop_back : 0);
    if (rx_.IsUsed() || tx_.IsUsed()) Set(fifo_control, buffers_on);
    if (rx_.IsUsed()) mode |= (receive_interrupt | timeout_interrupt);
    if (tx_.IsUsed()) mode |= transmit_interrupt;
    if (err_.IsUsed()) mode |= error_interrupt;
    for (const Interrupt& interrupt : {rx_, tx_, err_})
        if (interrupt.IsUsed()) Enable(interrupt);
    Set(control, mode);
}

std::size_t CSerialHx::Received() const {
    const std::uint32_t levels = Register(fifo_status);
    return (levels & receive_fifo_full) != 0 ? fifo_size : levels & 0xf;
}

bool CSerialHx::HasChar() const {
    return rx_.IsUsed() ? Received() != 0 : (Register(status) & data_ready) != 0;
}

int CSerialHx::GetChar() {
    wait_for([this] { return HasChar(); });
    return static_cast<int>(Register(receive_data) & 0xff);
}

int CSerialHx::GetAvailableChar() {
    constexpr int tries = 10;
    for (int i = 0; i < tries; ++i)
        if (HasChar()) return GetChar();
    return 0;
}

int CSerialHx::PutChar(char character) {
    wait_for([this] {
        return tx_.IsUsed() ? (Register(fifo_status) & transmit_fifo_full) == 0
                            : (Register(status) & holding_register_empty) != 0;
    });
    Set(transmit_data, static_cast<std::uint8_t>(character));
    return character;
}

std::size_t CSerialHx::Read(char* buffer, std::size_t size) {
    if (!rx_.IsUsed()) {
        std::generate_n(buffer, size, [this] { return static_cast<char>(GetChar()); });
        return size;
    }
    std::size_t count = 0;
    for (; count < size && read_ != write_; ++count) {
        buffer[count] = (*buffer_)[read_];
        read_ = (read_ + 1) % buffer_->size();
    }
    Set(control, Register(control) & ~timeout_counts); // characters that found no room come now
    Set(control, Register(control) | timeout_counts);
    return count;
}

std::size_t CSerialHx::Write(const char* buffer, std::size_t size) {
    if (!tx_.IsUsed()) {
        std::for_each_n(buffer, size, [this](char character) { PutChar(character); });
        return size;
    }
    const std::uint32_t levels = Register(fifo_status);
    if ((levels & transmit_fifo_full) != 0) return 0;
    const std::size_t count = std::min<std::size_t>(size, fifo_size - (levels >> 4 & 0xf));
    std::for_each_n(buffer, count, [this](char character) {
        Set(transmit_data, static_cast<std::uint8_t>(character));
    });
    return count;
}

// --- in interrupts ------------------------------------------------------------------------------

void CSerialHx::Acknowledge(std::uint32_t bits) {
    const std::uint32_t flags = Register(status) & bits;
    if (flags != 0) Set(status, flags);
}

int CSerialHx::Notify() const {
    if (semaphore != 0) pellum::port::signal(semaphore);
    return 1;
}

int CSerialHx::ISRRxCallback(void* serial) {
    auto& it = *static_cast<CSerialHx*>(serial);
    // First, so that characters that come meanwhile have an interrupt of their own.
    it.Acknowledge(receive_flag | timeout_flag);
    const std::size_t size = it.buffer_->size();
    std::size_t count = std::min(it.Received(), (it.read_ + size - it.write_ - 1) % size);
    for (; count > 0; --count) {
        (*it.buffer_)[it.write_] = static_cast<char>(it.Register(receive_data));
        it.write_ = (it.write_ + 1) % size;
    }
    return it.Notify();
}

int CSerialHx::ISRTxCallback(void* serial) {
    auto& it = *static_cast<CSerialHx*>(serial);
    it.Acknowledge(transmit_flag);
    return it.Notify();
}

int CSerialHx::ISRErrCallback(void* serial) {
    auto& it = *static_cast<CSerialHx*>(serial);
    it.error_ = it.Register(error_status);
    it.Acknowledge(~0u);
    return it.Notify();
}

int CSerialHx::Info() const {
    static constexpr struct {
        const char* line;
        std::uintptr_t offset;
    } registers[] = {
        {"  UART ULCON     = %#08x\n", 0x00}, {"  UART UCON      = %#08x\n", 0x04},
        {"  UART UFCON     = %#08x\n", 0x08}, {"  UART UMCON     = %#08x\n", 0x0c},
        {"  UART UTRSTAT   = %#08x\n", 0x10}, {"  UART UERSTAT   = %#08x\n", 0x14},
        {"  UART UFSTAT    = %#08x\n", 0x18}, {"  UART UMSTAT    = %#08x\n", 0x1c},
        {"  UART UTXH      = %#08x\n", 0x20}, {"  UART URXH      = %#08x\n", 0x24},
        {"  UART UBRDIV    = %#08x\n", 0x28}, {"  UART UABRCNT   = %#08x\n", 0x2c},
        {"  UART UTXOFFSET = %#08x\n", 0x34}, {"  UART URXOFFSET = %#08x\n", 0x38},
        {"  UART UVER      = %#08x\n", 0x3c},
    };
    const PellumPrinter print = Outputter();
    const auto used = [](const Interrupt& it) { return it.IsUsed() ? "Yes" : "No"; };
    CObject::Info();
    print("  UART base address = %p\n", reinterpret_cast<void*>(base_));
    print("  UART IP version = %#08x\n", Register(0x3c));
    for (const auto& it : registers)
        print(it.line, Register(it.offset));
    print("  UART Error: 0x%x\n", error_);
    return print("  UART Interrupts: TX: %s RX: %s Err: %s\n", used(tx_), used(rx_), used(err_));
}

// --- without objects ----------------------------------------------------------------------------

void BSP_serial_init(std::uint32_t clock, std::uint32_t baud) {
    arch::write32(lindu::console_uart + control, reset);
    arch::write32(lindu::console_uart + baud_divisor, divisor(clock, baud));
    arch::write32(lindu::console_uart + line_control, eight_bits);
    arch::write32(lindu::console_uart + control, both_ways);
}

void BSP_putchar(char character) {
    wait_for(
        [] { return (arch::read32(lindu::console_uart + status) & holding_register_empty) != 0; });
    arch::write32(lindu::console_uart + transmit_data, static_cast<std::uint8_t>(character));
}
