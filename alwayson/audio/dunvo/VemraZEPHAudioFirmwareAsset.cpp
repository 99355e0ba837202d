#include "alwayson/audio/dunvo/VemraZEPHAudioFirmwareAsset.h"

#include "alwayson/audio/capture/AudioPacket.h"
#include "alwayson/audio/check.h"

namespace audio {

OSPRYResult VemraZEPHAudioResource::relocate(std::span<std::byte> storage) {
    AUDIO_REQUIRE(!(isWriteAccessLocked()), OSPRY_ERR_LOCKED_WRITE);
    storage_ = storage;
    used_ = std::min(used_, storage.size());
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioResource::updateWithResource(OSPRYBytes data) {
    if (isWriteAccessLocked()) {
        AUDIO_LOG_FAILURE(condition, "!(isWriteAccessLocked())", OSPRY_ERR_LOCKED_WRITE);
        AUDIO_LOG_ASSERTION("VemraZEPHAudioResource::updateWithResource(sizeof(descriptorHeader), "
                            "&descriptorHeader, inFlag) == 0 ");
        return OSPRY_ERR_LOCKED_WRITE;
    }
    tag = code("FWdt");
    const std::byte* const inResourceData = data.data();
    const std::size_t inResourceDataSize = data.size();
    AUDIO_ASSERT_ARGUMENT(inResourceData != nullptr);
    AUDIO_ASSERT_ARGUMENT(inResourceDataSize > 0);
    AUDIO_ASSERT_ARGUMENT(getMemoryAllocationSize() >= inResourceDataSize);
    std::memmove(storage_.data(), data.data(), data.size());
    used_ = data.size();
    checksum = xor_of_words(getBuffer());
    return OSPRY_OK;
}

VemraZEPHAudioFirmwareAsset::VemraZEPHAudioFirmwareAsset(VemraZEPHAudioPropertyTable& table,
                                                         std::span<std::byte> storage)
    : VemraZEPHAudioNodeBase({node::firmware, code("FWAt"), true}, table),
      mFirmwareResource(storage) {
    value(FirmwareAssetProperties::kAllocationSize) = storage.size();
    value(FirmwareAssetProperties::kImageSize) = value(FirmwareAssetProperties::kChecksum) = 0;
}

OSPRYResult VemraZEPHAudioFirmwareAsset::_setProperty(std::uint32_t id, OSPRYBytes data) {
    using namespace FirmwareAssetProperties;
    if (id >= kAllocationSize && id <= kReserved) return AUDIO_FAILURE(OSPRY_ERR_NOT_WRITABLE);
    if (id != kFirmware) return OSPRY_OK;
    const std::size_t inPropertyDataSize = data.size();
    AUDIO_REQUIRE(!(inPropertyDataSize > mFirmwareResource.getMemoryAllocationSize()),
                  OSPRY_ERR_OVERRUN);
    AUDIO_TRY(mFirmwareResource.updateWithResource(data));
    value(kImageSize) = data.size();
    value(kChecksum) = mFirmwareResource.checksum;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioFirmwareAsset::_locate(OSPRYBytes address, std::size_t inDataSize,
                                                 std::byte*& place) const {
    const std::size_t startAddress = value_of<std::uint32_t>(address);
    AUDIO_REQUIRE(address.size() == 4 && inDataSize % 4 == 0, OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(!((startAddress + inDataSize) > mFirmwareResource.getBufferSize()),
                  OSPRY_ERR_BAD_ARGUMENT);
    place = mFirmwareResource.getBuffer().data() + startAddress;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioFirmwareAsset::_readRegister(OSPRYBytes address,
                                                       std::span<std::byte> data) {
    std::byte* place;
    if (const OSPRYResult result = _locate(address, data.size(), place)) return result;
    std::copy_n(place, data.size(), data.begin());
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioFirmwareAsset::_writeRegister(OSPRYBytes address, OSPRYBytes data) {
    std::byte* place;
    if (const OSPRYResult result = _locate(address, data.size(), place)) return result;
    std::ranges::copy(data, place);
    return OSPRY_OK;
}

} // namespace audio
