#pragma once
// The slots of the three data masters.

#include "chip/devices/gpu/slot.h"

namespace chip {

/// Fills pages of a parameter buffer, and waits when there is none left.
class GpuVertexSlot final : public GpuGeometrySlot {
  public:
    GpuVertexSlot(GpuParts& parts, std::uint32_t number);
    void write(std::uint64_t offset, std::uint64_t value) override;
    void reset() override;

  private:
    bool step() override;
    void end(bool is_complete) override;
    void control(std::uint64_t value);
    void stop();

    bool is_restored_ = false;       ///< the next start goes on with saved work
    bool is_stop_announced_ = false; ///< otherwise a stop means: give up
};

/// Reads those pages and gives them back.
class GpuPixelSlot final : public GpuGeometrySlot {
  public:
    GpuPixelSlot(GpuParts& parts, std::uint32_t number);
    void write(std::uint64_t offset, std::uint64_t value) override;
    void reset() override;

  private:
    bool step() override;
    void end(bool is_complete) override;
    void control(std::uint64_t value);
    void free_pages();

    std::uint64_t pages_ = 0; ///< that the render still has
};

class GpuComputeSlot final : public GpuSlot {
  public:
    explicit GpuComputeSlot(GpuParts& parts);
    void write(std::uint64_t offset, std::uint64_t value) override;

  private:
    bool step() override;
    void end(bool is_complete) override;
};

} // namespace chip
