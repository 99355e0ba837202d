#pragma once

#include "encoder/records/common_params.h"
#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_reference_sets.h"
#include "encoder/records/hevc_slice.h"
#include "encoder/records/rate_control.h"
#include "encoder/references/hevc_dpb.h"
#include "encoder/references/hevc_short_term_set.h"

#include <cstdint>
#include <span>

/// What a stream's reference sets follow from.
struct HevcReferenceOptions {
    std::uint32_t GOP_M = 1; ///< distance of the frames that B frames lie between
    std::uint32_t MaxPicOrderCntLsb = 16;
    std::uint32_t ui32IdrPeriod = 0; ///< frames; 1: intra frames only
    HierarchicalMode hierarchicalMode = HIERARCHY_NONE;
    std::uint32_t ltPeriod = 0; ///< frames from one long-term reference to the next, 0: none
    bool bDpbDrivenRps =
        false; // sets name what the picture buffer holds, not what the host planned
    bool bIntraAsTrailing = false;
    bool firstReferenceOnly = false; ///< the host's first set serves every P frame
    bool extendedGop = false;        ///< GOP_M of 4 and 5
    bool temporalLayerQp = false;
};

/// Picture order counts, in the order in which a decoder lists them.
struct PocList {
    std::int32_t poc[16];
    std::uint32_t count;

    void push_back(std::int32_t value) {
        if (count < 16) poc[count++] = value;
    }
    bool contains(std::int32_t value) const;
    const std::int32_t* begin() const { return poc; }
    const std::int32_t* end() const { return poc + count; }
};

/// One frame on its way to the pipe.
struct HevcFrameReferences {
    std::uint32_t context;   ///< of the common parameters: where its frame record waits
    bool refOverrideRequest; ///< a B frame became a P frame: refer to one picture only
    bool searchedBefore;     ///< the low-resolution search has asked the picture buffer already
    const HEVC_PICTURE_HEADER_PARAMS* pps;
    HEVC_SLICE_HEADER_PARAMS* slice;
    HEVC_SLICE_RPS* sets;
    CRateControl* rateControl;
    MIREL_PICMGMT_RC_UPDATE_DATA* update;
    MIREL_PICMGMT_PARAMS* picture;
    std::uint32_t currentComplexity; ///< intra-coded blocks of the pass's previous frame
};

/// Which pictures a frame of an H.265 stream refers to, and the reference picture set that tells a
/// decoder so.
///
/// The host plans a stream's sets ahead, one for each place in its pattern. Where a plan names a
/// picture that was dropped, or leaves out one that the encoder uses, the slice gets a set of its
/// own: what the decoder lists is always what the encoder refers to.
class HevcReferenceSets {
  public:
    /// False when there is no pattern or the host's sets hold more than the standard allows.
    bool Init(const HevcReferenceOptions& options, HEVC_RPS_PARAMS& stream);

    /// Chooses references and completes the slice record, in coding order.
    MirelStatus PrepareFrame(sCommonParams& common, H265VideoEncoderDPB& dpb,
                             const HevcFrameReferences& frame);

    /// A frame that is refused after its references were chosen must leave no trace.
    void BeginFrame(const sCommonParams& common) { m_beforeFrame = Taken(common); }
    void RefuseFrame(sCommonParams& common) { Restore(common, m_beforeFrame); }

    /// After a picture was coded: keeps what it changed, or undoes it when the picture was dropped.
    void Bookkeeping(sCommonParams& common, bool dropped);

    /// The place of the host's set for a frame `distance` behind the last IDR frame; `given` where
    /// no pattern is known.
    std::uint32_t SetIndex(std::uint32_t distance, std::uint32_t given) const;

  private:
    /// Look-ahead and final pass code the same pictures, each with its own decoder in mind.
    struct Pass {
        std::int32_t previousPoc; ///< of the last picture that a decoder counts on from
        std::int32_t lastCraPoc;
        std::int32_t ltRefPoc = -1; ///< none yet
        std::int32_t nextLtRefPoc;  ///< once no frame refers to it
        bool bRefOverride; ///< a P frame was left out: one reference each until the next IDR frame
        std::int32_t refOverridePoc;
        PocList held; ///< what a decoder still has
    };
    struct Frame; ///< what is known of the frame being prepared

    bool BuildsFromBuffer() const {
        return m_options.hierarchicalMode != HIERARCHY_NONE || m_options.bDpbDrivenRps;
    }
    bool UsesLongTerm() const {
        return m_options.ltPeriod && m_stream->ltrps.long_term_ref_pics_present_flag &&
               !BuildsFromBuffer();
    }

    std::int32_t PicOrderCnt(const Frame& frame, std::uint32_t lsb) const;
    bool SetRpsVars(Frame& frame) const;
    void SetLongTerm(Frame& frame) const;
    bool TakesLongTerm(Frame& frame) const;
    bool IsLongTerm(const Frame& frame, std::int32_t poc) const;
    void calc_rps(Frame& frame);
    void program_sh_rps_for_ltref(Frame& frame);
    HEVC_SHORT_TERM_RPS program_sh_rps_hierarchical(const Frame& frame) const;
    void ListPictures(Frame& frame) const;
    void ManageDPB(Frame& frame);
    void MatchDecoder(Frame& frame) const;
    void AdmitReferences(const Frame& frame, ReferencePicture (&list)[4]) const;
    bool DecoderAgrees(const Frame& frame) const;
    bool MayName(const Frame& frame, std::int32_t poc) const;
    void NameHeldPictures(Frame& frame) const;
    void Remember(const Frame& frame, std::uint32_t nalUnitType);

    /// What a picture changes of its pass.
    struct Snapshot {
        Pass pass;
        HevcSliceState::Pass slices;
    };
    Snapshot Taken(const sCommonParams& common) const;
    void Restore(sCommonParams& common, const Snapshot& before);

    HevcReferenceOptions m_options;
    HEVC_RPS_PARAMS* m_stream = nullptr;
    Pass m_passes[2] = {};
    Snapshot m_saved[2] = {}, m_beforeFrame = {};
};
