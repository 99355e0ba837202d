// lens-measures-probe WHAT: what a lens's measures make of the records on its input, as bytes.

#include "camera/drivers/LensCtrlDrv/quadratic_surface.h"
#include "camera/drivers/LensCtrlDrv/step_response.h"

#include <cstdio>
#include <string_view>

namespace {

// Records are raw structs in this build's own layout, so whoever writes them must match its sizes
// and padding. An incomplete record at the end is dropped without an answer.
template <typename Input, typename Output>
void answer_each(Output (*answer)(const Input&)) {
    Input input;
    while (std::fread(&input, sizeof(input), 1, stdin) == 1) {
        const Output output = answer(input);
        std::fwrite(&output, sizeof(output), 1, stdout);
    }
}

struct Step {
    lens::Resonance factory;
    float before, after, places[lens::StepResponse::size];
};
// A part that could not be found is sent as its default value, so each input still gets one answer
// of fixed size.
struct Findings {
    lens::Ringing ringing;
    lens::Resonance resonance;
    std::array<float, 4> gel;
};

// The ringing comes first because its frequency is where the search for the resonance starts.
Findings findings(const Step& it) {
    const lens::StepResponse response = {it.places, it.before, it.after};
    const lens::Ringing ringing = lens::ringing_of(response).value_or(lens::Ringing{});
    return {ringing, lens::resonance_near(ringing.hertz, 30, response).value_or(lens::Resonance{}),
            lens::gel_of(response, it.factory).value_or(std::array<float, 4>{})};
}

using Points = std::array<lens::SurfacePoint, 9>;
lens::Surface surface(const Points& points) {
    return lens::surface_through(points).value_or(lens::Surface{});
}

} // namespace

int main(int, char** arguments) {
    // Any other word selects surfaces, read as nine points a record.
    if (std::string_view(arguments[1]) == "steps")
        answer_each(findings);
    else
        answer_each(surface);
}
