#pragma once

#include "chip/devices/encoder/coding/h264_writer.h"
#include "chip/devices/encoder/fabric.h"

#include <map>

namespace chip::video {

/// The H.264 slice headers that the firmware has handed over for a run.
class SliceHeaders {
  public:
    /// From the data memory of the entropy coder's sub-processor.
    SliceHeaders(Fabric& fabric, Fault& fault);
    SliceHeaders(std::span<const std::uint32_t> fifo, Fault& fault);

    bool has_whole_header(std::uint32_t first_mb) const { return whole_.contains(first_mb); }
    /// The whole header for that macroblock, or else the common bits behind its address.
    H264SliceHeader at(std::uint32_t first_mb) const;

  private:
    using Bits = std::vector<bool>;
    struct Parts {
        Bits nal_header, rest;
    };

    void take_whole(const Bits& bits, std::uint32_t cause, Fault& fault);

    Parts common_;
    std::map<std::uint32_t, Parts> whole_;
};

} // namespace chip::video
