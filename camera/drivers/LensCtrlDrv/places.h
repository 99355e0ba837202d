#pragma once
// Sums of places that a host's wishes and a module's gains may have made of any size.

#include "camera/records/lens/control.h"

#include "arch/saturate.h"

namespace lens {

inline int sum(int a, int b) { return arch::saturate<int>(static_cast<double>(a) + b); }
inline int difference(int a, int b) { return arch::saturate<int>(static_cast<double>(a) - b); }

inline sLCOISPosition sum(sLCOISPosition a, sLCOISPosition b) {
    return {sum(a.x, b.x), sum(a.y, b.y)};
}
inline sLCOISPosition difference(sLCOISPosition a, sLCOISPosition b) {
    return {difference(a.x, b.x), difference(a.y, b.y)};
}

} // namespace lens
