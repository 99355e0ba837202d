// The drivers against the flash's model, which was written apart from them.

#include "camera/drivers/GPIO/CGPIODriverISP.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/CStrobeBosk.h"
#include "camera/drivers/STROBE/CStrobeLM3566.h"
#include "camera/drivers/STROBE/CStrobeLM3567.h"
#include "camera/system/test/board.h"
#include "camera/system/test/wire_log.h"
#include "chip/devices/flash/flash_chip.h"

#include <random>

namespace camera::test {
namespace {

using Kind = chip::FlashChip::Kind;
using Milliamperes = std::pair<long, long>;

struct Strobes : PoweredBoard {
    /// With an LM3566 at each of its places, and an LM3567.
    template <class Driver>
    void with(std::uint32_t board_id, const std::function<void()>& body) {
        offer.platform = board_id;
        board.wire_as(board_id);
        const bool gosk = board_id >= 172 && board_id <= 175;
        board.bus(gosk ? 0 : 3).connect(0x63, &first);
        board.bus(0).connect(0x67, &second);
        board.bus(0).connect(0x65, &single);
        for (chip::FlashChip* const it : {&first, &second, &single})
            it->set(true);
        for (const unsigned number : {0, 3})
            wire.watch(board.bus(number), {0x63, 0x65, 0x67});
        powered([&](Configurator& system) {
            bus = system.SMBInstanceGet(0);
            for (const unsigned number : {0, 3})
                if (auto* const it = system.SMBInstanceGet(number))
                    it->SetSMBRegisters(number, false);
            strobe.reset(Driver::IsAttached(bus, "Strobe", nullptr, 0));
            body();
            strobe = nullptr;
        });
    }

    Milliamperes rounded(chip::FlashChip::Currents (chip::FlashChip::*kind)() const,
                         const chip::FlashChip& model) {
        wire.settle();
        const auto [cool, warm] = (model.*kind)();
        return {std::lround(cool + 1e-6), std::lround(warm + 1e-6)};
    }
    Milliamperes torch(const chip::FlashChip& model) {
        return rounded(&chip::FlashChip::torch, model);
    }
    Milliamperes armed(const chip::FlashChip& model) {
        return rounded(&chip::FlashChip::armed, model);
    }
    Milliamperes reported() {
        unsigned short cool, warm;
        strobe->LEDTorchCurrentsGet(&cool, &warm);
        return {cool, warm};
    }
    /// What both LM3566 have got since the last call.
    std::string alike() {
        const std::string one = wire.take(0x63);
        EXPECT_EQ(wire.take(0x67), one);
        return one;
    }

