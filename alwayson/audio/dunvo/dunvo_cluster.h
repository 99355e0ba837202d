#pragma once
// Clears the DSP's cores and loads an image into them. The DSP has power meanwhile; its memory
// takes only accesses of 32 bits.

#include "alwayson/audio/dunvo/DunvoImage.h"

namespace audio {

/// Brings the segments to their places, and keeps the two register images.
class DunvoMapper {
  public:
    /// For both register images. More is only logged.
    static constexpr std::size_t heap_budget = 5120;

    /// Register images of other sizes than the first load's are refused, until release().
    kor_status performMapSegments(const DunvoImage& image);
    void load(const DunvoImage& image) const;
    void release();
    std::size_t heapInUse() const { return regpre_.size() + regpost_.size(); }

  private:
    static kor_status keep(std::span<std::byte>& copy, OSPRYBytes pairs, const char* name);
    static void postSegmentLoad(OSPRYBytes pairs);

    std::span<std::byte> regpre_, regpost_;
};

class DunvoCluster {
  public:
    kor_status powerOn() { return initMemories(); }
    kor_status loadFirmware(OSPRYBytes dunvo_firmware);

    DunvoMapper mapper;
    // The names that the last image has told.
    char names[2][257] = {"?", "?"};
    std::uint32_t build = 0;

  private:
    static kor_status initMemories();
    static void clearCore(std::uint32_t core);
};

/// Bytes beyond the last whole word are left out.
void write_dsp_words(std::uint32_t offset, OSPRYBytes data);

} // namespace audio
