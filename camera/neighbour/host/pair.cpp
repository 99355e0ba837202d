#include "camera/neighbour/host/pair.h"

namespace neighbour {

namespace {

constexpr std::uint64_t millisecond = 24'000;
constexpr std::uint64_t patience = 2000 * millisecond;

constexpr chip::RegisterDescription scratch_registers[] = {
    {"0", 0}, {"1", 4}, {"2", 8}, {"3", 12}, {"4", 16}, {"5", 20}, {"6", 24}, {"7", 28}};

/// The host keeps to what both can reach.
constexpr sVersionRecord image = [] {
    sVersionRecord record = {};
    record.shared_base = neural::shared_base;
    record.shared_size = neural::shared_size;
    return record;
}();

std::array<chip::Line*, 3> doorbell_lines(chip::Wrapper& wrapper) {
    constexpr std::uint32_t first = chip::InterruptController::external + neural::first_doorbell;
    return {&wrapper.interrupt(first), &wrapper.interrupt(first + 1),
            &wrapper.interrupt(first + 2)};
}

} // namespace

Pair::Side::Side(chip::Coprocessor& its_core, const chip::PellumHost::Link& link,
                 const sVersionRecord& record)
    : core(its_core), doorbells(link.doorbells), host(its_core, link, record) {
    host.log().listen([this](LogKind, std::string_view line) { log += line; });
}

std::uint32_t& Pair::Side::word(std::uint32_t block, unsigned buffer) {
    return *reinterpret_cast<std::uint32_t*>(core.memory(block + buffer * buffer_size, 4).data());
}

Pair::Pair(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core)
    : camera_wrapper_(camera_core),
      neural_wrapper_(neural_core, {.wrapper = neural_doorbell.wrapper, .core = neural::core}),
      neural_scratch_("scratch registers", scratch_registers),
      neural_doorbells_(doorbell_lines(neural_wrapper_)), rings_(camera_core.lend(2 * ample_ring)),
      rings_of_neural_(neural_core.share(rings_)),
      camera(camera_core, {camera_wrapper_.scratch(), camera_wrapper_.doorbells()}, image),
      neural(neural_core, {neural_scratch_, neural_doorbells_}, image) {
    constexpr std::uint64_t window_size = 0x1000;
    neural_core.attach(neural::scratch_registers, 4 * std::size(scratch_registers),
                       neural_scratch_);
    neural_core.attach(neural::doorbells, 0x10, neural_doorbells_);
    camera_core.attach(neural_doorbell.window(), window_size, neural_wrapper_.interrupts());
    neural_core.attach(camera_doorbell.window(), window_size, camera_wrapper_.core().interrupts());
}

Pair::~Pair() {
    neural.core.take_back(rings_of_neural_);
    camera.core.take_back(rings_);
}

bool Pair::start() {
    for (Side* const side : {&camera, &neural}) {
        if (!side->host.start() || ask(*side, {Verb::report}).result != 0) return false;
        side->other_blocks = side->host.memory().blocks().size();
    }
    return true;
}

bool Pair::bind(std::uint32_t camera_ring) {
    const auto bind_one = [&](Side& side, Side& peer, const Doorbell& doorbell) {
        const auto base =
            static_cast<std::uint32_t>((&side == &camera ? rings_ : rings_of_neural_).address);
        const auto length = [&](Side& it) { return &it == &camera ? camera_ring : ample_ring; };
        const Rings rings = {base + place_of(peer), length(peer),   base + place_of(side),
                             length(side),          doorbell.set(), doorbell.bit()};
        return ask(side, {.verb = Verb::bind, .rings = rings}).result == 0;
    };
    return bind_one(neural, camera, camera_doorbell) && bind_one(camera, neural, neural_doorbell);
}

const Pair::Answer& Pair::send(Side& side, const Order& order) {
    Answer& answer = answers_.emplace_back();
    side.io.send(std::as_bytes(std::span(&order, 1)), sizeof(order),
                 [&answer](chip::CommandSender::Answer bytes) {
                     if (bytes.size() == sizeof(Order))
                         std::memcpy(&answer.emplace(), bytes.data(), sizeof(Order));
                 });
    return answer;
}

Order Pair::ask(Side& side, const Order& order) {
    const Answer& answer = send(side, order);
    wait([&] { return answer.has_value() || side.core.stopped(); });
    return answer.value_or(Order{.verb = order.verb, .result = silent});
}

bool Pair::wait(const std::function<bool()>& condition) {
    const std::uint64_t start = camera.core.now();
    for (;; camera.core.pause()) {
        camera.host.poll();
        neural.host.poll();
        if (condition()) return true;
        if (camera.core.stopped() || camera.core.now() - start > patience) return false;
    }
}

void Pair::rest(unsigned milliseconds) {
    const std::uint64_t end = camera.core.now() + milliseconds * millisecond;
    wait([&] { return camera.core.now() >= end; });
}

} // namespace neighbour
