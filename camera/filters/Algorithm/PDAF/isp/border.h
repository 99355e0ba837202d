#pragma once

namespace PDAF::ISP {

/// The front end leaves so many pixels of its window out on each side.
inline constexpr int border = 18;

} // namespace PDAF::ISP
