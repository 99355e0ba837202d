// The memory of a sensor's module, and what it says.

#include "camera/devices/CImageSensor.h"
#include "camera/drivers/NVSTORAGE/CNVStorageColorCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageDpc.h"
#include "camera/drivers/NVSTORAGE/CNVStorageLscCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageSerialNumber.h"
#include "pellum/check.h"

#include <algorithm>
#include <cstring>

namespace {

bool usable(CNVStorageSection* section) { return section != nullptr && section->Validate() != 0; }

/// A section's getters answer less than 1 for what it doesn't have.
template <typename Field>
void take(Field& field, std::int32_t value, unsigned shift = 0) {
    if (value >= 1) field = static_cast<Field>(value << shift);
}

void read_identity(CNVStorageSerialNumber& section, sCImageSensorModuleInfo& info) {
    take(info.ModuleId, section.GetModuleID());
    if (const char* const serial = section.GetSerialNumString()) {
        constexpr std::size_t length = sizeof(info.SerialNumberString) - 1;
        std::strncpy(info.SerialNumberString, serial, length);
        info.SerialNumberString[length] = '\0';
    }
    if (CNVStorageSerialNumber::stDate date; section.GetDate(&date) != 0) {
        info.BuildYear = date.year;
        info.BuildWeek = date.week;
        info.BuildDay = date.day;
    }
    if (CNVStorageSerialNumber::stModuleConfig config; section.GetModuleConfig(&config) != 0) {
        info.IntegratorId = config.integrator;
        info.LensId = config.lens;
        info.LensIdValid = 1;
        info.IRCFId = config.irFilter;
        info.CameraBuild = config.cameraBuild;
        info.ModuleConfig0 = config.item0;
    }
    take(info.NVMRevision, section.GetNVMRevision());
}

void read_colors(CNVStorageColorCal& section, sCImageSensorModuleInfo& info) {
    const std::int32_t mode = section.GetMode();
    if (mode != 0 && mode != 1) return;
    const unsigned shift = section.GetScaleFactor();
    info.ColorCalMode = static_cast<std::uint8_t>(mode);
    sSensorColorCal& ratios = info.ColorCal[mode];
    take(ratios.ARG, section.GetRgA(), shift);
    take(ratios.ABG, section.GetBgA(), shift);
    take(ratios.D50RG, section.GetRgD50(), shift);
    take(ratios.D50BG, section.GetBgD50(), shift);
}

} // namespace

unsigned int CImageSensor::NVMDataGet(unsigned int offset, unsigned char* buffer,
                                      unsigned int length, bool reload) {
    if (nvmData_ == nullptr || offset >= nvmDataSize_) return 0;
    const unsigned int count = std::min(length, nvmDataSize_ - offset);
    if (reload || !nvmLoadedWhole_) {
        nvmLoadedWhole_ = false; // drivers don't load what they believe to be there
        const bool read = NVMDataLoadFromSensor(offset, count);
        if (!read && (reload || !(nvmWasRead_ || nvmIsCached_))) return 0;
        nvmLoadedWhole_ = read && offset == 0 && length == nvmDataSize_;
        nvmIsCached_ |= nvmLoadedWhole_;
    }
    if (buffer != nullptr) std::memcpy(buffer, nvmData_ + offset, count);
    return count;
}

void CImageSensor::NVStorageInit(CNVStorageSerialNumber* sn, CNVStorageColorCal* color,
                                 CNVStorageLscCal* lsc, CNVStorageDpc* dpc) {
    if (usable(sn)) read_identity(*sn, *moduleInfo_);
    if (usable(color)) read_colors(*color, *moduleInfo_);
    if (usable(lsc)) lscCal_ = lsc;
    if (dpc != nullptr) dpc->Validate(); // which repairs it for the driver that wants it
}

unsigned char CImageSensor::ComputeCRC8(const unsigned char* data, unsigned long length,
                                        unsigned char poly) {
    PELLUM_CHECK(ASSERT, data);
    const unsigned generator = poly << 1 | 1;
    unsigned char crc = 0;
    for (const unsigned char byte : std::span(data, length)) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = static_cast<unsigned char>(crc << 1 ^ ((crc & 0x80) != 0 ? generator : 0));
    }
    return crc;
}
