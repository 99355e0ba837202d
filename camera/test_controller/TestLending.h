#pragma once
// The test controller's pools, and the buffers that it holds. They come with the first command.

#include "camera/test_controller/lending_commands.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"

namespace camera {

class TestLending {
  public:
    explicit TestLending(CObject* parent) : parent_(parent) {}

    /// A command in the host's buffer. The length of its answer.
    std::uint32_t Run(std::span<std::byte> message);

  private:
    std::uint32_t Serve(LendingCommand& command);
    std::uint32_t Configure(const LendingCommand& command);
    std::uint32_t Take(LendingCommand& command);
    std::uint32_t Show(const LendingCommand& command);
    std::uint32_t Release(std::uint32_t place);
    std::uint32_t Finish();
    CBuffer* Held(std::uint32_t place) const {
        return place < LendingCommand::places ? held_[place] : nullptr;
    }

    CObject* const parent_;
    CBufferPoolDynamicManagerSynch* manager_ = nullptr;
    CBufferPoolDynamic* pools_[LendingCommand::pools] = {};
    CBuffer* held_[LendingCommand::places] = {};
};

} // namespace camera
