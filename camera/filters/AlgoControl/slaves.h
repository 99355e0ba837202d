#pragma once
// What passes between the cameras of a group: the slaves' facts to their master's metadata, and
// faces from the camera that has found them to its partner.

#include "camera/filters/AlgoControl/descriptor.h"
#include "camera/records/faces/faces.h"

namespace algo {

/// For a frame that has been set up. A master's block is kept until all its slaves have been here.
void GroupMetaDataUpdate(sAlgoControlChDescr& d, const Frame& frame);

/// The host gets a photograph only with its block, and the slave's still may be lost.
void LatePartnerForget(Shared& shared);

/// The tables that its master's photograph of the same moment was measured for suit it, too.
inline bool takes_masters_tones(const sAlgoControlChDescr& d, const sMetaData& meta) {
    const Shared::StillPair& pair = d.shared->stillPair;
    return d.bStillCap && d.follows(meta) && pair.tones && pair.tag == meta.syncTag.tag;
}

/// A grid of tone curves, moved to another picture in which its own region lies at `view`. Nothing
/// if the two don't meet.
std::optional<LtmGrid> carried_over(const LtmGrid& grid, const sFloatRect& view,
                                    const Region& picture);

/// A slave takes its master's tone curves, so their grid has to lie over the same things in both
/// pictures. `own` is the grid that it would have alone, `previewed` the part that its preview
/// shows. Nothing: it keeps its own.
std::optional<LtmGrid> ComputeSlaveLTMSizeGridInfo(const sAlgoControlChDescr& d,
                                                   const sMetaData& meta, const LtmGrid& own,
                                                   const sBTRect& previewed);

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
