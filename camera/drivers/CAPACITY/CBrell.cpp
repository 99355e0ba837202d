#include "camera/drivers/CAPACITY/CBrell.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/CAPACITY/AlwaysOnBus.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <new>

namespace {
namespace brell {

constexpr std::uint8_t address = 0x33;
enum : std::uint16_t { identification = 0, offset = 15, status = 36, conversion = 50 };
constexpr unsigned identity = 0x740E;
constexpr std::uint8_t start = 0x80, busy = 0x40, value_field = 0x3F;
constexpr int polls = 20;

unsigned long long microseconds() { return IspTimeCodeGet() / (ISP_TIME_CODES_PER_MS / 1000); }
int since(std::uint64_t then) { return static_cast<int>(microseconds() - then); }

int read(std::uint16_t reg, std::uint8_t* data, std::uint8_t length) {
    AlwaysOnBus* const bus = AlwaysOnBus::instance;
    return bus != nullptr ? bus->SendI2CReadMsgToZeph(0, 0, address, reg, length, data) : -1;
}

unsigned identify() {
    std::uint8_t bytes[2] = {};
    return read(identification, bytes, sizeof(bytes)) < 0 ? 0xFFFF : bytes[1] << 8 | bytes[0];
}

} // namespace brell
} // namespace

CBrell* CBrell::IsAttached(CSMBusController*, const char* name, CObject* parent) {
    if (AlwaysOnBus::instance == nullptr) {
        CLogger::Print("BL not detected.\n");
        return nullptr;
    }
    const unsigned identity = brell::identify();
    CBrell* const hDriver = new (std::nothrow) CBrell(name, parent);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    PELLUM_TRACE(hDriver->debugLevel_, "  - %s, %x, %p %p\n", name, identity, parent, nullptr);
    hDriver->present_ = identity == brell::identity;
    hDriver->Reset();
    if (hDriver->present_) hDriver->GetTemperature(true);
    return hDriver;
}

int CBrell::Trace() const {
    PELLUM_TRACE(debugLevel_, " BRELL\n");
    return 0;
}

// --- registers -----------------------------------------------------------------------------------

bool CBrell::CheckDevice() {
    if (!present_) {
        present_ = brell::identify() == brell::identity;
        PELLUM_MESSAGE(debugLevel_, "CheckDevice %x\n", present_);
    }
    return present_ && AlwaysOnBus::instance != nullptr;
}

int CBrell::BrellWriteByte(unsigned short reg, unsigned char value) {
    if (!CheckDevice()) return -1;
    const int result =
        AlwaysOnBus::instance->SendI2CWriteMsgToZeph(0, 0, brell::address, reg, 1, &value);
    PELLUM_MESSAGE(debugLevel_, "BrellWriteByte(%d) %02x %02x\n", result, reg, value);
    return result;
}

int CBrell::BrellSeqRead(unsigned short reg, unsigned char* data, unsigned char length) {
    if (!CheckDevice()) return -1;
    const int result = brell::read(reg, data, length);
    PELLUM_MESSAGE(debugLevel_, "BrellSeqRead(%d) %02x %02x\n", result, reg, data[0]);
    return result;
}

std::uint32_t CBrell::Status() {
    std::uint8_t status = 0;
    return BrellSeqRead(brell::status, &status, 1) < 0 ? ~0u : status;
}

// --- the temperature -----------------------------------------------------------------------------

int CBrell::ConversionStart() {
    const int result = BrellWriteByte(brell::conversion, brell::start);
    conversionStart_ = brell::microseconds();
    return result;
}

/// Answers the first transfer that fails. A conversion that doesn't end leaves `reading` busy.
int CBrell::Convert(bool pipelined, std::uint64_t called, std::uint8_t& reading) {
    if (pipelined) {
        if (const int result = BrellSeqRead(brell::conversion, &reading, 1); result < 0)
            return result;
        if (reading & brell::busy)
            PELLUM_ERROR(debugLevel_, "BL temperature read BUSY. %02x (started @%llu - %d)\n",
                         reading, conversionStart_ + 0ull, brell::since(conversionStart_));
        reading &= brell::value_field;
        return ConversionStart();
    }
    int result = ConversionStart();
    for (int poll = 0; poll < brell::polls && result >= 0; ++poll) {
        ISP_delay(0, 1);
        result = BrellSeqRead(brell::conversion, &reading, 1);
        if ((reading & brell::busy) == 0) return result;
    }
    if (result >= 0)
        PELLUM_ERROR(debugLevel_, "BL temperature read timeout. %02x (started @%llu %llu - %d)\n",
                     reading, called + 0ull, conversionStart_ + 0ull,
                     brell::since(conversionStart_));
    return result;
}

int CBrell::GetTemperature(bool pipelined) {
    constexpr std::uint64_t fresh = 1'000'000;
    const std::uint64_t called = brell::microseconds();
    if (called - conversionStart_ > fresh) pipelined = false; // an earlier session's says nothing
    std::uint8_t reading = 0;
    int result = 0;
    if (offset_ == unknownOffset && (result = BrellSeqRead(brell::offset, &reading, 1)) >= 0)
        offset_ = reading & brell::value_field;
    if (result >= 0) result = Convert(pipelined, called, reading);
    if (result < 0)
        PELLUM_ERROR(debugLevel_, "Cannot access brell (%d). %d\n", result, brell::since(called));
    if (result < 0 || (reading & brell::busy)) return noTemperature;
    return static_cast<int>(((reading & brell::value_field) - offset_) * 2.58 + 30.0);
}

std::uint64_t CBrell::SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t b,
                                std::uint64_t) {
    const auto reg = static_cast<unsigned short>(a);
    if (cmd == 3) BrellWriteByte(reg, static_cast<unsigned char>(b));
    if (cmd == 2) {
        unsigned char bytes[32] = {};
        BrellSeqRead(reg, bytes, static_cast<unsigned char>(std::min(b, sizeof(bytes))));
        CLogger::Print("BRELL read: %02x %02x %02x %02x\n", bytes[0], bytes[1], bytes[2], bytes[3]);
    }
    if (cmd == 1 && a == 5) {
        const int celsius = GetTemperature(b != 1);
        CLogger::Print("BRELL temp: %d C.\n", celsius);
        return static_cast<std::uint64_t>(celsius);
    }
    if (cmd == 1 && a == 4) {
        const std::uint32_t status = Status();
        CLogger::Print("BRELL status: %02x\n", status);
        return status;
    }
    return 0;
}
