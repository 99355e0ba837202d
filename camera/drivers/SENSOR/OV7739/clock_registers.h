#pragma once
// PLACEHOLDER: which of the OV7736's and OV7739's registers set the pixel clock is the vendor's
// knowledge. Driver and model agree on this place instead, which holds the clock in Hz in four
// bytes. With the vendor's register lists it goes.

#include <cstdint>

inline constexpr std::uint16_t ov_pixel_clock = 0xDFF0;
