#pragma once
// How a block driver reaches its registers in a memory image. isp::get() and isp::set() work on it,
// as they do on a bank's RegisterBlock.

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"

class ImageRegisters {
  public:
    /// Offsets count from `regOffset`. A driver with a section that doesn't exist can only read.
    ImageRegisters(CIspHWRegConfigFiske* pCfgIn, std::uint32_t sectionId,
                   std::uint32_t regOffset = 0)
        : pRegConfig(pCfgIn), section_id(sectionId), regOffset_(regOffset) {
        PELLUM_CHECK(ASSERT, NULL != pCfgIn);
    }
    /// For the block that begins there.
    static ImageRegisters At(CIspHWRegConfigFiske* pCfgIn, std::uint32_t regOffset) {
        return {pCfgIn, isp::map.section_at(regOffset), regOffset};
    }
    /// For a stage inside this block.
    ImageRegisters Stage(std::uint32_t offset) const {
        PELLUM_CHECK_TEXT(ASSERT, "regSize > offset", pRegConfig->regSize > regOffset_ + offset);
        return {pRegConfig, section_id, regOffset_ + offset};
    }

    std::uint32_t ReadReg(std::uint32_t offset) const {
        PELLUM_CHECK_TEXT(ASSERT, "!isHwMapped", !pRegConfig->isHwMapped);
        return pRegConfig->Word(regOffset_ + offset);
    }
    /// Not for tables' ports and pipe selects: those need the image's own WriteRegValue().
    void WriteReg(std::uint32_t offset, std::uint32_t value) const {
        PELLUM_CHECK_TEXT(ASSERT, "section_id < maxNbrSection",
                          section_id < pRegConfig->maxNbrSection);
        pRegConfig->MarkDirty(regOffset_ + offset);
        PELLUM_CHECK_TEXT(ASSERT, "!isHwMapped", !pRegConfig->isHwMapped);
        pRegConfig->Word(regOffset_ + offset) = value;
    }
    /// `bits` are in their place and lie inside `mask`.
    void UpdateRegField(std::uint32_t offset, std::uint32_t mask, std::uint32_t bits) const {
        WriteReg(offset, (ReadReg(offset) & ~mask) | bits);
    }

    std::uint32_t read(std::uint32_t offset) const { return ReadReg(offset); }
    void write(std::uint32_t offset, std::uint32_t value) const { WriteReg(offset, value); }

    CIspHWRegConfigFiske& Image() const { return *pRegConfig; }
    std::uint32_t Offset() const { return regOffset_; }

  private:
    CIspHWRegConfigFiske* pRegConfig;
    std::uint32_t section_id;
    std::uint32_t regOffset_;
};
