/*
 * Hands out and takes back the pages of parameter buffers, each a ring of page numbers in GPU
 * memory: take() reads at next, give_back() writes at end. A descriptor is read from memory at its
 * first use and then lives as a copy in buffers_. Memory gets the new positions only with
 * write_back(), while reload() and reset() drop copies unsaved.
 */
#include "chip/devices/gpu/parameter_manager.h"

#include "chip/devices/gpu/layout.h"

namespace chip {

namespace {

constexpr std::uint32_t position_mask = 0x3fffff, exhausted = 1u << 31;
// In the registers' values.
constexpr std::uint64_t begins = 1, all_descriptors = 2;
// A value of 0x301 means descriptor 3, with the bit for begins set.
constexpr std::uint32_t descriptor_of(std::uint64_t value) { return value >> 8 & 0x7f; }

} // namespace

GpuParameterManager::Descriptor& GpuParameterManager::in_memory(std::uint32_t descriptor) {
    return mmu_.at<Descriptor>(gpu_layout::system_context,
                               table_ + descriptor * sizeof(Descriptor));
}

GpuParameterManager::Buffer& GpuParameterManager::on_chip(std::uint32_t descriptor) {
    if (const auto found = buffers_.find(descriptor); found != buffers_.end()) return found->second;
    const Descriptor words = in_memory(descriptor);
    // The address is put together from two words: 0x1000 in the first and a top digit of 2 in the
    // second give 0x2000010000.
    return buffers_[descriptor] = {
               .array = std::uint64_t{words[0]} << 4 | std::uint64_t{words[1] >> 28} << 36,
               .size = words[1] & position_mask,
               .next = words[2] & position_mask,
               .end = words[3] & position_mask,
               .is_exhausted = (words[3] & exhausted) != 0,
           };
}

void GpuParameterManager::store(std::uint32_t descriptor, const Buffer& buffer) {
    Descriptor& words = in_memory(descriptor);
    // Only the positions and the exhausted bit are replaced; the other bits of both words stay as
    // they are in memory.
    words[2] = (words[2] & ~position_mask) | buffer.next;
    words[3] = (words[3] & ~(position_mask | exhausted)) | buffer.end |
               (buffer.is_exhausted ? exhausted : 0);
}

std::optional<std::uint32_t> GpuParameterManager::take(std::uint32_t descriptor,
                                                       std::uint32_t context) {
    Buffer& buffer = on_chip(descriptor);
    if (buffer.is_exhausted || buffer.size == 0) return std::nullopt;
    const auto page =
        mmu_.at<std::uint32_t>(context, buffer.array + buffer.next * sizeof(std::uint32_t));
    buffer.next = (buffer.next + 1) % buffer.size;
    // next equals end in a full ring as well as in an empty one, so a flag has to tell them apart.
    // With size 4 and end at 0, taking the page at 3 wraps next to 0 and exhausts the buffer.
    buffer.is_exhausted = buffer.next == buffer.end;
    return page;
}

void GpuParameterManager::give_back(std::uint32_t descriptor, std::uint32_t context,
                                    std::uint32_t page) {
    Buffer& buffer = on_chip(descriptor);
    if (buffer.size == 0) return;
    mmu_.at<std::uint32_t>(context, buffer.array + buffer.end * sizeof page) = page;
    buffer.end = (buffer.end + 1) % buffer.size;
    // Holds even if end has just caught up with next: the ring is full then.
    buffer.is_exhausted = false;
}

void GpuParameterManager::request(std::uint64_t value) {
    held_ = value & begins ? std::optional(descriptor_of(value)) : std::nullopt;
}

void GpuParameterManager::write_back(std::uint64_t value) {
    if (!(value & begins)) return;
    std::erase_if(buffers_, [&](const auto& entry) {
        if (!(value & all_descriptors) && entry.first != descriptor_of(value)) return false;
        // Stored before the copy is erased, or the positions would be lost. The next use reads the
        // descriptor from memory again.
        store(entry.first, entry.second);
        return true;
    });
}

void GpuParameterManager::reload(std::uint64_t value) {
    if (value & begins) buffers_.erase(descriptor_of(value));
}

void GpuParameterManager::reset() {
    table_ = 0;
    buffers_.clear();
    held_.reset();
}

} // namespace chip
