#pragma once
// Runs the first CV pipe over a picture in memory: scales it, converts its colours, and measures
// the output. For the firmware's own detectors: a broken limit stops the firmware.

#include "camera/IspEngine/Fiske/CIspOperationFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"

enum eCvPipeBuffer : std::size_t {
    CVPIPE_BUFFER_LUMA,
    CVPIPE_BUFFER_CHROMA,
    CVPIPE_BUFFER_OUTPUT,
    CVPIPE_BUFFER_STATISTICS,
    CVPIPE_BUFFER_TOT
};

class CIspOperationCvPipeFiske final : public CIspOperationFiske {
  public:
    struct Config {
        void Info(int level) const;

        std::uint32_t pipeId;
        std::uint16_t inputWidth, inputHeight, inputFormat;
        alignas(8) std::uint16_t outWidth;
        std::uint16_t outHeight;
        std::uint16_t xInitY, xInitC, yInitY, yInitC; ///< eighths of a sample
        std::uint16_t xStepY, xStepC, yStepY, yStepC; ///< 14 fraction bits
        std::uint32_t unused[3];
        struct {
            std::uint32_t enable, unused;
            std::int32_t offsetIn[3], offsetOut[3], min[3], max[3];
            std::int16_t coefficients[9]; ///< 12 fraction bits
        } csc;
        /// Minimum, maximum and sum over a window of the output.
        struct alignas(8) {
            std::uint32_t enable, unused;
            std::uint16_t xStart, yStart, xSize, ySize;
            std::uint16_t validValMin[3], validValMax[3];
        } mms;
    };
    static_assert(sizeof(Config) == 160 && offsetof(Config, csc.coefficients) == 104);
    static_assert(offsetof(Config, outWidth) == 16 && offsetof(Config, mms.xStart) == 136);

    struct Statistics {
        std::uint32_t count[3];
        std::uint16_t min[3], max[3];
        std::uint64_t sum[3], sumsq[3];
    };

    struct RunTimeResource final : CIspOperationRuntimeResourceFiske {
        int Acquire() { return CIspOperationRuntimeResourceFiske::Acquire(ISRCvPipeDone); }
        std::uint64_t doneTime = 0; ///< time code of the last run's end
    };

    static std::size_t GetPIOMemroySize(std::size_t* pWrite = nullptr,
                                        std::size_t* pRead = nullptr) {
        return SizeOf(640, pWrite, pRead);
    }
    CIspOperationCvPipeFiske(const char* name, CObject* parent, const Config* pConfig,
                             void* pSharedMemory, std::size_t size);

    static void resetConfig(Config& cfg) { cfg = {}; }
    void setConfig(const Config& cfg);
    /// The buffers' formats are the channels' own. A buffer without an address is absent.
    void configDMA(CISPLogicalDMAManagerFiske* pDmaManager, Buffers bufList) const;
    /// Waits for its end.
    void Operate(RunTimeResource& resource, const sCIspBuffer (&buffers)[CVPIPE_BUFFER_TOT]);
    void ReadAllResultFromHW(unsigned int bankId, void* pContext) override;

    static int ISRCvPipeDone(void* resource, unsigned int status, eQispInterruptSource,
                             unsigned int, unsigned int semaphore);

  private:
    Config config_ = {};
};
