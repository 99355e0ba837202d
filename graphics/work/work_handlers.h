#pragma once
// Work on its way to the data masters and back. On the main thread.

#include "graphics/core/shared.h"
#include "graphics/wire/command.h"

#include <cstdint>

namespace graphics {

void kqoInitDataMasters();  ///< at the start
void kqoResetDataMasters(); ///< after a loss of power; what was queued is so again
/// Forgets all work if the host has asked for it.
void kqoResetWorkHandlers();

/// Whether work of this kind may start now.
bool kqoCanStartWork(DataMaster kind);

/// Before the GPU goes off: retires all that is done and takes the parameter buffers back.
void kqoRetireAllBeforePowerDown();

// --- what the passes over the stamp graph call --------------------------------------------------

enum class Submission {
    refused, ///< for now, and so would be all others
    accepted,
    deferred, ///< it runs as a partial render, and has to be submitted again
    left_out, ///< it makes no sense, as the log says
};

/// What adds up while a row's entries are retired.
struct Retirement {
    struct Row {
        std::uint32_t gpu_time; ///< in ticks
        std::uint32_t entries;
        bool has_released_queues;
        std::uint32_t submission; ///< this and the next are the last entry's
        std::uint32_t ring_index;
        wire::ParameterBuffer* parameter_buffer;
    } row{};
    std::uint32_t partial_renders = 0; ///< of the whole pass
};

struct WorkHandlers {
    using Submit = Submission(wire::Channel&, wire::Command&, wire::kqoStampEntry&);
    /// False when the entry has to stay for now.
    using Complete = bool(Retirement&, wire::Channel&, wire::Command&, const wire::kqoStampEntry&);

    Submit* submit;
    void (*idle)(); ///< it may have nothing to do
    Complete* complete;
};
WorkHandlers::Submit kqoStartVertexWork, kqoStartPixelWork, kqoStartComputeWork;
void kqoVertexIdle(), kqoPixelIdle(), kqoComputeIdle();
WorkHandlers::Complete kqoRetireVertexWork, kqoRetirePixelWork, kqoRetireComputeWork;

inline const WorkHandlers& handlers_of(DataMaster kind) {
    static constexpr WorkHandlers table[] = {
        {kqoStartVertexWork, kqoVertexIdle, kqoRetireVertexWork},
        {kqoStartPixelWork, kqoPixelIdle, kqoRetirePixelWork},
        {kqoStartComputeWork, kqoComputeIdle, kqoRetireComputeWork},
    };
    return table[index_of(kind)];
}

/// After a row's entries: settles the channel's accounts and tells the host.
void retire_row(Retirement& retirement, wire::Channel& channel, DataMaster kind);
/// After all rows.
void end_retirement(const Retirement& retirement);

/// The data master has nothing to do.
void become_idle(DataMaster kind);

} // namespace graphics
