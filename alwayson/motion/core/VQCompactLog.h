#pragma once
// The ring in which log records wait for the host; vq::LogBlock has their layout.

#include "alwayson/motion/core/geometry.h"

#include <span>

/// Not thread-safe: the motion service holds a lock around both ends.
class VQCompactLog {
  public:
    static constexpr std::size_t size = 512;

    void write(const char* format, std::span<const std::uint32_t> arguments) {
        const std::size_t needed = arguments.size() + 1;
        if (fWrite + needed >= size) {
            // Records never wrap: empty ones fill the tail.
            std::fill(fRing.begin() + fWrite, fRing.end(), header("", 0));
            if (fRead - 1 >= fWrite) fOverran = true, fRead = 0;
            fWrite = 0;
        }
        const std::size_t end = fWrite + needed;
        if (fWrite < fRead && end >= fRead) fOverran = true, fRead = fWrite;
        *std::ranges::copy(arguments, &fRing[fWrite]).out = header(format, arguments.size());
        fWrite = end;
    }

    /// Calls `publish` with each block of what hasn't been read.
    template <typename Publish>
    void drain(Publish publish) {
        if (fRead == fWrite) return;
        vq::LogBlock block{.flags = fOverran ? vq::LogBlock::overran : std::uint8_t{0}};
        const auto send = [&] {
            block.sequence = fSequence++;
            publish(block);
            block = {};
        };
        for (; fRead != fWrite; fRead = (fRead + 1) % size) {
            block.words[block.count++] = fRing[fRead];
            if (block.count == std::size(block.words)) send();
        }
        block.flags |= vq::LogBlock::last;
        send();
        fOverran = false;
    }
    void discard() { fRead = fWrite, fOverran = false; }

  private:
    static std::uint32_t header(const char* format, std::size_t words) {
        return static_cast<std::uint32_t>(words << 24 |
                                          (reinterpret_cast<std::uintptr_t>(format) & 0xffffff));
    }

    std::array<std::uint32_t, size> fRing{};
    std::size_t fWrite = 0, fRead = 0;
    std::uint32_t fSequence = 0;
    bool fOverran = false;
};
