#pragma once
// Results of the kernel's calls. Zero is success, errors have the top bit set, and the few values
// in between tell how a call succeeded.

#include <cstdint>

using kor_status = std::uint32_t;

inline constexpr kor_status KOR_ST_OK = 0;
inline constexpr kor_status KOR_ST_NOT_WOKEN = 0x20001;     ///< nobody waited
inline constexpr kor_status KOR_ST_ALREADY_OWNED = 0x20002; ///< the caller holds the lock already
inline constexpr kor_status KOR_ST_SIGNALLED = 0x20003;     ///< the next wait returns at once
inline constexpr kor_status KOR_ST_HAS_WAITERS = 0x20004;

inline constexpr kor_status KOR_ST_INVALID_ARGUMENT = 0x80000001;
inline constexpr kor_status KOR_ST_MISALIGNED = 0x80000002;
inline constexpr kor_status KOR_ST_UNKNOWN_OPERATION = 0x80000003;
inline constexpr kor_status KOR_ST_BUFFER_TOO_SMALL = 0x80000004;
inline constexpr kor_status KOR_ST_NO_MEMORY = 0x80000005; ///< also: nothing to receive
inline constexpr kor_status KOR_ST_LOCK_BUSY = 0x80000006;
inline constexpr kor_status KOR_ST_NOT_ACTIVE = 0x80000007; ///< not started or not enabled
inline constexpr kor_status KOR_ST_NOT_PRESENT = 0x80000008;
inline constexpr kor_status KOR_ST_ALREADY_BUILT = 0x80000009;
inline constexpr kor_status KOR_ST_BAD_CONFIGURATION = 0x8000000a;
inline constexpr kor_status KOR_ST_NOT_SUPPORTED = 0x8000000b;
inline constexpr kor_status KOR_ST_NOT_FOUND = 0x8000000c;
inline constexpr kor_status KOR_ST_OVERLAP = 0x8000000d; ///< already attached
inline constexpr kor_status KOR_ST_FULL = 0x8000000e;
inline constexpr kor_status KOR_ST_TIMED_OUT = 0x8000000f;
inline constexpr kor_status KOR_ST_EMPTY = 0x80000010;
inline constexpr kor_status KOR_ST_NO_KEY = 0x80000012;
inline constexpr kor_status KOR_ST_CANCELLED = 0x80020011;

constexpr bool KOR_ST_IS_ERROR(kor_status status) { return (status >> 31) != 0; }
