// What the measurement says of its arrays.

#include "camera/filters/Algorithm/BlurM/print.h"

#include "camera/filters/Algorithm/BlurM/BlurM.h"

#include <algorithm>

namespace BlurM {

namespace {

/// The first four and the last four values of the first four and the last four rows.
template <typename Value, typename Row>
void print_corners(const Value* p, int x, int y, int w, int h, int stride, Row print_row,
                   const char* gap) {
    constexpr int shown = 4;
    for (int row = 0; row < h; ++row) {
        if (row == shown && h > 2 * shown) {
            CLogger::Print("%s", gap);
            row = h - shown;
        }
        const Value* const left = p + std::ptrdiff_t{stride} * (y + row) + x;
        const Value* const right = left + std::max(w - shown, 0);
        const auto at = [&](const Value* from, int i) { return i < w ? from[i] : 0; };
        print_row(at(left, 0), at(left, 1), at(left, 2), at(left, 3), at(right, 0), at(right, 1),
                  at(right, 2), at(right, 3));
    }
}

} // namespace

void print2dRoiDBL(const short* p, int x, int y, int w, int h, int stride) {
    const auto row = [](auto... values) {
        CLogger::Print("BlurM: [%6d %6d %6d %6d ... %6d %6d %6d %6d]\n", values...);
    };
    print_corners(p, x, y, w, h, stride, row,
                  "BlurM: [...... ...... ...... ...... ... ...... ...... ...... ......]\n");
}

void printPyrRoiU8(const unsigned char* p, int x, int y, int w, int h, int stride) {
    const auto row = [](auto... values) {
        CLogger::Print("BlurM: [%3d %3d %3d %3d ... %3d %3d %3d %3d]\n", values...);
    };
    print_corners(p, x, y, w, h, stride, row, "BlurM: [... ... ... ... ... ... ... ... ...]\n");
}

void print_input(const unsigned char* plane, const Input& input) {
    const auto row = [](auto... values) {
        CLogger::Print("BlurM: %3d %3d %3d %3d ... %3d %3d %3d %3d\n", values...);
    };
    print_corners(plane, 0, 0, static_cast<int>(input.width), static_cast<int>(input.height),
                  static_cast<int>(input.stride), row,
                  "BlurM: ... ... ... ... ... ... ... ... ...\n");
}

void print_array(const char* name, const short* x, int w, int h) {
    CLogger::Print("BlurM: %s = [\n", name);
    print2dRoiDBL(x, 0, 0, w, h, w);
    CLogger::Print("BlurM: ];\n");
}

void print_size(const char* step, int w, int h) {
    CLogger::Print("BlurM: %s\n", step);
    CLogger::Print("BlurM: height=%d\n", h);
    CLogger::Print("BlurM: width=%d\n", w);
}

} // namespace BlurM
