#pragma once
// Runs the second vision pipe over a picture in memory: evens out focus pixels, subsamples,
// resizes, and measures the output. For the firmware's own detectors: a broken limit stops the
// firmware.

#include "camera/IspEngine/Fiske/CIspOperationFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPPDPDrvFiske.h"

class CIspOperationVisPipeFiske final : public CIspOperationFiske {
  public:
    using Config = sCIspGeneralProcessGCPrimConf_VisPipesKey;

    /// Sizes have the width in their lower half.
    struct ResizeUserConfig {
        std::uint32_t inputSize;
        std::uint16_t outWidth, outHeight;
        float cropLeft, cropTop, cropWidth, cropHeight;
    };
    struct ResizeConfig {
        std::uint32_t inputSize;
        std::uint16_t outWidth, outHeight;
        std::uint32_t initX, initY;                     ///< eighths of a pixel
        std::uint32_t stepX, stepY, invStepX, invStepY; ///< 16 fraction bits
        bool downScaleX, downScaleY;
    };

    struct RunTimeResource final : CIspOperationRuntimeResourceFiske {
        int Acquire();
        void Release() override;
        /// Works out the registers of a configuration's `pdp` in the resource's image.
        std::unique_ptr<CISPPDPDrvFiske> hPDP;
    };

    static std::size_t GetPIOMemroySize(std::size_t* pWrite = nullptr,
                                        std::size_t* pRead = nullptr) {
        return SizeOf(5952, pWrite, pRead);
    }
    CIspOperationVisPipeFiske(const char* name, CObject* parent, const Config* pConfig,
                              void* pSharedMemory, std::size_t size);

    // The steps towards a configuration.
    static void configReset(Config& cfg);
    static void getResizeConfig(ResizeConfig& res, const ResizeUserConfig& user);
    static void configRes(Config& cfg, const ResizeConfig& res, unsigned int visPipeId);
    static void configMms(Config& cfg, const sCIspGeneralProcessParamVisPipeMMS& mms,
                          unsigned int visPipeId);

    void setConfig(const Config& cfg);
    void configDMA(CISPLogicalDMAManagerFiske* pDmaManager, Buffers buffers) const;
    /// Waits for its end. With statistics, a second output gets an sCIspVisPipeMMSResult.
    void Operate(RunTimeResource& resource, const sCIspBuffer* pInputs, const sCIspBuffer* pOutputs,
                 std::size_t numInputs, std::size_t numOutputs);
    void ReadAllResultFromHW(unsigned int bankId, void* pContext) override;

    static int ISRVisPipeDone(void*, unsigned int status, eQispInterruptSource, unsigned int,
                              unsigned int semaphore);

  private:
    void ReportStages() const;

    struct {
        unsigned int pipeId = 0; ///< 0 until there is a configuration
        bool usingMMS = false;
    } cb;
};
