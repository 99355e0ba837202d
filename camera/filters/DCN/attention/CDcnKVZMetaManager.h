#pragma once
// What attention reads of a frame's metadata, and writes there: the face that the detector has
// chosen, and whether its owner looks at the device. The host may write to its block at any time:
// sections are null when they aren't there, and what they say is checked.

#include "camera/filters/DCN/DcnFrame.h"
#include "camera/records/host/sections_faces.h"
#include "camera/records/regions.h"

class CDcnKVZMetaManager {
  public:
    explicit CDcnKVZMetaManager(const DcnFrame& frame);

    /// The first that is chosen.
    bool getOneFace(sCIspFwDetectorFace& face, std::uint32_t& faceIndex) const;
    /// The landmarks know better where the face is.
    void updateFDWithLandmarkRegressor(const sCIspFwDetectorFace& face,
                                       std::uint32_t faceIndex) const;
    void odWriteResult(const sCIspFwDetectorOdResults& results) const;
    void attnWriteResult(const sCIspFwDetectorADResults& results, std::uint64_t status,
                         int level) const;
    /// Tells the region service of the chosen face. The node is the caller's, for its size.
    int roiAdd(std::size_t channel, _sROIInfoNode& node, int level) const;

    std::uint32_t frameId() const { return host_ ? host_.header()->frameCount : ~0u; }
    std::uint64_t outputPathUUID() const { return pFd != nullptr ? pFd->outputPathUUID : ~0ull; }

    sMetaData* const pMetaData;
    sCIspMetaDataSharedFD* const pFd;
    sCIspMetaDataSharedAttention* const pAttn;

  private:
    const HostBlock host_;
};
