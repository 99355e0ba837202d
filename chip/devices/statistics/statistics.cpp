/*
 * Runs the statistics engines at the end of a frame and raises their interrupts. Frames come
 * straight from a sensor's interface through from_sensor(), or from memory through finish(). Both
 * check that the engine is wanted, wrap the frame as a RawInput and meet in measure(). Its
 * interrupts are raised at once or wait in due_, which ring() empties one by one, with a single
 * alarm for the whole queue.
 */
#include "chip/devices/statistics/statistics.h"

#include "camera/drivers/FE/config_registers.h"
#include "chip/devices/statistics/measurement.h"

namespace chip {

namespace {

// Engine 0's sections; those of engine 1 follow them.
constexpr std::uint32_t preparing_section = 18, measuring_section = 39;
// An engine's input setting counts the sensor sources from here: the first is 9, the next 10.
constexpr unsigned first_sensor_input = 9;

/// A sensor sends a second exposure's last rows some lines after the first one's.
constexpr std::uint64_t second_pass_delay = 2400;

} // namespace

Statistics::Statistics(Coprocessor& coprocessor, IspConfig& config, Isp& isp, FrontEnd& front_end,
                       const Scene& scene)
    : coprocessor_(coprocessor), config_(config), isp_(isp), front_end_(front_end), scene_(scene) {
    for (unsigned number = 0; number < 4; ++number)
        front_end.interface(number).listen([this](const auto& passage) { from_sensor(passage); });
    // Only the measuring half is plugged in, so that a job calls finish() once for an engine; the
    // preparing half is checked there.
    for (const std::uint32_t unit : {0, 1})
        isp.plug(measuring_section + unit, *this);
}

bool Statistics::is_asked(const isp::Bank& bank, int unit) const {
    using namespace isp::statistics;
    const auto is_on = [&](std::uint32_t which) {
        return isp::is_enabled(bank, statistics::Settings::channel_at(outputs(unit) + which));
    };
    return !silent && std::ranges::any_of(std::array{output::misc, output::tiles,
                                                     output::focus_tiles, output::thumbnails,
                                                     output::local_histograms, output::pixels},
                                          is_on);
}

void Statistics::from_sensor(const SensorInterface::Passage& passage) {
    const IspConfig::Route& route = passage.route;
    isp::Bank& bank = isp_.bank(route.bank);
    // One frame may feed both engines, so a mismatch moves on to the next one instead of
    // returning.
    for (const int unit : {0, 1}) {
        if (!route.to(isp::destination_of(preparing_section + unit)) ||
            !route.to(isp::destination_of(measuring_section + unit)) ||
            config_.word(isp_config::statistics_input(unit)) !=
                first_sensor_input + route.source - isp_config::first_source ||
            !is_asked(bank, unit))
            continue;
        statistics::SensorInput input(scene_, passage.frame, passage.binned);
        measure(bank, unit, input, passage.frame.second.has_value());
    }
}

void Statistics::finish(const isp::Job& job, std::uint32_t section) {
    const int unit = static_cast<int>(section - measuring_section);
    if (!job.sections[preparing_section + unit] || !is_asked(job.bank, unit)) return;
    const isp::PixelReader reader = job.reader(job.input());
    const std::uint32_t width = reader.plane().width, height = reader.plane().height;
    // An input below the first sensor's wraps around to a huge number, fails the test for an
    // interface and so gets the whole picture as its cutout.
    const unsigned interface =
        config_.word(isp_config::statistics_input(unit)) - first_sensor_input;
    statistics::MemoryInput input(
        reader, interface < 4 ? front_end_.interface(interface).binned(job.bank, width, height)
                              : Cutout{0, 0, width, height});
    measure(job.bank, unit, input, false);
}

/// Of a frame with two exposures the first is measured. Each ends a pass.
void Statistics::measure(isp::Bank& bank, int unit, statistics::RawInput& input, bool second) {
    namespace done = isp::statistics::done;
    // Some sensors send both as one frame of twice the height, and so it comes from memory.
    const int rows = statistics::Settings{bank, unit}.whole(isp::statistics::input_size.y);
    // With 1080 rows set, a frame of 2160 counts as two exposures and ends two passes.
    const unsigned passes = second || input.height == 2 * rows ? 2 : 1;
    on_frame(bank, unit);
    const auto [windows, dma] =
        statistics::Measurement(coprocessor_, {bank, unit}, input, detail).run();
    ++measured_[unit];
    const Interrupt pass = {done::pipe_status, done::pipe(unit)};
    const bool was_idle = due_.empty();
    // The pass comes last, so that without shuffling its bit is raised after the results it stands
    // for.
    for (const Interrupt all : {Interrupt{done::window_status(unit), windows},
                                Interrupt{done::dma_status(unit), dma}, pass}) {
        if (shuffle == 0) config_.raise_status(all.status, all.bits);
        // Takes the bits apart from the lowest up: 0b1010 gives 2 and then 8. A status without
        // bits queues nothing.
        for (std::uint32_t bits = all.bits; shuffle != 0 && bits != 0; bits &= bits - 1) {
            // The lowest bit is kept set because a seed of 0 would mean that interrupts come
            // together, and would end this loop early.
            shuffle = (shuffle * 1664525 + 1013904223) | 1;
            due_.insert(due_.begin() + (shuffle >> 8) % (due_.size() + 1),
                        {all.status, bits & -bits});
        }
    }
    // Adds one entry for a second exposure and none otherwise. It goes to the end after the
    // shuffling, so it can't overtake this frame's own interrupts, and it waits even when the
    // others came at once.
    due_.insert(due_.end(), passes - 1, {pass.status, pass.bits, second_pass_delay});
    // If the queue wasn't empty its alarm is already running, and setting it again would put off
    // the interrupt that is due.
    if (was_idle && !due_.empty())
        coprocessor_.set_alarm(*this, coprocessor_.now() + due_.front().delay);
}

void Statistics::ring() {
    const Interrupt next = due_.front();
    due_.pop_front();
    config_.raise_status(next.status, next.bits);
    // Each delay counts from the interrupt before it. An empty queue turns the alarm off until
    // measure() sets it again.
    coprocessor_.set_alarm(*this,
                           due_.empty() ? Clock::never : coprocessor_.now() + due_.front().delay);
}

} // namespace chip
