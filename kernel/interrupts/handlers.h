#pragma once
// Interrupts by identifier, through the image's interrupt controller.

#include "kernel/devices/device.h"
#include "kernel/status.h"

#include <cstdint>

/// What an identifier names, in bits 16 to 18; the number stands below.
namespace kor_interrupt {
inline constexpr std::uint32_t external = 0x10000; ///< 128 lines
inline constexpr std::uint32_t internal = 0x40000; ///< 12 events, masked where they arise
inline constexpr std::uint32_t local = 0x70000;    ///< 16 sources of the core, masked by eights
inline constexpr std::uint32_t none = ~0u;
} // namespace kor_interrupt

/// Runs in interrupt context with interrupts masked.
using kor_interrupt_handler = void (*)(void* argument);

/// Replaces an earlier handler. The line stays as it was, masked or not.
kor_status KOR_interrupt_attach(std::uint32_t identifier, kor_interrupt_handler handler,
                                void* argument);
/// Both answer whether the line was enabled before.
std::uint32_t KOR_interrupt_enable(std::uint32_t identifier);
std::uint32_t KOR_interrupt_disable(std::uint32_t identifier);

/// The methods of an interrupt controller.
namespace kor_icu {
enum class Kind : std::uint32_t { irq, fiq };
using service = kor_slot<3, kor_status(Kind)>;
using current = kor_slot<4, std::uint32_t()>; ///< what is being served, or none
using enable = kor_slot<5, std::uint32_t(std::uint32_t identifier, std::uint32_t enable)>;
using trigger = kor_slot<6, kor_status(std::uint32_t identifier)>;
using attach = kor_slot<7, kor_status(std::uint32_t identifier, kor_interrupt_handler, void*)>;
using configure = kor_slot<9, kor_status(std::uint32_t identifier, std::uint32_t flags)>;
using is_current = kor_slot<17, std::uint32_t(std::uint32_t identifier)>;

// Flags of configure.
inline constexpr std::uint32_t software = 1 << 9; ///< firmware may trigger the line
inline constexpr std::uint32_t change_software = 0xf00;
inline constexpr std::uint32_t unsupported = 0xff;
} // namespace kor_icu

/// The image's interrupt controller.
extern kor_device* const KOR_dev_wrapper_icu;
