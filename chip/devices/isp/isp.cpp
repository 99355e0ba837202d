/*
 * Runs the ISP's jobs from memory and puts its parts on the coprocessor's bus. A start that the
 * configuration block reports becomes a job, which is checked against the running ones, given an
 * end time and kept in `running_`. One alarm stands for all jobs, set to the earliest end; when it
 * rings, that job's stages do their work and the configuration block reports the source done.
 * Firmware accesses take another path, through the windows into the banks' load() and store().
 */
#include "chip/devices/isp/isp.h"

#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/IspEngine/registers/face_detector.h"
#include "chip/devices/isp/stages/highlights.h"

namespace chip {

namespace {

constexpr std::uint32_t first_register_dma_line = InterruptController::external + 16;
constexpr std::uint64_t counter_ticks_per_second = 24'000'000;

// The order is relied on: the constructor pairs these with `face_detector_` by index, and the face
// maps are given the first and the third.
constexpr struct {
    std::uint64_t address, size;
} face_detector_windows[] = {{isp::face_detector::core, 0x500},
                             {isp::face_detector::pre_processing, 0x40},
                             {isp::face_detector::maps(0), 0x2000}};

RegisterMemory face_detector_window(std::size_t number) {
    return {"face detector", face_detector_windows[number].size};
}

isp::HueMap hue_map; // it keeps nothing from one job to the next

// The result is the union of the source's own sections and those of each destination whose bit is
// set; destinations of 0b101 add routes 0 and 2.
isp::Sections sections_on(const IspConfig::Route& route) {
    isp::Sections sections;
    for (const std::uint8_t section : isp::route_of(eDataSource{route.source}).sections)
        sections.set(section);
    for (std::uint32_t index = 0; index < isp::destination_count; ++index)
        if ((route.destinations >> index & 1) != 0)
            for (const std::uint8_t section : isp::destination_routes[index])
                sections.set(section);
    return sections;
}

/// A linear input counts one for each byte.
std::uint64_t input_pixels(const isp::Job& job) {
    // A job without an enabled input counts no pixels, so it ends one tick after its start.
    if (job.input() == isp::no_channel || !job.is_enabled(job.input())) return 0;
    const isp::Channel& channel = isp::map.channels[job.input()];
    const auto field = [&](isp::Field<> it) {
        // Widened here so that width times height, and the shift of a linear size, are computed in
        // 64 bits.
        return std::uint64_t{get(job.bank, it.in(channel.offset))};
    };
    const isp::dma::Layout* const layout = isp::dma::layout_of(channel);
    return layout != nullptr ? field(layout->width) * field(layout->height)
                             : field(isp::dma::linear_size) << channel.unit_shift;
}

/// What can be told without knowing the stage: the size of a table's channel is its picture's.
void check_channel(const isp::Job& job, const isp::Channel& channel) {
    // The buffer itself isn't needed, so the result of the lookup is dropped.
    if (channel.bytes == isp::dma::linear_bytes) return void(job.buffer(channel.id));
    const isp::dma::Layout* const layout = isp::dma::layout_of(channel);
    const std::uint32_t address =
        get(job.bank, isp::dma::address.in(channel.offset + layout->format));
    // One byte is asked for, so this tests where the picture starts, not whether all of it fits.
    if (job.coprocessor.memory(address, 1).empty())
        refuse("ISP DMA", channel.offset, "the channel leaves the memory that was lent");
}

} // namespace

// The banks must be built before the windows and register DMAs that refer to them, which the order
// of the members in the class ensures. Bank 0 leaves its first page to the configuration block, so
// its window starts one page in.
Isp::Isp(Coprocessor& coprocessor, IspConfig& config, Wrapper& core)
    : coprocessor_(coprocessor),
      config_(config), banks_{{{0, &config}, {1, nullptr}}}, windows_{{{banks_[0], isp::Bank::page},
                                                                       {banks_[1], 0}}},
      register_dmas_{{{coprocessor, banks_, core.interrupt(first_register_dma_line)},
                      {coprocessor, banks_, core.interrupt(first_register_dma_line + 1)}}},
      face_detector_{face_detector_window(0), face_detector_window(1), face_detector_window(2)} {
    for (Window& window : windows_)
        coprocessor.attach(QISP_BASE_ADDR(window.bank.number()) + window.first,
                           isp::register_space - window.first, window);
    for (ScalerCore* const it : {&warp_core_, &sensor_core_})
        coprocessor.attach(it->address(), it->size(), *it);
    for (std::size_t number = 0; number < register_dmas_.size(); ++number)
        coprocessor.attach(isp::RegisterDma::bases[number], isp::RegisterDma::size,
                           register_dmas_[number]);
    for (std::size_t number = 0; number < face_detector_.size(); ++number)
        coprocessor.attach(face_detector_windows[number].address,
                           face_detector_windows[number].size, face_detector_[number]);
    plug(15, raw_copy_);
    plug(16, raw_copy_);
    plug(isp::hue_map::section.id, hue_map);
    plug(isp::face_detection_section, face_maps_);
    // A later plug replaces an earlier one, so the pipeline wins any section that is also plugged
    // above.
    for (const std::uint32_t section : pipeline_.sections)
        plug(section, pipeline_);
    // Sources below the first DMA source, and starts without destinations, make no job here. The
    // answer is true even then, so this listener never holds back the clearing of the go bit.
    config.listen([this](const IspConfig::Route& route) {
        if (route.source >= DATA_SOURCE_VELMO_SENS0_DMA && route.destinations != 0) start(route);
        return true;
    });
}

void Isp::reset() {
    // Dropped jobs don't finish: their stages aren't called and `jobs_done_` doesn't count them.
    // With the list empty, set_alarm() turns the alarm off.
    running_.clear();
    set_alarm();
    for (isp::Bank& it : banks_)
        it.reset();
    for (isp::RegisterDma& it : register_dmas_)
        it.reset();
    for (RegisterMemory& it : face_detector_)
        it.reset();
    warp_core_.reset();
    sensor_core_.reset();
}

void Isp::power_back_end(bool on) {
    // Checked before either bank is touched. Only switching off is refused; switching on is fine
    // while jobs run.
    for (const Running& it : running_)
        for (const std::uint32_t section : isp::back_end_sections)
            if (!on && it.job.sections[section])
                refuse("ISP section", section, "it loses power while it works");
    const HeldTime held(coprocessor_);
    for (isp::Bank& it : banks_)
        it.power_back_end(on);
    warp_core_.reset(); // also when it comes back: without power it has taken no program
}

// --- jobs ---------------------------------------------------------------------------------------

void Isp::start(const IspConfig::Route& route) {
    const isp::Job job = {coprocessor_, eDataSource{route.source}, banks_[route.bank],
                          sections_on(route)};
    // All checks come before the job is recorded anywhere. Sections are compared whatever the
    // bank, so two jobs can't share one even from different banks.
    for (std::uint32_t section = 0; section < job.sections.size(); ++section) {
        if (!job.sections[section]) continue;
        if (!job.bank.has_power(section)) refuse("ISP section", section, "it has no power");
        for (const Running& other : running_)
            if (other.job.sections[section]) refuse("ISP section", section, "it is busy");
    }
    for (const Running& other : running_)
        if (other.job.source == job.source) refuse("ISP source", job.source, "it is busy");

    // A picture of 1920 by 1080 has 2073600 pixels, which gives 46685 ticks after rounding down.
    // The extra tick below puts the end after the present even for a job of no pixels.
    const std::uint64_t ticks = input_pixels(job) * counter_ticks_per_second / pixels_per_second;
    running_.push_back({job, coprocessor_.now() + ticks + 1});
    config_.begin(route);
    set_alarm();
    // The job already counts as running and busy when its stages prepare, and `on_start` hears of
    // it only after all of them have.
    for (std::uint32_t section = 0; section < job.sections.size(); ++section)
        if (job.sections[section] && stages_[section] != nullptr)
            stages_[section]->prepare(job, section);
    on_start(job);
}

void Isp::set_alarm() {
    const auto next = std::ranges::min_element(running_, {}, &Running::end);
    coprocessor_.set_alarm(*this, next == running_.end() ? Clock::never : next->end);
}

void Isp::ring() {
    // Of jobs with the same end, the one started first is taken. The others wait for the alarm
    // that is set again below.
    const auto next = std::ranges::min_element(running_, {}, &Running::end);
    // A copy, because erasing the element destroys the original while finish() still needs it.
    const isp::Job job = next->job;
    running_.erase(next);
    finish(job);
    ++jobs_done_;
    // Comes after the stages' work, so that the firmware finds the results in place when the
    // interrupt tells it that the source is done.
    config_.finish(job.source);
    set_alarm();
}

void Isp::finish(const isp::Job& job) {
    const HeldTime held(coprocessor_);
    for (std::uint32_t section = 0; section < job.sections.size(); ++section) {
        if (!job.sections[section]) continue;
        // A section's enabled channels are checked just before its own stage runs, so earlier
        // sections have finished by then. Channels with smaller register blocks than a linear one
        // are passed over.
        for (const std::uint8_t id : isp::map.sections[section].channels) {
            const isp::Channel& channel = isp::map.channels[id];
            if (channel.bytes >= isp::dma::linear_bytes && job.is_enabled(id))
                check_channel(job, channel);
        }
        if (stages_[section] != nullptr) stages_[section]->finish(job, section);
    }
}

// --- the firmware's accesses --------------------------------------------------------------------

std::uint32_t Isp::Window::place(std::uint64_t offset, unsigned bytes) const {
    if (bytes < 4) refuse("ISP", first + offset, "its registers have 32 bits");
    // Offsets count from the window's start: 0x10 in bank 0's window is register 0x1010.
    return first + static_cast<std::uint32_t>(offset);
}

std::uint64_t Isp::Window::read(std::uint64_t offset, unsigned bytes) {
    const std::uint32_t at = place(offset, bytes);
    // The low word is loaded first, and each word exactly once, because a load from a table's port
    // moves its index.
    const std::uint64_t low = bank.load(at);
    return bytes == 8 ? low | std::uint64_t{bank.load(at + 4)} << 32 : low;
}

void Isp::Window::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    const std::uint32_t at = place(offset, bytes);
    bank.store(at, static_cast<std::uint32_t>(value));
    if (bytes == 8) bank.store(at + 4, static_cast<std::uint32_t>(value >> 32));
}

} // namespace chip
