#pragma once

#include "chip/coprocessor.h"

#include <map>

namespace chip {

/// A coprocessor whose firmware maps one region of the host's memory where it likes, and speaks of
/// it by its own addresses. Through this view the framework's channels and servers work as if those
/// were the host's: what they lend and look up lies in the region.
class SharedRegion final : public Coprocessor {
  public:
    SharedRegion(Coprocessor& coprocessor, std::size_t size)
        : real_(coprocessor), region_(coprocessor.lend(size)) {}
    ~SharedRegion() override;

    /// By the device's address.
    const SharedMemory& whole() const { return region_; }
    /// The firmware has told where it sees the region. Nothing of it is lent then.
    void place_at(std::uint64_t address);

    SharedMemory lend(std::size_t size) override;
    void take_back(const SharedMemory& memory) override { lent_.erase(memory.data - region_.data); }
    SharedMemory share(const SharedMemory&) override { return {}; }
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override;

    void attach(std::uint64_t address, std::uint64_t size, Device& device) override {
        real_.attach(address, size, device);
    }
    Line& irq() override { return real_.irq(); }
    Line& fiq() override { return real_.fiq(); }
    void connect_timer(unsigned timer, Line& line) override { real_.connect_timer(timer, line); }
    void start(std::uint64_t argument = 0) override { real_.start(argument); }
    bool stopped() override { return real_.stopped(); }
    void pause() override { real_.pause(); }
    std::uint64_t now() override { return real_.now(); }
    void set_alarm(Alarm& alarm, std::uint64_t time) override { real_.set_alarm(alarm, time); }
    void hold() override { real_.hold(); }
    void release() override { real_.release(); }

  private:
    Coprocessor& real_;
    const SharedMemory region_;
    std::uint64_t base_ = 0;
    std::map<std::size_t, std::size_t> lent_; ///< sizes by offset
};

} // namespace chip
