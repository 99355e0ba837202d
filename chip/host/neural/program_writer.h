#pragma once
// The host's compiler: turns networks into the sections of a program, one TD for each layer.
// Procedure p runs network p.
//
//     const chip::NeuralProgram program = chip::write_program({network});
//     const sCQelCmdProgramLoad load = program.place(coprocessor.lend(program.size()));
//     ... load it, create a process ...
//     sCQelCmdProcedureCall call = program.call(0, input, output, scratch); // then ids and
//     priority

#include "chip/coprocessor.h"
#include "chip/host/neural/procedure.h"
#include "neural/nexoEngine/program/wire.h"

namespace chip {

struct NeuralProgram {
    // The bufIndex of what operations name, where each procedure has one input.
    static constexpr std::uint32_t td_index = 0, kernel_index = 1, scratch_index = 2;
    static constexpr std::uint32_t input_index(std::uint32_t procedure) {
        return 3 + 2 * procedure;
    }
    static constexpr std::uint32_t output_index(std::uint32_t procedure) {
        return 4 + 2 * procedure;
    }

    using Bytes = std::vector<std::byte>;
    Bytes generic, kernel, tds, operations, procedures, td_properties;

    struct Sizes {
        std::uint32_t input, output;
    };
    std::vector<Sizes> sizes; ///< of each procedure's buffers
    std::uint32_t scratch_size = 0;

    /// All sections together.
    std::size_t size() const;
    /// Copies the sections to the host's memory, and answers the command that loads them.
    sCQelCmdProgramLoad place(const SharedMemory& memory) const;
    /// With buffers at these addresses. Ids, priority and statistics are the caller's to fill in.
    sCQelCmdProcedureCall call(std::uint32_t procedure, std::uint64_t input, std::uint64_t output,
                               std::uint64_t scratch) const;
};

struct ProgramOptions {
    std::uint32_t td_size = 436; ///< bytes; filled up with writes that have no effect
    /// As early compilers leave them: wrong links between the TDs, and no events. Loading mends
    /// that.
    bool wrong_links = false;
    std::size_t operation_alignment = 512; ///< of each operation's first TD
};

NeuralProgram write_program(const std::vector<Network>& networks,
                            const ProgramOptions& options = {});
NeuralProgram write_procedures(std::span<const Procedure> procedures,
                               const ProgramOptions& options = {});

} // namespace chip
