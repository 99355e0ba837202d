#pragma once
// The Pirol chip on its bus, for the drivers of its supplies and of its pins. Its registers are
// bytes with 16-bit addresses.

#include "camera/drivers/I2C/CSMBusController.h"

#include <algorithm>

class PirolBus {
  public:
    static constexpr unsigned short address = 0x40;
    /// A load switch is driven in both states.
    static constexpr std::uint8_t switch_on = 0x81, switch_off = 0x80;

    explicit PirolBus(CIOController* bus) : bus_(*static_cast<CSMBusController*>(bus)) {}

    /// The bytes are zeros when it fails.
    bool Read(unsigned short reg, std::span<unsigned char> bytes) const {
        const bool done = bus_.Read(address, HighByteFirst(reg).data(), sizeof(reg), bytes.data(),
                                    bytes.size(), bus_.defaultTimeout) == SMB_OK;
        if (!done) std::ranges::fill(bytes, 0);
        return done;
    }
    std::uint8_t Read(unsigned short reg) const {
        unsigned char value = 0;
        Read(reg, {&value, 1});
        return value;
    }
    /// Whether the chip has taken it.
    bool Send(unsigned short reg, std::uint8_t value) const {
        return bus_.Write(address, reg, value, bus_.defaultTimeout) == SMB_OK;
    }
    /// With a flush, whose result it answers.
    int Write(unsigned short reg, std::uint8_t value) const {
        Send(reg, value);
        return Flush();
    }
    int Flush() const { return bus_.Trigger(false, I2C_UPDATE_UNTIMED, 0); }

    /// The converter's 12 bits, from the two bytes of its result.
    static std::uint16_t Reading(const unsigned char (&result)[2]) {
        return static_cast<std::uint16_t>((result[0] & 0x0F) | result[1] << 4);
    }

  private:
    CSMBusController& bus_;
};
