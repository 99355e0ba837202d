/*
 * Drives six coprocessors that share one clock through boot, binding, sleep, crash and restart.
 * Each step returns false at the first failure, with its reason printed by `check`, so that steps
 * chain with `&&`. Between steps an alarm on the hub's core polls the hosts' drivers, because a
 * driver that waits serves its own firmware alone. Two flags remember whether the camera is bound
 * to the accelerator and linked to the hub; sleep and restart read them to part the firmwares
 * beforehand and join them again afterwards.
 */
#include "chip/demo/whole_chip.h"

#include "camera/neighbour/host/network_pair.h"
#include "chip/host/hub/hub_boot.h"
#include "chip/host/hub/motion_host.h"

#include <cstdio>

namespace chip::demo {

namespace {

// At 24 ticks to the microsecond. It bounds both `put_to_sleep` and `wait`.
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

// Takes at most six names, since `files` has room for no more. A shorter list leaves null behind
// it: with three names the hub, camera and accelerator are loaded, and the other cores count as
// having no image.
bool Cores::load(std::span<char* const> images) {
    std::ranges::copy(images, files.begin());
    return std::ranges::all_of(all(), [this](monitor::Core* core) {
        return !has_image(*core) || core->load(file_of(*core));
    });
}

bool Cores::renew(monitor::Core& core) { return monitor::renew(core, file_of(core)); }

WholeChip::WholeChip(Cores& its_cores) : cores(its_cores) {}

// The body runs before the members are destroyed, so no core still runs while its devices and
// drivers go. The cores themselves belong to the caller and must outlive the chip.
WholeChip::~WholeChip() {
    for (monitor::Core* const core : cores.all())
        core->switch_off();
}

// --- the start ---

bool WholeChip::boot() {
    // Rung by hand once; from then on the alarm sets itself again. It has to tick before the first
    // driver waits.
    attention_.ring();
    return std::ranges::all_of(
        cores.all(), [this](const auto* core) { return !cores.has_image(*core) || boot(*core); });
}

bool WholeChip::boot(const monitor::Core& core) {
    if (&core == &cores.hub) return check(boot_hub(), "the hub doesn't start");
    if (&core == &cores.camera) return check(boot_camera(), "the camera doesn't start");
    if (&core == &cores.neural) return check(boot_neural(), "the accelerator doesn't start");
    if (&core == &cores.encoder) return check(boot_encoder(), "the encoder doesn't start");
    if (&core == &cores.gpu) return check(boot_gpu(), "the GPU doesn't start");
    return check(boot_dma(), "DMA doesn't start");
}

bool WholeChip::boot_hub() {
    // Must come before the core starts. A restart loads the image as it was, so it is prepared
    // anew here.
    if (!hub::prepare_image(hub.core, 0, hub::Boot::repeatable(1))) return false;
    hub.core.start();
    if (!hub.host.open()) return false;
    std::printf("hub:      announces %zu services\n", hub.host.services().size());
    return true;
}

bool WholeChip::boot_camera() {
    // Listens before the boot, or the firmware's first lines would be lost. A restart builds a new
    // host, which needs its listener again.
    camera.host.log().listen([this](LogKind, std::string_view line) { camera_log += line; });
    if (!camera.boot() || !camera.camera.ask<CISP_CMD_CONFIG_GET>()) return false;
    std::printf("camera:   is on board %u, with %u channels to its host\n", camera.offer.platform,
                camera.host.wishes().channels);
    return true;
}

bool WholeChip::boot_neural() {
    neural.link().log().listen([this](LogKind, std::string_view line) { neural_log += line; });
    if (!neural.start()) return false;
    const auto config = neural.ask<sCQelCmdConfigGet>(CQEL_CMD_CONFIG_GET);
    if (config) std::printf("neural:   has %u streams\n", config->streams);
    return config.has_value();
}

bool WholeChip::boot_encoder() {
    // The session is a temporary and is gone once the condition has been evaluated, so none is
    // left over when `sleep` wants the encoder without one.
    constexpr std::uint32_t probe = 2; // a client beside the recording's
    if (!start_encoder() ||
        EncoderSession(encoder.host, {.client = probe, .codec = MIREL_CODEC_HEVC}).configure() !=
            MIREL_STATUS_SUCCESS)
        return false;
    std::printf("encoder:  takes its configuration\n");
    return true;
}

bool WholeChip::start_encoder() {
    // Keeps `poll`, which the alarm also calls in the midst of the boot, away from the encoder's
    // doorbells. The result is stored first so that the flag falls after a failure too.
    encoder_starts_ = true;
    const bool is_up = encoder.boot();
    encoder_starts_ = false;
    return is_up;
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
    // The blocks are counted after this call and before the camera is told, so that what the
    // accelerator asks for meanwhile isn't mistaken for its answer. With three blocks by then, the
    // wait ends at the fourth.
    const bool is_told = neighbour::bind_neural(neural, wiring_);
    // The accelerator asks its host for memory when it hears of the camera's programs.
    const std::size_t before = blocks();
    if (!check(is_told &&
                   camera.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>(
                       {.rings = neighbour::camera_rings(wiring_)}) &&
                   wait([&] { return blocks() > before; }),
               "the camera and the accelerator don't meet"))
        return false;
    std::printf("camera:   is bound to the accelerator\n");
    return is_bound_ = true;
}

bool WholeChip::unbind() { return unbind_camera() && unbind_neural(); }

bool WholeChip::unbind_camera() {
    is_bound_ = false;
    return check(bool{camera.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>()}, "the camera stays bound");
}

bool WholeChip::unbind_neural() {
    return check(neighbour::unbind_neural(neural), "the accelerator stays bound");
}

bool WholeChip::link_motion() {
    // Both clocks at one moment: the hub's microseconds, and the camera's time codes.
    const auto clocks = [this] {
        // Without this the clock would run on between the two readings, and the pair would be
        // skewed. 48,000,000 ticks of the hub become 2,000,000 microseconds.
        const HeldTime held(cores.hub);
        return sCIspCmdClockPairSet{.first = cores.hub.now() / 24,
                                    .second = camera.wrapper.isp_config().time_code()};
    };
    const hub::motion::BiasFit fit;
    return is_linked_ =
               check(links_.open(hub.host, camera.camera) &&
                         camera.camera.ask<CISP_CMD_UMBEL2_CLOCK_SET>(clocks()) &&
                         hub.host.command("vqa", hub::motion::service_command, hub::pack(fit)) &&
                         hub.host.set("galdrincontrol", zeph::link::motion_option,
                                      zeph::link::motion, 1u),
                     "the hub and the camera don't meet");
}

// `ahead` is copied now, while the world is asked anew for each time. If the device lies at 90
// degrees about x now and at 100 later, the scene sees a turn of 10.
void WholeChip::look_ahead() {
    camera.board.scene().turn = [&world = hub.world,
                                 ahead = hub.world.pose(seconds()).attitude](double time) {
        return ahead.inverse() * world.pose(time).attitude;
    };
}

bool WholeChip::sleep(const std::function<bool()>& meanwhile) {
    if (!check(encoder.host.power_down(), "the encoder stays on") ||
        !check(neural.suspend(), "the accelerator stays awake") ||
        !check(put_to_sleep(cores.gpu, gpu.link), "the GPU stays awake") ||
        !check(put_to_sleep(cores.dma, dma.link), "DMA stays awake"))
        return false;
    // Once both cores have stopped, their devices forget their state too, as they would without
    // power.
    gpu.wrapper.reset();
    dma.wrapper.reset();
    dma.hardware.reset();

    if (!sleep_camera(meanwhile)) return false;

    // The GPU and DMA start again and greet their hosts, and the accelerator resumes, but the
    // encoder has kept nothing and boots from the beginning.
    cores.gpu.start();
    cores.dma.start();
    return check(gpu.link.greet(), "the GPU sleeps on") &&
           check(dma.link.greet(), "DMA sleeps on") &&
           check(neural.resume(), "the accelerator sleeps on") &&
           check(start_encoder(), "the encoder stays off");
}

bool WholeChip::sleep_camera(const std::function<bool()>& meanwhile) {
    if (is_linked_ && !check(links_.close(hub.host), "the hub's links stay open")) return false;
    // Holds the answer of `meanwhile` apart from the camera's own, so a failure in there isn't
    // reported as a failed sleep. `is_linked_` stays set while the links are closed, which is how
    // the last line knows to open them again.
    bool went_well = false;
    return check(camera.sleep([&] { went_well = meanwhile(); }), "the camera's sleep fails") &&
           went_well && (!is_linked_ || link_motion());
}

// --- crashes ---

std::string WholeChip::crash(monitor::Core& core) {
    const std::array<std::string*, 3> logs{&camera_log, &neural_log, &encoder.log};
    // Old lines go first, or the search below could find an earlier exception.
    for (std::string* const log : logs)
        log->clear();
    // The line stays up until the core has stopped, or for a second. The poll after it fetches
    // what the firmware said last.
    core.fiq().set(true);
    wait([&] { return core.stopped(); });
    core.fiq().set(false);
    poll();

    for (KorvoServices* const services : {&hub.services, &gpu.services, &dma.services})
        if (const auto log = services->crash_logs.latest())
            return "a crash log of " + std::to_string(log->sections().size()) +
                   " sections: " + crash_type_name(log->type());
    // The other three firmwares crash in plain text, which is answered from this word on. Empty if
    // nothing was found.
    for (std::string* const log : logs)
        if (const std::size_t begin = log->find("Exception"); begin != std::string::npos)
            return log->substr(begin);
    return {};
}

bool WholeChip::restart(monitor::Core& core) {
    const bool lost_camera = &core == &cores.camera, lost_neural = &core == &cores.neural;
    // Noted before anything changes, as unbinding and linking overwrite the flags. The lost
    // firmware can't be asked any more, so the survivor is the one to be unbound: the accelerator
    // if the camera is lost, and the other way round.
    const bool was_bound = is_bound_ && (lost_camera || lost_neural);
    if (was_bound && !(lost_camera ? unbind_neural() : unbind_camera())) return false;
    const bool was_linked = is_linked_ && (lost_camera || &core == &cores.hub);
    if (was_linked && lost_camera) links_.close(hub.host);
    return renew(core) && boot(core) && (!was_linked || link_motion()) && (!was_bound || bind());
}

bool WholeChip::renew(monitor::Core& core) {
    core.switch_off();
    // Time stands still during the rebuilding. It is held by a core that survives: the hub, or DMA
    // when the hub itself is replaced.
    auto held = std::make_optional<HeldTime>(&core == &cores.hub ? cores.dma : cores.hub);
    const bool is_on_bus = &core == &cores.camera || &core == &cores.neural;
    // The wiring refers to the cores and wrappers of both sides, so it goes before either does and
    // is built again after the new one.
    if (is_on_bus) std::destroy_at(&wiring_);
    const bool is_linked = &core == &cores.camera || &core == &cores.hub;
    if (is_linked) links_.leave(core);
    if (&core == &cores.camera) depth_camera.reset(); // its board goes
    // Builds the new part at the old address, so references to it from elsewhere in the chip still
    // fit. It is constructed even if the image fails to load, because the chip's destructor will
    // destroy it in any case.
    const auto rebuild = [&](auto& part, const auto&... more) {
        std::destroy_at(&part);
        const bool is_loaded = cores.renew(core);
        std::construct_at(&part, core, more...);
        return is_loaded;
    };
    const bool is_loaded = &core == &cores.hub       ? rebuild(hub)
                           : &core == &cores.camera  ? rebuild(camera, neighbour::shared_window)
                           : &core == &cores.neural  ? rebuild(neural)
                           : &core == &cores.encoder ? rebuild(encoder)
                           : &core == &cores.gpu     ? rebuild(gpu)
                                                     : rebuild(dma);
    if (is_on_bus)
        std::construct_at(&wiring_, cores.camera, camera.wrapper.core(), cores.neural,
                          neural.wrapper().core());
    if (is_linked) links_.meet(core);
    held.reset();
    attention_.ring(); // the hub's core may have been new
    return is_loaded;
}

void WholeChip::Attention::ring() {
    constexpr std::uint64_t millisecond = 24'000; // ticks
    chip.poll();
    chip.cores.hub.set_alarm(*this, chip.cores.hub.now() + millisecond);
}

void WholeChip::poll() {
    for (KorvoHost* const link : {&hub.link, &gpu.link, &dma.link})
        link->poll();
    for (PellumHost* const link : {&camera.host, &neural.link()})
        link->poll();
    if (!encoder_starts_) encoder.host.pellum().poll();
}

// The condition is tested after each poll and before the deadline, so one that holds already costs
// no pause, and one that comes true in the last pause still counts.
bool WholeChip::wait(const std::function<bool()>& condition) {
    // All cores share one clock, and a pause of one is a pause of all.
    for (const std::uint64_t end = cores.hub.now() + second; poll(), !condition();
         cores.hub.pause())
        if (cores.hub.now() > end) return false;
    return true;
}

// Polls first, to collect lines that the firmwares have sent but nobody has fetched yet.
void WholeChip::print_logs() {
    poll();
    std::printf("%s%s%s", camera_log.c_str(), neural_log.c_str(), encoder.log.c_str());
    for (KorvoServices* const services : {&hub.services, &gpu.services, &dma.services})
        if (const auto log = services->crash_logs.latest()) log->print();
}

} // namespace chip::demo
