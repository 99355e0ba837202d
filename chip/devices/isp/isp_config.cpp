/*
 * Answers for the configuration block: most registers are plain memory, while a table of word
 * kinds picks out those whose writes do more. Status and enable words drive the interrupt lines,
 * which are worked out anew after each change. A source control word written with its go bit set
 * is turned into a route and offered to the listeners, which bracket their work with begin() and
 * finish(). The time code isn't stored as it runs but computed from the clock when asked for.
 */
#include "chip/devices/isp/isp_config.h"

#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/FE/interrupt_registers.h"
#include "camera/drivers/FE/sif_registers.h"

#include <bit>
#include <ranges>
#include <utility>

namespace chip {

namespace {

constexpr const char* config_name = "ISP configuration";

enum class ConfigWord : std::uint8_t { plain, status, enable, source_control };

// Built at compile time, one kind for each 32-bit word, so write() needs a single lookup. Words
// that nothing below names stay plain.
constexpr auto config_words = [] {
    using namespace isp_config;
    std::array<ConfigWord, size / 4> words = {};
    for (const sISPInterruptMapping& mapping : FiskeISPInterruptMapping) {
        words[mapping.status / 4] = ConfigWord::status;
        words[mapping.enable() / 4] = ConfigWord::enable;
    }
    // These are cleared like the other status words, by writing ones.
    for (const std::uintptr_t offset : {front_end_errors, more_front_end_errors, back_end_errors})
        words[offset / 4] = ConfigWord::status;
    for (unsigned i = 0; i < source_count; ++i)
        words[source_control(first_source + i) / 4] = ConfigWord::source_control;
    return words;
}();

} // namespace

IspConfig::IspConfig(Coprocessor& coprocessor, InterruptController& interrupts)
    : clock_(coprocessor), interrupts_(interrupts), registers_(config_name, isp_config::size),
      front_end_("front-end control", isp_config::front_end_size),
      interface_queues_("sensor interface queues", fe::sif::queues_size),
      bandwidth_override_("bandwidth override", 4), latency_override_("latency override", 4) {
    coprocessor.attach(isp_config::base, isp_config::size, *this);
    coprocessor.attach(isp_config::front_end, isp_config::front_end_size, front_end_);
    coprocessor.attach(fe::sif::queues, fe::sif::queues_size, interface_queues_);
    coprocessor.attach(isp_config::bandwidth_override, 4, bandwidth_override_);
    coprocessor.attach(isp_config::latency_override, 4, latency_override_);
}

void IspConfig::reset() {
    for (RegisterMemory* const memory :
         {&registers_, &front_end_, &interface_queues_, &bandwidth_override_, &latency_override_})
        memory->reset();
    // The registers are reset before the lines are worked out, so lines that were high fall here.
    // Listeners stay connected.
    busy_.clear();
    code_ = 0;
    update_lines();
}

bool IspConfig::has_queues(unsigned interface) {
    const std::uintptr_t stride = fe::sif::layout(identification & 0xffff).stride;
    const auto chain = [&](unsigned i) {
        const std::uintptr_t place = stride * i + fe::sif::queue_chain;
        return interface_queues_.read(place, 4) | interface_queues_.read(place + 4, 4);
    };
    const auto interfaces = std::views::iota(0u, fe::sif::count);
    // If only interface 1 has a chain, it alone can receive; if none has one, the answer is true
    // for each.
    return chain(interface) != 0 ||
           std::ranges::none_of(interfaces, [&](unsigned i) { return chain(i) != 0; });
}

std::uint64_t IspConfig::read(std::uint64_t offset, unsigned bytes) {
    std::uint32_t bits = 0;
    switch (offset) {
    case isp_config::identification:
        return identification;
    case isp_config::time_code_low:
        return time_code() & 0xffffffff;
    case isp_config::time_code_high:
        return time_code() >> 32;
    // Both busy words are gathered from the routes between begin() and finish(), so what is
    // written to these offsets never shows in a read.
    case isp_config::busy_sources:
        for (const Route& it : busy_)
            bits |= 1u << (it.source - isp_config::first_source);
        return bits;
    case isp_config::busy_destinations:
        for (const Route& it : busy_)
            bits |= it.destinations;
        return bits;
    default:
        return registers_.read(offset, bytes);
    }
}

void IspConfig::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    // Must come before the new configuration is stored: the time so far is counted with the old
    // divider and kept as the new base. After 4800 ticks at a shift of 4 the code is 300, and it
    // goes on from there at the new rate.
    if (offset == isp_config::timer_config) set_time_code(time_code());
    const ConfigWord kind = config_words[offset / 4];
    if (kind != ConfigWord::plain && bytes != 4)
        refuse(config_name, offset, "this register has 32 bits");
    // Writing ones to a status word clears those bits: 0b0110 written with 0b0010 leaves 0b0100.
    registers_.write(offset, bytes, kind == ConfigWord::status ? word(offset) & ~value : value);

