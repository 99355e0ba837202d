#pragma once
// A serial port: what is written to it is out at once, and what is typed waits until it is read.

#include "chip/device.h"

#include <deque>
#include <string>
#include <string_view>

namespace chip {

class Uart final : public Device {
  public:
    struct Lines {
        Line* receive = nullptr;
        Line* transmit = nullptr;
        Line* error = nullptr;
    };
    Uart() = default;
    explicit Uart(const Lines& lines) : lines_(lines) {}

    static constexpr std::uint64_t size = 0x40; ///< of its registers

    /// Somebody types. Whoever types waits while the port has no room.
    void type(std::string_view text);
    /// What the firmware has written so far.
    const std::string& output() const { return output_; }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    std::uint32_t& setting(std::uint64_t offset) { return settings_[offset / 4]; }
    void transmit(char character);
    char receive();
    std::uint32_t received() const;
    void raise(std::uint32_t flag, std::uint32_t enable);
    void report();

    Lines lines_;
    std::uint32_t settings_[size / 4] = {};
    std::uint32_t flags_ = 0;
    std::deque<char> input_;
    std::string output_;
};

} // namespace chip
