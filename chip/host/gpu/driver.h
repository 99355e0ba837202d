#pragma once
// Work for the GPU, as programs see it. The driver answers the firmware's questions by itself
// whenever somebody waits. What it opens stays as long as it does.

#include "chip/host/gpu/commands.h"

#include <deque>

namespace chip {

struct GpuDraw {
    GpuChannel& vertex_channel;
    GpuChannel& pixel_channel;
    GpuParameterBuffer& buffer;
    GpuJob vertex_job;
    GpuJob pixel_job;
    GpuDrawOptions options{};
};
struct GpuDrawTickets {
    GpuTicket vertex, render;
};

/// Why the firmware has given up on the GPU.
struct GpuFailure {
    bool is_hang; ///< otherwise a fault
    std::optional<GpuDataMaster> data_master;
    std::optional<std::uint32_t> slot;
    GpuChannel* channel; ///< whose work ran there; may be null
};

class GpuDriver {
  public:
    explicit GpuDriver(GpuHost& host);
    GpuDriver(const GpuDriver&) = delete;
    GpuDriver& operator=(const GpuDriver&) = delete;

    // There are 48 address spaces, 128 channels and 127 buffers to be had.
    GpuAddressSpace& open_address_space();
    GpuChannel& open_channel(GpuAddressSpace& space, const GpuChannel::Settings& settings);
    GpuParameterBuffer& open_buffer(GpuAddressSpace& space,
                                    const GpuParameterBuffer::Settings& settings = {});

    // These wait only for room, and refuse the work when none comes.
    /// To a compute or a pixel channel.
    GpuTicket submit(GpuChannel& channel, const GpuJob& job,
                     std::initializer_list<GpuBarrier> after = {});
    GpuDrawTickets draw(const GpuDraw& draw, std::initializer_list<GpuBarrier> after = {});

    /// False when the work was refused or lost, the GPU has failed, or a second has passed.
    bool wait(const GpuTicket& work);

    /// What the firmware has reported, until the recovery.
    const std::optional<GpuFailure>& failure() const { return failure_; }
    /// After a failure, or GpuHost::stop_gpu(): the firmware never trusts that GPU again, so it
    /// starts anew. `restart` resets the hardware and starts the coprocessor. Work that hadn't
    /// signalled is lost; everything that is open can be used as before.
    bool recover(const std::function<void()>& restart);

    /// Hears every event, before the driver acts on it.
    std::function<void(const graphics::wire::EventRecord&)> listener = [](const auto&) {};

    unsigned refuses = 0; ///< every so many requests for pages; 0: while the buffer can grow

  private:
    bool wait_for_room(const GpuChannel& channel);
    bool announce(GpuChannel& channel);
    GpuChannel* channel_in(std::uint64_t row);

    void handle(const graphics::wire::EventRecord& event);
    void read_stamps(const graphics::wire::EventRecord& event);
    void answer_out_of_memory(const graphics::wire::EventRecord& event);
    void answer_request(const graphics::wire::EventRecord& event);
    void note_failure(const graphics::wire::EventRecord& event);

    GpuHost& host_;
    GpuAddressSpace system_space_;
    std::deque<GpuAddressSpace> spaces_;
    std::deque<GpuChannel> channels_;        ///< by row
    std::deque<GpuParameterBuffer> buffers_; ///< by index
    std::optional<GpuFailure> failure_;
    unsigned asked_ = 0;
};

} // namespace chip
