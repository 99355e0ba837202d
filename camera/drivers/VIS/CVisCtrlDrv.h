#pragma once
// Video stabilisation for one channel: from the motion during a frame it makes the table by which
// the back end's scaler warps that frame. Runs on algorithm control's task.

#include "pellum/objects/CObject.h"

#include <cstdint>

class CISPBESProcDrv;
struct GDCHeader;
struct GDCTable;
struct sCIspMetaDataShared;
struct sGdcMetaInfo;
struct sMetaData;

class CVisCtrlDrv : public CObject {
  public:
    /// The scaler's job, as it is without a warp.
    struct _sVisProcessFrameInfo {
        std::uint16_t inW, inH, outW, outH, cropW, cropH;
        std::uint32_t scaleIndex;
        std::uint32_t outParam;             ///< rows of padding
        std::uint32_t outFormat;            ///< eBESProcOutputFormat
        std::uint32_t outParamA, outParamB; ///< the chroma samples' offsets, across and down
        std::uint32_t sharpnessKnob;
        std::uint8_t verticalShift;
    };

    CVisCtrlDrv(const char* name, CObject* parent, std::uint32_t channel);

    /// Forgets the last stream's motion.
    void StreamReset();

    /// `outWords` gets the table's size; with 0 the frame isn't warped. `pMetaShared` may be null,
    /// and so may the last three, which add the lens's distortion to the warp.
    virtual void Process(sCIspMetaDataShared* pMetaShared, sMetaData* pMetaData,
                         CISPBESProcDrv* pDrv, _sVisProcessFrameInfo* pFrameInfo,
                         std::int32_t* pWarpM3DmaBuffer, std::uint32_t bufferWords,
                         std::uint32_t* outWords, GDCHeader* m3GdcHeader, GDCTable* m3GdcTbl,
                         sGdcMetaInfo* metaInfo);

    bool algOn = false;  ///< the motion is followed
    bool warpOn = false; ///< and made up for

  protected:
    const std::uint32_t channel;
};
