#pragma once
// Measures how sharp a frame is, tile by tile: a two-level Haar transform finds edges, and an edge
// that is weaker at the finer level than at the coarser one is blurred.
//
// The functions know no framework and allocate nothing. They print what they do when bit 0 of
// `log` is set.

#include "camera/filters/Algorithm/BlurM/wire.h"

namespace BlurM {

/// Says where to measure, from what the caller has written into the record.
void Prepare(Record* pContext);
/// Measures there. `inputs` are the planes of the pyramid's levels.
void Process(Record* pContext, Scratch& scratch, const unsigned char** inputs);
inline void Process(Context* pContext, const unsigned char** inputs) {
    Process(pContext, pContext->scratch, inputs);
}

// --- steps, on arrays whose rows follow each other without a gap; unnamed arguments are unused ---

/// One level of the transform: sums and differences, in each direction. `L` and `H` hold half of
/// the image each.
void hlwt2(const short* img, int w, int h, short* a, short* hd, short* vd, short* dd, short* L,
           short* H, unsigned char log);
void calcEmap(const short* p, const short* q, const short* r, int w, int h, short* emap,
              unsigned char log);
short calcMean(const short* x, int count, unsigned char log);
void calcNoiseMAD_Mean(const short* x, int w, int h, const short* mean, short* madMean,
                       short* madSigma, short* scratch, unsigned char log);
/// What is left of each value above the threshold.
void calcNoiseFilter(const short* x, int w, int h, const short* mean, const short* noiseFactor,
                     short* threshold, const short* sigma, short* out, unsigned char log);
/// The largest value of each square of `win` by `win`.
void calcEmax(const short* x, int w, int h, const int* win, short* out, int outStride, short*,
              unsigned char log);
void detectBlur(const short* e1, const short* e2, int w, int h, const float* threshold,
                float* blurConf, float* blurExtent, unsigned char log);

/// Cuts a region into tiles whose sides are powers of two. The sub-windows come back even.
void createROI(double levelWidth, double levelHeight, double x0, double y0, double, double,
               double x1, double y1, double maxTilesX, double maxTilesY, double* subWinWidth,
               double* subWinHeight, int* tileNumX, int* tileNumY, double* tileWidth,
               double* tileHeight, double* tileStartX, double* tileStartY, unsigned char log);

// The corners of a rectangle.
void print2dRoiDBL(const short* p, int x, int y, int w, int h, int stride);
void printPyrRoiU8(const unsigned char* p, int x, int y, int w, int h, int stride);

} // namespace BlurM
