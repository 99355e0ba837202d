#pragma once

#include <cstdint>

// The encoder's own quantisation matrices, [y][x], the same for luma and chroma. They follow the
// standard's default lists in the low frequencies and rise more steeply in the high ones.

inline constexpr uint8_t kIntraMatrix4x4[4][4] = {
    {16, 16, 16, 19},
    {16, 16, 17, 22},
    {16, 17, 28, 43},
    {19, 22, 43, 84},
};

inline constexpr uint8_t kInterMatrix4x4[4][4] = {
    {16, 16, 16, 18},
    {16, 16, 18, 23},
    {16, 18, 23, 31},
    {18, 23, 31, 60},
};

inline constexpr uint8_t kIntraMatrix8x8[8][8] = {
    {16, 16, 16, 16, 17, 18, 21, 24},  {16, 16, 16, 16, 17, 19, 22, 25},
    {16, 16, 17, 18, 20, 22, 25, 29},  {16, 16, 18, 21, 24, 27, 31, 36},
    {17, 17, 20, 24, 30, 35, 43, 51},  {18, 19, 22, 27, 35, 48, 62, 75},
    {21, 22, 25, 31, 43, 62, 84, 108}, {24, 25, 29, 36, 51, 75, 108, 149},
};

inline constexpr uint8_t kInterMatrix8x8[8][8] = {
    {16, 16, 16, 16, 17, 18, 20, 24}, {16, 16, 16, 17, 18, 20, 24, 25},
    {16, 16, 17, 18, 20, 24, 25, 28}, {16, 17, 18, 20, 24, 25, 28, 33},
    {17, 18, 20, 24, 25, 28, 33, 42}, {18, 20, 24, 25, 28, 33, 42, 60},
    {20, 24, 25, 28, 33, 42, 60, 84}, {24, 25, 28, 33, 42, 60, 84, 114},
};
