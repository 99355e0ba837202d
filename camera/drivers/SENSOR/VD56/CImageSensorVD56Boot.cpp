// What a boot sends, and the keys that the host and the sensor tell each other.

#include "camera/drivers/SENSOR/VD56/CImageSensorVD56.h"
#include "camera/drivers/SENSOR/family/stand_ins.h"

#include <algorithm>
#include <cstring>

using imx::HostSequence;

void CImageSensorVD56::ClockListSend(std::span<const std::uint16_t> registers) {
    secureStreamReady_ = false;
    for (const std::uint16_t reg : registers)
        Send({{reg, imx::stand_in(reg)}});
    Send({family_.registers.command(1)});
}

void CImageSensorVD56::SectionSend(HostSequence::Section section, const vd56::BootLists& own) {
    if (hostSequence_) return SensorConfigUpdate(hostSequence_.Get(section));
    const bool isPatch = section == HostSequence::patch;
    const std::size_t count = isPatch                         ? own.patch
                              : section == HostSequence::last ? own.final
                                                              : own.certificate;
    if (count == 0) return;
    const unsigned window = isPatch ? family_.registers.patch_window : vd56::certificate_window;
    const std::uint8_t end = isPatch                         ? family_.patchWritten
                             : section == HostSequence::last ? family_.finish
                                                             : family_.certificateWritten;
    SensorConfigUpdate(imx::RegisterList(window, count).end_with({family_.registers.command(end)}));
}

int CImageSensorVD56::SecureBootSeqSet(void* blob, unsigned int size) {
    const imx::Field command = family_.registers.command;
    const std::uint8_t ends[] = {family_.certificateWritten, family_.patchWritten,
                                 family_.hostFinish};
    if (hostSequence_) {
        PELLUM_ERROR(debugLevel_, "boot sequence already uploaded.\n");
        return 1;
    }
    if (blob == nullptr || silicon_ == nullptr) return 1;
    const CScopedLock lock(mutexBoot_);
    if (!hostSequence_.Take({static_cast<const std::uint8_t*>(blob), size}, 1, false)) return 1;
    using enum HostSequence::Section;
    for (const auto section : {certificate, patch, last}) {
        const bool isLeftOut = section == last && hostSequence_.Get(last).count == 0;
        if (!isLeftOut && !hostSequence_.EndsWith(section, command.address))
            hostSequence_.Add(section, {command(ends[section])});
    }
    return 0;
}

/// 0: it isn't ready.
std::uint32_t CImageSensorVD56::Preboot() {
    PELLUM_MESSAGE(debugLevel_, "%s\n", __func__);
    UpdateTimeStamp("Preboot start");
    if (!Reaches(family_.registers.state, 4, 4, 20, "sensor not ready!\n")) return 0;
    const std::uint32_t low = Read(vd56::system_up), high = Read(vd56::rom_revision);
    PELLUM_MESSAGE(debugLevel_, "return %02x%02x\n", high, low);
    UpdateTimeStamp("Preboot end");
    return high << 8 | low;
}

// --- keys ----------------------------------------------------------------------------------------

int CImageSensorVD56::PublicKeySet(unsigned char* hostKey, unsigned int size,
                                   unsigned long long nonce, unsigned char* kdfKeys,
                                   unsigned int sizeKeys) {
    if (sizeKeys > kdfSize) {
        PELLUM_ERROR(debugLevel_, "%s: %u bytes of key material are refused\n", NameGet(),
                     sizeKeys);
        return 1;
    }
    if (hostKey != nullptr && size == keySize) {
        std::copy_n(hostKey, keySize, hostKey_.emplace().begin());
        keysWait_ = true;
    }
    if (nonce != 0) streamNonce_ = nonce;
    if (kdfKeys != nullptr && sizeKeys != 0) {
        std::copy_n(kdfKeys, sizeKeys, kdfKeys_.begin());
        sizeKeys_ = sizeKeys;
        keysWait_ = true;
    }
    return 0;
}

unsigned int CImageSensorVD56::PublicKeyGet(unsigned char* buffer, unsigned int size,
                                            unsigned char* status, unsigned int sizeStatus) {
    const bool wantsStatus = status != nullptr && sizeStatus != 0;
    if (buffer == nullptr || size < keySize || !IsProvisioned() ||
        (wantsStatus && sizeStatus != 8)) {
        PELLUM_WARNING(debugLevel_, "PublicKeyGet: Not Available. %d\n", size);
        return 0;
    }
    const auto checksAre = [this](std::uint8_t value) {
        return std::ranges::count(keyCheck_, value) == std::ssize(keyCheck_);
    };
    // A boot that ends early has read the key, but its check only comes with the firmware.
    if (!sensorKey_ || (wantsStatus && checksAre(0))) {
        CLogger::Print("%s %s reading ...\n", NameGet(), "PublicKeyGet");
        Send({imx::pause(5)});
        if (BootSequence(own_key) == 0 || !sensorKey_) return 0;
    }
    if (wantsStatus) {
        const auto& [revision, first, second, third] = keyCheck_;
        if (checksAre(0) || checksAre(0xFF)) {
            PELLUM_ERROR(debugLevel_, "PublicKeyGet: Invalid nvm rev & kcv status. %x %x %x %x\n",
                         revision, first, second, third);
            return 0;
        }
        std::memset(status, 0, sizeStatus);
        status[3] = revision;
        status[5] = third;
        status[6] = second;
        status[7] = first;
        PELLUM_MESSAGE(debugLevel_, "%s KCV Status: %02x %02x %02x %02x\n", family_.name, revision,
                       third, second, first);
    }
    std::ranges::copy(*sensorKey_, buffer);
    return keySize;
}

int CImageSensorVD56::EmbeddedDataSet(eImageSensorEmbeddedDataType type, void* buffer,
                                      unsigned int size) {
    if (type == 0 && silicon_ != nullptr) {
        PELLUM_CHECK_TEXT(PRE, "buffer && (size == sizeof(uint64_t))",
                          buffer != nullptr && size == sizeof(streamNonce_));
        std::memcpy(&streamNonce_, buffer, sizeof(streamNonce_));
    }
    return 1;
}
