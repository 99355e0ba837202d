// What the projector's chips remember of their making, and what the host knows of it.

#include "camera/drivers/CAPACITY/CTuskin.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/STROBE/fenwa_registers.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstring>

namespace reg = fenwa_registers;

namespace {

constexpr std::size_t memory_size = 64, header = 16;

/// What is left of `data` from `offset` on, if there is room for all of it.
unsigned copy_rest(std::span<const std::uint8_t> data, std::size_t offset, unsigned char* buffer,
                   std::size_t capacity) {
    if (offset > data.size() || data.size() - offset > capacity) return 0;
    std::ranges::copy(data.subspan(offset), buffer);
    return static_cast<unsigned>(data.size() - offset);
}

} // namespace

bool CStrobeFenwa::KnowsModule() const {
    constexpr std::size_t programmed = 8;
    return std::ranges::any_of(std::span(otpImage_).first<programmed>(),
                               [](u8 it) { return it != 0; });
}

/// The image ends with a second copy of its first bytes.
void CStrobeFenwa::GetOTPVersion() {
    if (!KnowsModule()) {
        const bool isOpen = ChangeOTPPage(1) == 0;
        const std::span<u8> image = otpImage_;
        for (const auto part : {image.first(memory_size), image.subspan(memory_size)})
            if (!isOpen || !Read(reg::otp_window, part)) std::ranges::fill(part, 0);
        ChangeOTPPage(0);
    }
    std::ranges::copy(fenwa::limits_of(otpImage_), limits_.currents.begin());
    SerialPrint();
}

void CStrobeFenwa::SerialPrint() const {
    const auto& it = otpImage_;
    CLogger::Print("FENWA - SN: %02x%02x%02x%02x%02x%02x%02x%02x%02x%02x\n", it[0x0B],
                   (it[0x0A] & 0xC0) | (it[0x18] & 0x3F), it[0x17], it[0x16], it[0x15], it[0x14],
                   it[0x13], it[0x12], it[0x11], it[0x10]);
}

unsigned int CStrobeFenwa::ProjectorHWVersionGet() {
    constexpr unsigned newChip = 0x01000000;
    if (tuskin_ == nullptr) return 0;
    return (otpImage_[0x3F] & 0x3F) | (chipId_ & newChip ? 0x200 : 0x100);
}

int CStrobeFenwa::GetProjectorSpec(ProjectorSpec* pSpec) {
    static constexpr struct {
        u16 version, build;
        u32 width;
        u16 compatClass;
    } classes[] = {{0x104, 0x42, 9000, 6},
                   {0x103, 0x53, 7500, 4},
                   {0x103, 0x51, 3600, 3},
                   {0x102, 0x51, 3600, 2},
                   {0x102, 0x50, 3600, 1}};
    PELLUM_CHECK(ASSERT, pSpec);
    if (tuskin_ != nullptr) bexilBuild_ = tuskin_->GetBexilBuild();
    const auto& [currents, flood] = limits_;
    const auto& constants = specConstants_;
    *pSpec = {.compatClass = 0,
              .hwVersion = static_cast<u16>(ProjectorHWVersionGet()),
              .maxCurrent = {currents[0], currents[1], currents[2]},
              .calCurrent = {0, 0, flood.current()},
              .pulseWidth = {constants[0], 0, flood.width, constants[3], constants[1]},
              .limits = {constants[2], constants[6], constants[4], constants[5]},
              .moduleBuild = bexilBuild_};
    for (const auto& it : classes)
        if (it.version == pSpec->hwVersion && it.build == bexilBuild_ && it.width == flood.width)
            pSpec->compatClass = it.compatClass;
    return 0;
}

unsigned int CStrobeFenwa::NVMDataGet(eProjectorComponent component, unsigned int offset,
                                      unsigned char* buffer, unsigned int capacity) {
    PELLUM_CHECK(ASSERT, buffer != 0);
    constexpr eProjectorComponent driver{0}, tuskin{1};
    if (component == driver)
        return copy_rest(std::span(otpImage_).subspan<header>(), offset, buffer, capacity);
    if (component != tuskin || tuskin_ == nullptr) return 0;
    unsigned long length = 0;
    const unsigned char* const data = tuskin_->OTPDataGet(&length);
    return copy_rest({data, length}, offset, buffer, capacity);
}

int CStrobeFenwa::GetSerialNumberString(char* buffer, unsigned int size) {
    if (buffer == nullptr || tuskin_ == nullptr) return 1;
    unsigned long length = 0;
    const char* const serial = tuskin_->GetBexilSN(&length);
    if (length > size) return 1;
    std::copy_n(serial, length, buffer);
    return 0;
}

// --- from the host -------------------------------------------------------------------------------

void CStrobeFenwa::SetGavrelSN(unsigned char* pSN) {
    PELLUM_CHECK(ASSERT, pSN);
    constexpr std::size_t maker = 11;
    constexpr char moskar[] = {'J', 'Y', 'K', 'Y'};
    if (std::memcmp(pSN + maker, moskar, sizeof(moskar)) == 0) {
        isMoskar_ = true;
        limits_.flood = {1'754'000, 2500};
    }
    CLogger::Print("%s SN: %s, cal current %d uA pw %d uS\n", isMoskar_ ? "MOSKAR" : "GAVREL", pSN,
                   limits_.flood.microamperes, limits_.flood.width);
}

void CStrobeFenwa::SetCalCurrents(unsigned int* currents) {
    PELLUM_CHECK(ASSERT, currents);
    constexpr u64 unit = 25;
    if (currents[2] != 0 && !isMoskar_)
        limits_.flood.microamperes = static_cast<u32>(std::min(currents[2] * unit, u64{~0u}));
    CLogger::Print("update %s: cur %d pw %d\n", isMoskar_ ? "MOSKAR" : "GAVREL",
                   limits_.flood.microamperes, limits_.flood.width);
}

void CStrobeFenwa::SetBexilParams(unsigned char* data, unsigned int size) {
    if (tuskin_ != nullptr) tuskin_->SetBexilParams(data, size);
}

int CStrobeFenwa::ChangeOTPPage(unsigned int page) {
    if (page > 1) {
        CLogger::Print("OTP page %u is out of range [0:1].\n", page);
        return 1;
    }
    Update(reg::otp_access, static_cast<u8>(page));
    return 0;
}

int CStrobeFenwa::EnableTestMode(bool on) {
    Update(reg::test_mode, on ? testKey : 0);
    return 0;
}
