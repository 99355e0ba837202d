#pragma once
// What the infrared camera's detectors are tested with on a device.

#include "camera/filters/DCN/NeuralLink.h"

/// Runs a built-in network once, apart from any frame, and compares what it writes.
class CKvzNetworkTest {
  public:
    struct Param {
        std::uint32_t netId;
        std::span<const std::byte> input, expected;
    };
    /// Waits for the network. The differences are in the log, and the output goes to the host's
    /// file "output.raw". -1: the network can't be had, doesn't fit, or hasn't answered.
    static int verifyNet(const Param& param);

  private:
    explicit CKvzNetworkTest(std::uint32_t netId);
    int init();
    int execute(const Param& param);

    NeuralLink link_;
    std::uint64_t buffers_[maxNexoIpcBufMsg] = {}; ///< in the order of the network's description
    std::size_t input_ = 0, output_ = 0;           ///< which of them
};

/// Prints an item's size and adds it to the others.
void kvzMemCount(std::uint64_t& total, const char* name, std::uint64_t bytes);
