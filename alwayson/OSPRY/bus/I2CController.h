#pragma once
// The driver of a plain I2C controller. Up to 16 transactions wait in slots; one at a time is on
// the wire, and is finished on the run loop "i2c_worker".

#include "alwayson/OSPRY/bus/BusDevice.h"
#include "alwayson/OSPRY/core/RunLoop.h"
#include "alwayson/kernel/PowerStateLog.h"
#include "alwayson/kernel/device.h"

#include <array>

class I2CController {
  public:
    static constexpr std::uint32_t slot_count = 16, any_slot = 255;
    static constexpr std::size_t longest_read = 64;
    static constexpr std::uint32_t timeouts_are_fatal = 1 << 0; ///< a flag of the start

    struct Description {
        const char* name;
        std::uint64_t address;
        std::uint32_t interrupt;
        std::uint32_t power_key;
        std::uint8_t divider;
        std::array<std::uint32_t, 5> timing;
    };
    struct Callback {
        void (*function)(void* argument) = nullptr;
        void* argument = nullptr;
    };
    /// What the owner of a reserved slot may set before it executes a list.
    struct SlotOptions {
        bool abort = false; ///< a transaction that hasn't begun ends with OSPRY_ERR_ABORTED
        Callback started{}, finished{}; ///< both under the controller's lock
    };
    enum Counter {
        transCnt,
        success,
        errorCnt,
        bytesCnt,
        intrCnt,
        eAbort,
        eNoDev,
        eJammed,
        eTimeout,
        eOther,
        counters
    };

    explicit I2CController(const Description& description) : description_(description) {}

    void start(std::uint32_t flags);

    /// `any_slot` takes the highest that is free.
    OSPRYResult reserveSlot(std::uint32_t index, std::uint32_t* reserved);
    void freeSlot(std::uint32_t index);
    SlotOptions& options(std::uint32_t index) { return slots_[index].options; }
    /// Runs well-formed transactions in a reserved slot, and waits for their end.
    OSPRYResult run(std::uint32_t index, std::span<const std::uint32_t> words,
                    BusDevice::Buffer received);

    std::uint32_t count(Counter counter) const { return counts_[counter]; }

  private:
    struct Slot {
        enum class State : std::uint8_t { free, idle, ready, running };

        State state = State::free;
        SlotOptions options{};
        std::span<const std::uint32_t> words{};
        std::byte* received = nullptr;
        std::uint32_t to_read = 0, on_wire = 0, transactions = 0;
        bool timed_out = false;
        std::uint32_t status = 0, levels = 0; ///< as the interrupt found them
        OSPRYResult result = OSPRY_OK;
    };

    std::uint32_t read(std::uint32_t offset) const { return arch::read32(registers_ + offset); }
    void write(std::uint32_t offset, std::uint32_t value) const {
        arch::write32(registers_ + offset, value);
    }
    void clearStatus() const { write(i2c_registers::status, read(i2c_registers::status)); }

    void setUpBlock();
    void setPowered(bool on);
    void prepareRun(std::uint32_t index);
    void schedule();
    void startRun(Slot& slot);
    void armInterrupt(bool single, std::uint32_t toRead) const;
    void interruptHandler();
    void timeoutHandler();
    void completionHandler();
    OSPRYResult judge(const Slot& slot);
    void finishSlot(OSPRYResult result);

    const Description description_;
    std::uintptr_t registers_ = 0;
    std::uint32_t thresholds_ = 0; ///< the first timing register, as the start left it
    bool fatal_timeouts_ = false;

    kor_lock lock_{};
    std::array<Slot, slot_count> slots_{};
    std::array<_kor_semaphore, slot_count> finished_{};
    std::uint32_t ready_ = 0; ///< a bit for each slot
    std::uint32_t current_ = 0;
    bool busy_ = false, powered_ = false;

    RunLoopEventSource completion_;
    TimerRunLoopEventSource timeout_;
    std::array<std::uint32_t, counters> counts_{};
    kor_lasting_report traffic_;
    PowerStateLog power_log_;
};
