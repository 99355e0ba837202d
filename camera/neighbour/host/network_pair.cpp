/*
 * Runs the two firmwares as a bound pair and has the camera's side call networks on the neural
 * one. Commands go through ask, which waits for the answer and gathers the arrivals that it
 * brings. jobs lays out the memory, call fills it and sends the job, and next_arrival waits for
 * the end of one. start comes first, then bind, then the calls. crash and restart replace one side
 * while the other lives on; survivor_ tells wait whom to serve in between.
 */
#include "camera/neighbour/host/network_pair.h"

#include <algorithm>
#include <memory>

namespace neighbour {

namespace {

chip::PellumHost::Link link_of(chip::CameraWrapper& wrapper) {
    return {wrapper.scratch(), wrapper.doorbells()};
}

} // namespace

// Each firmware is given the rings from its own side, with the one that it reads first.
sCIspRingPair camera_rings(const Wiring& wiring) {
    const Rings it = wiring.of_camera();
    return {it.read, it.read_length, it.write, it.write_length, it.doorbell, it.doorbell_bit};
}

sCQelCmdIpcEndpoint neural_endpoint(const Wiring& wiring) {
    const Rings it = wiring.of_neural();
    return {
        {}, 0, it.read, it.read_length, it.write, it.write_length, it.doorbell, it.doorbell_bit};
}

bool bind_neural(chip::NeuralHost& neural, const Wiring& wiring) {
    const auto answer = neural.ask(CQEL_CMD_IPC_ENDPOINT_SET, neural_endpoint(wiring));
    // No answer at all and an answer with another status both count as failure.
    return answer && answer->header.status == CQEL_STATUS_SUCCESS;
}

bool unbind_neural(chip::NeuralHost& neural) {
    const auto answer = neural.ask<sCQelCmdIpcEndpoint>(CQEL_CMD_IPC_ENDPOINT_UNSET);
    return answer && answer->header.status == CQEL_STATUS_SUCCESS;
}

// The wiring needs the cores of both wrappers, so it is built after them.
NetworkPair::NetworkPair(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core)
    : camera_wrapper(camera_core), camera(camera_core, link_of(camera_wrapper), shared_window),
      neural(neural_core),
      wiring(camera_core, camera_wrapper.core(), neural_core, neural.wrapper().core()) {
    listen();
}

// On its own because restart needs it too: a host that has been built anew has no listener.
void NetworkPair::listen() {
    camera.log().listen([this](LogKind, std::string_view line) { camera_log += line; });
    neural.link().log().listen([this](LogKind, std::string_view line) { neural_log += line; });
}

bool NetworkPair::start() { return neural.start() && start_camera(); }

bool NetworkPair::bind() {
    // The neural side is bound first. The users are added one by one once both ends stand, and the
    // first refusal ends it.
    bool good = bind_neural(neural, wiring) &&
                ask({.verb = Command::bind, .rings = camera_rings(wiring)}).result == 0;
    for (std::uint32_t user = 0; good && user < Command::users; ++user)
        good = ask({.verb = Command::add_user, .packet = {.hdr = {.userId = user}}}).result == 0;
    return good;
}

bool NetworkPair::unbind() {
    // The camera's side lets go first. If it refuses, the neural side stays bound.
    return ask({.verb = Command::unbind}).result == 0 && unbind_neural(neural);
}

NetworkPair::Command NetworkPair::ask(const Command& command) {
    // The handler shares the answer, so it can still write to it after this call has given up
    // waiting.
    const auto answer = std::make_shared<Command>(Command{.result = silent}); // it may come late
    camera_commands.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                         [answer](chip::CommandSender::Answer it) {
                             // An answer of another size is dropped. The result then stays silent,
                             // as it does when none comes.
                             if (it.size() == sizeof(Command))
                                 std::memcpy(static_cast<void*>(answer.get()), it.data(),
                                             it.size());
                         });
    wait([&] { return answer->result != silent; });
    // Any answer can bring arrivals of earlier calls. They are kept here in order, whatever the
    // command was.
    arrivals.insert(arrivals.end(), answer->arrivals, answer->arrivals + answer->arrival_count);
    return *answer;
}

std::optional<NetworkPair::Command::Network> NetworkPair::open(std::uint32_t user,
                                                               std::uint32_t slot) {
    const Command answer =
        ask({.verb = Command::open, .packet = {.hdr = {.userId = user}, .builtinProgramId = slot}});
    return answer.result == 0 ? std::optional(answer.network) : std::nullopt;
}

std::vector<NetworkPair::Job> NetworkPair::jobs(std::uint32_t user, std::uint32_t slot,
                                                unsigned count) {
    const std::optional network = open(user, slot);
    if (!network) return {};
    std::vector<Job> all(count);
    std::uint32_t size = 0;
    // Lays out offsets first; the addresses come later. Buffer 0 is shared by all jobs and gets
    // its place with the first one, where context has just become 1. If the sizes were whole rows
    // of 64, 128 and 64 bytes, job 0 would have the offsets 0, 64 and 192, and job 1 would have 0,
    // 256 and 384.
    for (std::uint16_t context = 0; Job & job : all) {
        job = {.verb = Command::call,
               .packet = {.hdr = {0, neural::link::call, user, sizeof(job.packet)},
                          .builtinProgramId = slot,
                          .frmCtxId = context++},
               .buffer_count = network->buffer_count,
               .buffers = {all[0].buffers[0]}};
        for (std::uint32_t n = context == 1 ? 0 : 1; n < job.buffer_count; ++n) {
            job.buffers[n] = {size, network->buffers[n].size};
            size += chip::builtin::row_bytes(job.buffers[n].size);
        }
    }
    // One block for all jobs, as large as the sum of the rows.
    const Command block = ask({.verb = Command::get_buffer, .buffers = {{.size = size}}});
    if (block.result != 0) return {};
    for (Job& job : all)
        for (Command::Buffer& it : std::span(job.buffers, job.buffer_count))
            it = {block.buffers[0].address + it.address, it.size, block.buffers[0].index};
    return all;
}

