#pragma once
// A CSI-2 receiver with its D-PHY. It passes a sensor's frames on when it is running and lanes,
// rate, format and size are the sensor's; every other frame is an error.

#include "chip/coprocessor.h"
#include "chip/devices/core/register_memory.h"
#include "chip/devices/sensor/frame.h"

#include <map>

namespace chip {

class CsiReceiver final : public SensorPort {
  public:
    /// The bits of the wrapper's error status.
    enum Error : std::uint32_t { lanes = 1, rate = 2, format = 4, size = 0x10, packet = 0x800 };

    CsiReceiver(Coprocessor& coprocessor, unsigned number, Line& interrupt);

    void connect(FrameSink* front_end) { front_end_ = front_end; }
    /// As if it had happened on the lanes.
    void report(std::uint32_t errors);

    bool is_running();
    /// A register of the D-PHY, as written through the test interface.
    std::uint8_t phy_register(std::uint16_t address) { return phy_[address]; }
    std::uint8_t range_code() { return phy_register(2); }
    /// So far.
    std::uint32_t frames() const { return frames_; }
    std::uint32_t errors() const { return errors_; }

    void frame_starts(const SensorFrame& frame) override;
    void frame_ends(const SensorFrame& frame) override;
    void frame_breaks() override;

  private:
    struct Block : Device {
        Block(CsiReceiver& owner, const char* name) : receiver(owner), registers(name, 0x100) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
            return registers.read(offset, bytes);
        }
        std::uint32_t word(std::uint64_t offset) {
            return static_cast<std::uint32_t>(registers.read(offset, 4));
        }
        CsiReceiver& receiver;
        RegisterMemory registers;
    };
    struct Core final : Block {
        using Block::Block;
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    };
    struct Wrapper final : Block {
        using Block::Block;
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    };

    void drive_test_interface(std::uint32_t before, std::uint32_t control);
    std::uint32_t disagreements(const SensorFrame& frame);
    void update();

    Line& interrupt_;
    Core core_{*this, "CSI-2 receiver"};
    Wrapper wrapper_{*this, "CSI-2 wrapper"};
    FrameSink* front_end_ = nullptr;

    std::map<std::uint16_t, std::uint8_t> phy_;
    std::uint8_t test_code_ = 0;
    std::uint8_t test_page_ = 0;

    bool locked_ = false; ///< the PHY then follows a sensor that changes its rate
    bool passing_ = false;
    std::uint32_t frames_ = 0;
    std::uint32_t errors_ = 0;
};

} // namespace chip
