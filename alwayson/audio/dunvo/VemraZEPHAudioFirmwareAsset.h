#pragma once
// Keeps the image that the DSP gets at its next power-up. The host may replace it, read it and
// patch it.

#include "alwayson/audio/graph/VemraZEPHAudioNodeBase.h"

namespace audio {

class VemraZEPHAudioResource {
  public:
    explicit VemraZEPHAudioResource(std::span<std::byte> storage) : storage_(storage) {}

    OSPRYResult relocate(std::span<std::byte> storage);
    OSPRYResult updateWithResource(OSPRYBytes data);

    std::size_t getMemoryAllocationSize() const { return storage_.size(); }
    std::span<std::byte> getBuffer() const { return storage_.first(used_); }
    std::size_t getBufferSize() const { return used_; }
    bool isWriteAccessLocked() const { return writeLocks != 0; }

    Code tag = code("none");
    std::uint32_t checksum = 0;
    int writeLocks = 0;

  private:
    std::span<std::byte> storage_;
    std::size_t used_ = 0;
};

class VemraZEPHAudioFirmwareAsset final : public VemraZEPHAudioNodeBase {
  public:
    VemraZEPHAudioFirmwareAsset(VemraZEPHAudioPropertyTable& table, std::span<std::byte> storage);
    OSPRYBytes getBuffer() const { return mFirmwareResource.getBuffer(); }

  private:
    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    OSPRYResult _readRegister(OSPRYBytes address, std::span<std::byte> data) override;
    OSPRYResult _writeRegister(OSPRYBytes address, OSPRYBytes data) override;
    OSPRYResult _locate(OSPRYBytes address, std::size_t inDataSize, std::byte*& place) const;

    VemraZEPHAudioResource mFirmwareResource;
};

} // namespace audio
