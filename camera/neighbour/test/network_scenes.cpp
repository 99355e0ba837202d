/*
 * Plays scenes on a camera and a neural accelerator that are bound to each other, and compares the
 * networks' outputs with what the host computes itself. perform starts and binds the pair, then
 * runs one scene, which gives up at the first EXPECT that doesn't hold. Most scenes open a network
 * through pair.jobs, send calls and take the answers from the pair's arrivals; holding or slowing
 * the engine forces the order of events they need. Scenes don't put the pair back as it was, so
 * each wants a fresh one.
 */
#include "camera/neighbour/test/network_scenes.h"

#include "camera/neighbour/test/expect.h"
#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/samples.h"
#include "chip/host/neural/neural_task.h"
#include "chip/host/neural/random_network.h"

#include <algorithm>
#include <random>
#include <utility>

namespace neighbour {

namespace {

namespace link = neural::link;
namespace builtin = chip::builtin;
using Command = NetworkPair::Command;
using Job = NetworkPair::Job;
constexpr auto success = CQEL_STATUS_SUCCESS, failure = CQEL_STATUS_FAILURE;

// Searches the whole log so far, so a text that came before this call counts too. False when the
// wait runs out.
bool says(NetworkPair& pair, const std::string& log, const char* text) {
    return pair.wait([&] { return log.find(text) != log.npos; });
}
chip::TaskManager& engine(NetworkPair& pair) { return pair.neural.hardware().tasks(); }
std::size_t blocks(chip::PellumHost& host) { return host.memory().blocks().size(); }

// Empty when no answer comes. That equals neither success nor failure, so a check for either one
// fails.
chip::NeuralHost::Status status_of(NetworkPair& pair, eCQelCmdID id,
                                   const sCQelCmdIpcEndpoint& it) {
    const auto answer = pair.neural.ask(id, it);
    return answer ? std::optional(answer->header.status) : std::nullopt;
}

/// Inputs, and what the network makes of them.
struct Sample {
    Sample(NetworkPair& pair, std::uint32_t slot, std::uint32_t procedure, std::uint32_t variant) {
        const chip::HeldTime held(pair.camera.coprocessor());
        inputs = builtin::sample_inputs(slot, procedure, variant);
        output = compute(builtin::procedure_of(slot, procedure), inputs);
    }
    // The buffer may be larger than the output; what lies behind is ignored. The size is compared
    // first, so that memcmp doesn't read past a short buffer.
    bool is_in(std::span<const std::byte> buffer) const {
        return buffer.size() >= output.size() &&
               std::memcmp(buffer.data(), output.data(), output.size()) == 0;
    }
    std::vector<Bytes> inputs;
    Bytes output;
};

bool descriptions(NetworkPair& pair, unsigned) {
    // Indexed by slot. Slot 1 isn't opened, so its 0 is never compared.
    constexpr std::uint32_t versions[] = {0x030d0000, 0,          0x030d0000,
                                          0x010a0000, 0x01070002, 0x01020000,
                                          0x01020000, 0x01010703, 0x01020000};
    Command::Network networks[std::size(versions)];
    for (const std::uint32_t user : {0, 1})
        for (std::int32_t id = 0; const std::uint32_t slot : {0, 2, 3, 4, 5, 6, 7, 8}) {
            // Programs and processes are numbered in the order in which they are first opened:
            // slot 0 gets 0, slot 2 gets 1, slot 8 gets 7. The second user must find the same
            // numbers, so nothing is loaded twice.
            const auto& it = networks[slot] = pair.open(user, slot).value();
            EXPECT(it.version == versions[slot] && it.program == id && it.process == id);
            ++id;
        }
    const Command::Network& it = networks[NEXO_NET_KESTO_TRK_XCORR];
    EXPECT(it.buffer_count == 4);
    // The four buffers have to carry the indices 2, 15, 16 and 17.
    for (std::uint32_t n = 0; const std::uint32_t generic : {0, 13, 14, 15})
        EXPECT(it.buffers[n++].bufIndex == 2 + generic);
    for (const std::uint32_t slot : {4, 5, 7})
        EXPECT(networks[slot].buffers[0].size <= it.buffers[0].size);

    // With the bypass on, the call has arrived by the time pair.call returns, and its command is
    // still call, not called. After 5 ms more the engine still hasn't been given anything.
    pair.ask({.verb = Command::bypass, .value = 1});
    EXPECT(pair.call(pair.jobs(2, NEXO_NET_Z415_AD, 1).at(0), {}));
    EXPECT(pair.arrivals.size() == 1 && pair.arrivals[0].packet.hdr.cmd == link::call);
    pair.rest(5);
    EXPECT(engine(pair).counts().pushed == 0);
    // Sixteen openings by two users may have led to only eight requests of each kind.
    pair.ask({.verb = Command::describe});
    EXPECT(
        says(pair, pair.camera_log, "request GetDescription = 8\n  total request LoadProgram = 8"));
    EXPECT(pair.neural.set(neural::property::print_server_programs, 0) == success);
    return says(pair, pair.neural_log, "net:  kesto_trk_xcorr, compiler          n/a\n");
}

bool the_host_keeps_off(NetworkPair& pair, unsigned) {
    // Opens the network for the camera, so that the refusals below concern something in use.
    const Job job = pair.jobs(0, NEXO_NET_Z415_AD, 1).at(0);
    sCQelCmdIpcEndpoint endpoint = neural_endpoint(pair.wiring);
    EXPECT(!pair.neural.terminate(1, 1) && !pair.neural.unload(1));
    EXPECT(pair.neural.tell(CQEL_CMD_STOP) == failure);
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_SET, endpoint) == failure);
    endpoint.id = 1;
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_UNSET, endpoint) == failure);
    // After all the refused commands the camera's network must still give the right numbers.
    const Sample sample(pair, NEXO_NET_Z415_AD, 0, 1);
    EXPECT(sample.is_in(pair.run(job, sample.inputs)));

    // Unbinding needs no rings, and a bind takes any id for 0.
    EXPECT(pair.ask({.verb = Command::unbind}).result == 0);
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_UNSET, {}) == success);
    // The endpoint has just been unset, so a second unset has nothing to undo and fails.
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_UNSET, {}) == failure);
    // A ring of 64 bytes is refused, and the refusal leaves nothing behind: the next set, with the
    // full ring, succeeds at once.
    sCQelCmdIpcEndpoint short_ring = endpoint;
    short_ring.writeBufLen = 64;
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_SET, short_ring) == failure);
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_SET, endpoint) == success);
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_UNSET, {}) == success);
    // The same stop that failed while the camera was bound goes through now.
    EXPECT(pair.neural.tell(CQEL_CMD_STOP) == success);
    return pair.neural_log.find("are NOT") == std::string::npos;
}

