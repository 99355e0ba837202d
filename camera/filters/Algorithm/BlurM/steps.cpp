// The steps of the measurement, in 16-bit arithmetic that wraps around. The loops are short and
// plain, so that the compiler makes vectors of them.

#include "camera/filters/Algorithm/BlurM/BlurM.h"
#include "camera/filters/Algorithm/BlurM/print.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace BlurM {

namespace {

// Splits a grey plane into averages and details, joins the details into one edge strength per
// place, cuts the noise off, keeps the largest value of each square and at last weighs two planes
// of such maxima against each other. The steps share no state: each reads planes that the caller
// owns and writes into others that the caller has made large enough. Planes are packed row after
// row, except where an outStride is given. Bit 0 of log makes a step print its values and leaves
// the results as they are.
bool is_verbose(unsigned char log) { return (log & 1) != 0; }

short wrapped(int value) { return static_cast<short>(value); }

void print_split(const char* direction, int rows) {
    CLogger::Print("BlurM: Splitting\n");
    for (const int done : {0, rows})
        CLogger::Print("BlurM: %s_cnt_split = %d\n", direction, done);
    CLogger::Print("BlurM: Lifting\n");
}

// Size is int, or a constant's type for the usual side of 2, which lets the compiler unroll the
// inner loops. win must not be 0. Columns and rows that fill no whole square are left out: a width
// of 5 with squares of 2 gives 2 results a row.
template <typename Size>
void largest_of_squares(const short* x, int w, int h, Size win, short* out, int outStride) {
    const int columns = w / win, rows = h / win;
    for (int j = 0; j < rows; ++j, out += outStride) {
        const short* const top = x + std::ptrdiff_t{j} * win * w;
        for (int i = 0; i < columns; ++i) {
            // Starting from a value of the square, not from 0, keeps the result right when all of
            // them are negative.
            short largest = top[i * win];
            for (int row = 0; row < win; ++row)
                for (int column = 0; column < win; ++column)
                    largest = std::max(largest, top[row * w + i * win + column]);
            out[i] = largest;
        }
    }
}

} // namespace

// The first pass turns rows into L and H, which need room for w/2 * h values each; the second
// turns pairs of those rows into four planes of w/2 by h/2. It adds the L rows without halving, so
// a is about twice the mean of its four pixels. An odd last row is left out.
void hlwt2(const short* img, int w, int h, short* a, short* hd, short* vd, short* dd, short* L,
           short* H, unsigned char log) {
    if (is_verbose(log)) {
        print_size("hlwt2", w, h);
        print_array("img_data", img, w, h);
    }
    const int columns = w / 2, rows = h / 2;
    // One run over all rows, so w has to be even for the pairs to stay inside their row.
    for (int i = 0; i < columns * h; ++i) {
        const short even = img[2 * i], odd = img[2 * i + 1];
        // The pair 10 and 13 gives H = 3 >> 1 = 1 and L = 11, the mean rounded down. The
        // difference wraps before it is halved, so the order of the two matters for large values.
        H[i] = wrapped(wrapped(odd - even) >> 1);
        L[i] = wrapped(even + H[i]);
    }
    if (is_verbose(log)) {
        print_split("h", h);
        print_array("L", L, columns, h);
        print_array("H", H, columns, h);
    }
    for (int j = 0; j < rows; ++j) {
        const std::ptrdiff_t at = std::ptrdiff_t{j} * columns;
        const short *const upperL = L + 2 * at, *const lowerL = upperL + columns;
        for (int i = 0; i < columns; ++i) {
            hd[at + i] = wrapped(lowerL[i] - upperL[i]);
            a[at + i] = wrapped(upperL[i] + lowerL[i]);
        }
        const short *const upperH = H + 2 * at, *const lowerH = upperH + columns;
        for (int i = 0; i < columns; ++i) {
            dd[at + i] = wrapped(wrapped(lowerH[i] - upperH[i]) >> 1);
            vd[at + i] = wrapped(upperH[i] + dd[at + i]);
        }
    }
    if (is_verbose(log)) {
        print_split("v", rows);
        print_array("a", a, columns, rows);
        print_array("h", hd, columns, rows);
        print_split("v", rows);
        print_array("v", vd, columns, rows);
        print_array("d", dd, columns, rows);
    }
}

void calcEmap(const short* p, const short* q, const short* r, int w, int h, short* emap,
              unsigned char log) {
    for (int i = 0; i < w * h; ++i) {
        const auto square = [](int value) { return static_cast<std::uint32_t>(value * value); };
        // Each square can reach 2^30 and the sum 3 * 2^30, which fits the unsigned type but not an
        // int.
        const std::uint32_t sum = square(p[i]) + square(q[i]) + square(r[i]);
        // In single precision a sum just below a square may pass for it.
        const auto root = static_cast<std::uint32_t>(std::sqrt(static_cast<float>(sum)));
        // For 16785408, which is 4097 * 4097 - 1, the float root rounds up to 4097. Its square
        // exceeds the sum, so 1 comes off and leaves 4096.
        emap[i] = static_cast<short>(root - (root * root > sum));
    }
    if (is_verbose(log)) {
        print_size("calcEmap", w, h);
        print_array("emap", emap, w, h);
    }
}

