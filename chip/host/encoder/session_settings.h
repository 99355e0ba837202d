#pragma once

#include "encoder/records/commands.h"

#include <functional>

namespace chip {

/// What a client asks of the encoder.
struct SessionSettings {
    std::uint32_t client = 1;
    MIREL_VIDEO_CODEC_TYPE codec = MIREL_CODEC_AVC;
    unsigned width = 352, height = 288; ///< even; the stream crops what fills the last macroblocks
    int priority = 0;

    RateControlMode rate_control = MIREL_RC_FIXQP; ///< off: the host manages the references
    int qp = 28;
    std::uint32_t bitrate = 1'000'000, frame_rate = 30;
    unsigned idr_period = 300;
    unsigned b_frames = 0;         ///< up to 3
    unsigned references = 1;       ///< of a P frame
    unsigned look_ahead = 0;       ///< frames by which a first pass runs ahead
    bool search = false;           ///< the low-resolution search is a stage of its own
    unsigned slices = 1;           ///< of about equal height
    unsigned context_rows = 0;     ///< of macroblocks in one run of the pipe; 0: all
    std::uint32_t output_size = 0; ///< for one frame; 0: enough for any
    bool deblocking = true;

    bool cabac = true; ///< H.264

    // H.265.
    unsigned segment_rows = 0; ///< of 32 lines: a dependent segment begins at each multiple
    unsigned temporal_layers = 0;
    unsigned long_term_period = 0;
    bool weighted_prediction = false;
    bool own_scaling = false; ///< a second picture parameter set, with the encoder's matrices

    // The settings of all clients. The latest CONFIG holds.
    bool no_mcpu_mode = false, mcpu_controller = true, overlap = true;

    /// For all else: the last word on the INIT, and on each ENCODE.
    std::function<void(uCMirelCmd&)> adjust_init{}, adjust_encode{};

    bool is_hevc() const { return codec == MIREL_CODEC_HEVC; }
    unsigned columns() const { return (width + 15) / 16; } ///< of macroblocks
    unsigned rows() const { return (height + 15) / 16; }
    /// Pictures that a decoder has to keep.
    unsigned held_pictures() const;
};

inline unsigned SessionSettings::held_pictures() const {
    // The firmware's sets of H.265 count on four.
    const unsigned needed = references + (b_frames > 0);
    return is_hevc() && rate_control != MIREL_RC_OFF && needed < 4 ? 4 : needed;
}

/// The parameters in an INIT, and in an ENCODE, of either codec.
inline MIREL_VIDEO_PARAMS& video_of(uCMirelCmd& init) {
    return init.header.id == CMIREL_CMD_HEVC_INIT ? init.hevcInit.video : init.avcInit.video;
}
inline MIREL_PICMGMT_PARAMS& picture_of(uCMirelCmd& encode) {
    return encode.header.id == CMIREL_CMD_HEVC_ENCODE ? encode.hevcEncode.picture
                                                      : encode.avcEncode.picture;
}

} // namespace chip
