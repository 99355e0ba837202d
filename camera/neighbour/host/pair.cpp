/*
 * Sends orders to the stations on both coprocessors and collects their answers, serving both sides
 * while it waits. An order goes out as raw bytes through its side's command sender, and the answer
 * lands in a slot of answers_ that ask waits on. start has to come first: it checks that each
 * station answers, and records how many blocks each host had before the bus. bind then hands the
 * rings to both.
 */
#include "camera/neighbour/host/pair.h"

namespace neighbour {

Pair::Side::Side(chip::Coprocessor& its_core, const chip::PellumHost::Link& link)
    : core(its_core), doorbells(link.doorbells), host(its_core, link, shared_window) {
    host.log().listen([this](LogKind, std::string_view line) { log += line; });
}

std::uint32_t& Pair::Side::word(std::uint32_t block, unsigned buffer) {
    return *reinterpret_cast<std::uint32_t*>(core.memory(block + buffer * buffer_size, 4).data());
}

Pair::Pair(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core)
    : camera_wrapper_(camera_core), neural_wrapper_(neural_core),
      wiring_(camera_core, camera_wrapper_.core(), neural_core, neural_wrapper_.core()),
      camera(camera_core, {camera_wrapper_.scratch(), camera_wrapper_.doorbells()}),
      neural(neural_core, {neural_wrapper_.scratch(), neural_wrapper_.doorbells()}) {}

bool Pair::start() {
    for (Side* const side : {&camera, &neural}) {
        if (!side->host.start() || ask(*side, {Verb::report}).result != 0) return false;
        // Counted before any bind, so that blocks() later gives only what the bus has added.
        side->other_blocks = side->host.memory().blocks().size();
    }
    return true;
}

bool Pair::bind(std::uint32_t camera_ring) {
    return ask(neural, {.verb = Verb::bind, .rings = wiring_.of_neural(camera_ring)}).result == 0 &&
           ask(camera, {.verb = Verb::bind, .rings = wiring_.of_camera(camera_ring)}).result == 0;
}

const Pair::Answer& Pair::send(Side& side, const Order& order) {
    // A deque keeps references to its elements valid when it grows at the end, so the callback and
    // the caller can hold this slot while more orders go out. Slots aren't erased, so a late
    // answer still has its place.
    Answer& answer = answers_.emplace_back();
    side.io.send(std::as_bytes(std::span(&order, 1)), sizeof(order),
                 [&answer](chip::CommandSender::Answer bytes) {
                     // An answer of another size leaves the slot empty, and ask then reports
                     // silent.
                     if (bytes.size() == sizeof(Order))
                         std::memcpy(&answer.emplace(), bytes.data(), sizeof(Order));
                 });
    return answer;
}

Order Pair::ask(Side& side, const Order& order) {
    const Answer& answer = send(side, order);
    // A stopped core ends the wait at once instead of using up the whole patience.
    wait([&] { return answer.has_value() || side.core.stopped(); });
    return answer.value_or(Order{.verb = order.verb, .result = silent});
}

bool Pair::wait(const std::function<bool()>& condition) {
    return serve_both(camera.host, neural.host, condition);
}

void Pair::rest(unsigned milliseconds) {
    const std::uint64_t end = camera.core.now() + milliseconds * millisecond;
    wait([&] { return camera.core.now() >= end; });
}

} // namespace neighbour
