#pragma once
// What the demonstration's firmware and its host share. The firmware borrows this record and says
// when it is the host's turn.

#include "arch/tag.h"
#include "camera/wire/system_commands.h"

namespace attention_demo {

inline constexpr std::uintptr_t power_manager = 0xfb704000;
inline constexpr char host_binds[] = "the host binds\n", host_paints[] = "the host paints\n",
                      host_reads[] = "the host reads\n", ended[] = "the host has seen enough\n";
inline constexpr char heap_line[] = "the detectors take %u KB\n";

struct Stage {
    static constexpr std::uint32_t tag = arch::tag("CARD");
    enum Turn : std::uint32_t { host, firmware, curtain };

    volatile std::uint32_t turn;
    sCIspRingPair rings;
    std::uint32_t looksForObstruction;          ///< whatever the face
    std::uint32_t raw, small, block, blockSize; ///< addresses of the frame's buffers
};

} // namespace attention_demo
