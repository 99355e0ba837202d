#pragma once
// The six coprocessors under one monitor, each with its devices and its host's driver.

#include "camera/neighbour/host/wiring.h"
#include "chip/demo/camera_links.h"
#include "chip/devices/dma/dma_io.h"
#include "chip/devices/hub/hub_board.h"
#include "chip/host/camera/depth_camera.h"
#include "chip/host/dma/dma_host.h"
#include "chip/host/encoder/encoder_system.h"
#include "chip/host/gpu/board.h"
#include "chip/host/hub/hub_host.h"
#include "chip/host/neural/neural_host.h"
#include "chip/monitor/core.h"
#include "encoder/board.h"

namespace chip::demo {

/// Says what has gone wrong, unless `holds`.
bool check(bool holds, const char* fault);

struct Cores {
    /// The images' files, in the order of the members. The cores without one rest.
    bool load(std::span<char* const> images);
    bool has_image(const monitor::Core& core) { return file_of(core) != nullptr; }
    /// A new one in the place of the old, with its image as it was.
    bool renew(monitor::Core& core);
    std::array<monitor::Core*, 6> all() { return {&hub, &camera, &neural, &encoder, &gpu, &dma}; }

    monitor::Core hub{{.name = "always-on-fw"}};
    monitor::Core camera{{.name = "camera-fw", .lent_memory = neighbour::shared_base}};
    monitor::Core neural{{.name = "neural-fw", .lent_memory = neighbour::shared_base}};
    monitor::Core encoder{
        {.name = "encoder-fw", .memory_size = encoder_board::ram_size, .lent_memory = 0x10000000}};
    monitor::Core gpu{{.name = "graphics-fw", .memory = GpuBoard::image_address}};
    monitor::Core dma{{.name = "dmaio-fw"}};
    std::array<const char*, 6> files{};

  private:
    const char* file_of(const monitor::Core& core) {
        const auto cores = all();
        return files[std::ranges::find(cores, &core) - cores.begin()];
    }
};

struct HubSystem {
    Coprocessor& core;
    Surroundings world{};
    hub::Board board{core, world};
    KorvoHost link{core, board.wrapper.mailbox()};
    KorvoServices services{core, link};
    hub::HubHost host{core, link};
};

struct DmaSystem {
    Coprocessor& core;
    Wrapper wrapper{core};
    DmaIo hardware{core, wrapper};
    KorvoHost link{core, wrapper.mailbox()};
    KorvoServices services{core, link};
    DmaHost host{core, link};
};

class WholeChip {
  public:
    /// The images are loaded.
    explicit WholeChip(Cores& its_cores);
    ~WholeChip();

    /// Starts all that have an image, and says what each answers.
    bool boot();
    /// Joins the camera and the accelerator on the media bus, and parts them.
    bool bind();
    bool unbind();
    /// Lets the hub tell the camera how the device moves. That lasts over sleep and restarts.
    bool link_motion();
    /// While it is held back, what the hub says reaches the camera late.
    void hold_hub(bool on) { links_.hold(on); }
    /// From now on the cameras look where the hub's sensors feel that the device points. The scene
    /// is straight ahead of it as it lies now.
    void look_ahead();
    /// The five that can lose their power do so; the hub is always on. The camera must not stream
    /// or be bound, and the encoder, which keeps nothing, must have no session.
    bool sleep(const std::function<bool()>& meanwhile);
    bool sleep_camera(const std::function<bool()>& meanwhile);

    /// Pulls the line that no firmware masks, and none survives. Answers its last words.
    std::string crash(monitor::Core& core);
    /// Loads and starts a firmware anew, with its devices and drivers as at first: what was opened
    /// there must be gone. If it was bound, the other is unbound first, and they meet again.
    bool restart(monitor::Core& core);

    /// For a second at most.
    bool wait(const std::function<bool()>& condition);
    double seconds() const { return seconds_of(cores.hub.now()); }
    /// All that the firmwares have said, for when something has gone wrong.
    void print_logs();

    Cores& cores;
    HubSystem hub{cores.hub};
    CameraSystem camera{cores.camera, neighbour::shared_window};
    NeuralHost neural{cores.neural};
    EncoderSystem encoder{cores.encoder};
    GpuBoard gpu{cores.gpu};
    DmaSystem dma{cores.dma};
    std::optional<DepthCamera> depth_camera; ///< to be fitted before the camera's start
    std::string camera_log, neural_log;

  private:
    /// A driver that waits serves only its own firmware. This serves all, every millisecond.
    struct Attention final : Alarm {
        explicit Attention(WholeChip& its_chip) : chip(its_chip) {}
        void ring() override;
        WholeChip& chip;
    } attention_{*this};
    bool start_encoder();
    bool encoder_starts_ = false; ///< its handshake wants the doorbells for itself
    bool renew(monitor::Core& core);
    bool unbind_camera();
    bool unbind_neural();
    bool is_bound_ = false;
    bool boot(const monitor::Core& core);
    bool boot_hub();
    bool boot_camera();
    bool boot_neural();
    bool boot_encoder();
    bool boot_gpu();
    bool boot_dma();
    void poll();

    CameraLinks links_{{cores.hub, hub.board.wrapper}, {cores.camera, camera.wrapper.core()}};
    bool is_linked_ = false;
    neighbour::Wiring wiring_{cores.camera, camera.wrapper.core(), cores.neural,
                              neural.wrapper().core()};
};

} // namespace chip::demo
