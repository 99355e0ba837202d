/*
 * Reads and writes a serial EEPROM in pieces of at most 59 bytes, each opened by a two-byte
 * address. IsAttached() builds a driver only if a one-byte read succeeds. Write() also splits at
 * page ends and, after each piece, probes the chip until it answers again. Both return 1 on
 * success and 0 at the first failure, with the pieces before it already done.
 */
#include "camera/drivers/NVSTORAGE/CAS24LS128/CNVStorageCAS24LS128.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"

#include <algorithm>
#include <array>

namespace {

constexpr unsigned short eeprom_address = 0x51;
constexpr std::uint32_t eeprom_size = 16384;
constexpr std::uint32_t eeprom_page =
    64; ///< a write that runs past a page's end wraps to its start
constexpr std::uint32_t longest_transfer = 59;
/// The chip doesn't answer while it stores a page.
constexpr int write_cycle_ms = 5, write_cycles_waited = 4;

// The high byte goes first: 0x1234 is sent as 0x12, 0x34.
std::array<std::uint8_t, 2> word_address(std::uint32_t address) {
    return {static_cast<std::uint8_t>(address >> 8), static_cast<std::uint8_t>(address)};
}

bool read_at(CSMBusController& bus, std::uint32_t address, std::uint8_t* data,
             std::uint32_t length) {
    const auto word = word_address(address);
    return bus.Read(eeprom_address, word.data(), word.size(), data, length, bus.defaultTimeout) ==
           0;
}

/// Silence is an answer here, and no error of the bus.
bool answers(CSMBusController& bus) {
    std::uint8_t byte;
    if (read_at(bus, 0, &byte, 1)) return true;
    // Adding -1u wraps around and so takes one off the counter.
    bus.CounterAdd(-1u);
    return false;
}

} // namespace

CNVStorage* CNVStorageCAS24LS128::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent) {
    if (!answers(*bus)) return nullptr;
    auto* const hDriver = new (std::nothrow) CNVStorageCAS24LS128(*bus, name, parent);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    return hDriver;
}

CNVStorageCAS24LS128::CNVStorageCAS24LS128(CSMBusController& bus, const char* name, CObject* parent)
    : CNVStorage(name, parent, eeprom_address), bus_(bus) {
    nvmDataSize_ = eeprom_size;
}

std::uint32_t CNVStorageCAS24LS128::Read(int address, std::uint8_t* buf, std::uint32_t length) {
    PELLUM_CHECK(ASSERT, buf && length);
    // The last piece is shorter: 100 bytes are read as 59 and 41.
    for (std::uint32_t done = 0; done < length; done += longest_transfer)
        if (!read_at(bus_, address + done, buf + done, std::min(length - done, longest_transfer)))
            return 0;
    return 1;
}

std::uint32_t CNVStorageCAS24LS128::Write(int address, const std::uint8_t* buf,
                                          std::uint32_t length) {
    PELLUM_CHECK(ASSERT, buf && length);
    for (std::uint32_t done = 0; done < length;) {
        const std::uint32_t at = address + done;
        // With 80 bytes for address 100, the first piece is 28 bytes, up to the page's end at 128,
        // and the second the remaining 52.
        const std::uint32_t count =
            std::min({length - done, longest_transfer, eeprom_page - at % eeprom_page});
        const auto word = word_address(at);
        // The wait must follow each piece, the last included, or the next transfer would meet a
        // silent chip.
        if (bus_.Write(eeprom_address, word.data(), word.size(), buf + done, count,
                       bus_.defaultTimeout) != 0 ||
            !AwaitWriteCycle())
            return 0;
        done += count;
    }
    return 1;
}

bool CNVStorageCAS24LS128::AwaitWriteCycle() {
    // Sleeps before each probe, so even a quick chip costs 5 ms, and gives up after about 20.
    for (int cycle = 0; cycle < write_cycles_waited; ++cycle) {
        ISP_delay(0, write_cycle_ms);
        if (answers(bus_)) return true;
    }
    return false;
}