bool every_procedure(NetworkPair& pair, unsigned) {
    constexpr std::uint32_t on_every_processor = 0xb04da03f; // changes with the networks
    // Each output's digest is the start of the next, so the final number depends on every output
    // and on their order. A change in the slots, the procedures or the samples needs a new
    // constant, which the scene prints when the numbers differ.
    std::uint32_t digest = chip::digest({});
    for (std::uint32_t slot = 0; slot < std::size(link::slots); ++slot) {
        if (link::slots[slot].name == nullptr) continue;
        const Job job = pair.jobs(0, slot, 1).at(0);
        // last_procedure is itself a valid number, hence the <=.
        for (std::uint32_t procedure = 0; procedure <= link::slots[slot].last_procedure;
             ++procedure) {
            // The procedure's number also serves as the variant, so procedures of one network get
            // different samples.
            const Sample sample(pair, slot, procedure, procedure);
            EXPECT(sample.is_in(pair.run(job, sample.inputs, procedure)));
            digest = chip::digest(sample.output, digest);
        }
    }
    if (digest != on_every_processor) std::printf("the digest is %#x\n", digest);
    return digest == on_every_processor && engine(pair).counts().senseless == 0;
}

/// Eight frames of the face detector, four of the attention filter with two networks each, and one
/// of the scene analysis.
bool many_calls(NetworkPair& pair, unsigned count) {
    constexpr std::uint32_t variants = 3;
    struct Caller {
        Job job;
        const std::vector<Sample>* samples;
        // Empty means that the caller is free to send. It is set when a call goes out and cleared
        // when its answer has been checked.
        std::optional<std::uint16_t> frame = {}; ///< of the call that is under way
    };
    // A deque, because callers point at its elements while further filters are still being added;
    // a vector could move them.
    std::deque<std::vector<Sample>> samples;
    std::vector<Caller> callers;
    // User, slot and number of contexts: 8 + 4 + 4 + 1 make the 17 callers.
    constexpr std::uint32_t filters[][3] = {{0, 0, 8}, {1, 2, 4}, {1, 3, 4}, {2, 4, 1}};
    for (const auto& [user, slot, contexts] : filters) {
        samples.emplace_back();
        for (std::uint32_t variant = 0; variant < variants; ++variant)
            samples.back().emplace_back(pair, slot, 0, variant);
        for (const Job& job : pair.jobs(user, slot, contexts))
            callers.push_back({job, &samples.back()});
    }
    EXPECT(callers.size() == 17);

    // The host's own network runs in between, to show that the two users of the engine don't
    // disturb each other's results.
    chip::NeuralTask own(pair.neural, chip::random_network(1));
    EXPECT(own && own.run());
    const std::uint32_t own_digest = chip::digest(own.output());
    // One answer is taken in each round, and whoever is free sends again. With a count of 20, the
    // first round sends frames 0 to 16, the next three send 17, 18 and 19, and the last sixteen
    // only collect.
    for (unsigned sent = 0, answered = 0; answered < count; ++answered) {
        engine(pair).hold(answered == 0); // at first all 17 pile up
        for (Caller& it : callers) {
            if (it.frame || sent == count) continue;
            // The frame also picks the sample: frame 17 uses variant 17 % 3 = 2. The counts in use
            // stay far below 65,536, so no two calls share a number.
            it.frame = static_cast<std::uint16_t>(sent++);
            EXPECT(pair.call(it.job, it.samples->at(*it.frame % variants).inputs, 0, *it.frame));
        }
        engine(pair).hold(false);
        const auto [user, buffers, packet] = pair.next_arrival().value();
        // Answers may come in any order, so the caller is found by program and context. Its frame
        // must then match as well: a second answer to the same call would meet an empty frame and
        // fail.
        const auto it = std::ranges::find_if(callers, [&](const Caller& caller) {
            return caller.job.packet.builtinProgramId == packet.builtinProgramId &&
                   caller.job.packet.frmCtxId == packet.frmCtxId;
        });
        EXPECT(it != callers.end() && it->frame == packet.frameNbr);
        EXPECT(user == it->job.packet.hdr.userId && packet.hdr.cmd == link::called && buffers == 4);
        EXPECT(it->samples->at(packet.frameNbr % variants).is_in(pair.output(it->job)));
        it->frame.reset();
        if (answered % 100 != 0) continue;
        // Cleared first, so that the output of an earlier run can't pass for a new one. This
        // happens at answers 0, 100, 200 and so on, so just once in the usual 20.
        std::ranges::fill(own.output(), std::byte{});
        EXPECT(own.run() && chip::digest(own.output()) == own_digest);
    }
    // Gives surplus answers time to show up; none may be left.
    pair.rest(20);
    pair.ask({});
    return pair.arrivals.empty();
}

