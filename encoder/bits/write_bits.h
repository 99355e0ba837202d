#pragma once

#include "encoder/records/status.h"

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

/// Writes NAL units into a buffer of its own: start codes, fixed-width fields, Exp-Golomb codes and
/// trailing bits, with emulation prevention when asked.
///
/// The first thing that goes wrong is remembered until the next restWriteBits, so header code
/// writes on and asks once, at the end. A unit that went wrong is never copied out.
class WriteBits {
  public:
    static constexpr std::size_t kCapacity = 4096;

    WriteBits() : WriteBits(false) {}
    explicit WriteBits(bool emulationPrevention) { restWriteBits(emulationPrevention); }

    void restWriteBits(bool emulationPrevention);

    /// Empties the buffer for the next NAL unit. Total and history run on.
    void startUnit();

    /// The n low bits of the value, up to 32, most significant first.
    void putbits(std::uint32_t value, std::uint32_t n) {
        if (n > 32) return fail(MIREL_STATUS_INVALID_PARAMETERS);
        put(std::uint32_t(value & ((std::uint64_t(1) << n) - 1)), n);
    }
    void write_u(std::uint32_t value, std::uint32_t n) { putbits(value, n); }
    /// Flags of the host's records are 0 or anything else. Several that follow each other cost as
    /// much as one.
    template <typename... Flags>
    void write_flag(Flags... flags) {
        static_assert(sizeof...(flags) <= 32);
        std::uint32_t bits = 0;
        ((bits = bits << 1 | (flags != 0)), ...);
        put(bits, sizeof...(flags));
    }
    void write_flags(std::span<const std::uint8_t> flags);

    void write_ue(std::uint32_t value) {
        const std::uint32_t code = value + 1;
        const std::uint32_t width = std::uint32_t(std::bit_width(code));
        if (width == 0) // the standards' codes end below 2^32 - 1
            return fail(MIREL_STATUS_INVALID_PARAMETERS);
        if (width > 16) {
            put(0, width - 1);
            put(code, width);
        } else {
            put(code, 2 * width - 1);
        }
    }
    void write_se(std::int32_t value) {
        const std::uint32_t twice = 2 * std::uint32_t(value);
        if (twice == 0 && value != 0) // -2^31 has no code
            return fail(MIREL_STATUS_INVALID_PARAMETERS);
        write_ue(value > 0 ? twice - 1 : 0 - twice);
    }

    void align() {
        if (!byte_aligned()) put(0, 8 - pending_ % 8);
    }
    bool byte_aligned() const { return pending_ % 8 == 0; }

    /// Ends the unit and copies it to the destination. The number of its bytes, 0 if anything went
    /// wrong or it doesn't fit.
    std::uint32_t RbspTrailingBits(std::span<std::uint8_t> destination);
    std::uint32_t RbspTrailingBits();

    std::uint32_t nal_header(std::uint32_t nal_ref_idc, std::uint32_t nal_unit_type);
    std::uint32_t hevc_nal_header(std::uint32_t nal_unit_type, std::uint32_t nuh_layer_id,
                                  std::uint32_t nuh_temporal_id_plus1);

    /// A count that the host gave and a loop will run to. Above the most it can be, the unit is
    /// refused.
    bool within(std::uint32_t count, std::uint32_t most) {
        if (count > most) fail(MIREL_STATUS_INVALID_PARAMETERS);
        return count <= most;
    }

    void fail(MirelStatus status) {
        if (status_ == MIREL_STATUS_SUCCESS) status_ = status;
    }
    MirelStatus status() const { return status_; }
    bool ok() const { return status_ == MIREL_STATUS_SUCCESS; }

    /// The unit's whole bytes.
    std::span<const std::uint8_t> bytes() {
        storeWholeBytes();
        return {buffer_.data(), byteCount_};
    }
    /// Every bit written but those of start codes, emulation prevention included.
    std::uint64_t totalBits() {
        storeWholeBytes();
        return storedBits_ + pending_;
    }
    /// 8 for each emulation-prevention byte of this unit, modulo 256.
    std::uint8_t emulationBits() {
        storeWholeBytes();
        return emulationBits_;
    }

  private:
    /// The value has no bits above n; n is at most 32.
    void put(std::uint32_t value, std::uint32_t n) {
        if (pending_ + n > 64) storeWholeBytes();
        bits_ = bits_ << n | value;
        pending_ += n;
    }

    /// Bits wait in a word, as most fields are shorter than a byte.
    void storeWholeBytes();
    void storeCoded(std::uint8_t byte);
    void store(std::uint8_t byte);
    void storeStartCode();

    std::uint64_t bits_; ///< the last ones written, of which pending_ aren't stored yet
    std::uint32_t pending_;
    bool emulationPrevention_;
    std::uint16_t history_; ///< the last two bytes stored
    std::uint8_t emulationBits_;
    std::uint32_t byteCount_;
    MirelStatus status_;
    std::uint64_t storedBits_;
    std::array<std::uint8_t, kCapacity> buffer_;
};
