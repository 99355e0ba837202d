#pragma once
// The host's driver for the hub's motion services: sends their commands, and keeps what their
// reports say.

#include "alwayson/motion/wire.h"
#include "chip/host/hub/hub_host.h"

#include <map>

namespace chip::hub {

namespace motion = zeph::motion;

/// One sample of a batch, in the units of its motion::BatchFormat.
struct BatchedSample {
    std::uint64_t time;
    std::array<double, 4> values;
};
std::vector<BatchedSample> decode_batch(const motion::BatchFormat& format,
                                        std::span<const std::uint8_t> packet);

/// The text that lies at an address of the image; empty when there is none.
using ImageStrings = std::function<std::string_view(std::uint32_t address)>;
/// The lines of a series of blocks' words. A first record that has lost its start is left out.
std::vector<std::string> decode_log(std::span<const std::uint32_t> words,
                                    const ImageStrings& strings);

class MotionHost {
  public:
    template <typename Sample>
    struct Timed : Sample {
        std::uint64_t time;
    };

    MotionHost(HubHost& hub, ImageStrings strings) : hub_(hub), strings_(std::move(strings)) {}

    /// What the hub needs after each start: without a fit it tells nobody the gyroscope's bias.
    bool introduce(const motion::BiasFit& fit = {}, const motion::UserProfile& profile = {});

    /// To "vqa". Returns when the hub has taken the command, and waits while its queue is full.
    template <typename... Parts>
    Response send(const Parts&... parts) {
        return send_bytes(pack(parts...));
    }
    template <typename... Parts>
    Response send_to(std::string_view service, const Parts&... parts) {
        return hub_.command(service, motion::service_command, pack(parts...));
    }

    /// For the hub's listener. Reports of other services are ignored.
    void take(const Report& report);

    /// The reports of "vqa" of one kind, oldest first.
    template <typename Kept>
    std::vector<Kept> reports(motion::Kind kind = Kept{}.kind) const {
        std::vector<Kept> all;
        for (const Bytes& payload : events)
            if (unpack<motion::Kind>(payload) == kind) all.push_back(unpack<Kept>(payload));
        return all;
    }
    /// Zeros when there hasn't been any.
    template <typename Kept>
    Kept latest() const {
        const std::vector<Kept> all = reports<Kept>();
        return all.empty() ? Kept{} : all.back();
    }
    /// How many lines of the log have this in them.
    std::size_t logged(std::string_view text) const;

    // All that has come. The user may clear these.
    std::vector<Bytes> events; ///< of "vqa", but for batches and the log
    std::vector<std::string> log;
    std::map<motion::BatchChunk::Sensor, std::vector<BatchedSample>> batches;
    std::vector<Timed<motion::AttitudeSample>> attitudes;
    std::map<std::string, std::vector<Timed<motion::DeviceMotionSample>>> device_motions;
    std::vector<motion::OrientationReport> orientations;
    std::vector<motion::GestureReport> gestures;

  private:
    Response send_bytes(const Bytes& command);
    void take_block(const motion::LogBlock& block);
    void take_chunk(const motion::BatchChunk& chunk);

    HubHost& hub_;
    ImageStrings strings_;
    std::vector<std::uint32_t> log_words_;
    std::uint32_t next_block_ = 0;
    std::vector<std::uint8_t> packet_;
};

} // namespace chip::hub
