#pragma once
// The receiver of the low-power link: eight PHY lanes, four front ends and four decoders, with the
// routing between them. A sensor's frames leave a decoder when the lanes that the sensor is wired
// to have power, the right rate and a way there. A frame that doesn't fit counts as an error on
// its lanes.

#include "chip/coprocessor.h"
#include "chip/devices/sensor/frame.h"

#include <deque>
#include <map>
#include <vector>

namespace chip {

class LinkReceiver final : public Device {
  public:
    static constexpr unsigned lane_count = 8, decoder_count = 4;

    explicit LinkReceiver(Coprocessor& coprocessor);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    /// For a sensor that is wired to these PHY lanes, in its order; negative ones are left out.
    SensorPort& plug(std::span<const int> lanes, int auxiliary_lane);
    void connect(unsigned decoder, FrameSink* front_end) { decoders_.at(decoder).sink = front_end; }

    /// What was written at this address.
    std::uint32_t peek(std::uint64_t address) const;
    bool has_power() const;
    /// So far.
    std::uint32_t frames(unsigned decoder) const { return decoders_.at(decoder).frames; }

    /// What the equaliser of every lane finds: its two result words. Placeholders.
    std::array<std::uint32_t, 2> adaptation = {0x0000'a500, 0x0002'9a95};

    // --- what can go wrong ---
    bool power_never_comes = false;
    std::uint8_t silent_lanes = 0; ///< a bit each: they don't acknowledge their enable
    std::uint8_t cut_lanes = 0;    ///< a bit each: no signal arrives
    void count_errors(unsigned lane, std::uint32_t count) { errors_.at(lane) += count; }

  private:
    class Port final : public SensorPort {
      public:
        Port(LinkReceiver& receiver, std::vector<unsigned> lanes, unsigned auxiliary)
            : receiver_(receiver), lanes_(std::move(lanes)), auxiliary_(auxiliary) {}

        void frame_starts(const SensorFrame& frame) override;
        void frame_ends(const SensorFrame& frame) override;
        void frame_breaks() override;
        bool auxiliary_read(const LaneSignal& signal, std::uint32_t address,
                            std::span<std::uint8_t> bytes) override;
        bool auxiliary_write(std::uint32_t address, std::span<const std::uint8_t> bytes) override;
        bool trains(const LaneSignal& signal) override;
        /// After a change of the registers.
        void check();

      private:
        unsigned front_end() const;
        bool auxiliary_works() const;
        bool lane_locks(unsigned place, const LaneSignal& signal) const;
        std::uint8_t configuration(std::uint32_t address, const LaneSignal& signal);

        LinkReceiver& receiver_;
        const std::vector<unsigned> lanes_;
        const unsigned auxiliary_;
        std::map<std::uint32_t, std::uint8_t> written_;
        std::optional<unsigned> decoder_; ///< while a frame passes
    };

    bool lane_is_on(unsigned lane) const;
    bool lane_takes(unsigned lane, std::uint64_t bits_a_second) const;
    std::optional<unsigned> decoder_of(unsigned front_end) const;
    bool decoder_takes(unsigned decoder, const SensorFrame& frame) const;
    /// Routing registers hold a 3-bit number in each nibble.
    unsigned field(std::uint64_t address, unsigned place) const {
        return peek(address) >> 4 * place & 7;
    }

    std::map<std::uint64_t, std::uint32_t> words_; ///< by address
    std::array<std::uint32_t, lane_count> errors_ = {};
    struct Decoder {
        FrameSink* sink = nullptr;
        std::uint32_t frames = 0;
    };
    std::array<Decoder, decoder_count> decoders_;
    std::deque<Port> ports_;
};

} // namespace chip
