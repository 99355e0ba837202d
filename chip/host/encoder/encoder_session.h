#pragma once

#include "chip/host/encoder/encoder_host.h"
#include "chip/host/encoder/session_memory.h"

#include <memory>

namespace chip {

/// One client of the encoder: pictures go in, a stream comes out.
class EncoderSession {
  public:
    /// An answered frame. Those of a look-ahead pass aren't kept.
    struct Frame {
        unsigned number;
        FrameType type; ///< as the firmware tells it; FRAME_TYPE_DROPPED has no bytes
        std::uint32_t tag, status;
        std::uint32_t source; ///< the address of its luma
        std::size_t bytes = 0;
        std::vector<std::uint32_t> slices{};          ///< their sizes
        std::vector<std::uint32_t> reported_slices{}; ///< before the frame's own answer
        CODED_DATA_COUNTERS counters{};
    };
    /// Where a status is due and the firmware stays silent, or the host has no memory.
    static constexpr std::uint32_t no_answer = 0;

    EncoderSession(EncoderHost& host, const SessionSettings& settings);
    /// The hardware must be done with its frames: `finish` or `stop` comes first.
    ~EncoderSession() { host_.listen(settings_.client, nullptr); }
    EncoderSession(const EncoderSession&) = delete;
    EncoderSession& operator=(const EncoderSession&) = delete;

    // Each of these answers the firmware's status.
    std::uint32_t configure();
    std::uint32_t initialise();
    /// Both. False unless they succeed.
    bool open();

    /// The next picture in display order, of the session's size. Waits only while five frames are
    /// on their way.
    bool encode(const VideoPicture& picture);
    /// Waits until every picture so far is coded.
    bool finish();
    std::uint32_t flush();
    std::uint32_t stop();

    /// A command of this client's with nothing but its header set.
    sCMirelCmdHeader header(MirelCommandId id) const;
    const SessionSettings& settings() const { return settings_; }
    /// In the order of their answers, which is that of the stream.
    const std::vector<Frame>& frames() const { return frames_; }
    const std::vector<std::uint8_t>& stream() const { return stream_; }
    /// Both begin anew. For those who record for long.
    void forget();
    unsigned frames_on_their_way() const;
    /// Hears of each frame while its buffers are still as the firmware left them.
    std::function<void(const Frame&, const CODED_DATA_HDR&)> on_frame;

  private:
    struct Pending {
        Frame frame;
        bool is_kept;
    };

    uCMirelCmd& new_command(std::size_t size);
    void describe_video(MIREL_VIDEO_PARAMS& video) const;
    std::uint32_t status_of(std::uint32_t tag);
    bool send(std::span<const PlannedFrame> frames);
    bool send(const PlannedFrame& frame);
    void hear(const EncoderHost::Answer& answer);
    void keep(unsigned slot, Frame& frame);

    EncoderHost& host_;
    const SessionSettings settings_;
    const SessionMemory memory_;
    FrameOrder order_{settings_};
    const std::unique_ptr<uCMirelCmd> command_ = std::make_unique<uCMirelCmd>();
    std::map<unsigned, VideoPicture> pictures_; ///< that are still to be sent
    std::array<std::optional<Pending>, SessionMemory::slots> pending_;
    std::vector<Frame> frames_;
    std::vector<std::uint8_t> stream_;
    bool has_begun_ = false; ///< the stream, with its parameter sets
};

} // namespace chip
