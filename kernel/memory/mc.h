#pragma once
// Memory shared with the host: mapped for the firmware, handed over and taken back with the right
// cache maintenance. A cookie names a registered buffer. Registering wants thread context.

#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

using kor_mc_cookie = std::int32_t;
inline constexpr kor_mc_cookie KOR_MC_INVALID_COOKIE = -1;

/// What a buffer is for: one type, and more if need be.
namespace kor_mc {
inline constexpr std::uint32_t exclusive = 1; ///< accessible only while the firmware has it
inline constexpr std::uint32_t shared = 2;    ///< always accessible
inline constexpr std::uint32_t direct = 4;    ///< exclusive, around the inner caches
inline constexpr std::uint32_t code = 8;      ///< exclusive, executable
inline constexpr std::uint32_t read_only = 0x100;
inline constexpr std::uint32_t transient = 0x200;
} // namespace kor_mc

/// Makes host memory reachable. It counts as the host's until it is assumed.
kor_status KOR_mc_register_remote(std::uint64_t physical, std::size_t size, std::uintptr_t* address,
                                  kor_mc_cookie* cookie, std::uint32_t flags);
/// Makes a buffer of the firmware shareable.
kor_status _kor_mc_register_local(std::uintptr_t address, std::size_t size, kor_mc_cookie* cookie,
                                  std::uint32_t flags);
/// The buffer is the firmware's from here on, and the host's again from the release on.
kor_status KOR_mc_assume(kor_mc_cookie cookie);
kor_status KOR_mc_release(kor_mc_cookie cookie);
void _kor_mc_unregister(kor_mc_cookie cookie);

/// Cache maintenance of a part of a buffer, in whole cache lines. KOR_ST_NOT_SUPPORTED while the
/// firmware has no access to it, and for cleaning what it may only read.
kor_status _kor_region_invalidate(kor_mc_cookie cookie, std::size_t offset, std::size_t length);
kor_status _kor_region_clean(kor_mc_cookie cookie, std::size_t offset, std::size_t length);

/// Buffers registered as transient go through the caches without displacing what is there, as long
/// as anybody has entered.
void _kor_mc_transient_enter();
void _kor_mc_transient_leave();

/// What addresses and sizes of memory shared with the host must be multiples of.
std::size_t _kor_mc_remote_alignment();
