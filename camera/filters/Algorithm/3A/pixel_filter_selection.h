#pragma once
// Which of the statistics' pixel filters feed the sums that exposure and white balance expect.

#include "camera/records/statistics/config.h"

struct sPixelFilterSelection {
    sCFEStatPixelFilterSelect windows[8];
    sCFEStatPixelFilterSelect tiles;
};

/// The same for every channel and use.
inline const sPixelFilterSelection* GetPixelFilterSeletionConfig(std::size_t /*ch*/,
                                                                 std::uint32_t /*usage*/) {
    constexpr sCFEStatPixelFilterSelect white_balance = {{1, 1, 1, 1}};
    static constexpr sPixelFilterSelection selection = {
        {white_balance, white_balance, white_balance, white_balance}, {{0, 2, 1, 0}}};
    return &selection;
}
