#include "chip/host/gpu/parameter_buffer.h"

#include "chip/devices/gpu/layout.h"

#include <utility>

namespace chip {

namespace wire = graphics::wire;

namespace {

/// Pages that follow each other in the GPU's address space: four such runs make a block.
constexpr std::uint32_t run_size = 0x8000;

} // namespace

GpuParameterBuffer::GpuParameterBuffer(GpuHost& host, GpuAddressSpace& space, std::uint32_t index,
                                       const Settings& settings)
    : host_(host), space_(space), index_(index), settings_(settings),
      record_(host.memory.make<wire::ParameterBuffer>()),
      statistics_(host.memory.make<wire::RenderStatistics>()),
      ring_state_(host.memory.make_for(record_->ring_state)) {
    const std::uint32_t most_pages = settings.most_blocks * pages_per_block;
    record_->array = space.make<std::uint32_t>(most_pages).address;
    record_->array_size = most_pages * std::uint32_t{sizeof(std::uint32_t)};
    record_->run_size = run_size;
    // The ring never wraps, so that it can be read again from its start.
    record_->ring_size = settings.most_blocks + 1;
    host.memory.make_for(record_->ring, record_->ring_size);
    host.memory.make_for(record_->renders_submitted);
    forget();
    while (blocks() < settings.blocks && grow()) {
    }
}

bool GpuParameterBuffer::grow() {
    if (!can_grow()) return false;
    wire::PageRingEntry& entry = host_.memory.view(record_->ring)[blocks()];
    for (std::uint32_t run = 0; run < wire::PageRingEntry::bytes / run_size; ++run)
        entry.runs[run] = static_cast<std::uint32_t>(space_.make<std::byte>(run_size).address >>
                                                     gpu_layout::geometry_page_shift);
    ring_state_->write_position += 1;
    if (news_ == News::none) news_ = News::more_pages;
    return true;
}

bool GpuParameterBuffer::add_draw(wire::ParameterBufferUpdate& news, std::uint8_t row) {
    *host_.memory.view(record_->renders_submitted) += 1;
    news.context = space_.context();
    news.index = index_;
    switch (std::exchange(news_, News::none)) {
    case News::none:
        return false;
    case News::more_pages:
        news.type = static_cast<std::uint32_t>(wire::CommandType::update_parameter_buffer);
        news.updated.address = host_.memory.address_of(record_);
        news.updated_row = row;
        return true;
    case News::everything:
        break;
    }
    news.type = static_cast<std::uint32_t>(wire::CommandType::set_up_parameter_buffer);
    news.set_up.address = host_.memory.address_of(record_);
    news.set_up_row = row;
    return true;
}

void GpuParameterBuffer::forget() {
    news_ = News::everything;
    record_->index = index_;
    record_->descriptor = wire::no_buffer;
    record_->renders_done = record_->vertex_work_done = 0;
    record_->saves = record_->partial_renders = record_->restores = 0;
    record_->allocation = record_->release = record_->wrapped = 0;
    *host_.memory.view(record_->renders_submitted) = 0;
}

} // namespace chip