bool overtaking(NetworkPair& pair, unsigned) {
    const Job job = pair.jobs(0, NEXO_NET_Z415_OD, 1).at(0);
    // Forty layers at a millisecond for each step keep the engine busy long enough to be
    // overtaken.
    chip::NeuralTask own(pair.neural, {{4, 4, 1}, std::vector<chip::NetworkLayer>(40)});
    engine(pair).set_td_time(millisecond);
    engine(pair).hold(true);
    sCQelCmdProcedureCall call = own.next_call(false, 2);
    // The host's call goes in first, and both wait while the engine is held.
    EXPECT(pair.neural.call(call) && pair.call(job, {}));
    pair.rest(5);
    engine(pair).hold(false);
    // Exactly one has finished when the camera's answer arrives, so the camera's call went ahead.
    // The host's must still complete afterwards.
    EXPECT(pair.next_arrival() && engine(pair).counts().finished == 1);
    return pair.neural.wait_for_end(call.uuid) == sCQelCmdProgramEvent::completed;
}

bool rounds(NetworkPair& pair, unsigned count) {
    const Sample sample(pair, NEXO_NET_Z415_AD, 0, 0);
    // perform has already bound the pair. It is unbound here so that the block counts are taken
    // without the link.
    EXPECT(pair.unbind());
    const std::size_t of_camera = blocks(pair.camera), of_neural = blocks(pair.neural.link());
    for (std::uint32_t round = 1; round <= count; ++round) {
        EXPECT(pair.bind());
        // The users 1, 2 and 0 take turns.
        const std::vector jobs = pair.jobs(round % 3, NEXO_NET_Z415_AD, 6);
        EXPECT(sample.is_in(pair.run(jobs.at(0), sample.inputs)));

        // In every second round the engine keeps the calls for longer than the camera waits.
        const bool is_late = round % 2 == 0;
        engine(pair).hold(true);
        for (const Job& job : jobs)
            EXPECT(pair.call(job, sample.inputs));
        // In odd rounds the engine is let go before the unbinding, and in even ones it stays held
        // through it. The usual count of 2 covers both cases.
        engine(pair).hold(is_late);
        const Command unbound = pair.ask({.verb = Command::unbind});
        // Each unbinding adds 2, and the one before the loop counts too: 4 after round 1, 6 after
        // round 2.
        EXPECT(unbound.result == 0 && unbound.downs == 2 * (round + 1));
        // Empties the queue for the next round. All six answers must be there in an odd round, and
        // none in an even one.
        EXPECT(std::exchange(pair.arrivals, {}).size() == (is_late ? 0 : jobs.size()));
        engine(pair).hold(false);
        EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_UNSET, {}) == success);
        // Anything still lent after a round would show here as a higher count.
        EXPECT(blocks(pair.camera) == of_camera && blocks(pair.neural.link()) == of_neural);
        EXPECT(pair.neural.suspend() && pair.neural.resume());
    }
    // A second set-up would have given it another id.
    return pair.bind() && pair.open(0, NEXO_NET_Z415_AD).value().process == 1;
}

