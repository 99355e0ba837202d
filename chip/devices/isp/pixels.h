#pragma once
// Pictures in memory, as the ISP's DMA channels read and write them. Every model goes through this.
//
// A row is a run of samples: one for each pixel of a raw or luma plane, Cb and Cr in turn in a
// chroma plane, Y Cb Y Cr in a single-plane format. Outside memory they are left-aligned to 16
// bits. In memory they are little-endian: packed ones back to back from bit 0 on, unpacked ones in
// the low bits of whole bytes.
//
// A compressed picture is a header and a payload. The payload has the packed rows without a gap;
// each row of the header starts with a checked record that says where its rows are.

#include "chip/coprocessor.h"
#include "chip/devices/isp/bank.h"

#include <cstring>

namespace chip {

/// Into how many cells a row is cut, at most. All pixels of one colour in a cell have the same
/// value, and every byte is written. A picture that is no wider than that is exact.
enum class Detail : std::uint32_t {
    none = 0, ///< memory stays as it is
    coarse = 132,
    fine = 1056,
    exact = ~0u,
};

} // namespace chip

namespace chip::isp {

/// What a picture channel is programmed to move. Columns count samples.
struct Plane {
    std::uint32_t channel = 0; ///< its first register, for messages
    std::uint32_t format = 0;  ///< an eDMAPixelFormat
    std::uint32_t bits = 8;    ///< of a sample
    bool packed = true;
    std::uint32_t address = 0;
    std::uint32_t stride = 0;
    std::uint32_t width = 0, height = 0;
    /// The part that memory holds. It is all of the picture, unless a channel that writes crops it.
    std::uint32_t left = 0, top = 0, right = 0, bottom = 0;
    /// Where that part begins in the buffer.
    std::uint32_t offset_x = 0, offset_y = 0;

    bool compressed = false;
    std::uint32_t header_stride = 0, header_end = 0, payload = 0, payload_end = 0;
};

bool is_enabled(const Bank& bank, std::uint32_t channel);
/// A chroma channel is programmed with the luma's size, and counts its columns in pairs.
Plane plane_of(const Bank& bank, std::uint32_t channel);
/// The memory of a linear channel. Refuses what the coprocessor can't reach.
std::span<std::byte> buffer_of(Coprocessor& coprocessor, const Bank& bank, std::uint32_t channel);

/// False for what a reader or a writer would refuse, unless it is for leaving the memory.
bool can_move(Coprocessor& coprocessor, const Plane& plane, bool writes);

/// Where a plane's samples lie. Refuses a plane that leaves the coprocessor's memory.
class PixelMemory {
  public:
    const Plane& plane() const { return plane_; }

  protected:
    explicit PixelMemory(const Plane& plane);
    void open(Coprocessor& coprocessor, std::uint32_t address, std::uint64_t limit);

    std::uint64_t bit_of(std::uint32_t x, std::uint32_t y) const {
        return first_bit_ + (y - plane_.top) * row_bits_ + std::uint64_t{x - plane_.left} * step_;
    }
    std::uint16_t sample_at(std::uint64_t bit) const {
        const std::uint8_t* const at = data_ + bit / 8;
        const std::uint32_t end = bit % 8 + plane_.bits;
        const std::uint32_t word =
            at[0] | (end > 8 ? at[1] << 8 : 0) | (end > 16 ? at[2] << 16 : 0);
        return static_cast<std::uint16_t>(word >> bit % 8 << (16 - plane_.bits));
    }

    const Plane plane_;
    const std::uint32_t step_; ///< bits from one sample to the next
    std::uint64_t row_bits_;
    std::uint64_t first_bit_ = 0;
    std::uint32_t first_row_ = 0;
    std::uint8_t* data_ = nullptr;
};

class PixelReader : public PixelMemory {
  public:
    /// Refuses a compressed picture whose header no writer has left there.
    PixelReader(Coprocessor& coprocessor, const Plane& plane);

    /// Beyond the picture's edges lie copies of them.
    std::uint16_t get(std::int64_t x, std::int64_t y) const {
        return sample_at(bit_of(
            static_cast<std::uint32_t>(std::clamp<std::int64_t>(x, plane_.left, plane_.right - 1)),
            static_cast<std::uint32_t>(
                std::clamp<std::int64_t>(y, plane_.top, plane_.bottom - 1))));
    }
    /// From `x` on, and cheaper than one by one.
    std::array<std::int32_t, 3> get_three(std::uint32_t x, std::uint32_t y) const {
        if (x < plane_.left || x >= plane_.right || plane_.right - x < 8 || y < plane_.top ||
            y >= plane_.bottom)
            return {get(x, y), get(x + 1l, y), get(x + 2l, y)};
        const std::uint64_t bit = bit_of(x, y);
        std::uint64_t word;
        std::memcpy(&word, data_ + bit / 8, sizeof(word));
        const auto sample = [&](std::uint32_t n) -> std::int32_t {
            return static_cast<std::uint16_t>(word >> (bit % 8 + n * step_) << (16 - plane_.bits));
        };
        return {sample(0), sample(1), sample(2)};
    }
    /// Much cheaper than a look at their samples. False if they lie differently in their bytes.
    bool rows_are_equal(std::uint32_t a, std::uint32_t b) const;
};

/// A small picture that is read again and again, as the reader finds it now.
class Grid {
  public:
    explicit Grid(const PixelReader& reader);
    const Plane& plane() const { return plane_; }

    /// Beyond the edges lie copies of them.
    std::int32_t get(std::int32_t x, std::int32_t y) const {
        return samples_[std::clamp(y, 0, last_row_) * (last_column_ + 1) +
                        std::clamp(x, 0, last_column_)];
    }

  private:
    Plane plane_;
    std::int32_t last_column_, last_row_;
    std::vector<std::uint16_t> samples_;
};

/// Takes the coordinates of the whole picture, and drops what the channel crops. Samples lose the
/// low bits that the format has no room for.
class PixelWriter : public PixelMemory {
  public:
    PixelWriter(Coprocessor& coprocessor, const Plane& plane);

    void put(std::uint32_t x, std::uint32_t y, std::uint16_t sample);
    /// From column 0 on.
    void put_row(std::uint32_t y, std::span<const std::uint16_t> samples);
    /// Much cheaper than writing the row again. `from` must not be cropped, unless `to` is.
    void repeat_row(std::uint32_t from, std::uint32_t to);
    bool keeps_row(std::uint32_t y) const { return y >= plane_.top && y < plane_.bottom; }

    /// Up to the end of the last row.
    std::uint32_t bytes() const;

  private:
    void write_header(Coprocessor& coprocessor) const;
};

} // namespace chip::isp
