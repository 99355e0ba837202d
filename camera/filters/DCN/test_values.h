#pragma once
// Results that engineers write into a file on the host, "fdad_test_values.txt", to see what others
// make of them:
//
//     // FD
//     100 200 50 60 0.75
//     // LANDMARK
//     ... seven lines of x, y and score
//
// A file that is longer than 1024 bytes, or has longer lines or sections than there can be, is
// none.

#include "camera/records/faces/detector_results.h"

#include <string_view>

// Whether there was something to take. After an error, what came before it has been taken.
bool getDummyFDResult(sCIspFwDetectorFace& face);
bool getDummyADResult(sCIspFwDetectorADResults& results);

namespace test_values {
// The same from the file's text.
bool read_face(std::string_view text, sCIspFwDetectorFace& face);
bool read_attention(std::string_view text, sCIspFwDetectorADResults& results);
} // namespace test_values
