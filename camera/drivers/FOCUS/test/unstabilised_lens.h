/*
 * Runs a focus driver against a simulated lens on a simulated bus, so that a test can compare what
 * the driver reports with where the lens is. A chip goes on the wire, the probes find its driver,
 * and that driver gets a calibration record computed from the same lens before it is woken.
 * Gravity and temperature go to both sides together, or the two would disagree. The second fixture
 * uses a coil driven by plain words, whose heights the driver predicts from its code.
 */
#pragma once
// Lenses on a board's bus whose chip has only the coil that focuses, with their drivers.

#include "camera/drivers/FOCUS/test/floating_lens.h"
#include "chip/devices/actuator/word_actuator.h"

namespace camera::test {

using chip::WordActuator;

struct UnstabilisedLens : FloatingLens {
    // The driver is released while the bus is still there, because destroying it parks the lens
    // over the wire.
    void with_lens(const std::function<void()>& body) {
        with_bus([&] {
            body();
            focus = nullptr;
        });
    }
    chip::SmbusWire& wire() { return board.bus(bus_number); }

    // The first probe that returns a driver wins. The result is 0, with focus left null, if none
    // does, so check it before using focus.
    std::uint64_t search(std::uint16_t focus_id = 0) {
        sCImageSensorInfo info = {};
        info.moduleInfo.FocusId = focus_id;
        info.moduleInfo.ChartWordValid = info.moduleInfo.VCMResonantFreqValid = 1; // of nothing
        focus = nullptr;
        for (auto* probe = focusArray; focus == nullptr && *probe != nullptr; ++probe)
            focus.reset((*probe)(bus, "Lens", nullptr, &info, 0));
        return focus != nullptr ? focus->IDGet() : 0;
    }
    // The old driver goes while its chip can still hear it, and the old model leaves the wire
    // before emplace destroys it. focus is null afterwards, so search has to follow.
    void fit(const chip::PositionChip& kind, const LensModule& lens) {
        focus = nullptr;
        if (model) model->disconnect(wire());
        model.emplace(board.clock(), kind, lens);
        model->connect(wire());
        model->set(true);
    }

    static LensModule lens_of(bool is_straight) {
        LensModule it = {.noise = 0};
        it.focus_sensor.is_difference = true;
        if (is_straight) it.lift[2] = it.lift[3] = 0;
        return it;
    }
    /// The ROHM64305's, whose neighbour has the stabiliser.
    void attach(const chip::PositionChip& kind, const LensModule& lens) {
        fit(kind, lens);
        ASSERT_EQ(search(), 0x64305u);
        *aps = measured_module(Position::wide, {.field = 0.696f}, lens, kind.codes_a_milliampere,
                               kind.zero_code)
                   .focus_sensor;
        aps->CameraProject = 25;
        aps->CameraBuild = kind.starts_on ? 0x40 : 0x20;
        aps->apsCalibrationOption |= 1 << 2;
        aps->VCMSag_um = static_cast<float>(2 * lens.sag);
        // The code that holds the lens at a height, counted from zero_code; a negative current
        // gives a code below it, and the fraction is cut off.
        const auto peak = [&](double height) {
            return static_cast<std::uint16_t>(kind.zero_code + holding_current(lens, height) *
                                                                   kind.codes_a_milliampere);
        };
        aps->infdPeak = peak(lens.infinity);
        aps->mcupPeak = peak(LensModule::macro);
        // The record comes before the reset, since Reset writes values from it to the chip.
        focus->APSCalibrationDataSet(aps.get());
        focus->Reset();
        focus->Standby(false);
        turn(1);
        warm(LensModule::calibrated_at);
    }
    void turn(double z) {
        model->set_gravity({0, 0, z});
        focus->UpdateZGravity(static_cast<float>(z), false);
    }
    void warm(double celsius) {
        model->set_temperature(celsius);
        focus->TemperatureSet(static_cast<float>(celsius));
    }
    double measure(double x = 0, double y = 0) {
        int z = 0;
        short west, east;
        int resistance;
        focus->ApsGetRawSensorMeasurement(&west, &east, &resistance, true);
        focus->APSDeltaGetPosition(&z, fixed(x), fixed(y), 0, false, false);
        return z / q8;
    }
    /// When the lens has come to rest.
    double height() { return FloatingLens::place().z; }

    // Null until search finds a driver, and null again after fit.
    std::unique_ptr<CAutoFocusDevice> focus;
    std::unique_ptr<sApsCalData> aps = std::make_unique<sApsCalData>();
};

/// Its module was measured facing up and facing down.
struct PredictedLens : UnstabilisedLens {
    PredictedLens() { *aps = record(); }

    sApsCalData record() const {
        using namespace chip::calibration;
        const double codes = WordActuator::codes_a_milliampere;
        sApsCalData it = measured_module(Position::wide, {.field = 0.696f}, module, codes,
                                         WordActuator::zero_code)
                             .focus_sensor;
        const auto currents = best_points<4>(-60, 60);
        // Heights at rest with gravity reversed. The same four pairs, swapped, then give the
        // inverse curve.
        const auto heights = each(currents, [this](double current) {
            return rest(module, {.focus = current}, {0, 0, -1}).z;
        });
        std::ranges::copy(through(currents, heights), it.aps_vcm_down_c_ummA);
        std::ranges::copy(through(heights, currents), it.aps_vcm_down_c_mAum);
        it.linear_Bottom_Delta_DAC = 0;
        it.linear_Top_Delta_DAC = 1023;
        it.ApsDownWord0 = 0;
        it.ApsDownWord1 = 1023;
        it.aps_down_bottomEndStop_zPos = it.aps_bottomEndStop_zPos;
        it.aps_down_topEndStop_zPos = it.aps_topEndStop_zPos;
        return it;
    }
    // The body has to call search itself. The driver is dropped before the coil leaves the wire,
    // so that its parking words still arrive.
    void with_coil(const std::function<void()>& body) {
        with_lens([&] {
            words.emplace(board.clock(), module);
            words->set(true);
            wire().connect(WordActuator::bus_address, &*words);
            body();
            focus = nullptr;
            wire().connect(WordActuator::bus_address, nullptr);
        });
    }
    // Hides the base's height, which knows nothing of this coil.
    double height() {
        pellum::port::sleep(500);
        return words->lens().place().z;
    }

    // Both the record and the coil are built from this one lens, so a prediction can match the
    // truth.
    const LensModule module;
    std::optional<WordActuator> words;
};

} // namespace camera::test
