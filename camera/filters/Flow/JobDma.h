#pragma once
// Prepares a job for the engine: takes DMA managers and side outputs' buffers, programs the paths
// of the job's blocks and enters their destinations in its request.

#include "camera/filters/Flow/dma_paths.h"

namespace flow {

/// A free buffer for the hardware to fill, if the pool is there and has one.
HeldBuffer take_buffer(CBufferPool* pool);
/// One that the job can't do without. If there is none, it waits for all that it takes: the channel
/// hears when it could have one more than now.
HeldBuffer take_or_await(CBufferPool* pool, const Job& job, const Channel& channel);

class JobDma {
  public:
    struct Levels {
        int errors, traces;
    };
    JobDma(Channel& channel, Job& job, std::span<CBufferPool* const> pools, Levels level)
        : channel_(channel), job_(job), pools_(pools), level_(level) {}

    /// Answers a buffer that is missing or doesn't fit. What has been taken stays in the job.
    std::optional<Buffer> Prepare();
    bool HasDestination() const { return hasDestination_; }

  private:
    void AddPart(std::size_t index, eDataSource source);
    Job::Part& PartOf(Block::Part part) const { return job_.part[part < job_.parts ? part : 0]; }
    void AddDestination(Block::Part part, std::uint32_t destination);
    std::optional<Buffer> Run(const Block& block);
    bool Run(const Block& block, const Path& path, Buffer buffer);
    void LeaveOut(const Block& block, Buffer buffer) const;
    CISPLogicalDMA& ChannelOf(const Block& block, int channel) const;
    bool Program(const Block& block, const char* name, int channel, Buffer buffer,
                 std::size_t plane, Transfer transfer) const;
    void Log(const char* name, int channel, const CISPLogicalDMA& it) const;
    void LogCompression(const CBuffer& memory, std::size_t plane) const;
    void PreparePyramid();
    void AddLevel(int channel, Buffer buffer, std::size_t level) const;

    Channel& channel_;
    Job& job_;
    const std::span<CBufferPool* const> pools_;
    const Levels level_;
    std::array<std::uint32_t, FLOWFISKE_DMA_GROUP_TOT> served_ = {};
    std::array<const char*, FLOWFISKE_DMA_GROUP_TOT> checks_ = {};
    bool hasDestination_ = false;
};

} // namespace flow
