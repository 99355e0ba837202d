#pragma once
// A flow makes a job for the ISP engine of each frame, and sends on what the job has made.

#include "pellum/filters/CMultiFilter.h"

enum eFlowBaseInput : std::uint32_t {
    FLOWBASE_INPUT_FRAME,
    FLOWBASE_INPUT_JOB_DONE,
    FLOWBASE_INPUT_SYNC_BUF,
};
enum eFlowBaseOutput : std::uint32_t {
    FLOWBASE_OUTPUT_FRAME,
    FLOWBASE_OUTPUT_ALG_DATA,
    FLOWBASE_OUTPUT_SYNC_BUF,
    FLOWBASE_OUTPUT_RSCL_PRESCALE,
};
enum eFlowBaseBufferPool : std::uint32_t {
    FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF = 6,
};

class CFlowBase : public CMultiFilter {
  public:
    using CMultiFilter::CMultiFilter;
};
