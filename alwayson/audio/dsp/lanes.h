#pragma once
// Four floats in a vector register, on either processor.

#include <cstdint>
#include <cstring>

#ifdef __aarch64__
#include <arm_neon.h>
#endif

namespace dsp {

using Lanes = float __attribute__((vector_size(16)));
using IntLanes = std::int32_t __attribute__((vector_size(16)));

template <typename Vector = Lanes>
inline Vector load(const void* from) {
    Vector value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <typename Vector>
inline void store(void* to, Vector value) {
    std::memcpy(to, &value, sizeof value);
}

/// The images' memcpy has to be fit for device memory, and is slow where its buffers aren't
/// aligned. This is for ordinary memory. `to` may overlap `from` when it lies below it. Answers its
/// end.
template <typename T>
inline T* copy(T* to, const T* from, std::size_t count) {
    constexpr std::size_t vector = sizeof(Lanes) / sizeof(T);
    const T* const end = from + count;
    for (const T* const last = end - count % (4 * vector); from != last;) {
        const auto a = load<IntLanes>(from), b = load<IntLanes>(from + vector);
        const auto c = load<IntLanes>(from + 2 * vector), d = load<IntLanes>(from + 3 * vector);
        store(to, a), store(to + vector, b), store(to + 2 * vector, c), store(to + 3 * vector, d);
        from += 4 * vector, to += 4 * vector;
    }
    for (; static_cast<std::size_t>(end - from) >= vector; from += vector, to += vector)
        store(to, load<IntLanes>(from));
    while (from != end)
        *to++ = *from++;
    return to;
}

/// Four signed 16-bit numbers.
inline Lanes load_shorts(const void* from) {
#ifdef __aarch64__
    return vcvtq_f32_s32(vmovl_s16(load<int16x4_t>(from)));
#else
    using Shorts = std::int16_t __attribute__((vector_size(8)));
    return __builtin_convertvector(load<Shorts>(from), Lanes);
#endif
}

inline Lanes splat(float value) { return Lanes{value, value, value, value}; }
inline float total(Lanes lanes) {
#ifdef __aarch64__
    return vaddvq_f32(lanes);
#else
    return (lanes[0] + lanes[1]) + (lanes[2] + lanes[3]);
#endif
}

/// a b + c, rounded once.
inline Lanes fused(Lanes a, Lanes b, Lanes c) {
#ifdef __aarch64__
    return vfmaq_f32(c, a, b);
#else
    return Lanes{__builtin_fmaf(a[0], b[0], c[0]), __builtin_fmaf(a[1], b[1], c[1]),
                 __builtin_fmaf(a[2], b[2], c[2]), __builtin_fmaf(a[3], b[3], c[3])};
#endif
}

} // namespace dsp
