/*
 * Prints calibration values as labelled rows: the label, the numbers one by one as doubles, a
 * newline, then a short sleep that paces the output. Sensors builds its whole dump from such rows,
 * West first and then East.
 */
#pragma once
// What an engineer sees of an actuator.

#include "camera/records/lens/focus_calibration.h"
#include "pellum/objects/CObject.h"
#include "pellum/port/port.h"

namespace focus {

/// Lines, slowly enough for the log to keep up.
class Report {
  public:
    explicit Report(PellumPrinter print) : print_(print) {}

    // The text brings its own newline. Passing it through %s keeps any percent sign in it literal.
    void Title(const char* text) const { print_("%s", text), pellum::port::sleep(1); }
    template <typename... Numbers>
    void operator()(const char* label, Numbers... numbers) const {
        print_("  %s:", label);
        (print_(" %f", static_cast<double>(numbers)), ...);
        print_("\n");
        pellum::port::sleep(1);
    }
    // An array picks this overload. The pack above would take it as a pointer, which can't become
    // a double.
    template <typename T, std::size_t count>
    void operator()(const char* label, const T (&numbers)[count]) const {
        print_("  %s:", label);
        for (const T number : numbers)
            print_(" %f", static_cast<double>(number));
        print_("\n");
        pellum::port::sleep(1);
    }

    /// Prints what the oldest modules have.
    void Sensors(const sApsCalData& it) const {
        Title("  Both sensors, West and East\n");
        for (const sApsSensorModel& sensor : {it.APS_West, it.APS_East}) {
            (*this)("APS_C", sensor.C);
            (*this)("APS_A", sensor.A);
            (*this)("alpha, chi, beta, d2", sensor.alpha, sensor.chi, sensor.beta, sensor.d2);
            (*this)("lambda, rho, ApsInitialTemp, kappa", sensor.lambda, sensor.rho,
                    sensor.ApsInitialTemp, sensor.spare38);
        }
    }

  private:
    PellumPrinter print_;
};

} // namespace focus
