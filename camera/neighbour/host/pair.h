#pragma once
// Two coprocessors with a station each, their registers, and the host that binds them to each
// other.

#include "camera/neighbour/host/wiring.h"
#include "chip/devices/kedri/kedri_wrapper.h"
#include "chip/host/pellum/command_sender.h"

#include <deque>

namespace neighbour {

class Pair {
  public:
    struct Side {
        Side(chip::Coprocessor& its_core, const chip::PellumHost::Link& link);
        /// The first word of a buffer in the block that this side has lent.
        std::uint32_t& word(std::uint32_t block, unsigned buffer);
        /// How many blocks of the bus it can reach.
        std::size_t blocks() { return host.memory().blocks().size() - other_blocks; }

        chip::Coprocessor& core;
        chip::Doorbells& doorbells;
        chip::PellumHost host;
        chip::CommandSender io{host, "IO"};
        std::string log;
        std::size_t other_blocks = 0;
    };
    /// Filled when the answer has come.
    using Answer = std::optional<Order>;

    Pair(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core);

    bool start();
    /// The neural side first: it writes the headers. Its own ring is always ample.
    bool bind(std::uint32_t camera_ring = Wiring::ample_ring);
    /// The ring that this side writes, for who wants to spoil it.
    std::byte* ring_of(const Side& side) const { return wiring_.ring_of(&side == &camera); }
    void ring_bell_of_camera() {
        camera_wrapper_.core().interrupts().write(camera_doorbell.set() - camera_doorbell.window(),
                                                  4, camera_doorbell.bit());
    }

    const Answer& send(Side& side, const Order& order);
    /// With result `silent` when there is no answer.
    Order ask(Side& side, const Order& order);
    static constexpr std::int32_t silent = -1000;

    /// Serves both until the condition holds. False when their time is over.
    bool wait(const std::function<bool()>& condition);
    void rest(unsigned milliseconds);

  private:
    std::deque<Answer> answers_;
    chip::CameraWrapper camera_wrapper_;
    chip::KedriWrapper neural_wrapper_;
    Wiring wiring_;

  public:
    Side camera, neural;
};

} // namespace neighbour
