#pragma once
// The shortest way to run one network: its program and a process of it, with buffers for one call
// at a time.

#include "chip/host/neural/neural_host.h"
#include "chip/host/neural/program_writer.h"

namespace chip {

class NeuralTask {
  public:
    /// Loads the program; false afterwards when the firmware has refused anything.
    NeuralTask(NeuralHost& host, const Network& network, const ProgramOptions& options = {});
    ~NeuralTask();
    NeuralTask(const NeuralTask&) = delete;
    NeuralTask& operator=(const NeuralTask&) = delete;
    explicit operator bool() const { return process_.has_value(); }

    std::span<std::byte> input() const { return {input_.data, program_.sizes[0].input}; }
    std::span<std::byte> output() const { return {output_.data, program_.sizes[0].output}; }
    /// Those of the last call that has asked for them.
    const sCNexoStats& statistics() const {
        return *reinterpret_cast<const sCNexoStats*>(statistics_.data);
    }
    std::span<const _sCNexoStatsDataDbgEvent::Event> debug_events() const;

    const sCQelCmdProgramLoad& load_command() const { return load_; }
    /// A call with a uuid that no other has.
    sCQelCmdProcedureCall next_call(bool with_statistics = false, std::uint32_t priority = 4) const;
    /// Calls, and waits until it is complete.
    bool run(bool with_statistics = false);

  private:
    NeuralHost& host_;
    const NeuralProgram program_;
    const SharedMemory sections_, input_, output_, scratch_;
    const sCQelCmdProgramLoad load_;
    const std::optional<std::uint32_t> id_;
    std::optional<std::uint32_t> process_;
    SharedMemory statistics_;
    std::uint32_t statistics_size_ = 0;
};

} // namespace chip
