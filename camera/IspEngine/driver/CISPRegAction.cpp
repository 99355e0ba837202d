/*
 * Collects register writes in one of two forms and plays them into a register bank later.
 * AddContents stores pairs of offset and value or, with usePio_ set, hands the run to
 * AddContentsUisngPio, which appends packets to the caller's buffer; tables go in as packets too.
 * TakeAction replays the pairs, then the packets, and zeroes the counters, so the same object can
 * be filled again. Nothing here takes a lock, so filling and taking must not overlap.
 */
#include "camera/IspEngine/driver/CISPRegAction.h"

#include "camera/IspEngine/common/CIspHWRegConfig.h"
#include "camera/IspEngine/common/bundle_files.h"
#include "camera/drivers/PIODMA/CPIODMA.h"

// The buffer's size comes in bytes and is kept in 32-bit words, rounded down: 1030 bytes give 257
// words. A size of 0 allows a null buffer.
CISPRegAction::CISPRegAction(const char* name, CObject* parent, unsigned int maxActionPairsIn,
                             unsigned int maxOffsetIn, std::uint32_t* pPioPacketBufIn,
                             unsigned int pioPacketBufSizeIn, bool usePio)
    : CObject(name, parent), pActionList(maxActionPairsIn, "NULL != pActionList"),
      maxActionPairs(maxActionPairsIn), maxOffset(maxOffsetIn), pPioPacketBuf(pPioPacketBufIn),
      pioPacketBufSizeInDW(pioPacketBufSizeIn / 4), usePio_(usePio) {
    PELLUM_CHECK(ASSERT, maxActionPairs);
    PELLUM_CHECK(ASSERT, maxOffsetIn);
    PELLUM_CHECK_TEXT(
        ASSERT,
        "pioPacketBufSizeIn ==0 || (NULL != pPioPacketBufIn && "
        "(((size_t)pPioPacketBufIn % (1<<2)) == 0) )",
        pioPacketBufSizeIn == 0 ||
            (pPioPacketBufIn != nullptr && reinterpret_cast<size_t>(pPioPacketBufIn) % 4 == 0));
}

void CISPRegAction::AddContents(std::uint32_t offset, std::span<const std::uint32_t> values) {
    const auto NbrOfValue = static_cast<unsigned int>(values.size());
    if (usePio_) return AddContentsUisngPio(offset, values.data(), NbrOfValue);
    // The bound is on the end of the run: 3 values at 0x100 end at 0x10C, which may equal
    // maxOffset but not pass it.
    PELLUM_CHECK(ASSERT, (offset + (NbrOfValue << 2)) <= maxOffset);
    // A run goes in whole or not at all: with room for 8 pairs and 6 held, 3 more are dropped and
    // the count stays 6.
    if (nbrOfPairs_ + NbrOfValue > maxActionPairs) return;
    for (unsigned int i = 0; i < NbrOfValue; ++i)
        pActionList[nbrOfPairs_++] = {offset + 4 * i, values[i]};
}

void CISPRegAction::AddContentsUisngPio(std::uint32_t offset, const std::uint32_t* pValue,
                                        unsigned int NbrOfValue) {
    PELLUM_CHECK(ASSERT, NULL != pValue);
    PELLUM_CHECK(ASSERT, NbrOfValue);
    PELLUM_CHECK(ASSERT, pioPacketBufSizeInDW > pioPacketBufContentSizeInDW);
    // The generator gets the space that is left and returns the words it used, so the next packet
    // starts right behind.
    pioPacketBufContentSizeInDW +=
        CPIODMA::GenPIOOneWrite(pPioPacketBuf + pioPacketBufContentSizeInDW,
                                pioPacketBufSizeInDW - pioPacketBufContentSizeInDW, pValue,
                                NbrOfValue, QISP_BASE_ADDR(0) + offset);
    nbrOfPackets_ += piodma::packets_for(NbrOfValue);
}

void CISPRegAction::AddPioPacketForATable(void* pValue, unsigned int count, unsigned int component,
                                          unsigned int tableId) {
    PELLUM_CHECK(ASSERT, pioPacketBufSizeInDW > pioPacketBufContentSizeInDW);
    pioPacketBufContentSizeInDW +=
        CPIODMA::GenPIOOneCompOfTableWrite(pPioPacketBuf + pioPacketBufContentSizeInDW,
                                           pioPacketBufSizeInDW - pioPacketBufContentSizeInDW,
                                           pValue, {}, count, component, tableId, nbrOfPackets_);
}

void CISPRegAction::TakeAction(CIspHWRegConfig* bank) {
    for (const _sRegActionPair& pair : Pairs())
        bank->WriteRegValue(pair.offset, pair.value);
    bank->WriteRegisterFromPIOPackets(pPioPacketBuf, pioPacketBufContentSizeInDW, nbrOfPackets_, 0);
    nbrOfPairs_ = pioPacketBufContentSizeInDW = nbrOfPackets_ = 0;
}

// Has to run before TakeAction, which leaves no pairs to dump.
void CISPRegAction::DumpAction(CBundle* pBundle, unsigned int dirId) const {
    PELLUM_CHECK(ASSERT, NULL != pBundle);
    isp::add_file(*pBundle, dirId, "Action", Pairs().data(),
                  static_cast<std::uint32_t>(Pairs().size_bytes()));
}
