#pragma once

#include "chip/devices/encoder/pio_dma.h"
#include "chip/devices/encoder/pipe.h"
#include "chip/devices/encoder/search.h"
#include "chip/devices/encoder/transcode.h"

namespace chip {

/// The video encoder behind its registers. Offsets are those of `encoder/registers.h`.
class EncoderHardware final : public Device {
  public:
    /// `lines` gives the interrupt controller's input for a source.
    EncoderHardware(Coprocessor& coprocessor, const video::Fabric::Lines& lines);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// As after power-on.
    void reset();
    /// Which memory the host lets the DMA channels have.
    void limit_reach(video::Fabric::Reach reach) { fabric_.reach = std::move(reach); }

    // For tests.
    /// Sees every whole reconstruction as it lies in memory, with the address of its source's luma.
    void show_pictures(video::Fabric::Witness witness) { fabric_.witness = std::move(witness); }
    std::uint32_t peek(std::uint32_t address) { return fabric_[address]; }
    /// Hears of every write before it takes effect.
    void watch(std::function<void(std::uint32_t address, std::uint32_t value)> watcher) {
        watcher_ = std::move(watcher);
    }
    video::PioDma& pio_dma() { return pio_dma_; }

  private:
    static std::uint32_t checked(std::uint64_t offset, unsigned bytes);
    static bool is_status(std::uint32_t address);
    void cleared(std::uint32_t address, std::uint32_t bits);
    void written(std::uint32_t address, std::uint32_t value);
    void written_to_unit(std::uint32_t address, std::uint32_t value);
    void reset_blocks(std::uint32_t bits);
    void resume_transcodes();

    video::Fabric fabric_;
    video::Search search_{fabric_};
    video::Pipe pipe_{fabric_, [this] { resume_transcodes(); }};
    video::H264Transcode h264_transcode_{fabric_};
    video::HevcTranscode hevc_transcode_{fabric_};
    video::PioDma pio_dma_{fabric_};
    std::function<void(std::uint32_t, std::uint32_t)> watcher_;
};

} // namespace chip
