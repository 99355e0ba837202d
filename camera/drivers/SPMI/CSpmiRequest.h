#pragma once
// One command on the SPMI bus, as the controller's request queue takes it: a header word, and for
// the extended writes their bytes. Operations answer 0, or 1 after an error line.

#include "pellum/types.h"

#include <array>
#include <span>

enum eSpmiCommand : std::uint32_t {
    SPMI_EXT_WRITE = 0x00,
    SPMI_RESET = 0x10,
    SPMI_SLEEP = 0x11,
    SPMI_SHUTDOWN = 0x12,
    SPMI_WAKEUP = 0x13,
    SPMI_AUTHENTICATE = 0x14,
    SPMI_MASTER_READ = 0x15,
    SPMI_MASTER_WRITE = 0x16,
    SPMI_EXT_READ = 0x20,
    SPMI_EXT_WRITE_LONG = 0x30,
    SPMI_EXT_READ_LONG = 0x38,
    SPMI_REG_WRITE = 0x40,
    SPMI_REG_READ = 0x60,
    SPMI_REG0_WRITE = 0x80,
    SPMI_NO_COMMAND = 0x7FFFFFFF,
};

/// What a command carries.
struct SpmiShape {
    eSpmiCommand command;
    std::uint8_t codes;        ///< how many command bytes, from its own on, mean it
    std::uint8_t maxSize;      ///< where that is above 1, the command byte holds the size less 1
    std::uint16_t addressMask; ///< 0: no address
    bool reads;

    static constexpr std::size_t largest = 16;
    /// The shape of a command byte's request; SPMI_NO_COMMAND for one that the controller doesn't
    /// have.
    static SpmiShape Of(std::uint32_t code);

    bool ToMaster() const { return command == SPMI_MASTER_READ || command == SPMI_MASTER_WRITE; }
    bool HasShortAddress() const { return command == SPMI_REG_WRITE || command == SPMI_REG_READ; }
    /// The slave's or the master's, in a request's or a response's header.
    std::uint8_t IdOf(std::uint32_t header) const {
        return ToMaster() ? header >> 12 & 3 : header >> 8 & 15;
    }
};

class CSpmiRequest {
  public:
    /// With `interruptEnable` its response raises an interrupt and signals the semaphore.
    int Initialize(eSpmiCommand command, std::uint8_t id, bool requestFlag, bool interruptEnable,
                   SEMA semaphore);
    int InitializeReadInternal(std::uint16_t address, std::uint8_t* destination, std::uint8_t size);
    int InitializeWriteInternal(std::uint16_t address, const std::uint8_t* data, std::uint8_t size);
    int AddressSet(std::uint16_t address);
    /// Its caller has gone: the response is taken and dropped.
    void Disown() {
        destination_ = nullptr;
        semaphore_ = 0;
    }
    void DbgLevelSet(int level) { debugLevel_ = level; }

    eSpmiCommand Command() const { return shape_.command; }
    std::uint32_t Header() const { return header_; }
    std::uint8_t Id() const { return shape_.IdOf(header_); }
    std::uint16_t Address() const { return header_ >> 16 & shape_.addressMask; }
    std::uint8_t Size() const { return size_; }
    bool InterruptEnabled() const { return (header_ & interrupt) != 0; }
    SEMA Semaphore() const { return semaphore_; }
    std::uint8_t* Destination() const { return destination_; }
    /// The bytes that follow the header.
    std::span<const std::uint8_t> Payload() const {
        return std::span(payload_).first(shape_.maxSize > 1 && !shape_.reads ? size_ : 0);
    }

  private:
    static constexpr std::uint32_t flag = 1 << 14, interrupt = 1 << 15;

    int SizeSet(std::uint8_t size, bool reads);

    SEMA semaphore_ = 0;
    std::uint8_t* destination_ = nullptr;
    SpmiShape shape_ = {SPMI_NO_COMMAND, 0, 0, 0, false};
    int debugLevel_ = 0;
    std::uint32_t header_ = 0;
    std::array<std::uint8_t, SpmiShape::largest> payload_ = {};
    std::uint8_t size_ = 0;
};
