#pragma once
// The camera's test image and neural-fw, with the host that binds them. Through the test image's
// users it does what the camera's filters do:
//
//     pair.start() && pair.bind();
//     const Job job = pair.jobs(user, NEXO_NET_Z415_FD2D, 1).at(0);
//     const Bytes output = pair.run(job, {picture});

#include "camera/neighbour/host/wiring.h"
#include "camera/test_controller/network_commands.h"
#include "chip/host/neural/builtin/pictures.h"
#include "chip/host/neural/neural_host.h"

#include <deque>

namespace neighbour {

using chip::builtin::Bytes;

sCIspRingPair camera_rings(const Wiring& wiring);
sCQelCmdIpcEndpoint neural_endpoint(const Wiring& wiring);

// The neural side is bound before the camera, and unbound after it.
bool bind_neural(chip::NeuralHost& neural, const Wiring& wiring);
bool unbind_neural(chip::NeuralHost& neural);

class NetworkPair {
  public:
    using Command = camera::NetworkCommand;
    static constexpr std::int32_t silent = -1000; ///< the result when there is no answer

    NetworkPair(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core);

    bool start();
    /// The neural side first; then the camera's users register.
    bool bind();
    /// The neural side last.
    bool unbind();

    // --- the camera ---
    Command ask(const Command& command);
    /// Describes and loads it.
    std::optional<Command::Network> open(std::uint32_t user, std::uint32_t slot);

    /// A call with its buffers.
    using Job = Command;
    /// Opens the network. All have their buffers in one block, and share the scratch buffer.
    std::vector<Job> jobs(std::uint32_t user, std::uint32_t slot, unsigned count);
    std::span<std::byte> bytes(const Command::Buffer& buffer);
    std::span<std::byte> output(const Job& job) { return bytes(job.buffers[job.buffer_count - 1]); }
    /// Doesn't wait. The output starts as zeros.
    bool call(Job job, const std::vector<Bytes>& inputs, std::uint32_t procedure = 0,
              std::uint16_t frame = 0);
    /// Waits for it. Empty when no answer comes.
    Bytes run(const Job& job, const std::vector<Bytes>& inputs, std::uint32_t procedure = 0);
    std::optional<Command::Arrival> next_arrival();

    // --- crashes ---
    /// Has the firmware meet what it can't survive. The other goes on, alone.
    bool crash(chip::PellumHost& host);
    /// Starts the one that has crashed anew, with its devices and its driver. The other is unbound.
    bool restart();
    /// Switches a coprocessor off, has it stripped of its devices, and puts a new one in its place,
    /// with its firmware as at first.
    std::function<void(chip::Coprocessor& core, const std::function<void()>& strip)> renew;

    // --- both ---
    bool wait(const std::function<bool()>& condition);
    void rest(unsigned milliseconds);

    chip::CameraWrapper camera_wrapper;
    chip::PellumHost camera;
    chip::CommandSender camera_commands{camera, "IO"};
    chip::NeuralHost neural;
    Wiring wiring;
    std::string camera_log, neural_log;
    std::deque<Command::Arrival> arrivals; ///< of which the camera has told

  private:
    void listen();
    bool start_camera() { return camera.start() && ask({}).result == 0; }
    chip::PellumHost* survivor_ = nullptr; ///< after a crash
};

} // namespace neighbour
