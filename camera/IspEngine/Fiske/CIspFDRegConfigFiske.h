#pragma once
// The face detector's image of the Fiske generation. It is moved with plain loads and stores; on a
// chip without the block nothing is moved at all.

#include "camera/IspEngine/common/CIspFDRegConfig.h"

class CBuffer;

class CIspFDRegConfigFiske final : public CIspFDRegConfig {
  public:
    static constexpr std::uint32_t regSize = 648;

    /// Images can be built between these two, which lie inside CIspHWRegConfigFiske's.
    static void Init(unsigned int depthRegPool);
    static void Destroy();

    CIspFDRegConfigFiske(const char* name, CObject* parent, unsigned int bankId, bool isHwMapped);
    ~CIspFDRegConfigFiske() override;

    void CopySectionFrom(CIspFDRegConfig* Src, unsigned int sectionId, bool, bool,
                         bool preProcessing) override;
    void ResetSection(unsigned int sectionId) override;
    /// The pre-processing registers, whatever the arguments.
    void ReadResultFromHW(unsigned int sectionId, unsigned int bankId);

    /// A word of a memory image, by its offset in the image.
    std::uint32_t& Word(std::uint32_t offset) { return baseAddr[offset / 4]; }
    const std::uint32_t& Word(std::uint32_t offset) const { return baseAddr[offset / 4]; }

  private:
    struct Shared;
    static Shared* shared_; ///< between Init() and Destroy()

    void ReadFromHW(unsigned int sectionId, bool preProcessing);
    void WriteToHW(const CIspFDRegConfigFiske& source, unsigned int sectionId, bool preProcessing);

    CBuffer* pRegBuf = nullptr;
    std::uint32_t* baseAddr = nullptr;
};
