#include "chip/host/encoder/encoder_session.h"

#include "chip/host/encoder/codec_commands.h"

#include <algorithm>
#include <utility>

namespace chip {

EncoderSession::EncoderSession(EncoderHost& host, const SessionSettings& settings)
    : host_(host), settings_(settings), memory_(host.coprocessor(), settings_) {
    host.listen(settings.client, [this](const EncoderHost::Answer& answer) { hear(answer); });
}

sCMirelCmdHeader EncoderSession::header(MirelCommandId id) const {
    sCMirelCmdHeader header{};
    header.id = id;
    header.clientId = settings_.client;
    header.codec = settings_.codec;
    return header;
}

uCMirelCmd& EncoderSession::new_command(std::size_t size) {
    std::fill_n(command_->bytes, size, 0);
    command_->header = header({});
    return *command_;
}

std::uint32_t EncoderSession::status_of(std::uint32_t tag) {
    const auto answer = host_.wait_for(tag);
    return answer ? answer->error : no_answer;
}

std::uint32_t EncoderSession::configure() {
    sCMirelCmdConfig config{};
    config.header = header(CMIREL_CMD_CONFIG);
    config.bNoMcpuMode = settings_.no_mcpu_mode;
    config.bUseMcpuController = settings_.mcpu_controller;
    config.bOverlapTranscode = settings_.overlap;
    config.bSerialLrme = 1;
    return status_of(host_.send(config));
}

std::uint32_t EncoderSession::initialise() {
    if (!memory_) return no_answer;
    uCMirelCmd& init = new_command(sizeof(uCMirelCmd));
    if (settings_.is_hevc()) describe_session(settings_, init.hevcInit);
    if (!settings_.is_hevc()) describe_session(settings_, init.avcInit);
    describe_video(video_of(init));
    if (settings_.adjust_init) settings_.adjust_init(init);
    return status_of(settings_.is_hevc() ? host_.send(init.hevcInit) : host_.send(init.avcInit));
}

void EncoderSession::describe_video(MIREL_VIDEO_PARAMS& video) const {
    constexpr std::uint32_t neutral_lambda = 1024, free_choice = 2;
    memory_.describe(video);
    // The hardware codes whole macroblocks.
    video.ui32Width = 16 * settings_.columns();
    video.ui32Height = 16 * settings_.rows();
    video.BFrames = settings_.b_frames;
    video.max_num_ref_frames = settings_.held_pictures();
    video.lookaheadDepth = settings_.look_ahead;
    video.bEnableLowResME = settings_.search;
    video.bEnableContextSwitchInTheMiddleOfAFrame = settings_.context_rows != 0;
    video.mode_8x8_transform = free_choice;
    video.skip_coeff_cancel = 0xFFFF;

    MIREL_FW_RC_PARAMS& rc = video.rc;
    rc.ui32RCFlag = settings_.rate_control;
    rc.ui32Bitrate = settings_.bitrate;
    rc.ui32IdrPeriod = settings_.idr_period;
    rc.bAllowFrameReordering = settings_.b_frames > 0;
    rc.ui32ExpectedFrameRate = settings_.frame_rate;
    rc.ui32AverageNonDroppableFrameRate =
        settings_.temporal_layers ? settings_.frame_rate >> settings_.temporal_layers : NOT_GIVEN;
    rc.ui32InitialQpI = rc.ui32InitialQpP = rc.ui32InitialQpB = settings_.qp;
    rc.ME_FullPelLambda = rc.ME_SubPelLambda = rc.ME_LowResLambda = neutral_lambda;
    rc.MD_InterLambda = rc.MD_IntraLambda = neutral_lambda;
    for (unsigned i = 1; i < settings_.references && i <= std::size(rc.refPatternCounts); ++i)
        rc.refPatternCounts[i - 1] = i + 1;
}

bool EncoderSession::open() {
    return configure() == MIREL_STATUS_SUCCESS && initialise() == MIREL_STATUS_SUCCESS;
}

bool EncoderSession::encode(const VideoPicture& picture) {
    if (!memory_ || picture.width != settings_.width || picture.height != settings_.height)
        return false;
    pictures_[order_.pictures()] = picture;
    return send(order_.next());
}

bool EncoderSession::send(std::span<const PlannedFrame> frames) {
    const bool sent =
        std::ranges::all_of(frames, [this](const auto& frame) { return send(frame); });
    pictures_.erase(pictures_.begin(), pictures_.lower_bound(order_.oldest_needed()));
    return sent;
}

bool EncoderSession::send(const PlannedFrame& frame) {
    if (!host_.wait([this] { return frames_on_their_way() < pending_.size(); })) return false;
    const unsigned slot =
        std::ranges::find_if(pending_, [](const auto& it) { return !it; }) - pending_.begin();
    uCMirelCmd& encode = new_command(sizeof(sCMirelCmdHevcEncode));
    if (settings_.is_hevc()) describe_frame(settings_, frame, encode.hevcEncode);
    if (!settings_.is_hevc()) describe_frame(settings_, frame, encode.avcEncode);
    {
        // A camera would have left the picture in the buffer.
        const HeldTime held(host_.coprocessor());
        memory_.prepare(slot, pictures_[frame.number], frame, encode);
    }

    constexpr std::uint64_t ticks_a_frame = 3000;
    MIREL_PICMGMT_PARAMS& picture = picture_of(encode);
    picture.SizeOfStructure = sizeof(picture);
    picture.averageVariance = 0xFFFFFFFF;
    picture.passSelector = frame.pass;
    picture.sFrameInfo.frameNumber = frame.number;
    picture.sFrameInfo.frameType = frame.type;
    picture.sFrameInfo.timeStamp = ticks_a_frame * frame.number;
    picture.sFrameInfo.timeScale = ticks_a_frame * settings_.frame_rate;
    picture.sFrameInfo.PicOrderCntVal = frame.order;
    if (settings_.adjust_encode) settings_.adjust_encode(encode);

    // Its answer can't come before the host waits again.
    const std::uint32_t tag =
        settings_.is_hevc() ? host_.send(encode.hevcEncode) : host_.send(encode.avcEncode);
    if (tag == 0) return false;
    pending_[slot] = {{frame.number, frame.type, tag, no_answer, memory_.source(slot)},
                      frame.pass != PASS_LOOK_AHEAD};
    return true;
}

unsigned EncoderSession::frames_on_their_way() const {
    return std::ranges::count_if(pending_, [](const auto& it) { return it.has_value(); });
}

bool EncoderSession::finish() {
    const auto complete = [this](std::uint32_t plane) {
        sCMirelCmdComplete command{header(CMIREL_CMD_COMPLETE), order_.pictures() - 1, plane};
        return host_.send(command);
    };
    // A first pass ends before the rest of the second, which H.265 has in a plane of its own. H.264
    // counts both in one plane, so that nobody may wait for an answer between them.
    const bool has_two_passes = settings_.look_ahead != 0;
    if (has_two_passes) complete(0);
    return send(order_.rest()) &&
           status_of(complete(has_two_passes && settings_.is_hevc())) == MIREL_STATUS_SUCCESS;
}

std::uint32_t EncoderSession::flush() {
    sCMirelCmdFlush command{header(CMIREL_CMD_FLUSH), 0};
    return status_of(host_.send(command));
}

std::uint32_t EncoderSession::stop() {
    sCMirelCmdHeader command = header(CMIREL_CMD_STOP);
    return status_of(host_.send(command));
}

void EncoderSession::forget() {
    frames_.clear();
    stream_.clear();
}

void EncoderSession::hear(const EncoderHost::Answer& answer) {
    for (unsigned slot = 0; slot < pending_.size(); ++slot) {
        if (!pending_[slot] || pending_[slot]->frame.tag != answer.tag) continue;
        Frame& frame = pending_[slot]->frame;
        if (answer.what == CMIREL_DONE_SLICE) return frame.reported_slices.push_back(answer.number);
        frame.status = answer.error;
        if (pending_[slot]->is_kept) keep(slot, frame);
        pending_[slot].reset();
    }
}

void EncoderSession::keep(unsigned slot, Frame& frame) {
    const HeldTime held(host_.coprocessor());
    const CODED_DATA_HDR& coded = memory_.coded_data(slot);
    frame.type = FrameType{coded.frameType};
    frame.counters = coded.counters;
    if (frame.status == MIREL_STATUS_SUCCESS && frame.type != FRAME_TYPE_DROPPED) {
        const auto sets = memory_.parameter_sets();
        if (!std::exchange(has_begun_, true))
            stream_.assign(sets.begin(), sets.begin() + std::min<std::size_t>(
                                                            coded.headerLength / 8, sets.size()));
        const std::vector<std::uint8_t> slices = memory_.join_slices(slot);
        stream_.insert(stream_.end(), slices.begin(), slices.end());
        frame.bytes = slices.size();
        for (const CODED_DATA_SLICE& slice : coded.slices) {
            if (slice.size == 0) break;
            frame.slices.push_back(slice.size - slice.bytesToRemove);
        }
    }
    frames_.push_back(frame);
    if (on_frame) on_frame(frame, coded);
}

} // namespace chip
