#pragma once
// The detectors that judge attention, set up for this device, and how they are tested. About 12 KB:
// for the filter's resource.

#include "camera/filters/DCN/modules/fd/models.h"

#include <cstddef>

class KvzAttnAlgoContainer {
  public:
    static constexpr std::uint32_t input_bytes = 16384, attention_bytes = 128,
                                   landmark_bytes = 8192, obstruction_bytes = 2048;

    /// A detector that can't be set up stops the firmware.
    void initialize(SysPlatformId id, bool singleFrameMode);

    /// The attention network gets the picture that the landmarks' has, in memory of its own.
    void setNetInputs(void* input, const void* picture);
    // Networks' outputs as the detectors get them; null: that network hasn't run.
    static FwDetectorMetaBuffer attention(void* data) { return {data, attention_bytes, {0}, 1}; }
    static FwDetectorMetaBuffer landmarks(void* data) { return {data, landmark_bytes, {0}, 1}; }
    static FwDetectorBuffer obstruction(void* data) { return {data, 32, 32, 64}; }

    std::uint64_t memCount() const;
    /// The crop that a face's would be, if it were to become the networks' sample.
    static void SampleCrop(const FwDetectorBuffer& crop);
    /// Whether it has. Rounding may move a pixel by one.
    static bool verifyNetInput(const void* picture);
    /// Whether both networks have made of the sample what the build's own did.
    static bool verifyNetOutput(const void* attention, const void* landmarks);
    // Whether the results are those that new detectors find in the samples.
    static bool verifyResults(const sCIspFwDetectorADResults& results, sCIspFwDetectorFace face,
                              std::uint32_t faceIndex, bool withAttention, SysPlatformId id);
    static bool verifyResults(const sCIspFwDetectorOdResults& results, SysPlatformId id);
    /// Nulls are left out.
    static void saveNetIO(const void* attention, const void* landmarks, const void* input,
                          std::uint64_t uuid, std::uint32_t frame);

    FwDetectorMtPreProcAdSimple adPre;
    FwDetectorMtPostProcAdEyes adPost;
    FwDetectorUxFeedbackProc uxFeedback;
    FwDetectorOdPreProc odPre;
    FwDetectorOdPostProc odPost;

  private:
    std::size_t netInputSize_ = 0;
    FwDetectorMtPostProcState state_ = {};
};