std::span<std::byte> NetworkPair::bytes(const Command::Buffer& buffer) {
    return camera.coprocessor().memory(buffer.address, buffer.size);
}

// The job comes as a copy, so the procedure and the frame set here don't stay in the caller's.
bool NetworkPair::call(Job job, const std::vector<Bytes>& inputs, std::uint32_t procedure,
                       std::uint16_t frame) {
    {
        const chip::HeldTime held(camera.coprocessor()); // an image pipe would be faster
        // Input n goes to buffer n + 1 and must fit there; buffer 0 isn't written. The output is
        // cleared so that an old result can't pass for a new one.
        for (std::size_t n = 0; n < inputs.size(); ++n)
            std::ranges::copy(inputs[n], bytes(job.buffers[n + 1]).begin());
        std::ranges::fill(output(job), std::byte{});
    }
    job.packet.procedureId = procedure;
    job.packet.frameNbr = frame;
    // Outside the block above, because time has to run again for the answer to come.
    return ask(job).result == 0;
}

Bytes NetworkPair::run(const Job& job, const std::vector<Bytes>& inputs, std::uint32_t procedure) {
    // Takes the oldest arrival without asking whose it is. No other call may be under way, or the
    // output could be read too early.
    if (!call(job, inputs, procedure) || !next_arrival()) return {};
    return {output(job).begin(), output(job).end()};
}

std::optional<NetworkPair::Command::Arrival> NetworkPair::next_arrival() {
    constexpr unsigned patience_ms = 2000;
    // Arrivals come only with answers, so after each millisecond an empty command is sent to fetch
    // them. It gives up after about two seconds, or when that command fails.
    for (unsigned waited = 0; arrivals.empty(); ++waited) {
        rest(1);
        if (waited == patience_ms || ask({}).result != 0) return std::nullopt;
    }
    const Command::Arrival oldest = arrivals.front();
    arrivals.pop_front();
    return oldest;
}

// --- crashes ---

bool NetworkPair::crash(chip::PellumHost& host) {
    constexpr camera::TestCommand fault{camera::TestOpcode::fault, 0};
    const bool is_camera = &host == &camera;
    // Set before the fault, so that wait serves only the other side and doesn't take a stopped
    // neural core for a failure.
    survivor_ = is_camera ? &neural.link() : &camera;
    if (is_camera)
        camera_commands.send(std::as_bytes(std::span(&fault, 1)), sizeof(fault), {});
    else
        host.coprocessor().fiq().set(true);
    return wait([&] { return host.coprocessor().stopped(); });
}

bool NetworkPair::restart() {
    chip::Coprocessor &of_camera = camera.coprocessor(), &of_neural = neural.coprocessor();
    // Worked out before anything is destroyed. It needs a crash before it, since survivor_ is read
    // just below.
    const bool is_camera = survivor_ != &camera;
    {
        // The survivor's time stands still while its partner is taken apart and built again.
        const chip::HeldTime held(survivor_->coprocessor());
        // The wiring goes first, as it was built from both sides, and is built again last.
        std::destroy_at(&wiring);
        if (is_camera) {
            // Destroyed in the reverse of the order in which they were built, since the commands
            // use the camera's host, and that uses the wrapper's memory and doorbells. They are
            // built again in the same places, so references to them still fit.
            renew(of_camera, [this] {
                std::destroy_at(&camera_commands);
                std::destroy_at(&camera);
                std::destroy_at(&camera_wrapper);
            });
            std::construct_at(&camera_wrapper, of_camera);
            std::construct_at(&camera, of_camera, link_of(camera_wrapper), shared_window);
            std::construct_at(&camera_commands, camera, "IO");
        } else {
            renew(of_neural, [this] { std::destroy_at(&neural); });
            std::construct_at(&neural, of_neural);
        }
        std::construct_at(&wiring, of_camera, camera_wrapper.core(), of_neural,
                          neural.wrapper().core());
        listen();
    }
    // Cleared before the start, so that wait serves both sides again. Like start, this ends before
    // bind.
    survivor_ = nullptr;
    return is_camera ? start_camera() : neural.start();
}

// --- both ---

bool NetworkPair::wait(const std::function<bool()>& condition) {
    if (survivor_ != nullptr) return serve_both(*survivor_, *survivor_, condition);
    chip::Coprocessor& core = neural.coprocessor();
    // A stopped neural core ends the wait early, and makes it fail even if the condition holds.
    return serve_both(camera, neural.link(), [&] { return condition() || core.stopped(); }) &&
           !core.stopped();
}

void NetworkPair::rest(unsigned milliseconds) {
    // The time is read from the survivor if there is one. Both sides, or the one that lives, are
    // served while it passes.
    chip::Coprocessor& core = (survivor_ != nullptr ? *survivor_ : camera).coprocessor();
    wait([&, end = core.now() + milliseconds * millisecond] { return core.now() >= end; });
}

} // namespace neighbour
