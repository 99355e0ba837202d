// The packet generators, which touch no hardware.

#include "camera/drivers/PIODMA/CPIODMA.h"

#include <algorithm>

namespace {

// Answers 0 below 0x100000 and 1 from there up to 0x1FFFFF; anything higher fails the check.
std::uint32_t bank_of_offset(std::uint64_t offset) {
    PELLUM_CHECK_TEXT(ASSERT, "0", offset < 2 * piodma::bank_size);
    return offset >= piodma::bank_size;
}

// A memory address passes unchanged. A register offset is split into bank and remainder, so
// 0x123450 becomes bank 1 and 0x23450.
PIODMA_Generic_PacketHeader_u::End generic_end(bool isRegister, std::uint64_t address) {
    using Header = PIODMA_Generic_PacketHeader_u;
    if (!isRegister) return {Header::memory, address};
    return {bank_of_offset(address) == 0 ? Header::bank_0 : Header::bank_1,
            address % piodma::bank_size};
}

} // namespace

void CPIODMA::GeneratebackPIO(pioDmaBase_e baseType, unsigned int count, unsigned int offset,
                              bool first, bool second, PIODMA_PacketHeader_u& header) {
    PELLUM_CHECK(PRE, baseType == PIODMA_BASE_QISP);
    PELLUM_CHECK(PRE, count > 0);
    // The header stores count - 1 in twelve bits, so 1 to 4096 is all it can express and 0 would
    // wrap.
    PELLUM_CHECK(PRE, count <= PIODAM_PACKET_SIZE_MAX_VALUE);
    const std::uint32_t bank = bank_of_offset(offset);
    const std::uint32_t realOffset = offset % piodma::bank_size;
    // A bank spans more than the offset field can reach, so the upper part of each bank is refused
    // here.
    PELLUM_CHECK(ASSERT, realOffset <= PIODMA_OFFSET_MAX_VALUE);
    header = PIODMA_PacketHeader_u::of(count, realOffset, bank, first, second);
}

void CPIODMA::GeneratebackGenericPIO(PIODMA_Generic_PacketHeader_u* header, bool first, bool second,
                                     bool sourceIsRegister, bool destinationIsRegister,
                                     unsigned long source, unsigned long destination,
                                     unsigned int bytes) {
    *header =
        PIODMA_Generic_PacketHeader_u::of(first, second, generic_end(sourceIsRegister, source),
                                          generic_end(destinationIsRegister, destination), bytes);
}

void CPIODMA::PacketPIOUpdateBank(unsigned int bankId, PIODMA_PacketHeader_u& header) {
    PELLUM_CHECK(PRE, bankId < 2);
    constexpr unsigned shift = PIODMA_PacketHeader_u::bank_shift;
    // Keeps everything below bit 30 and replaces the rest, so a finished header can be moved to
    // the other bank without building it again.
    header.word = (header.word & ((1u << shift) - 1)) | bankId << shift;
}

unsigned int CPIODMA::GenPIOOneWrite(unsigned int* pDst, unsigned int dstSizeInDW,
                                     const unsigned int* values, unsigned int count,
                                     unsigned long long address) {
    // Added in 64 bits so that a huge count can't wrap and pass the check. A count of 0 needs no
    // words and writes none.
    const std::uint64_t sizeInDW = std::uint64_t{count} + piodma::packets_for(count);
    PELLUM_CHECK(ASSERT, dstSizeInDW >= sizeInDW);
    const unsigned int* const pTempDst = pDst;
    const auto offset = static_cast<std::uint32_t>(address - piodma::isp_block);
    // Splits the run into packets of at most 4096 values. A count of 5000 gives packets of 4096
    // and 904 values, 5002 words in all, and the second header's offset lies 4 * 4096 = 16384
    // bytes after the first.
    for (unsigned int done = 0; done < count; done += PIODAM_PACKET_SIZE_MAX_VALUE) {
        const unsigned int n = std::min(count - done, PIODAM_PACKET_SIZE_MAX_VALUE);
        PIODMA_PacketHeader_u header;
        GeneratebackPIO(PIODMA_BASE_QISP, n, offset + 4 * done, true, false, header);
        *pDst++ = header.word;
        pDst = std::copy_n(values + done, n, pDst);
    }
    // The words written must agree with packets_for, on which the size check above rests.
    PELLUM_CHECK(POST, pTempDst + sizeInDW == pDst);
    return static_cast<unsigned int>(sizeInDW);
}
