#pragma once
// Four floats in a vector register, on either processor.

#include <cstdint>
#include <cstring>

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

inline Lanes splat(float value) { return Lanes{value, value, value, value}; }
inline float total(Lanes lanes) { return (lanes[0] + lanes[1]) + (lanes[2] + lanes[3]); }

/// a b + c, rounded once.
inline Lanes fused(Lanes a, Lanes b, Lanes c) {
#ifdef __aarch64__
    return __builtin_aarch64_fmav4sf(a, b, c);
#else
    return Lanes{__builtin_fmaf(a[0], b[0], c[0]), __builtin_fmaf(a[1], b[1], c[1]),
                 __builtin_fmaf(a[2], b[2], c[2]), __builtin_fmaf(a[3], b[3], c[3])};
#endif
}

} // namespace dsp
