/*
 * Turns fields into the bytes of a unit in stages. Bits gather in a 64-bit word, storeWholeBytes
 * takes full bytes from its upper end, storeCoded puts in emulation prevention and store fills the
 * buffer. Start codes skip storeCoded, so they touch neither the history nor the totals.
 */
#include "encoder/bits/write_bits.h"

#include <cstring>

void WriteBits::restWriteBits(bool emulationPrevention) {
    emulationPrevention_ = emulationPrevention;
    storedBits_ = 0;
    history_ = 0xFFFF; // no zeros yet that a start code could begin with
    status_ = MIREL_STATUS_SUCCESS;
    // Must precede startUnit, which would otherwise store and count the bits left from before.
    pending_ = 0;
    startUnit();
}

void WriteBits::startUnit() {
    // Bytes still waiting must pass through storeCoded before the counters are cleared, or total
    // and history would miss them.
    storeWholeBytes();
    storedBits_ += pending_;
    pending_ = 0;
    bits_ = 0;
    emulationBits_ = 0;
    byteCount_ = 0;
}

void WriteBits::write_flags(std::span<const std::uint8_t> flags) {
    // 40 flags go out as 32 and then 8, since put takes at most 32 bits.
    for (; flags.size() > 32; flags = flags.subspan(32))
        write_flags(flags.first(32));
    std::uint32_t bits = 0;
    for (const std::uint8_t flag : flags)
        bits = bits << 1 | (flag != 0);
    put(bits, std::uint32_t(flags.size()));
}

std::uint32_t WriteBits::RbspTrailingBits() {
    put(1, 1);
    align();
    storeWholeBytes();
    return ok() ? byteCount_ : 0;
}

std::uint32_t WriteBits::RbspTrailingBits(std::span<std::uint8_t> destination) {
    const std::uint32_t count = RbspTrailingBits();
    if (count > destination.size()) {
        fail(MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
        return 0;
    }
    std::memcpy(destination.data(), buffer_.data(), count);
    return count;
}

std::uint32_t WriteBits::nal_header(std::uint32_t nal_ref_idc, std::uint32_t nal_unit_type) {
    storeStartCode();
    putbits(0, 1);
    putbits(nal_ref_idc, 2);
    putbits(nal_unit_type, 5);
    return 12;
}

std::uint32_t WriteBits::hevc_nal_header(std::uint32_t nal_unit_type, std::uint32_t nuh_layer_id,
                                         std::uint32_t nuh_temporal_id_plus1) {
    storeStartCode();
    putbits(0, 1);
    putbits(nal_unit_type, 6);
    putbits(nuh_layer_id, 6);
    putbits(nuh_temporal_id_plus1, 3);
    return 20;
}

void WriteBits::storeWholeBytes() {
    // With 13 bits pending, the upper 8 are stored and 5 stay. The cast drops older bits above
    // them.
    while (pending_ >= 8) {
        pending_ -= 8;
        storedBits_ += 8;
        storeCoded(std::uint8_t(bits_ >> pending_));
    }
}

void WriteBits::storeCoded(std::uint8_t byte) {
    if (history_ == 0 && byte <= 3 && emulationPrevention_) {
        store(3);
        // The inserted 3 breaks the run of zeros, so five zero bytes become 0 0 3 0 0 3 0.
        history_ = 3;
        storedBits_ += 8;
        emulationBits_ = std::uint8_t(emulationBits_ + 8);
    }
    store(byte);
    history_ = std::uint16_t(history_ << 8 | byte);
}

void WriteBits::store(std::uint8_t byte) {
    if (byteCount_ == kCapacity) {
        fail(MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
        // Steps back so that the write below stays inside the buffer.
        --byteCount_;
    }
    buffer_[byteCount_++] = byte;
}

void WriteBits::storeStartCode() {
    storeWholeBytes();
    for (const std::uint8_t byte : {0, 0, 0, 1})
        store(byte);
}
