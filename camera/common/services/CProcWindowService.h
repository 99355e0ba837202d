#pragma once
// Each pipe's crops and sizes, and rectangles mapped between its stages. A pipe has one geometry
// until something is stored for a frame; from then on it has one for each of its last frames, and
// takes only such stores, until FlushData.
//
// No lock: a frame's geometry is stored before anybody asks for it, and stays for `entries` frames.

#include "camera/common/HeapArray.h"
#include "camera/common/services/Singleton.h"
#include "camera/records/proc_window.h"
#include "pellum/objects/CObject.h"

class CProcWindowService final : public CObject, public Singleton<CProcWindowService> {
  public:
    CProcWindowService(const char* name, CObject* parent, std::size_t pipes, std::uint16_t entries);

    /// `crops` and `sizes` are indexed by eProcWindowCrop and eProcWindowSize; only the entries of
    /// the masks are read. A new frame inherits the others from the frame stored before it.
    void ProcWindowSet(std::uint8_t pipe, std::uint32_t frame, const sProcWindowRect* crops,
                       const sProcWindowSize* sizes, bool perFrame, std::uint32_t cropMask,
                       std::uint32_t sizeMask, eVisionPipe0Config visionConfig,
                       ePDEPipelineConfig pdeConfig, bool sbsEnable, bool fhsEnable,
                       bool updateVisionConfig, bool updatePdeConfig);
    static void UpdateNormailizedCropDatabase(sProcWindowRectDatabase* record,
                                              std::uint32_t cropMask);
    /// The settings stay, as the next stream may begin without a new configuration.
    void FlushData(std::uint8_t pipe);

    // Settings, which reach a frame's geometry with its next ProcWindowSet.
    void FsclEnableSet(std::uint8_t pipe, bool normalPath, bool stillPath);
    void SbsStillEnableSet(std::uint8_t pipe, bool enable);
    void AuxSclCascadeEn(std::uint8_t pipe, bool enable);
    void ISPInputCropSet(std::uint8_t pipe, const sBTRect& crop);

    // A frame that isn't stored has the newest geometry, or the oldest when it is long past. Read
    // the results at once.
    const sProcWindowRectDatabase& Geometry(std::uint8_t pipe, std::uint32_t frame) const;
    const sProcWindowSize* ProcWindowOutputSizeGet(std::uint8_t pipe, eProcWindowSize window,
                                                   std::uint32_t frame) const;
    const sProcWindowRect* ProcWindowAbsoluteCropGet(std::uint8_t pipe, eProcWindowCrop window,
                                                     std::uint32_t frame) const;

    void MapAbsoluteRect(std::uint8_t pipe, eProcWindowDomain fromDomain,
                         eProcWindowDomain toDomain, const sBTRect* in, sBTRect* out,
                         std::uint32_t frame, bool stillPath) const;
    /// From sensor pixels to fractions of the sensor's frame.
    void NormalizeRawRect(std::uint8_t pipe, const sBTRect* in, sFloatRect* out,
                          std::uint32_t frame) const;
    /// Into a centred view that shows `fraction` of the field; all zero outside of it.
    static void MapRawNormalizedRect(float fraction, const sCIspRectNormalized* in,
                                     sCIspRectNormalized* out);
    /// The corners of such a view of pipe A's crop, as fractions of pipe B's: top left, top right,
    /// bottom left, bottom right.
    void GetRelativeFOV(std::uint8_t pipeA, std::uint8_t pipeB, eProcWindowCrop window,
                        std::uint32_t frameA, std::uint32_t frameB, float fraction,
                        float (*out)[2]) const;

  private:
    struct Pipe {
        bool useDatabase;
        std::uint16_t nextEntry;
        sProcWindowRectDatabase current; ///< holds the settings in either mode
        HeapArray<sProcWindowRectDatabase> database;
    };
    std::size_t Before(std::size_t entry) const { return (entry != 0 ? entry : entryCount) - 1; }
    sProcWindowRectDatabase* Stored(const Pipe& pipe, std::uint32_t frame) const;
    sProcWindowRectDatabase& NewEntry(Pipe& pipe, std::uint32_t frame) const;

    const std::uint16_t entryCount;
    HeapArray<Pipe> chData;
};
