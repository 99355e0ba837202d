#pragma once
// A client whose link is bound to a neighbour who never reads. For the body of a camera::test::Rig.

#include "camera/filters/nexo/CNexoClient.h"
#include "camera/filters/nexo/link.h"
#include "camera/neighbour/places.h"
#include "camera/test/rig.h"
#include "pellum/mediabus/CIOPRingBuffer.h"

namespace camera::test {

/// Before the firmware starts.
class LonelyLink final : chip::Device {
  public:
    explicit LonelyLink(chip::Machine& machine) : memory_(machine.lend(2 * length)) {
        machine.attach(neighbour::neural_doorbell.window(), 0x1000, *this);
    }
    sCIspRingPair rings() const {
        const auto first = static_cast<std::uint32_t>(memory_.address);
        return {first, length, first + length, length, neighbour::neural_doorbell.set(), 1};
    }
    int bind() {
        for (std::byte* const ring : {memory_.data, memory_.data + length})
            CIOPRingBuffer("Neighbour", nullptr, ring, length, false, CIOPRingBuffer::noInterrupt,
                           0, rings().notifierAddress, 1, true, nullptr);
        return bind_neural_link(rings());
    }

  private:
    static constexpr std::uint32_t length = 0x8000;
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t) override {}

    const chip::SharedMemory memory_;
};

} // namespace camera::test