    chip::FlashChip::Pulse pulse;
    chip::FlashChip fitted(Kind kind) {
        return {board.clock(), kind, board.scene(), [this] { return pulse; }};
    }
    chip::FlashChip first = fitted(Kind::lm3566), second = fitted(Kind::lm3566),
                    single = fitted(Kind::lm3567);
    chip::RegisterMemory pin{"pin", 0x10};
    WireLog wire;
    CSMBusController* bus = nullptr;
    std::unique_ptr<CStrobeDriver> strobe;
};

constexpr Milliamperes dark = {0, 0};

TEST_F(Strobes, TheLM3566IsFoundAndLeftIdle) {
    with<CStrobeLM3566>(164, [&] {
        EXPECT_EQ(alike(), "0100 080E 0269 0947 0120 070D");
        EXPECT_THAT(info_of(*strobe), HasSubstr("PowerOn = NO"));
        strobe->StrobeOverrideASet(9);
        strobe->StrobeOverrideBSet(1);
        strobe->LedEnableSet(false);
        strobe->PowerOn();
        EXPECT_EQ(alike(), "0100 080E 0249 094E 0120 070D 0120");
        strobe->SetStrobe(CStrobeLM3566::keepBrightness);
        EXPECT_EQ(alike(), "070D 0130 0123 0249");
        strobe->Reset();
        EXPECT_EQ(alike(), "070D") << "it is armed";

        first.revision = 2;
        said();
        EXPECT_EQ(CStrobeLM3566::IsAttached(bus, "Strobe", nullptr, 0), nullptr);
        EXPECT_EQ(said(), "Skarn Strobe Driver Revision < 3 Error. REV: 2\n");
        first.set(false);
        EXPECT_EQ(CStrobeLM3566::IsAttached(bus, "Strobe", nullptr, 0), nullptr);
        EXPECT_EQ(CSystemConfigurator::Instance()->SMBInstanceGet(3)->CounterGet(), 0u);
    });
}

TEST_F(Strobes, ABoardWithoutTheBusHasNoLM3566) {
    with<CStrobeLM3566>(160, [&] { EXPECT_EQ(strobe, nullptr); });
}

TEST_F(Strobes, TheLM3566sTorchFillsItsLimit) {
    with<CStrobeLM3566>(194, [&] {
        alike();
        strobe->SetTorch(0x0F10);
        EXPECT_EQ(alike(), "051011 0900 0269 011B 0901 0947");
        EXPECT_EQ(reported(), Milliamperes(46, 50));
        strobe->SetTorch(0x2200);
        EXPECT_EQ(torch(second), Milliamperes(49, 0));
        strobe->SetCCT(3500, 5);
        EXPECT_EQ(strobe->GetCPreMax(), 0x1F03u) << "it keeps the colour of 0 K and 0 lux";
        strobe->SetColorMode(2, 50);
        EXPECT_EQ(torch(first), Milliamperes(49, 0)) << "no level was given";
        strobe->LEDTorchControl(128);
        EXPECT_EQ(torch(first), Milliamperes(11, 11));
        strobe->SetColorMode(3, 0x0020);
        EXPECT_EQ(torch(first), Milliamperes(0, 23));
        strobe->LEDTorchCurrentLimitSet(0, 100 << 8);
        EXPECT_THAT(said(), HasSubstr("LEDTorchCurrentLimitSet: Exceeding preset Max: 0x640000\n"));
        strobe->SetTorch(0x1010);
        EXPECT_EQ(torch(first), Milliamperes(50, 50));
        strobe->LEDTorchControl(0);
        EXPECT_EQ(std::pair(torch(first), reported()), std::pair(dark, dark));

        strobe->LEDTorchCurrentLimitSet(0, 50 << 8);
        strobe->SetColorMode(3, 0x2200);
        strobe->SetCCT(0, 0);
        for (const unsigned level : {20, 255})
            strobe->LEDTorchControl(level);
        EXPECT_EQ(torch(first), Milliamperes(49, 0)) << "a dim torch keeps its colour in mind";

        strobe->LEDTorchCurrentLimitSet(1, 128);
        for (const auto& [level, current] : {std::pair(255, 23), {254, 23}, {128, 11}}) {
            strobe->LEDTorchControl(level);
            EXPECT_EQ(torch(first), Milliamperes(current, 0)) << "of half the limit, " << level;
        }
        strobe->LEDTorchCurrentLimitSet(1, 256);

        strobe->LEDTotalStrobeOverrideSet(0x0080'1E00, 0);
        strobe->SetPreFlash(0x2200);
        EXPECT_EQ(std::pair(torch(second), reported()),
                  std::pair(Milliamperes(0, 29), Milliamperes(1, 60)));
        strobe->LEDTotalStrobeOverrideSet(0, 0);
        strobe->Standby(true);

        alike();
        strobe->LEDIndividualFlashlightControl(0xFFFFFFFF);
        EXPECT_EQ(alike(), "0900 052323 0901 0947 011B");
        EXPECT_THAT(said(), HasSubstr("Flashlight currents > 100%."));
        strobe->LEDIndividualFlashlightControl(0x4000'0080);
        EXPECT_EQ(std::pair(torch(first), torch(second)),
                  std::pair(Milliamperes(50, 0), Milliamperes(0, 99)));
        strobe->SetColorMode(2, 50);
        EXPECT_EQ(std::pair(torch(first), torch(second)),
                  std::pair(Milliamperes(50, 0), Milliamperes(0, 99)));
        strobe->LEDIndividualFlashlightControl(0);
        EXPECT_FALSE(strobe->TorchOnGet());
        EXPECT_EQ(std::pair(torch(first), torch(second)), std::pair(dark, dark));
    });
}

TEST_F(Strobes, AnArmedFlashShinesUnderThePulseAlone) {
    with<CStrobeLM3566>(194, [&] {
        strobe->SetTorch(0x2200);
        strobe->LEDIndicatorContrl(0, 0, 0);
        strobe->Standby(true);
        strobe->SetCCT(3500, 5);
        alike();
        strobe->SetStrobe(strobe->GetCStrMax());
        EXPECT_EQ(alike(), "033818 0130 0133 0269");
        EXPECT_EQ(std::pair(armed(first), torch(first)), std::pair(Milliamperes(668, 292), dark));
        unsigned total, cool;
        strobe->LEDConvertStrobeRegisterToCurrents(0x3818, &total, &cool);
        EXPECT_EQ(std::pair(total, cool), std::pair(1920u, 1336u));

        constexpr std::uint64_t ms = 24'000;
        const std::uint64_t now = board.clock().now();
        const auto lit_ms = [&](int from, int until) {
            return first.charge(now + from * ms, now + until * ms).cool / 0.6675;
        };
        EXPECT_EQ(lit_ms(0, 1000), 0);
        pulse = {now + 100 * ms, now + 120 * ms};
        EXPECT_NEAR(lit_ms(0, 110), 10, 1e-6);
        EXPECT_EQ(lit_ms(120, 200), 0);
        pulse.until += 1000 * ms;
        EXPECT_NEAR(lit_ms(0, 2000), 350, 1e-6);
        strobe->Standby(true);
        EXPECT_EQ(armed(first), dark);
        EXPECT_EQ(lit_ms(0, 2000), 0);

        const auto warm = [&](unsigned short kelvin) {
            strobe->SetCCT(kelvin, 10'000);
            strobe->LEDConvertStrobeRegisterToCurrents(strobe->GetCStrMax(), &total, &cool);
            return total - cool;
        };
        EXPECT_GT(warm(2500), warm(6500)) << "its colour follows the room's light";

        const unsigned gain = strobe->gStrLookup(0x2200, 0x5000);
        EXPECT_GT(strobe->gStrLookup(0x1000, 0x5000), gain) << "more, beside a weaker pre-flash";
        EXPECT_EQ(strobe->LEDMainFlashCurrentLimitSet(1, 16), 16);
        EXPECT_EQ(strobe->LEDMainFlashLimitScaleGet(), 0x10000u);
        strobe->LEDMainFlashCurrentLimitSet(1, 128);
        EXPECT_EQ(strobe->gStrLookup(0x2200, 0x5000), gain / 2);
        strobe->SetStrobe(0x3818);
        EXPECT_EQ(armed(second), Milliamperes(327, 140));
        strobe->LEDMainFlashCurrentLimitSet(0, 486);
        strobe->SetStrobe(0x3818);
        EXPECT_EQ(armed(second), Milliamperes(1324, 0)) << "too much for both";
        strobe->LEDTotalStrobeOverrideSet(0, 0x0000'0080);
        strobe->SetStrobe(0x3818);
        EXPECT_EQ(armed(second), Milliamperes(0, 492));
        first.set(false);
        EXPECT_EQ(armed(first), dark);

        said();
        second.set_faults({0x09, 0x01});
        EXPECT_EQ(strobe->StrobeNTCStatusGet(), 1);
        EXPECT_THAT(said(),
                    HasSubstr("Strobe2 Error: 0x0901 StrobeTimeout LEDShort ThermalFault\n"));
        EXPECT_EQ(strobe->StrobeNTCStatusGet(), 0);
    });
}

TEST_F(Strobes, Board172HasAColourForEachChip) {
    first.warm_outputs = 0b00, second.warm_outputs = 0b11;
    with<CStrobeLM3566>(172, [&] {
        alike();
        strobe->SetTorch(0x0F10);
        EXPECT_EQ(wire.take(0x63), "051010 011B 0900 0269 0901 0945");
        EXPECT_EQ(wire.take(0x67), "051111 0900 0269 011B 0901 0945");
        strobe->SetTorch(0x2200);
        EXPECT_EQ(std::pair(torch(first), torch(second)), std::pair(Milliamperes(97, 0), dark));
        strobe->LEDIndividualFlashlightControl(0xFFFF'0040);
        const std::unique_ptr<CStrobeDriver> other(
            CStrobeLM3566::IsAttached(bus, "Other", nullptr, 0));
        EXPECT_EQ(std::pair(torch(first), torch(second)), std::pair(dark, Milliamperes(0, 100)))
            << "another camera's driver leaves it on";
        strobe->LEDIndividualFlashlightControl(0xFFFF'0000);
        EXPECT_FALSE(strobe->TorchOnGet()) << "no chip has got a level";
        for (const unsigned pair : {0x3818u, CStrobeLM3566::keepBrightness}) {
            strobe->SetStrobe(pair);
            EXPECT_EQ(std::pair(armed(first), armed(second)),
                      std::pair(Milliamperes(1335, 0), Milliamperes(0, 585)));
            strobe->Standby(true);
            strobe->LEDMainFlashCurrentLimitSet(1, 0xE0);
        }
    });
}

TEST_F(Strobes, OfTwoDriversTheOneThatHasSetTheChipsAnswersForTheirLight) {
    with<CStrobeLM3566>(194, [&] {
        const std::unique_ptr<CStrobeDriver> other(
            CStrobeLM3566::IsAttached(bus, "Other", nullptr, 1));
        strobe->LEDTorchControl(255);
        other->LEDTorchControl(255);
        EXPECT_FALSE(strobe->TorchOnGet());
        strobe->PowerOff();
        EXPECT_NE(torch(first), dark);
        strobe->LEDTorchControl(0);
        EXPECT_EQ(torch(first), dark);
        EXPECT_FALSE(other->TorchOnGet());
        other->SetStrobe(0x3818);
        for (const unsigned level : {0u, 255u}) {
            strobe->LEDTorchControl(level);
            strobe->LEDIndividualFlashlightControl(level);
            EXPECT_NE(armed(first), dark) << "it is no torch";
        }
        other->Standby(true);
        strobe->LEDTorchControl(20);
        strobe->SetPreFlash(0x2200);
        strobe->SetColorMode(2, 50);
        EXPECT_EQ(torch(first), Milliamperes(49, 0)) << "it doesn't become a torch again";
    });
}

TEST_F(Strobes, ALightIsOutThoughEitherChipHasMissedThatItShallBe) {
    with<CStrobeLM3566>(194, [&] {
        const std::unique_ptr<CStrobeDriver> other(
            CStrobeLM3566::IsAttached(bus, "Other", nullptr, 1));
        for (const auto& ends : {std::function<void()>([&] { strobe->LEDTorchControl(0); }),
                                 {[&] { strobe->PowerOff(); }},
                                 {[&] { strobe->LEDIndividualFlashlightControl(0); }},
                                 {[&] { other->LEDTorchControl(0); }}})
            for (chip::FlashChip* const chip : {&first, &second}) {
                strobe->LEDTorchControl(255);
                EXPECT_NE(torch(*chip), dark);
                chip->miss(chip->transfers());
                ends();
                EXPECT_EQ(torch(first), dark);
                EXPECT_EQ(torch(second), dark);
            }
        strobe->SetPreFlash(strobe->GetCPreMax());
        EXPECT_NE(torch(first), dark);
        first.miss(first.transfers());
        strobe->Standby(true);
        EXPECT_EQ(torch(first), dark);
    });
}

TEST_F(Strobes, TheLM3567sTorchIsOutThoughTheChipHasMissedThatItShallBe) {
    with<CStrobeLM3567>(194, [&] {
        for (const auto& ends : {std::function<void()>([&] { strobe->Standby(true); }),
                                 {[&] { strobe->LEDIndividualFlashlightControl(0); }}}) {
            strobe->LEDTorchControl(255);
            EXPECT_NE(torch(single), dark);
            single.miss(single.transfers());
            ends();
            EXPECT_EQ(torch(single), dark);
        }
    });
}

TEST_F(Strobes, ATorchEndsWithItsPowerAndTheChipIsSetUpAnew) {
    constexpr std::uint8_t timing = 0x08;
    with<CStrobeLM3566>(194, [&] {
        wire.settle();
        const unsigned usual = first.number(timing);
        strobe->LEDTorchControl(255);
        wire.settle();
        for (const bool power : {false, true})
            first.set(power), second.set(power);
        strobe->PowerLost();
        EXPECT_FALSE(strobe->TorchOnGet());
        strobe->Reset();
        wire.settle();
        EXPECT_EQ(first.number(timing), usual);
    });
}

TEST_F(Strobes, TheLM3567IsSetUpOnceAndTakesThresholds) {
    machine.attach(0x22BAE8000, 0x10, pin);
    offer.words.resize(14);
    offer.words[13] = 8;
    single.revision = 0x41;
    with<CStrobeLM3567>(175, [&] {
        EXPECT_EQ(wire.take(0x65),
                  "0150 007A 0150 0200 030F 040A 0500 0600 0700 0800 0900 0A00 0B00 "
                  "0C00 0DE1 0E0F 0F04 1193 1239 130B 11A1 0062");
        EXPECT_THAT(said(), HasSubstr("LM3567:Reset P1 Board Rev Detected, ILIM=2A\n"));
        strobe->Reset();
        EXPECT_EQ(wire.take(0x65), "");
        const struct {
            unsigned ntc, ivfm;
            const char* written;
        } thresholds[] = {{0, 0, "0E0F 11A2"},
                          {2, 3, "0E0F 0F00 118E"},
                          {1, 3251, "0E0F 0F03 11B2"},
                          {9, 8, "0E0F 0F0D 11B2"},
                          {1000, 3250, "0E0F 0F0F 11BE"}};
        for (const auto& it : thresholds) {
            strobe->StrobeOverrideASet(it.ntc);
            strobe->StrobeOverrideBSet(it.ivfm);
            strobe->SetPreFlash(0x1013);
            EXPECT_EQ(wire.take(0x65), it.written + std::string(" 0910101313 015FAA0F"));
        }
        EXPECT_EQ(pin.read(0xC, 4), 0x41u);
        strobe->Standby(true);
        EXPECT_EQ(pin.read(0xC, 4), 0u);
    });
}

TEST_F(Strobes, TheLM3567sLimitsAreFactors) {
    with<CStrobeLM3567>(194, [&] {
        for (int again = 0; again < 2; ++again) {
            strobe->LEDTorchControl(128);
            EXPECT_EQ(torch(single), Milliamperes(49, 0));
            EXPECT_EQ(strobe->GetCPreMax(), 0x2200u);
        }
        strobe->LEDTotalStrobeOverrideSet(0x1400'0000, 0x0100'0080);
        strobe->SetPreFlash(0);
        EXPECT_EQ(std::pair(torch(single), strobe->GetCPreMax()),
                  std::pair(Milliamperes(41, 0), 0x0E00u));
        wire.take(0x65);
        strobe->SetStrobe(0);
        EXPECT_EQ(wire.take(0x65), "057F 067F 073F 083F");
        strobe->LEDTotalStrobeOverrideSet(0, 0);
        strobe->SetStrobe(CStrobeLM3567::keepBrightness);
        EXPECT_EQ(wire.take(0x65), "0150 02FF");
        strobe->SetColorMode(2, 20);
        strobe->SetCCT(0, 0);
        EXPECT_EQ(std::pair(strobe->GetCPreMax(), strobe->GetCStrMax()),
                  std::pair(0x1C07u, 0x7F1Fu));
        strobe->SetStrobe(0x3B64);
        EXPECT_EQ(armed(single), Milliamperes(935, 1575));

        single.set_faults({0x20, 0x01, 0x04});
        wire.take(0x65);
        EXPECT_EQ(strobe->LEDIndividualFlashlightControl(0x0000'FF00), 4);
        EXPECT_EQ(wire.take(0x65), "0E0F 1192 0900000000 0153AA0F");
        EXPECT_THAT(said(),
                    HasSubstr("Strobe Error: 0x200104 GSMTxFault LED1Short ThermalFault\n"));
    });
}

TEST_F(Strobes, NoLimitMakesACodeWiderThanItsField) {
    std::mt19937 random;
    const auto any = [&]() -> unsigned { return random() >> random() % 32; };
    with<CStrobeLM3566>(194, [&] {
        const std::unique_ptr<CStrobeDriver> other(
            CStrobeLM3567::IsAttached(bus, "Other", nullptr, 0));
        for (int round = 0; round < 150; ++round)
            for (CStrobeDriver* const it : {strobe.get(), other.get()}) {
                it->LEDPreFlashCurrentLimitSet(any() % 2, any());
                it->LEDMainFlashCurrentLimitSet(any() % 2, any());
                it->LEDTorchCurrentLimitSet(any() % 2, any());
                it->LEDFlashlightCurrentLimitSet(any() % 2, any());
                it->LEDTotalStrobeOverrideSet(round % 3 ? 0 : any(), round % 4 ? 0 : any());
                it->StrobeOverrideASet(any());
                it->StrobeOverrideBSet(any());
                it->SetColorMode(any() % 5, any());
                it->SetCCT(any(), any());
                it->gStrLookup(any(), any());
                it->SetStrobe(any());
                it->Standby(true);
                round % 3 == 0   ? it->SetPreFlash(any())
                : round % 3 == 1 ? it->LEDTorchControl(any())
                                 : it->LEDIndividualFlashlightControl(any());
                wire.settle();
                ASSERT_EQ((first.number(0x03, 4) | second.number(0x03, 4)) & 0x80808080, 0u);
            }
    });
}

TEST_F(Strobes, OnBoard162TheDisplayHasThePin) {
    with<CStrobeDisplay>(162, [&] {
        EXPECT_EQ(CStrobeBosk::IsAttached(bus, "Strobe", nullptr, 0), nullptr);
        strobe->SetStrobe(0);
        EXPECT_TRUE(CGPIODriverISP::Instance()->GpioRead(12));
        strobe->PowerOff();
        EXPECT_FALSE(CGPIODriverISP::Instance()->GpioRead(12));
        for (const auto& [cct, warmth] : {std::pair{4750, 0.5f}, {2000, 1}, {9000, 0}}) {
            float intensity, fraction;
            eFlashLEDType type;
            sPerModuleLEDCalibData calib;
            strobe->SetCCT(cct, 0);
            strobe->GetWhitePointProjector(0, &intensity, &fraction, &type, &calib);
            EXPECT_EQ(std::pair(intensity, fraction), std::pair(1.0f, warmth));
        }
    });
}

TEST_F(Strobes, ElsewhereItNeedsNone) {
    with<CStrobeDisplay>(194, [&] {
        strobe->SetStrobe(0);
        EXPECT_FALSE(CGPIODriverISP::Instance()->GpioRead(12));
    });
}

} // namespace
} // namespace camera::test
