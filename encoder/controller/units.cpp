/*
 * Resets and stops units of the encoder, and tells them where the motion search starts, by writing
 * registers at fixed offsets from one base address. That address is the object's whole state. What
 * a call changes is in the hardware alone.
 */
#include "encoder/controller/units.h"

#include "arch/change.h"
#include "arch/mmio.h"

void EncoderUnits::ResetChip() const {
    const std::uintptr_t control = registers + 0x1050000;
    // One bit's pair of changes is finished before the next bit's begins, in the order 9, 7, 8.
    for (const std::uint32_t bit : {9, 7, 8}) {
        arch::change32(control, 0, 1u << bit);
        arch::change32(control, 1u << bit, 0);
    }
}

void EncoderUnits::Stop(std::uint32_t unit) const {
    // Units 0 and 1 share a register, so stopping one stops the other.
    constexpr std::uint32_t stops[] = {0x1110130, 0x1110130, 0x111012C};
    if (unit >= std::size(stops)) return;
    const std::uintptr_t stop = registers + stops[unit];
    arch::change32(stop, 0, 1);
}

void EncoderUnits::program_async_gmv_params(std::span<const _globalMotionDetector_t, 2> detectors,
                                            std::span<const std::uint32_t> refCtrl,
                                            bool hasSixthUnit) const {
    constexpr std::uint32_t sixthUnit = 0x11F0000;
    constexpr std::uint32_t coarse[] = {0x11E000C, 0x11E400C, 0x11E800C,         0x111000C,
                                        0x119000C, 0x117000C, sixthUnit + 0x000C};
    for (std::uint32_t k = 0; k < detectors.size(); ++k) {
        if (!(refCtrl[k] >> 31)) continue;
        const auto write = [&](std::uint32_t place, std::uint32_t value) {
            // Without the sixth unit, its coarse and fine registers, from 0x11F0000 up, are left
            // alone.
            if (hasSixthUnit || place < sixthUnit) arch::write32(registers + place, value);
        };
        const _globalMotionDetector_t& detector = detectors[k];
        // A P frame may have its second reference here, too.
        const std::uint32_t start =
            refCtrl[k] | (detector.gmvCoarseY & 0xFu) << 25 | (detector.gmvCoarseX & 0x1Fu) << 20;
        for (const std::uint32_t place : coarse)
            write(place + 4 * k, start);
        // X takes bits 0 to 8 and Y bits 11 to 18: 5 and 2 give 0x1005.
        const std::uint32_t fine = (detector.gmvFineX & 0x1FFu) | (detector.gmvFineY & 0xFFu) << 11;
        write(0x11903DC + 0x100 * k, fine);
        write(0x11E4118 + 4 * k, fine);
        write(0x11F4118 + 4 * k, fine);
    }
}
