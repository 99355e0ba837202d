#pragma once
// What passes between the cameras of a group: the slaves' facts to their master's metadata, and
// faces from the camera that has found them to its partner.

#include "camera/filters/AlgoControl/descriptor.h"
#include "camera/records/faces.h"

namespace algo {

/// For a frame that has been set up. A master's block is kept until all its slaves have been here.
void GroupMetaDataUpdate(sAlgoControlChDescr& d, const Frame& frame);

struct FaceResult {
    static constexpr std::size_t most = 11;

    sCIspFDProcDescr descr;
    sCIspFDProcFaceDescr faces[most];

    std::size_t size() const { return sizeof(descr) + descr.faceCount * sizeof(faces[0]); }
};

/// A detector's result as `to` sees it; the region service gets it, too. Faces outside its view are
/// left out. False: it is too short to be one.
bool GenerateSlaveFDResult(std::size_t from, const sAlgoControlChDescr& to,
                           std::span<const std::byte> found, FaceResult& result);

} // namespace algo