bool late_answer(NetworkPair& pair, unsigned) {
    constexpr const char* time_out = "NEXO IPC command 200ms timeout";
    const Job job = pair.jobs(0, NEXO_NET_Z415_LO, 1).at(0);
    const Sample sample(pair, NEXO_NET_Z415_LO, 0, 0);
    engine(pair).hold(true);
    EXPECT(pair.call(job, sample.inputs));
    // The checks at 190 ms and at 250 ms enclose the limit of 200 ms: the log must be silent at
    // the first and have the message at the second.
    pair.rest(190);
    EXPECT(pair.camera_log.find(time_out) == std::string::npos);
    pair.rest(60);
    EXPECT(pair.camera_log.find(time_out) != std::string::npos && pair.ask({}).arrival_count == 0);
    engine(pair).hold(false);
    // The job's buffers are still in place after the time out, so the late output must be
    // complete.
    return pair.next_arrival() && sample.is_in(pair.output(job));
}

/// Until its host has noticed, the camera goes on calling.
bool lost_accelerator(NetworkPair& pair, unsigned) {
    constexpr unsigned more_than_the_bus_takes = 100;
    const Sample sample(pair, NEXO_NET_Z415_AD, 0, 0);
    EXPECT(pair.unbind());
    // Taken without the link, to be compared once the camera has unbound from a dead neighbour.
    const std::size_t before = blocks(pair.camera);
    EXPECT(pair.bind());
    const Job job = pair.jobs(0, NEXO_NET_Z415_AD, 1).at(0);
    // Slows the engine down, so that the crash falls into the middle of a call: some work has
    // begun, but nothing has finished.
    engine(pair).set_td_time(millisecond);
    EXPECT(pair.call(job, sample.inputs));
    EXPECT(pair.wait([&] { return engine(pair).counts().tds != 0; }));
    EXPECT(pair.crash(pair.neural.link()) && engine(pair).counts().finished == 0);
    bool is_taken = true;
    // Only the last call's result matters: with nobody reading, the camera must refuse by then and
    // not block.
    for (unsigned n = 0; n < more_than_the_bus_takes; ++n)
        is_taken = pair.call(job, {});
    EXPECT(!is_taken);

    const std::uint64_t start = pair.camera.coprocessor().now();
    // The camera has to give up on the answers by itself, in less than 250 ms, and let go of its
    // blocks.
    const Command unbound = pair.ask({.verb = Command::unbind});
    EXPECT(unbound.result == 0 && unbound.downs == 4 && blocks(pair.camera) == before);
    EXPECT(pair.camera.coprocessor().now() - start < 250 * millisecond);
    // restart leaves the survivor unbound, so the pair is bound again and the network opened anew
    // before the last call.
    EXPECT(pair.restart() && pair.bind());
    return sample.is_in(pair.run(pair.jobs(0, NEXO_NET_Z415_AD, 1).at(0), sample.inputs));
}