    if (kind == ConfigWord::status || kind == ConfigWord::enable) update_lines();
    // The word is stored by now, which matters because start() reads the route back from the
    // registers.
    if (kind == ConfigWord::source_control && (value & isp_config::go) != 0) {
        constexpr unsigned first = isp_config::first_source;
        // Control words follow one another, so an offset 8 bytes past the first one means the
        // third source.
        start(first + static_cast<unsigned>(offset - isp_config::source_control(first)) / 4);
    }
}

// --- time ----------------------------------------------------------------------------------------

std::uint64_t IspConfig::time_code() {
    const std::uint32_t config = word(isp_config::timer_config);
    if ((config & isp_config::timer_enable) == 0) return code_;
    // The divider is a shift, so a value of 3 makes the code advance once every 8 ticks. While the
    // timer is off, the code stays at its base.
    return code_ + ((clock_.now() - since_) >> (config & isp_config::timer_divider));
}

void IspConfig::set_time_code(std::uint64_t code) {
    code_ = code;
    since_ = clock_.now();
}

void IspConfig::stamp_frame(unsigned interface) {
    registers_.write(isp_config::frame_time_code(interface), 8, time_code());
}

// --- interrupts ----------------------------------------------------------------------------------

void IspConfig::raise(unsigned source, std::uint32_t bits) {
    // The range is tested first, as the source is the index into the mapping.
    if (source >= INTERRUPT_SRC_FISKE_TOTAL || (bits & ~FiskeISPInterruptMapping[source].bits) != 0)
        refuse(config_name, source, "a model raises bits that this interrupt source doesn't have");
    raise_status(FiskeISPInterruptMapping[source].status, bits);
}

void IspConfig::raise_status(std::uint64_t offset, std::uint32_t bits) {
    set_word(offset, word(offset) | bits);
    // Bits that aren't enabled are kept as well; the line rises once the firmware enables them,
    // since write() also updates the lines.
    update_lines();
}

void IspConfig::update_lines() {
    std::uint64_t high = 0;
    // Several sources may share a line, which is high as long as at least one of them has a bit
    // both set and enabled.
    for (const sISPInterruptMapping& it : FiskeISPInterruptMapping)
        if ((word(it.status) & word(it.enable()) & it.bits) != 0)
            high |= std::uint64_t{1} << (it.platformIntSrc - PLATFORM_INT_QISP_FIRST);
    for (std::uint64_t changed = std::exchange(high_lines_, high) ^ high; changed != 0;
         changed &= changed - 1) {
        const int line = std::countr_zero(changed);
        interrupts_.line(InterruptController::external + PLATFORM_INT_QISP_FIRST + line)
            .set(high >> line & 1);
    }
}

// --- data sources --------------------------------------------------------------------------------

bool IspConfig::Route::to(unsigned destination) const {
    const unsigned bit = destination - isp_config::first_destination;
    // A destination below the first wraps round to a huge number, so one comparison rejects both
    // ends, and it guards the shift.
    return bit < isp_config::destination_count && (destinations >> bit & 1) != 0;
}

IspConfig::Route IspConfig::route(unsigned source) {
    using namespace isp_config;
    const std::uint32_t order = word(source_control(source));
    // The destinations are split over two registers: the control word holds the lowest ones, and
    // the far word is moved up past them to form one mask.
    return {source, source_bank.of(order),
            near_destinations.of(order) | word(far_destinations(source)) << near_destinations.bits};
}

void IspConfig::start(unsigned source) {
    const Route started = route(source);
    bool taken = true;
    for (const Listener& listener : listeners_)
        taken &= listener(started);
    if (taken) take_go(source);
}

void IspConfig::take_go(unsigned source) {
    const std::uint64_t offset = isp_config::source_control(source);
    // Goes straight to the memory rather than through write(), so clearing the bit has none of the
    // effects of a firmware write.
    set_word(offset, word(offset) & ~isp_config::go);
}

void IspConfig::begin(const Route& route) { busy_.push_back(route); }

void IspConfig::finish(unsigned source, bool interrupt) {
    // The source leaves the busy list before its interrupt is raised, so a handler that reads the
    // busy words no longer finds it there.
    std::erase_if(busy_, [source](const Route& it) { return it.source == source; });
    if (interrupt) raise(isp_config::source_done, 1u << (source - isp_config::first_source));
}

} // namespace chip
