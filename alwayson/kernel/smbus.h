#pragma once
// The kernel's own master of an SMBus, on the plain I2C controller. Thread context; a transaction
// waits for its end. This product's board has no such controller.

#include "alwayson/kernel/device.h"
#include "alwayson/kernel/i2c_registers.h"
#include "kernel/sync/lock.h"
#include "kernel/sync/semaphore.h"

#include <array>
#include <initializer_list>
#include <optional>
#include <span>

/// Operations besides the common ones. Each KOR_DEV_RESUME is one more user of the block's power,
/// and each KOR_DEV_HIBERNATE one less.
enum : std::uint32_t {
    KOR_SMBUS_SET_DIVIDER = 20,
    /// Argument: a kor_smbus_callback, or 0; out: its argument.
    KOR_SMBUS_ON_COMPLETION = 21,
};
/// Hears how each transaction has ended, on the thread that ran it.
using kor_smbus_callback = void (*)(void* argument, kor_status status);

/// Not as many bytes have come as were asked for.
inline constexpr kor_status KOR_ST_COUNT_MISMATCH = 0x80000014;

struct kor_smbus_settings {
    const char* name = nullptr;
    std::uint64_t address = 0;
    std::uint32_t interrupt = 0, power_key = 0;
    /// It doesn't start without all six.
    std::array<std::optional<std::uint32_t>, 5> configuration{};
    std::optional<std::uint32_t> divider{};
};

/// Transactions answer KOR_ST_NOT_FOUND when nobody acknowledges, KOR_ST_BAD_CONFIGURATION for a
/// jammed bus, and KOR_ST_NOT_ACTIVE while the block is busy or has no power.
class dev_smbus : public kor_hub_device<dev_smbus> {
  public:
    static constexpr std::size_t fifo_size = 128; ///< command words, and bytes received
    static constexpr std::size_t longest_block = fifo_size - 3;

    struct Flags {
        bool first, second; ///< bits 3 and 4 of the status register
    };
    /// The device's section of a crash log.
    struct CrashRecord {
        char name[16];
        std::uint32_t status, levels, configuration, interrupt_enable;
    };

    constexpr explicit dev_smbus(const kor_smbus_settings& settings)
        : kor_hub_device(settings.address, i2c_registers::size), settings_(settings) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);
    Flags flags() const;

    // `chip` is an address of seven bits. Words travel low byte first.
    kor_status quick_command(std::uint8_t chip, bool reads);
    kor_status send_byte(std::uint8_t chip, std::uint8_t value);
    kor_status receive_byte(std::uint8_t chip, std::uint8_t* value);
    kor_status write_byte(std::uint8_t chip, std::uint8_t command, std::uint8_t value);
    kor_status read_byte(std::uint8_t chip, std::uint8_t command, std::uint8_t* value);
    kor_status write_word(std::uint8_t chip, std::uint8_t command, std::uint16_t value);
    kor_status read_word(std::uint8_t chip, std::uint8_t command, std::uint16_t* value);
    kor_status write_block(std::uint8_t chip, std::uint8_t command,
                           std::span<const std::uint8_t> bytes);
    /// The chip's count has to be their number.
    kor_status read_block(std::uint8_t chip, std::uint8_t command, std::span<std::uint8_t> bytes);

  private:
    using Bytes = std::span<const std::uint8_t>;

    kor_status start();
    kor_status use_power(bool takes);
    bool has_power() const;
    kor_status program();
    std::size_t dump(std::span<std::byte> room) const;

    kor_status transact(std::uint8_t chip, std::initializer_list<std::uint8_t> head, Bytes body,
                        std::span<std::uint8_t> answer);
    kor_status run(std::span<std::uint32_t> words, std::span<std::uint8_t> answer);
    kor_status execute(std::span<const std::uint32_t> words, std::span<std::uint8_t> answer);
    kor_status await_end();
    std::uint32_t collect_events();

    kor_smbus_settings settings_;
    kor_lock lock_{};
    _kor_semaphore interrupted_;
    std::uint32_t users_ = 0;
    std::uint32_t events_ = 0; ///< of the latest transaction
    kor_smbus_callback callback_ = nullptr;
    void* callback_argument_ = nullptr;
};