bool lost_camera(NetworkPair& pair, unsigned) {
    const Sample sample(pair, NEXO_NET_Z415_AD, 0, 0);
    chip::NeuralTask own(pair.neural, chip::random_network(1));
    // The host's task runs once before the blocks are counted, so that whatever it takes is
    // already in the count.
    EXPECT(pair.unbind() && own.run());
    const std::size_t before = blocks(pair.neural.link());
    EXPECT(pair.bind());
    const std::vector jobs = pair.jobs(0, NEXO_NET_Z415_AD, 6); // more than the engine gets
    // Keeps all six calls under way until the camera is gone.
    engine(pair).hold(true);
    for (const Job& job : jobs)
        EXPECT(pair.call(job, sample.inputs));
    EXPECT(pair.crash(pair.camera));
    engine(pair).hold(false);
    // The engine still serves the host after it is let go with the dead camera's calls in it.
    EXPECT(own.run());
    // Works without any goodbye from the camera, and must return every block that the camera had
    // lent.
    EXPECT(status_of(pair, CQEL_CMD_IPC_ENDPOINT_UNSET, {}) == success);
    EXPECT(blocks(pair.neural.link()) == before);
    EXPECT(pair.restart() && pair.bind());
    return sample.is_in(pair.run(pair.jobs(0, NEXO_NET_Z415_AD, 1).at(0), sample.inputs)) &&
           own.run();
}

/// A call as the client would send it, with a program block of the test's own.
Command raw_call(NetworkPair& pair, std::uint32_t slot) {
    // Moves the job's buffers up by one place and puts a fresh block of 4096 bytes in front. The
    // last place of the array is overwritten, so it has to be free.
    Command it = pair.jobs(0, slot, 1).at(0);
    std::shift_right(it.buffers, std::end(it.buffers), 1);
    it.buffers[0] = pair.ask({.verb = Command::get_buffer, .buffers = {{.size = 4096}}}).buffers[0];
    ++it.buffer_count;
    it.verb = Command::send;
    it.value = sizeof(it.packet);
    return it;
}

