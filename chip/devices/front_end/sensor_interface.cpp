/*
 * Takes frames from a sensor or from memory through a crop into memory, as the registers of a bank
 * direct. For a sensor, an order arms a route, the next frame start uses it up and latches the
 * settings, and the frame's end writes the pictures and calls the listeners. The completions then
 * follow by alarm, one at a time. An order that comes during a frame waits for its end, and a new
 * frame first flushes what the last one still has to report. Frames from memory skip these states
 * and are handled in one call.
 */
#include "chip/devices/front_end/sensor_interface.h"

#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/FE/dma_registers.h"
#include "camera/drivers/FE/interrupt_registers.h"
#include "camera/drivers/FE/sif_registers.h"

#include <utility>

namespace chip {

namespace {

constexpr unsigned first_interface_interrupt = 1;
constexpr std::uint32_t frame_start_bit = 0x4, frame_end_bit = 0x8, dma_done_bit = 0x10;
constexpr std::uint32_t arm_missed_bit = 0x400, thumbnail_done_bit = 0x4000;

/// From the frame's end to the first of its two completions, and from that to the second.
constexpr std::uint64_t draining_ticks = 48;

struct Size {
    std::uint32_t x, y;
};
Size pair_at(const isp::Bank& bank, std::uintptr_t block, fe::Pair pair) {
    const std::uint32_t word = bank.read(static_cast<std::uint32_t>(block + pair.offset));
    return {pair.x(word), pair.y(word)};
}

// The offset must be in the channel map, because the search result is dereferenced at once.
std::uint32_t channel_at(std::uintptr_t offset) {
    return std::ranges::find(isp::map.channels, offset, &isp::Channel::offset)->id;
}

/// The interface gives the picture its size; the channel's region picks what is written.
std::optional<isp::Plane> output_plane(const isp::Bank& bank, std::uintptr_t dma, Size size) {
    // A channel that is off has no plane, and callers take the empty result to mean that nothing
    // is to be written or reported.
    if (!isp::is_enabled(bank, channel_at(dma))) return std::nullopt;
    isp::Plane plane = isp::plane_of(bank, channel_at(dma));
    const Size start = pair_at(bank, dma, fe::dma::region_start);
    const Size region = pair_at(bank, dma, fe::dma::region_size);
    plane.width = size.x;
    plane.height = size.y;
    plane.left = start.x;
    plane.top = start.y;
    // A region of zero reaches to the picture's edge, and a larger one is cut there. With a width
    // of 128 and a start of 8, a region of 32 ends at 40 and one of 200 at 128.
    plane.right = region.x == 0 ? size.x : std::min(size.x, start.x + region.x);
    plane.bottom = region.y == 0 ? size.y : std::min(size.y, start.y + region.y);
    return plane;
}

/// It shows a part of the frame.
std::optional<isp::Plane> thumbnail_plane(const isp::Bank& bank, const fe::sif::Places& places,
                                          Cutout& source) {
    const Size scale = pair_at(bank, places.fep, fe::fep::down_scale);
    const auto control = bank.read(static_cast<std::uint32_t>(places.fep + fe::fep::thumbnail));
    // A zero scale counts as off, as the sizes below are divided by it. The source is left
    // untouched in that case.
    if (!fe::fep::thumbnail_on.of(control) || scale.x == 0 || scale.y == 0) return std::nullopt;
    const Size first = pair_at(bank, places.fep, fe::fep::thumbnail_input);
    const Size whole = pair_at(bank, places.fep, fe::fep::thumbnail_output);
    // The scale becomes the cutout's step: 128 x 64 input pixels at steps of 16 and 8 make a
    // thumbnail of 8 x 8.
    source = {first.x, first.y, whole.x, whole.y, scale.x, scale.y};
    return output_plane(bank, places.thumbnail_dma, {whole.x / scale.x, whole.y / scale.y});
}

void report_payload(isp::Bank& bank, const isp::PixelWriter& writer) {
    if (writer.plane().compressed)
        bank.write(static_cast<std::uint32_t>(writer.plane().channel + fe::dma::tile),
                   fe::dma::tile_offset(writer.bytes()));
}

} // namespace

SensorInterface::SensorInterface(Coprocessor& coprocessor, IspConfig& config, Isp& isp,
                                 const Scene& scene, unsigned number)
    : coprocessor_(coprocessor), config_(config), isp_(isp), scene_(scene), number_(number) {
    // Orders for other sources are accepted without a look. False means that the order has to
    // wait, which leaves its go bit set until end() takes it.
    config.listen([this](const IspConfig::Route& route) {
        return route.source != source() || take_order(route);
    });
    isp.plug(isp::destination_routes[number][0], *this);
}

// --- registers ----------------------------------------------------------------------------------

unsigned SensorInterface::source() const { return isp_config::first_source + number_; }

std::uint32_t SensorInterface::word(const isp::Bank& bank, std::uintptr_t offset) const {
    // Where the registers lie depends on the chip's identification, so the offset counts from the
    // place that its layout gives this interface.
    const fe::sif::Layout layout = fe::sif::layout(config_.identification & 0xffff);
    return bank.read(static_cast<std::uint32_t>(layout.place(number_) + offset));
}

void SensorInterface::raise(std::uint32_t bits) {
    config_.raise_status(FiskeISPInterruptMapping[first_interface_interrupt + number_].status,
                         bits);
}

/// The armed bank's settings hold. Otherwise those of any bank in which the interface is on.
const isp::Bank* SensorInterface::listening_bank() const {
    const unsigned first = armed_ ? armed_->bank : 0;
    // The exclusive or names the other of the two banks. Either enable bit is enough to listen,
    // but start() captures only with the first.
    for (const unsigned number : {first, first ^ 1}) {
        const isp::Bank& bank = isp_.bank(number);
        if (word(bank, fe::sif::control) & (fe::sif::enable | fe::sif::second_enable)) return &bank;
    }
    return nullptr;
}

/// An empty crop is none.
Cutout SensorInterface::crop_of(const isp::Bank& bank, std::uint32_t width,
                                std::uint32_t height) const {
    const std::uintptr_t fep = fe::sif::places[number_].fep;
    const Size start = pair_at(bank, fep, fe::fep::crop_start);
    const Size end = pair_at(bank, fep, fe::fep::crop_end);
    // The end is exclusive: columns 8 to 40 are 32 wide. Returning here also keeps the differences
    // below from wrapping.
    if (end.x <= start.x || end.y <= start.y) return {0, 0, width, height};
    return {start.x, start.y, end.x - start.x, end.y - start.y};
}

Cutout SensorInterface::binned(const isp::Bank& bank, std::uint32_t width,
                               std::uint32_t height) const {
    const std::uintptr_t fep = fe::sif::places[number_].fep;
    Cutout crop = crop_of(bank, width, height);
    if (!(bank.read(static_cast<std::uint32_t>(fep + fe::fep::control)) & fe::fep::binning))
        return crop;
    const Size size = pair_at(bank, fep, fe::fep::binned_size);
    // An axis is binned when twice the programmed size still fits into the full one. For 128 x 64
    // and a binned size of 64 x 64, the steps are 2 and 1.
    crop.step_x = 2 * size.x <= width ? 2 : 1;
    crop.step_y = 2 * size.y <= height ? 2 : 1;
    return crop;
}

/// A start with the interface off is the order to stop.
bool SensorInterface::take_order(const IspConfig::Route& route) {
    // A new order replaces whatever was armed or waiting.
    order_waits_ = false;
    armed_.reset();
    if (!(word(isp_.bank(route.bank), fe::sif::control) & fe::sif::enable)) {
        // Dropping the capture keeps the running frame from being written, and its source is
        // finished as failed. The frame itself is still being received, so its end is reported as
        // usual.
        if (std::exchange(capture_, std::nullopt)) config_.finish(source(), false);
        return true;
    }
    // Nothing is armed while the order waits. The running frame keeps the settings that it
    // latched.
    order_waits_ = receiving_ != nullptr;
    if (!order_waits_) armed_ = route;
    return !order_waits_;
}

// --- frames from a sensor -----------------------------------------------------------------------

void SensorInterface::start(Input& input, const SensorFrame& frame) {
    const isp::Bank* const bank = listening_bank();
    if (bank == nullptr || receiving_ != nullptr || !config_.has_queues(number_)) return;
    const bool from_link = fe::sif::input_select.of(word(*bank, fe::sif::input)) != 0;
    // Both inputs can deliver frames, but only the selected one counts. end() then listens to the
    // input that began the frame, even if the selection changes meanwhile.
    if (&input != (from_link ? &link_ : &csi_)) return;

    // Completions of the last frame must be out before this one starts, or they would mix with its
    // events. A call to ring() clears one of the two, so this ends after two rounds at most.
    while (dma_bits_due_ != 0 || source_done_due_)
        ring();
    receiving_ = &input;
    ++counts_.seen;
    config_.stamp_frame(number_);
    std::uint32_t events = frame_start_bit;
    // An order holds for one frame and is used up here, so firmware has to arm again for the next.
    // An enabled interface without an order counts the frame as missed.
    const std::optional<IspConfig::Route> route = std::exchange(armed_, std::nullopt);
    if (word(*bank, fe::sif::control) & fe::sif::enable) {
        if (route) {
            capture_ = latch(*route, frame);
            config_.begin(*route);
            if (!capture_->fits) events |= wrong_frame;
        } else {
            ++counts_.missed;
            events |= arm_missed_bit;
        }
    }
    raise(events);
}

SensorInterface::Capture SensorInterface::latch(const IspConfig::Route& route,
                                                const SensorFrame& frame) const {
    const isp::Bank& bank = isp_.bank(route.bank);
    const fe::sif::Places& places = fe::sif::places[number_];
    const fe::sif::Layout layout = fe::sif::layout(config_.identification & 0xffff);
    const Size size = pair_at(bank, layout.place(number_), layout.size);
    const std::uint32_t format = fe::sif::pixel_format.of(word(bank, layout.format));
    const Cutout crop = crop_of(bank, size.x, size.y);

    Capture capture{.passage = {route, frame, crop, crop}};
    // The width must match exactly, while the programmed height may exceed what the sensor sends.
    // Format 1 stands for 8 + 2 * 1 = 10 bits. The crop has to end inside the programmed size.
    capture.fits = size.x == frame.width && size.y >= frame.height &&
                   8 + 2 * format == frame.bits && crop.x + crop.width <= size.x &&
                   crop.y + crop.height <= size.y;
    // The steps are judged by the rows that are really sent, since the programmed height may be
    // larger.
    const Cutout steps = binned(bank, size.x, frame.height);
    capture.passage.binned.step_x = steps.step_x;
    capture.passage.binned.step_y = steps.step_y;
    // Without a route to this interface's memory output there are no planes, but the frame still
    // goes to the listeners.
    if (!route.to(isp_config::first_destination + number_)) return capture;

    capture.picture = output_plane(bank, places.output_dma, {crop.width, crop.height});
    capture.thumbnail = thumbnail_plane(bank, places, capture.thumbnail_source);
    return capture;
}

void SensorInterface::end(Input& input, bool whole) {
    if (&input != receiving_) return;
    // The state is cleared before anything is delivered, so the interface is free for the next
    // frame and the capture can't be used twice.
    receiving_ = nullptr;
    const std::optional<Capture> capture = std::exchange(capture_, std::nullopt);
    if (capture && whole) deliver(*capture);
    if (capture && !whole) config_.finish(source(), false);
    // take_order() kept only the fact that an order waits, so the route is read now. Taking the go
    // bit tells firmware that it was accepted.
    if (std::exchange(order_waits_, false)) {
        armed_ = config_.route(source());
        config_.take_go(source());
    }
    // The end of a whole frame is reported even if nobody captured it, but a break only if it cost
    // a capture.
    if (whole)
        raise(frame_end_bit);
    else if (capture)
        raise(cut_short);
}

/// A channel that firmware has switched off meanwhile writes nothing. A frame that doesn't fit
/// completes like any other, and leaves memory as it is.
void SensorInterface::deliver(const Capture& capture) {
    const HeldTime held(coprocessor_);
    const Passage& passage = capture.passage;
    isp::Bank& bank = isp_.bank(passage.route.bank);
    const auto write = [&](const std::optional<isp::Plane>& plane, const Cutout& cutout) {
        // The plane dates from the frame's start, so the channel is checked again. Returning true
        // for a frame that doesn't fit still gets its completion reported.
        if (!plane || !isp::is_enabled(bank, channel_at(plane->channel))) return false;
        if (!capture.fits) return true;
        isp::PixelWriter writer(coprocessor_, *plane);
        write_picture(writer, scene_, passage.frame, cutout, detail);
        if (focus_pixels > 0)
            write_focus_pixels(writer, scene_, passage.frame, cutout, focus_pixels);
        report_payload(bank, writer);
        return true;
    };
    ++counts_.taken;
    if (write(capture.picture, passage.crop)) {
        dma_bits_due_ |= dma_done_bit;
        counts_.written += capture.fits;
    }
    if (write(capture.thumbnail, capture.thumbnail_source)) dma_bits_due_ |= thumbnail_done_bit;
    // Listeners are called even when the frame doesn't fit or no channel was on, and after the
    // pictures are written.
    for (const auto& listener : listeners_)
        listener(passage);
    // The source is due even if nothing was written. With bits from a channel due as well, the
    // first report comes after 48 ticks and the second after 96.
    source_done_due_ = true;
    coprocessor_.set_alarm(*this, coprocessor_.now() + draining_ticks);
}

void SensorInterface::ring() {
    // Without channel bits the source is reported alone, whichever order is set.
    if (source_done_due_ && (order == Order::source_first || dma_bits_due_ == 0)) {
        source_done_due_ = false;
        config_.finish(source());
    } else {
        raise(std::exchange(dma_bits_due_, 0));
    }
    const bool more = source_done_due_ || dma_bits_due_ != 0;
    // Sets the next alarm or cancels it. The cancelling matters when start() calls this early, as
    // the old alarm would otherwise still go off.
    coprocessor_.set_alarm(*this, more ? coprocessor_.now() + draining_ticks : Clock::never);
}

// --- frames from memory -------------------------------------------------------------------------

/// The ISP runs these as jobs of their own source, and reports that source done.
void SensorInterface::finish(const isp::Job& job, std::uint32_t) {
    const isp::PixelReader reader = job.reader(job.input());
    const Cutout crop = crop_of(job.bank, reader.plane().width, reader.plane().height);
    const fe::sif::Places& places = fe::sif::places[number_];
    const auto write = [&](const std::optional<isp::Plane>& plane, const Cutout& from) {
        if (!plane) return false;
        isp::PixelWriter writer(coprocessor_, *plane);
        std::vector<std::uint16_t> row(plane->right);
        // A smaller picture has the colours in the same order.
        const auto place = [](std::uint32_t at, std::uint32_t step) {
            // Steps over whole pairs and keeps the parity, and with it the colour: at a step of 2,
            // places 0, 1, 2, 3 read 0, 1, 4, 5. A step of 1 changes nothing.
            return (at & ~1u) * step + (at & 1);
        };
        for (std::uint32_t y = plane->top; y < plane->bottom; ++y) {
            for (std::uint32_t x = plane->left; x < plane->right; ++x)
                row[x] = reader.get(from.x + place(x, from.step_x), from.y + place(y, from.step_y));
            writer.put_row(y, row);
        }
        report_payload(job.bank, writer);
        return true;
    };
    std::uint32_t done = 0;
    if (write(output_plane(job.bank, places.output_dma, {crop.width, crop.height}), crop)) {
        done |= dma_done_bit;
        ++counts_.written;
    }
    // thumbnail_plane() fills this in, so it has to be called before write() reads it.
    Cutout source = {};
    const auto thumbnail = thumbnail_plane(job.bank, places, source);
    if (write(thumbnail, source)) done |= thumbnail_done_bit;
    // Both channels are reported together and at once, without the delay of a sensor's frame.
    if (done != 0) raise(done);
}

} // namespace chip
