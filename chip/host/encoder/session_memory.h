#pragma once

#include "chip/coprocessor.h"
#include "chip/host/encoder/frame_order.h"
#include "chip/host/encoder/picture.h"
#include "encoder/records/coded_data.h"

#include <array>

namespace chip {

/// The buffers of a session, with the device's addresses.
class SessionMemory {
  public:
    /// One for each frame that can be on its way.
    static constexpr unsigned slots = MIREL_MAX_ENCODES_PER_CLIENT;

    SessionMemory(Coprocessor& coprocessor, const SessionSettings& settings);
    ~SessionMemory();
    SessionMemory(const SessionMemory&) = delete;
    SessionMemory& operator=(const SessionMemory&) = delete;

    /// False when the host hadn't enough.
    explicit operator bool() const { return bool(whole_); }

    void describe(MIREL_VIDEO_PARAMS& video) const;
    /// Puts the picture into a slot, and its buffers into the command.
    void prepare(unsigned slot, const VideoPicture& picture, const PlannedFrame& frame,
                 uCMirelCmd& encode) const;

    std::uint32_t source(unsigned slot) const { return address(slots_[slot].source); }
    const CODED_DATA_HDR& coded_data(unsigned slot) const;
    /// The slices of an answered frame, one after the other. Empty when their table names bytes
    /// outside the slot.
    std::vector<std::uint8_t> join_slices(unsigned slot) const;
    std::span<const std::uint8_t> parameter_sets() const { return bytes(parameter_sets_); }

  private:
    struct Buffer {
        std::size_t offset = 0, size = 0;
    };
    struct Slot {
        Buffer source, output, coded_data, slice_headers;
    };
    struct Reconstruction {
        Buffer luma, chroma, scaled, motion;
    };
    static constexpr std::size_t slice_header_size = 1024;

    Buffer reserve(std::size_t size);
    std::uint32_t address(const Buffer& buffer) const {
        return buffer.size == 0 ? 0 : static_cast<std::uint32_t>(whole_.address + buffer.offset);
    }
    std::span<std::uint8_t> bytes(const Buffer& buffer) const {
        return {reinterpret_cast<std::uint8_t*>(whole_.data) + buffer.offset, buffer.size};
    }
    std::size_t stride() const { return 16 * settings_.columns(); }
    void write_source(const Buffer& source, const VideoPicture& picture) const;
    void name_references(const PlannedFrame& frame, MIREL_PICMGMT_PARAMS& picture) const;

    Coprocessor& coprocessor_;
    const SessionSettings& settings_;
    std::size_t size_ = 0;
    SharedMemory whole_;
    std::array<Slot, slots> slots_;
    std::array<std::vector<Reconstruction>, 2> passes_;
    Buffer parameter_sets_, entropy_[4][2], search_results_[2][8], neighbours_[3], halves_[2];
};

} // namespace chip