/// What the server makes of it: true when it is served, false when it comes back unchanged.
std::optional<bool> is_served(NetworkPair& pair, const Command& sent) {
    // Empty when the message is refused, when nothing comes back, or when the number of buffers
    // has changed. Such a result matches neither true nor false, so callers see it as an error.
    const std::optional back = pair.ask(sent).result == 0 ? pair.next_arrival() : std::nullopt;
    if (!back || back->buffers != sent.buffer_count) return std::nullopt;
    sNexoIpcProgCallSubPacket packet = back->packet;
    // A served request comes back with answered added to its command. That is taken off again, so
    // that the rest can be compared with what was sent.
    const bool served = sent.value >= 48 && packet.hdr.cmd == sent.packet.hdr.cmd + link::answered;
    if (served) packet.hdr.cmd -= link::answered;
    // Compares only what must be the same: for an unserved message the bytes that were sent, at
    // most 64; for a served call 64; for other served commands the first 48. A message of 63 bytes
    // that isn't served is compared over 63.
    const std::size_t size = !served                        ? std::min<std::size_t>(sent.value, 64)
                             : packet.hdr.cmd == link::call ? 64
                                                            : 48;
    return std::memcmp(&packet, &sent.packet, size) == 0 ? std::optional(served) : std::nullopt;
}

bool bad_requests(NetworkPair& pair, unsigned) {
    const Command good = raw_call(pair, NEXO_NET_KESTO_TRK_EXEMPLAR);
    EXPECT(pair.ask({.verb = Command::listen}).result == 0);
    // Turns the call into another command, which takes a single block of the given size.
    static constexpr auto make = [](Command& it, link::Command cmd, std::uint32_t block = 2840) {
        it.packet.hdr.cmd = cmd;
        it.buffer_count = 1;
        it.buffers[0].size = block;
    };
    // Most limits are tried on both sides: procedure 4 and 5, a buffer of 16384 and 16383 bytes, a
    // description block of 2704 and 2703. The rows share the server's state, so their order
    // matters: unload is served just once, right after the load that is served, and refused when
    // repeated.
    constexpr struct {
        void (*change)(Command&);
        bool served;
    } rows[] = {
        {[](Command& it) { it.packet.procedureId = 4; }, true},
        {[](Command& it) { it.packet.procedureId = 5; }, false},
        {[](Command& it) { it.buffers[3].size = 16384; }, true},
        {[](Command& it) { it.buffers[3].size = 16383; }, false},
        {[](Command& it) { --it.buffer_count; }, false},
        {[](Command& it) { it.packet.builtinProgramId = 1; }, false},
        {[](Command& it) { it.packet.builtinProgramId = 16; }, false},
        {[](Command& it) { it.packet.hdr.cmd = link::called; }, false},
        {[](Command& it) { it.value = 63; }, false},
        {[](Command& it) { it.value = 69; }, false},
        {[](Command& it) { make(it, link::describe, 2703); }, false},
        {[](Command& it) { make(it, link::describe, 2704); }, true},
        {[](Command& it) { make(it, link::unload); }, false},
        {[](Command& it) { make(it, link::load, 2711); }, false},
        {[](Command& it) { make(it, link::load); }, true},
        {[](Command& it) { make(it, link::unload); }, true},
        {[](Command& it) { make(it, link::unload); }, false},
        {[](Command&) {}, true}, // a call reads nothing in its block
    };
    for (const auto& row : rows) {
        // A copy for each row, so that no change carries over to the next.
        Command it = good;
        row.change(it);
        if (is_served(pair, it) == row.served) continue;
        std::printf("row %td isn't so\n", &row - rows);
        return false;
    }
    // The text comes from the second row, which asks for procedure 5.
    EXPECT(says(pair, pair.neural_log, "kesto trk E procedureId is out of range 5"));
    return pair.unbind();
}

