#pragma once

#include "chip/devices/encoder/pipe_run.h"

namespace chip::video {

/// The pipe from its start to its interrupt. A run that meets a fault ends at once as if it were
/// whole; the transcode stage reports it.
class Pipe final : public Stage {
  public:
    /// `on_progress` hears of every change of a handover.
    Pipe(Fabric& fabric, std::function<void()> on_progress)
        : Stage(fabric), on_progress_(std::move(on_progress)) {}

    void start(unsigned context);
    void reset();
    void push_header(std::uint32_t word);
    /// The firmware has started the input stage itself.
    void input_goes();
    /// It has written a sub-processor's control word.
    void controlled(reg::mcpu::Id unit);

  private:
    enum class Input { waiting, by_firmware, by_program };

    void begin_if_ready();
    bool runs_program(std::uint32_t unit, bool hevc);
    void step() override;

    std::function<void()> on_progress_;
    Handover* handover_ = nullptr; ///< from the start to the end of a run
    Input input_ = Input::waiting;
    std::vector<std::uint32_t> header_fifo_;
    std::unique_ptr<PipeRun> run_;
};

} // namespace chip::video
