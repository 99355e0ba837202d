#include "chip/host/gpu/driver.h"

#include "chip/devices/core/refuse.h"
#include "chip/devices/gpu/layout.h"

namespace chip {

namespace wire = graphics::wire;

namespace {

/// Those before it are the GPU's own, and those of its slots.
constexpr std::uint32_t first_free_context = 16;

std::uint32_t next_number(std::size_t number, std::size_t limit) {
    if (number >= limit) refuse("GPU driver", number, "the firmware has no more of these");
    return static_cast<std::uint32_t>(number);
}

} // namespace

GpuDriver::GpuDriver(GpuHost& host) : host_(host), system_space_(host, gpu_layout::system_context) {
    wire::InitRecord& record = *host.shared.record;
    record.parameter_descriptors_gpu = system_space_.map(
        host.memory.physical_of(host.memory.view(record.parameter_descriptors)), wire::host_page);
    host.listeners.event = [this](const wire::EventRecord& event) { handle(event); };
}

GpuAddressSpace& GpuDriver::open_address_space() {
    const auto context = next_number(first_free_context + spaces_.size(), wire::context_id_count);
    GpuAddressSpace& space = spaces_.emplace_back(host_, context);
    // A firmware that hasn't started yet loads them all at its first power-up.
    wire::ControlEntry entry{};
    entry.context = context;
    if (host_.shared.area->ready)
        host_.link.wait([&] { return host_.control(wire::Control::load_context, entry); });
    return space;
}

GpuChannel& GpuDriver::open_channel(GpuAddressSpace& space, const GpuChannel::Settings& settings) {
    const auto row = next_number(channels_.size(), wire::stamp_row_count);
    return channels_.emplace_back(host_, space, static_cast<std::uint8_t>(row), settings);
}

GpuParameterBuffer& GpuDriver::open_buffer(GpuAddressSpace& space,
                                           const GpuParameterBuffer::Settings& settings) {
    return buffers_.emplace_back(host_, space, next_number(buffers_.size(), wire::no_buffer),
                                 settings);
}

// --- work ---------------------------------------------------------------------------------------

bool GpuDriver::wait_for_room(const GpuChannel& channel) {
    return host_.link.wait([&] { return channel.has_room() || failure_; }) && !failure_;
}

bool GpuDriver::announce(GpuChannel& channel) {
    if (!host_.link.wait([&] { return channel.announce(); })) return false;
    host_.link.poll();
    return true;
}

GpuTicket GpuDriver::submit(GpuChannel& channel, const GpuJob& job,
                            std::initializer_list<GpuBarrier> after) {
    if (channel.data_master() == GpuDataMaster::vertex ||
        after.size() > GpuRingRecords::most_barriers || !wait_for_room(channel))
        return {};
    const GpuChannel::Draft work = channel.begin(job);
    channel.data_master() == GpuDataMaster::compute ? write_compute_command(host_, work)
                                                    : write_pixel_command(host_, work);
    const GpuTicket ticket = channel.append(work, after, false);
    return announce(channel) ? ticket : GpuTicket{};
}

GpuDrawTickets GpuDriver::draw(const GpuDraw& draw, std::initializer_list<GpuBarrier> after) {
    GpuChannel &first = draw.vertex_channel, &second = draw.pixel_channel;
    if (after.size() > GpuRingRecords::most_barriers || !wait_for_room(first) ||
        !wait_for_room(second))
        return {};
    const GpuChannel::Draft vertex = first.begin(draw.vertex_job);
    const GpuChannel::Draft render = second.begin(draw.pixel_job);
    write_draw_commands(host_, vertex, render, draw.buffer, draw.options);

    GpuDrawTickets tickets;
    tickets.vertex =
        first.append(vertex, after, draw.buffer.add_draw(vertex.ring.news, first.row()));
    const GpuBarrier geometry[] = {{tickets.vertex}};
    tickets.render = second.append(render, geometry, false);
    return announce(first) && announce(second) ? tickets : GpuDrawTickets{};
}

bool GpuDriver::wait(const GpuTicket& work) {
    if (!work) return false;
    host_.link.wait([&] { return work.channel->is_over(work.stamp) || failure_; });
    return work.channel->is_over(work.stamp) && !work.channel->was_lost(work.stamp);
}

bool GpuDriver::recover(const std::function<void()>& restart) {
    if (!host_.acknowledge_reset() || !host_.shut_down()) return false;
    for (GpuChannel& channel : channels_)
        channel.forget();
    for (GpuParameterBuffer& buffer : buffers_)
        buffer.forget();
    failure_.reset();
    restart();
    return host_.boot();
}

// --- the firmware's events ----------------------------------------------------------------------

GpuChannel* GpuDriver::channel_in(std::uint64_t row) {
    return row < channels_.size() ? &channels_[row] : nullptr;
}

void GpuDriver::handle(const wire::EventRecord& event) {
    listener(event);
    switch (static_cast<wire::Event>(std::uint32_t{event.type})) {
    case wire::Event::stamps:
        return read_stamps(event);
    case wire::Event::out_of_memory:
        return answer_out_of_memory(event);
    case wire::Event::request:
        return answer_request(event);
    case wire::Event::failure:
        return note_failure(event);
    }
}

void GpuDriver::read_stamps(const wire::EventRecord& event) {
    for (GpuChannel& channel : channels_)
        if (event.stamps[channel.row() / 32] >> channel.row() % 32 & 1) channel.read_stamp();
}

void GpuDriver::answer_out_of_memory(const wire::EventRecord& event) {
    const std::uint32_t index = event.parameter_buffer;
    wire::ControlEntry answer{};
    const bool refused = refuses != 0 && ++asked_ % refuses == 0;
    answer.answer = !refused && index < buffers_.size() && buffers_[index].grow();
    answer.answer_context = event.context;
    answer.answer_trace = event.question;
    answer.answer_slot = event.slot;
    host_.control(wire::Control::answer_out_of_memory, answer);
}

/// This host has nothing to put in order, so the work may signal at once.
void GpuDriver::answer_request(const wire::EventRecord& event) {
    const GpuChannel* const channel = channel_in(event.tag & 0xffffffff);
    if (!channel) return;
    wire::ControlEntry answer{};
    answer.kick = event.kind;
    answer.finished.address = host_.memory.address_of(&channel->record());
    host_.control(wire::Control::finish_request, answer);
}

void GpuDriver::note_failure(const wire::EventRecord& event) {
    const wire::FirmwareStatus& status = *host_.shared.status;
    failure_ = {status.hang_valid != 0, std::nullopt, std::nullopt, channel_in(event.failed_work)};
    if (status.slot_valid) failure_->slot = status.slot;
    // A fault of the GPU itself has a class of its own, which is the data master's number, too.
    if (status.fault_valid)
        failure_->data_master = static_cast<GpuDataMaster>(std::uint32_t{status.data_master});
}

} // namespace chip
