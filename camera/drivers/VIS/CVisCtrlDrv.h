#pragma once
// Video stabilisation for one channel: from the motion during a frame it makes the table by which
// the back end's scaler warps that frame. Runs on algorithm control's task.

#include "camera/drivers/VIS/stabiliser.h"
#include "pellum/objects/CObject.h"

#include <array>
#include <optional>

class CISPBESProcDrv;
class CLensService;
class CMotionService;
struct sMetaData;
struct sMotionDataMeta;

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
        std::int32_t asideX = 0, asideY = 0; ///< the crop's middle, from the input's
    };

    CVisCtrlDrv(const char* name, CObject* parent, std::uint32_t channel);

    /// Forgets the last stream's motion.
    void StreamReset();

    /// `outWords` gets the table's size; with 0 the frame isn't warped. The host's block may lack
    /// the stabiliser's sections.
    virtual void Process(const HostBlock& host, const sMetaData* pMetaData, CISPBESProcDrv* pDrv,
                         const _sVisProcessFrameInfo* pFrameInfo, std::int32_t* pWarpM3DmaBuffer,
                         std::uint32_t bufferWords, std::uint32_t* outWords);

    bool algOn = false;  ///< the motion is followed
    bool warpOn = false; ///< and made up for

  protected:
    const std::uint32_t channel;

  private:
    using Job = _sVisProcessFrameInfo;
    struct Sample {
        sGyroSample motion;
        float gravityZ;
    };

    // --- motion ---
    void MotionAwait(const CMotionService& motion, const sMetaData& meta, const Job& job);
    void MotionRead(const CMotionService& motion, const sMetaData& meta);
    double SampleTime(const sMotionDataMeta& sample, bool log) const;
    std::uint64_t OldestSample() const;
    float MeanGravityZ(double time) const;

    // --- the frame ---
    bool GeometrySet(const sMetaData& meta, const Job& job);
    void CoreStart(const sMetaData& meta);
    void LensModeFollow(std::uint32_t mode);
    void LensDataLoad(const sMetaData& meta);
    void MetaInFill(const sMetaData& meta, const Job& job);
    void GyroFeed();
    void HallFeed(const CLensService& lens);
    void TableMake(CISPBESProcDrv& scaler, const Job& job, std::int32_t* table, std::uint32_t room,
                   std::uint32_t& words, sCIspMetaDataSharedVisDebug* debug);

    std::array<Sample, GVS_MAX_SAMPLES> samples_ = {};
    std::uint64_t rawSampleNbrWr = 0, rawSampleNbrVISIn = 0; ///< counts: read, given to the core
    std::optional<std::uint64_t> nextMotionIndex;
    std::uint64_t nextLenXYServiceIndex = 0;
    std::uint32_t maxWaitMs = 0;

    bool initialised = false, lensDataLoaded = false;
    static constexpr std::uint32_t from_the_middle = 5; ///< the core counts the lens's places so
    std::uint32_t galdrinMode = from_the_middle;
    _sGVSOptionIn visOption = {};
    _sGVSStorageCore gvsCore = {};
    _sGVSMetaIn metaIn = {};
    _sGVSPicInData picIn = {};
    std::array<sHomography, 256> slices_ = {}; ///< as many as the host sees
};
