#pragma once
// Reads and writes the registers of I2C chips for the host and the camera.

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/core/OSPRYService.h"

class I2CService final : public OSPRYService {
  public:
    struct [[gnu::packed]] Request {
        std::uint32_t flags; ///< I2CDevice::Flags
        std::uint8_t bus;
        std::uint8_t device; ///< 7 bits
        std::uint16_t address;
    };

    /// Their data: a Request, a byte with the count, and what is to be written.
    static constexpr std::uint16_t read = 32, write = 33;

    OSPRYResult init(RunLoop* loop) override;
    OSPRYResult probe(RunLoop* loop, std::uint32_t* rank) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    /// Through whichever kind of controller the board has for the bus. Thread context.
    OSPRYResult access(const Request& request, BusDevice::Buffer data, bool isRead);

  private:
    bool allowed(const Request& request) const;

    bool has_companion_ = false;
    OSPRYBoard* board_ = nullptr;
    kor_lock lock_{}; ///< for the script controllers' channel that is set aside for this
};
