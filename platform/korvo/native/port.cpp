/*
 * Answers for a Linux process: heap pages keep their address, and RAM behind the image, sections
 * and registers are all empty.
 */
#include "platform/korvo/port.h"

#include "arch/native/memory.h"

namespace korvo {

// Keeps the literals in port.h in step with the process's memory space.
static_assert(usable({}).base == arch::native::memory_space.begin &&
              usable({}).size == arch::native::memory_space.size());

std::uintptr_t take_heap_space(std::uint64_t physical, std::size_t) { return physical; }
Range ram_behind_image(std::uint64_t) { return {}; }
pellum::ImageSections image_sections() { return {}; }
void print_registers(PellumPrinter, const kor_frame&) {}

} // namespace korvo
