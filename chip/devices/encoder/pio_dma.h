#pragma once

#include "chip/devices/encoder/fabric.h"

#include <deque>
#include <optional>

namespace chip::video {

/// The engine that copies the transcode units' rows together.
class PioDma final : public Stage {
  public:
    static constexpr std::size_t slots = 4;

    explicit PioDma(Fabric& fabric) : Stage(fabric) {}

    void command(std::uint32_t word);
    std::uint32_t status() const;
    void reset();

    /// For counting instructions: each transfer is done with its command, so nobody waits for one.
    void take_no_time() { is_instant_ = true; }
    /// That many transfers succeed, and the next ends with a bus error.
    void fail_after(unsigned transfers) { until_failure_ = transfers; }
    /// That have succeeded.
    unsigned transfers() const { return transfers_; }

  private:
    struct Transfer {
        std::uint32_t destination, source, length;
        bool is_last;
    };

    void step() override;
    void begin_next();
    void fail(std::uint32_t error);

    std::deque<Transfer> queue_;
    bool has_failed_ = false;
    std::optional<unsigned> until_failure_;
    unsigned transfers_ = 0;
    bool is_instant_ = false;
};

} // namespace chip::video
