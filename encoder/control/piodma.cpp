#include "encoder/control/piodma.h"

#include "arch/processor.h"
#include "encoder/print.h"
#include "encoder/registers.h"
#include "encoder/window.h"

namespace piodma = encoder_reg::piodma;

void InitPIODMA() { hw::write(piodma::interruptEnable, piodma::done | piodma::errors); }

void SetPIODMA(std::uint64_t output, std::uint64_t source, std::uint32_t length, bool last) {
    hw::write(piodma::destination, static_cast<std::uint32_t>(output));
    hw::write(piodma::source, static_cast<std::uint32_t>(source));
    hw::write(piodma::command, piodma::length(length) | piodma::last(last) | piodma::copy);
}

void CancelPIODMA() {
    encoderPrint("Issuing cancel dma command\n");
    hw::write(piodma::command, piodma::cancel);
    while (piodma::busy.of(hw::read(piodma::status)))
        arch::relax();
}
