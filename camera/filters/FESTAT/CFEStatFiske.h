#pragma once
// The statistics filter on this generation's two engines: channels 1 and 2 have the second.

#include "camera/drivers/STAT/CFEStatsDrvFiske.h"
#include "camera/filters/FESTAT/CFEStatAbrin.h"

#include <array>
#include <optional>

class CFEStatFiske final : public CFEStatAbrin {
  public:
    CFEStatFiske(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                 std::size_t channel);
    ~CFEStatFiske() override;

  private:
    /// Bits of the windows' status register in the low half, of the DMA's in the high half.
    struct Completion {
        std::uint64_t mask = 0, seen = 0;
    };
    static constexpr std::size_t sourceCount = 9;

    static int ISRStatIRQ(void* filter, unsigned int status, eQispInterruptSource);
    static int ISRStatDMAIRQ(void* filter, unsigned int status, eQispInterruptSource);
    static int ISRPipeIRQ(void* filter, unsigned int status, eQispInterruptSource);
    void Accumulate(std::uint64_t bits);
    eQispInterruptSource Source(std::size_t index) const;

    void InterruptsMask() override;
    void InterruptsUnmask() override;
    u32 StatInterruptSelect(const _FE_3A_Stats_Fiske* header) override;
    unsigned long long InterruptsExpected(int kind) const override {
        return completions_[kind].mask;
    }
    void InterruptsInfo(PellumPrinter print) const override;
    void InputProcessPDP(const sMetaData& meta, eRegisterBankSelection bank, bool isFirst) override;
    void ConfigRTDMAs(const sMetaData& meta) override;
    eRegisterBank HardwareBank(std::size_t channel, u32 bank) const override {
        return eRegisterBank{(bank != 0) != CFEStatsDrvFiske::BanksSwapped(channel)};
    }

    CFEStatsDrvFiske driver_;
    std::array<int, sourceCount> isrHandleStat = {};
    // Shared with the interrupts.
    std::array<Completion, ALL> completions_;
    bool waiting_ = false;
    PDAF::ISP::PDP focusPixels_ = {};
    /// What each bank's settings for focus pixels were made from. They have a table of a thousand
    /// words, for which there is no time between two frames at 60 a second.
    std::array<std::optional<PDAF::ISP::PDP::Input>, 2> focusPixelInputs_;
};