// The quotient is cut towards zero, so -7 / 2 gives -3; a count of 0 gives 0. The int sum has room
// for 65536 values of any size, as in a plane of 256 by 256.
short calcMean(const short* x, int count, unsigned char log) {
    int sum = 0;
    for (int i = 0; i < count; ++i)
        sum += x[i];
    const short mean = count != 0 ? wrapped(sum / count) : 0;
    if (is_verbose(log)) {
        CLogger::Print("BlurM: length = %d\n", count);
        print_array("x", x, count, 1);
        CLogger::Print("BlurM: mean(x) = %d\n", mean);
    }
    return mean;
}

// The spread is the mean distance from *mean, scaled by 5/4 in integers: 10 gives 50 >> 2 = 12.
// scratch needs room for w * h distances and keeps them afterwards.
void calcNoiseMAD_Mean(const short* x, int w, int h, const short* mean, short* madMean,
                       short* madSigma, short* scratch, unsigned char log) {
    const int count = w * h, middle = *mean;
    for (int i = 0; i < count; ++i)
        scratch[i] = wrapped(std::abs(x[i] - middle));
    *madMean = calcMean(scratch, count, 0);
    *madSigma = wrapped(5 * *madMean >> 2);
    if (is_verbose(log)) {
        CLogger::Print("BlurM: length = %d\n", count);
        CLogger::Print("BlurM: x_mean = %d\n", middle);
        print_array("abs(x-mean(x))", scratch, w, h);
        CLogger::Print("BlurM: mean(x) = %d\n", *madMean);
        CLogger::Print("BlurM: x_tmp_mean = %d\n", *madMean);
        CLogger::Print("BlurM: x_mad_mean = %d\n", *madMean);
        CLogger::Print("BlurM: x_mad_sigma = %d\n", *madSigma);
    }
}

void calcNoiseFilter(const short* x, int w, int h, const short* mean, const short* noiseFactor,
                     short* threshold, const short* sigma, short* out, unsigned char log) {
    // A mean of 8, a sigma of 12 and a factor of 1 give 8 + 6 = 14, so 20 becomes 6, and 14 or
    // less becomes 0.
    const short limit = *threshold = wrapped(*mean + (*sigma >> *noiseFactor));
    for (int i = 0; i < w * h; ++i)
        out[i] = x[i] > limit ? wrapped(x[i] - limit) : 0;
    if (is_verbose(log)) {
        CLogger::Print("BlurM: x_median = %d\n", *mean);
        CLogger::Print("BlurM: noise_factor = %d\n", *noiseFactor);
        CLogger::Print("BlurM: x_sigma = %d\n", *sigma);
        CLogger::Print("BlurM: sft_thr = %d\n", limit);
        print_array("x_th", out, w, h);
    }
}

void calcEmax(const short* x, int w, int h, const int* win, short* out, int outStride, short*,
              unsigned char log) {
    constexpr std::integral_constant<int, 2> usual;
    if (*win == usual)
        largest_of_squares(x, w, h, usual, out, outStride);
    else
        largest_of_squares(x, w, h, *win, out, outStride);
    if (is_verbose(log)) print_array("xmax", out, w / *win, h / *win);
}

// Compares the planes place by place, so both must be w by h. Without edges blurConf is 0, and
// without soft ones blurExtent is 1, which avoids a division by zero. The threshold loses its
// fraction: 2.9 acts as 2.
void detectBlur(const short* e1, const short* e2, int w, int h, const float* threshold,
                float* blurConf, float* blurExtent, unsigned char log) {
    const int limit = static_cast<int>(*threshold);
    int edges = 0, sharp = 0, soft = 0, blurred = 0;
    for (int i = 0; i < w * h; ++i) {
        // With a limit of 2, maxima of 64 and 48 become 4 and 3, a sharp edge; 16 and 80 become 1
        // and 5, a soft edge that is also blurred, as 1 is below the limit. Together they give
        // blurConf 1/2 and blurExtent 1/1. Equal values above the limit count as an edge alone.
        const int fine = e1[i] >> 4, coarse = e2[i] >> 4;
        const bool edge = std::max(fine, coarse) > limit;
        edges += edge;
        sharp += edge & (fine > coarse);
        soft += edge & (coarse > fine);
        blurred += edge & (coarse > fine) & (fine < limit);
    }
    *blurConf = edges != 0 ? float(sharp) / float(edges) : 0;
    *blurExtent = soft != 0 ? float(blurred) / float(soft) : 1;
    if (is_verbose(log)) {
        CLogger::Print("BlurM: Nedge      = %d\n", edges);
        CLogger::Print("BlurM: Nda        = %d\n", sharp);
        CLogger::Print("BlurM: Nrg        = %d\n", 2 * soft);
        CLogger::Print("BlurM: Nbrg       = %d\n", 2 * blurred);
        CLogger::Print("BlurM: blurConf   = %f\n", *blurConf);
        CLogger::Print("BlurM: blurExtent = %f\n", *blurExtent);
    }
}

} // namespace BlurM
