#pragma once
// Memory for what the engine makes and nobody has buffers for, and for the unpacked reference. All
// of it is one block of the host's. The firmware sees it through its data cache.

#include <cstddef>
#include <cstdint>
#include <span>

class Workspace {
  public:
    struct Plane {
        std::size_t offset, size, stride;
    };
    // clang-format off
    static constexpr Plane dxBuffer       = {      0, 797696, 1216};
    static constexpr Plane dyBuffer       = { 797696, 797696, 1216};
    static constexpr Plane refFrameCache  = {1595392, 797696,    0};
    static constexpr Plane dr0Buffer      = {2393088, 473088,  896};
    static constexpr Plane workBuffer     = {2866176, 301056,    0};
    static constexpr Plane rgscrBuffer    = {3167232, 236544,  448};
    static constexpr Plane gmsBuffer      = {3403776,  64064,    0};
    static constexpr Plane gmcCalibCopy   = {3467840,  13128,    0}; ///< for the host,
    static constexpr Plane gmcParams      = {3480968,   1036,    0}; ///< and so is this
    // clang-format on
    static constexpr std::size_t size = gmcCalibCopy.offset + 14208; ///< whole cache lines

    Workspace() = default;
    ~Workspace();
    Workspace(const Workspace&) = delete;
    Workspace& operator=(const Workspace&) = delete;

    /// False: the host has no memory.
    bool Allocate();
    /// The host still works on it: it isn't given back.
    void Abandon() { block_ = nullptr; }
    /// None before that.
    std::span<std::byte> operator[](const Plane& plane) const {
        return memory_ != nullptr ? std::span(memory_ + plane.offset, plane.size)
                                  : std::span<std::byte>();
    }

  private:
    void* block_ = nullptr;
    std::byte* memory_ = nullptr; ///< the same
};
static_assert(Workspace::dr0Buffer.offset % 128 == 0 && Workspace::workBuffer.offset % 128 == 0);
static_assert(Workspace::gmcCalibCopy.offset % 64 == 0);
static_assert(Workspace::rgscrBuffer.offset % 128 == 0 && Workspace::gmsBuffer.offset % 128 == 0);
