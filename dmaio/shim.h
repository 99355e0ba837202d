#pragma once
// One direction of a peripheral's channel: a FIFO in hardware, which the firmware fills from pages
// of memory or empties into them.

#include "dmaio/hardware.h"
#include "dmaio/page.h"
#include "dmaio/protocol.h"

namespace dmaio {

struct shim {
    // --- what it is ---
    Direction direction;
    std::uint8_t index; ///< among all of its direction
    std::uint8_t device_type;
    const char* name;
    dma_pages* pages; ///< of its endpoint
    BlockDevice* block;
    std::uint32_t registers; ///< offsets in the block
    std::uint32_t data;

    // --- how it is configured ---
    std::uint64_t target = 0;
    std::uint32_t fifo_size = 0;
    std::uint32_t fifo_word = 0; ///< where in the FIFO memory it is, as the register wants it
    std::uint32_t threshold = 0;
    std::uint32_t reserve = 0; ///< bytes of the FIFO that are left free
    bool has_fifo = false;

    // --- what it does ---
    bool running = false;         ///< its interrupts are enabled
    bool drains = false;          ///< it asks for service only when the FIFO is empty
    dma_page* current = nullptr;  ///< being copied
    dma_page* finished = nullptr; ///< copied, but maybe not sent yet

    // --- for those who read the firmware's memory ---
    struct Run {
        std::uint64_t start, duration;
        std::uint32_t bytes;
    };
    Recent<Run, 16> runs;
    bool starved = false; ///< data came while there was no page
    std::uint32_t highest_level = 0;
    std::uint32_t whole_fifos = 0; ///< how often the whole FIFO could be moved

    std::uint64_t bit() const { return std::uint64_t{1} << index; }
    bool is_mapped() const { return KOR_dev_is_mapped(block); }
};

/// By direction and index. Null where the board has none.
extern std::array<std::array<shim*, shim_count>, direction_count> shims;
/// Those with their interrupts enabled, bit by bit: what the handlers need to look at.
extern std::array<std::uint64_t, direction_count> enabled_shims;

/// Stops the firmware for a device type that has no shims.
shim* shim_create(std::uint32_t index, Direction direction, std::uint32_t device_type,
                  const char* name, dma_pages& pages);

/// When the FIFO asks for service, and how much of it stays free.
struct ShimLevels {
    std::uint32_t threshold;
    std::uint32_t reserve;
};
ShimLevels shim_levels(Direction direction, const dma_configuration& configuration);

/// The host's settings. What can't be done with the FIFO memory stops the firmware.
void shim_configure(shim& self, const dma_configuration& configuration);
/// Takes FIFO memory, once.
void shim_fifo_alloc(shim& self);
/// Writes all registers; the FIFO is empty afterwards.
void shim_program(shim& self);
/// Stops it, empties its FIFO and gives its pages back, those queued included.
void shim_reset(shim& self);

/// Answers whether it was running.
bool shim_pause(shim& self);
void shim_resume(shim& self);
/// Back to the usual threshold, after it has waited for an empty FIFO.
void shim_end_draining(shim& self);
/// Makes sure that it runs, and looks for pages that were queued meanwhile.
void shim_kick(shim& self);

// While it is paused:
/// Brings memory up to date with what the device has sent.
void shim_flush(shim& self);
/// Bytes of the current page that have gone through. Negative while bytes of the pages before are
/// still in the FIFO.
std::int32_t shim_progress(const shim& self);

void shim_page_done(dma_pages& pages, dma_page* page);

// Move what can be moved now. Interrupt context, or paused.
std::uint32_t shim_service_m2d(shim& self);
std::uint32_t shim_service_d2m(shim& self);
/// The one for its direction, with its time taken.
void shim_service(shim& self);

[[noreturn]] void shim_timeout_report(const shim& self);
void shim_unavailable_report(const shim& self);
void shim_state_print(const shim& self);

// Registers of the shim, by their offset. As long as its block isn't mapped they read 0.
std::uint32_t shim_read(const shim& self, std::uint32_t offset);
void shim_write(const shim& self, std::uint32_t offset, std::uint32_t value);

} // namespace dmaio