bool random_requests(NetworkPair& pair, unsigned count) {
    const Command seeds[] = {raw_call(pair, NEXO_NET_Z415_AD),
                             raw_call(pair, NEXO_NET_KESTO_TRK_XCORR)};
    EXPECT(pair.ask({.verb = Command::listen}).result == 0);
    // A fixed seed and a plain remainder give the same requests with every standard library; the
    // library's own distributions could differ.
    std::mt19937 engine(1);
    const auto below = [&](std::uint32_t limit) {
        return static_cast<std::uint32_t>(engine() % limit);
    };
    unsigned served = 0;
    for (unsigned n = 0; n < count; ++n) {
        Command it = seeds[below(2)];
        chip::fill_randomly(pair.bytes(it.buffers[0]), n);
        // Any of the commands 0 to 4; all but a call keep only the first block.
        it.packet.hdr.cmd = static_cast<std::uint16_t>(below(5));
        if (it.packet.hdr.cmd != link::call) it.buffer_count = 1;
        // None, one or two changes, so a part of the requests goes out as it is and should be
        // served.
        for (unsigned changes = below(3); changes != 0; --changes) {
            auto* const words = reinterpret_cast<std::uint32_t*>(&it.packet);
            Command::Buffer& buffer = it.buffers[below(4)];
            // Half of the cuts are small, 0 to 7 bytes, and the others up to the whole buffer. The
            // limit of size - 1 leaves at least one byte, so a second change to the same buffer
            // never divides by a size of 0.
            const std::uint32_t cut =
                std::min(below(2) ? below(8) : below(buffer.size), buffer.size - 1);
            switch (below(6)) {
            case 0:
                // One of the packet's first sixteen words becomes a small number or an arbitrary
                // one. Small ones are more likely to pass for a valid field.
                words[below(16)] = below(2) ? below(20) : below(~0u);
                break;
            case 1:
                it.packet.builtinProgramId = below(18);
                it.packet.procedureId = below(12);
                break;
            case 2:
                // May end within the packet or reach into what lies behind it.
                it.value = below(sizeof(it.packet) + sizeof(it.behind_packet));
                break;
            case 3:
                it.buffer_count = below(5);
                break;
            default:
                // Cuts bytes from the front or from the end. With 4096 bytes and a cut of 7, the
                // rest is 4089 bytes, starting at the old address or 7 behind it. The range stays
                // within the original buffer either way.
                buffer = {buffer.address + below(2) * cut, buffer.size - cut, buffer.index};
            }
        }
        const std::optional result = is_served(pair, it);
        // Every request must come back, whether served or unchanged.
        EXPECT(result.has_value());
        served += *result;
        pair.neural_log.clear();
    }
    // Guards against a run that tests only one outcome: of 300 requests, between 38 and 262 must
    // be served.
    EXPECT(served > count / 8 && served < count - count / 8);
    // After all of this the host's own network must still run, and the link must still come apart
    // in order.
    return chip::NeuralTask(pair.neural, chip::random_network(2)).run() && pair.unbind();
}

// The two numbers are the usual and the full count. Scenes without them ignore their count.
constexpr NetworkScene all_network_scenes[] = {
    {"DescriptionsAreAskedForOnce", descriptions},
    {"TheHostCannotTakeAwayWhatIsInUse", the_host_keeps_off},
    {"EveryProcedureGivesItsNumbers", every_procedure},
    {"SeventeenCallsAtATimeAreEachAnsweredOnce", many_calls, 20, 10'000},
    {"TheCameraOvertakesTheHost", overtaking},
    {"RoundsOfBindingAndSleepLeaveNothing", rounds, 2, 100},
    {"ALateAnswerFollowsTheTimeOut", late_answer},
    {"TheCameraOutlivesTheAccelerator", lost_accelerator},
    {"TheAcceleratorOutlivesTheCamera", lost_camera},
    {"BadRequestsGoBackUnchanged", bad_requests},
    {"RandomRequestsNeverStopTheServer", random_requests, 300, 50'000},
};

} // namespace

const std::span<const NetworkScene> network_scenes = all_network_scenes;

bool perform(const NetworkScene& scene, NetworkPair& pair, bool in_full) {
    if (pair.start() && pair.bind() &&
        scene.play(pair, in_full ? scene.full_count : scene.usual_count))
        return true;
    // Serves both a little longer, so that the last lines of the logs come in before they are
    // printed.
    pair.rest(5);
    std::printf("camera:\n%s\nneural:\n%s\n", pair.camera_log.c_str(), pair.neural_log.c_str());
    return false;
}

} // namespace neighbour
