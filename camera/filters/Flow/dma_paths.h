#pragma once
// The pipeline's blocks as a flow sees them: their DMA paths, and their destinations. dma_paths.cpp
// has the tables; JobDma runs them.

#include "camera/IspEngine/registers/description.h"
#include "camera/filters/Flow/job.h"
#include "camera/filters/Flow/transfer.h"

namespace flow {

using Condition = bool (*)(const Job&);

/// A number, or the way to find it for a job.
template <typename T>
class Choice {
  public:
    constexpr Choice(T always) : always_(always) {}
    constexpr Choice(T (*choose)(const Job&)) : choose_(choose) {}
    T operator()(const Job& job) const { return choose_ != nullptr ? choose_(job) : always_; }

  private:
    T always_ = {};
    T (*choose_)(const Job&) = nullptr;
};

inline constexpr std::uint8_t no_bit = 0xFF;

struct Path {
    const char* name;
    Choice<int> channel;
    /// In the group's mask. A path with a bit runs if that is set.
    std::uint8_t bit;
    Choice<Buffer> buffer;
    std::uint8_t plane;
    /// Nothing: the channel stays off this time, though its bit counts as served.
    std::optional<Transfer> (*describe)(const Job&);
    /// What else has to hold.
    Condition when = nullptr;
};

struct Block {
    enum Part : std::uint8_t { FIRST, SECOND };

    Condition when;
    eFlowFiskeDmaGroup group;
    Part part; ///< of a job that has two
    std::span<const Path> paths;
    isp::List<std::uint16_t, 5> destinations = {};
    /// The group's mask must be served completely: this is the text of that check.
    const char* check = nullptr;
};

/// Where a side output's buffer comes from.
struct SideOutput {
    Buffer buffer;
    Choice<int> pool;
    /// Null: no job runs without it. Otherwise the job goes on, with this in the log.
    const char* missing = nullptr;
};

/// Those that the job's mode and step may use, in the order of the pipeline.
std::span<const Block* const> blocks_of(const Job& job);
/// Null for buffers that the job has already.
const SideOutput* side_output(Buffer buffer);
/// Adds the paths to the job's masks that follow from its outputs and its temporal filter.
void select_paths(Job& job);

/// Whether the job makes a pyramid. Its levels move among the channels, so they have no rows.
bool makes_pyramid(const Job& job);
/// The levels that the back-end scalers' mask asks for.
std::uint32_t pyramid_levels(const Job& job);
/// The picture that a pyramid is made from.
Buffer pyramid_source(const Job& job);
const sFlowBaseOutStrmConfig& pyramid_source_config(const Job& job);
eDMAPixelFormat component_format(eDMAPixelFormat picture);

inline constexpr std::uint8_t first_luma_level_bit = 15; ///< A to D, with the chroma's between them

} // namespace flow
