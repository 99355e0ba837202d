#pragma once
// The exposure core of the infrared camera, whose frames the device's own projector lights for face
// identification. It meters the first face, and InfraredLaw.h takes the limit solver's place.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"
#include "camera/drivers/Algorithm/3A/exposure/InfraredLaw.h"

class CAEAFEIR final : public CAEAFE {
  public:
    CAEAFEIR(const char* name, CObject* parent, aaa::Services& services);

    void Initialize() override;
    bool PropertyWrite(u32 id, u32 value) override;
    bool PropertyRead(u32 id, u32& value) const override;
    void SetMiscAEParams(const sAEIRMiscParam& param);

    // The exposure for face identification: preset, then kept for the brackets until it is reset.
    void initKVZAEParams(u32 timeUs, u16 gain, eStrobeType strobe);
    void StoreKVZAEParams(bool lit);
    void ResetKVZAEParams() { kvz.reset(); }

    void SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces,
                     HostSection* host = nullptr) override;
    void EstimateCurrentBrightness() override;
    u32 JudgedBrightness() const override { return std::max(irMeta.irMetered, 1u); }
    /// The law finds its own target, unless exposure is held, and the frame's length.
    void SetParamsToMeetTargetEIT(u64 eit, EITUpdateParams& set, u32) override;

    /// May turn the frame into a doublet: a short frame, then the exposed one.
    void GetMetaData(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                     const sFlashMetaData* flashData = nullptr) override;
    void GetIntermediateGain(const sMetaData&, sAEMetaData&) const override {}
    void GetMetaDataExpManual(const sMetaData& meta, sAEMetaDataExt& ae,
                              CAEManualExposureGainSet& manual, HostSection* host,
                              const SensorConfigParams& sensor) override;

    // --- CAEAFEIRBrackets.cpp ---
    /// Whether so many frames make a sequence of an infrared mode.
    bool CanPlay(u32 mode, int bracketingCaptureCountNextStart,
                 int bracketingCaptureCountStart = 0) const;
    bool GetMetaDataBracketing(const Batch& batch, const sAEBracketingParams& params,
                               const SensorConfigParams& own,
                               const SensorConfigParams& partner) override;
    /// This camera has no lens to move.
    void AdjustBracketingVsizeForFocus(const Batch& batch, const sAEBracketingParams&) override;
    bool SetProjectorRepeatSequence(const sAEProjectorRepeatSequenceParams& sequence,
                                    sAEMetaDataIR& ae, HostSection* host,
                                    const sMetaData& meta) override;

    // Frame rates have 8 fraction bits.
    u32 ExposureToExpTimeUS(u32 ticks) const { return s.limits.Microseconds(ticks); }
    u32 VsizeToFrameRate(u32 lines) const;
    u32 FrameRateToVsize(u32 rate) const { return VsizeToFrameRate(rate); }

    bool WantsLight() const { return aaa::exposure::is_lit_mode(s.aeMode); }
    const aaa::exposure::irAEMetaData& Law() const { return irMeta; }

  private:
    class BatchWriter;

    struct Settings {
        u32 irMinExposureUs = 1800; ///< 0: the sensor's
        // For the host: three values of its own, and whether a good face is there.
        u32 irValueA = 0xffffffff, irValueC = 0, irValueD = 0;
        u32 irValueB = 0;
        bool irForceType5 = false, irForceType6 = false;
        u32 irPairSeq = 0; ///< numbers the probe pairs
    };
    /// A frame that is exposed for the face.
    struct Exposed {
        u32 ticks;
        u16 gain;
        u32 strobe;
        u32 faceMetric;
    };
    /// The exposure for face identification. Its time and gain go on following the law.
    struct Stored {
        u32 strobe, faceMetric;
    };
    static constexpr u32 good_face_metric = 400;

    bool LongestTimeEndsWithConfiguration() const override { return false; }
    void fdIrAE(const sMetaData& meta);
    bool IsLit() const;
    u32 ShortFrameExposure() const { return s.limits.RoundedTicks(2940); }
    /// By the projector, in µs.
    u32 LitLimit() const;
    u32 FrameSizeFor(u32 exposure) const;
    /// Lengthens the frame until it starts its exposure 16.5 ms after the frame before, which was
    /// exposed for `beforeUs`.
    void KeepLitFramesApart(EITUpdateParams& set, u32 beforeUs) const;
    void KeepLitFramesApart(EITUpdateParams& set) const;
    void MakeDoublet(sAEMetaDataExt& ae);
    void LogResult(const sAEMetaDataExt& ae) const;
    void MiscHostMetadataSet(sAEMetaData& ae, HostSection* host) const;
    bool InfraredBatchFits(const Batch& batch, const sAEBracketingParams& params) const;

    Settings settings;
    aaa::exposure::irAEMetaData irMeta;
    std::optional<Stored> kvz;
};
