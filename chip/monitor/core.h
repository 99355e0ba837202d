#pragma once
// A coprocessor on a processor of its own, behind an address map of its own.

#include "chip/coprocessor.h"
#include "chip/monitor/address_map.h"
#include "chip/monitor/guest.h"

namespace chip::monitor {

class Core final : public Coprocessor {
  public:
    struct Settings {
        const char* name;
        std::uint64_t memory = 0;                  ///< where the image's memory lies, and its entry
        std::size_t memory_size = 16 << 20;        ///< whole pages
        std::uint64_t lent_memory = 0x80000000;    ///< where the host's memory appears
        std::uint32_t identification = 0x610f2400; ///< MIDR_EL1
    };
    explicit Core(const Settings& settings);
    ~Core() override;
    const Settings& settings() const { return settings_; }

    /// Puts a file of the machine's user at the start of the image's memory. False when it is
    /// missing or too big.
    bool load(const char* path);

    void attach(std::uint64_t address, std::uint64_t size, Device& device) override {
        map_.attach(address, size, device);
    }
    Line& irq() override { return guest_.irq(); }
    Line& fiq() override { return guest_.fiq(); }
    void connect_timer(unsigned timer, Line& line) override { guest_.connect_timer(timer, line); }

    SharedMemory lend(std::size_t size) override;
    void take_back(const SharedMemory& memory) override { map_.take_back(memory.address); }
    SharedMemory share(const SharedMemory& memory) override { return map_.share(memory); }
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override {
        return map_.memory(address, size);
    }

    /// Bytes of memory that the firmware can reach: its own, and what it has been lent.
    std::size_t reach() const { return map_.size(); }

    void start(std::uint64_t argument = 0) override { guest_.start(argument); }
    bool stopped() override { return guest_.stopped(); }

    std::uint64_t now() override;
    /// Rings while the host is in pause().
    void set_alarm(Alarm& alarm, std::uint64_t time) override;
    void hold() override;
    void release() override;
    /// Ends the run with a report when the host has waited for minutes.
    void pause() override;
    /// A long program has come further: the time in which it must end begins anew.
    void be_patient();

    /// For good. Of several coprocessors all must be off before the first one's devices go.
    void switch_off() { guest_.switch_off(); }
    /// Prints where the firmware is and what is in its registers.
    void show() { guest_.show(); }
    /// Calls the function on the firmware's processor, between two of its instructions. There it
    /// can count them (instructions.h), and see memory as the firmware does (guest_memory.h).
    void look_inside(const std::function<void()>& function) { guest_.look_inside(function); }

  private:
    [[noreturn]] static void give_up();

    const Settings settings_;
    AddressMap map_;
    std::span<std::byte> memory_; ///< the image's
    Guest guest_;
    std::vector<Alarm*> alarms_; ///< that were ever set here
};

/// Puts a new one in its place, with this image. It is off, and has no devices any more; whoever
/// knew it has the new one.
bool renew(Core& core, const char* path);

} // namespace chip::monitor
