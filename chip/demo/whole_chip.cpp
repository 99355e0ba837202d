#include "chip/demo/whole_chip.h"

#include "camera/neighbour/host/network_pair.h"
#include "chip/host/hub/hub_boot.h"

#include <cstdio>

namespace chip::demo {

namespace {

constexpr std::uint64_t second = 24'000'000; // ticks

bool put_to_sleep(Coprocessor& core, KorvoHost& link) {
    return link.set_firmware_power(KorvoHost::Power::sleep_8) &&
           (core.run_until(second, [&] { return core.stopped(); }) || core.stopped());
}

} // namespace

bool check(bool holds, const char* fault) {
    if (!holds) std::printf("FAULT:    %s\n", fault);
    return holds;
}

bool Cores::load(std::span<char* const> images) {
    return std::ranges::equal(
        all(), images, [](monitor::Core* core, const char* path) { return core->load(path); });
}

WholeChip::WholeChip(Cores& its_cores) : cores(its_cores) {
    camera.host.log().listen([this](LogKind, std::string_view line) { camera_log += line; });
    neural.link().log().listen([this](LogKind, std::string_view line) { neural_log += line; });
}

WholeChip::~WholeChip() {
    for (monitor::Core* const core : cores.all())
        core->switch_off();
}

// --- the start ---

bool WholeChip::boot() {
    return check(boot_hub(), "the hub doesn't start") &&
           check(boot_camera(), "the camera doesn't start") &&
           check(boot_neural(), "the accelerator doesn't start") &&
           check(boot_encoder(), "the encoder doesn't start") &&
           check(boot_gpu(), "the GPU doesn't start") && check(boot_dma(), "DMA doesn't start");
}

bool WholeChip::boot_hub() {
    if (!hub::prepare_image(hub.core, 0, hub::Boot::repeatable(1))) return false;
    hub.core.start();
    if (!hub.host.open()) return false;
    std::printf("hub:      announces %zu services\n", hub.host.services().size());
    return true;
}

bool WholeChip::boot_camera() {
    if (!camera.boot() || !camera.camera.ask<CISP_CMD_CONFIG_GET>()) return false;
    std::printf("camera:   is on board %u, with %u channels to its host\n", camera.offer.platform,
                camera.host.wishes().channels);
    return true;
}

bool WholeChip::boot_neural() {
    if (!neural.start()) return false;
    const auto config = neural.ask<sCQelCmdConfigGet>(CQEL_CMD_CONFIG_GET);
    if (config) std::printf("neural:   has %u streams\n", config->streams);
    return config.has_value();
}

bool WholeChip::boot_encoder() {
    constexpr std::uint32_t probe = 2; // a client beside the recording's
    if (!encoder.boot() ||
        EncoderSession(encoder.host, {.client = probe, .codec = MIREL_CODEC_HEVC}).configure() !=
            MIREL_STATUS_SUCCESS)
        return false;
    std::printf("encoder:  takes its configuration\n");
    return true;
}

bool WholeChip::boot_gpu() {
    gpu.host.shared.config->follow_local_power = 1;
    cores.gpu.start();
    if (!gpu.host.boot() || !gpu.link.ping(1)) return false;
    std::printf("GPU:      has taken over its host's tables\n");
    return true;
}

bool WholeChip::boot_dma() {
    dma.core.start();
    if (!dma.link.greet() || !dma.host.open() || !dma.host.describe_board({{1, 1, 1}}, {}))
        return false;
    std::printf("DMA:      knows the board's devices\n");
    return true;
}

// --- life ---

bool WholeChip::bind() {
    const auto blocks = [this] { return neural.link().memory().blocks().size(); };
    const auto answer = neural.ask(CQEL_CMD_IPC_ENDPOINT_SET, neighbour::neural_endpoint(wiring_));
    // The accelerator asks its host for memory when it hears of the camera's programs.
    const std::size_t before = blocks();
    if (!check(answer && answer->header.status == CQEL_STATUS_SUCCESS &&
                   camera.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>(
                       {.rings = neighbour::camera_rings(wiring_)}) &&
                   wait([&] { return blocks() > before; }),
               "the camera and the accelerator don't meet"))
        return false;
    std::printf("camera:   is bound to the accelerator\n");
    return true;
}

bool WholeChip::unbind() {
    if (!check(bool{camera.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>()}, "the camera stays bound"))
        return false;
    const auto answer = neural.ask<sCQelCmdIpcEndpoint>(CQEL_CMD_IPC_ENDPOINT_UNSET);
    return check(answer && answer->header.status == CQEL_STATUS_SUCCESS,
                 "the accelerator stays bound");
}

bool WholeChip::sleep(const std::function<bool()>& meanwhile) {
    if (!check(encoder.host.power_down(), "the encoder stays on") ||
        !check(neural.suspend(), "the accelerator stays awake") ||
        !check(put_to_sleep(cores.gpu, gpu.link), "the GPU stays awake") ||
        !check(put_to_sleep(cores.dma, dma.link), "DMA stays awake"))
        return false;
    gpu.wrapper.reset();
    dma.wrapper.reset();
    dma.hardware.reset();

    bool went_well = false;
    if (!check(camera.sleep([&] { went_well = meanwhile(); }), "the camera's sleep fails"))
        return false;

    cores.gpu.start();
    cores.dma.start();
    return went_well && check(gpu.link.greet(), "the GPU sleeps on") &&
           check(dma.link.greet(), "DMA sleeps on") &&
           check(neural.resume(), "the accelerator sleeps on") &&
           check(encoder.boot(), "the encoder stays off");
}

void WholeChip::poll() {
    for (KorvoHost* const link : {&hub.link, &gpu.link, &dma.link})
        link->poll();
    for (PellumHost* const link : {&camera.host, &neural.link(), &encoder.host.pellum()})
        link->poll();
}

bool WholeChip::wait(const std::function<bool()>& condition) {
    // All cores share one clock, and a pause of one is a pause of all.
    for (const std::uint64_t end = cores.hub.now() + second; poll(), !condition();
         cores.hub.pause())
        if (cores.hub.now() > end) return false;
    return true;
}

void WholeChip::print_logs() {
    poll();
    std::printf("%s%s%s", camera_log.c_str(), neural_log.c_str(), encoder.log.c_str());
    for (KorvoServices* const services : {&hub.services, &gpu.services, &dma.services})
        if (const auto log = services->crash_logs.latest()) log->print();
}

} // namespace chip::demo
