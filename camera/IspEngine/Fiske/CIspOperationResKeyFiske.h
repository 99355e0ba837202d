#pragma once
// Finds the key points of a picture of luma in memory. eResKeyBuffer has its slots.

#include "camera/IspEngine/Fiske/CIspOperationFiske.h"

class CIspOperationResKeyFiske final : public CIspOperationFiske {
  public:
    using Config = sCIspGeneralProcessGCPrimConf_VelmoResKey;
    static constexpr std::size_t slots = GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT;

    static constexpr std::size_t sharedMemorySize() { return 960; }
    static std::size_t GetPIOMemroySize(std::size_t* pWrite = nullptr,
                                        std::size_t* pRead = nullptr) {
        return SizeOf(sharedMemorySize(), pWrite, pRead);
    }

    /// Without a configuration it can't run yet.
    CIspOperationResKeyFiske(const char* name, CObject* parent, const Config* pConfig,
                             void* pSharedMemoryBuffer, std::size_t size);

    // What fails these stops the firmware in the operations below.
    static isp::Refusal Check(const Config& cfg);
    /// `room`: the bytes from the buffer's address on that may be touched.
    static isp::Refusal Check(std::size_t slot, const _sBufferInfo& buffer, std::uint64_t room);

    void setConfig(const Config& cfg);
    void CommonInit(const Config& cfg) { setConfig(cfg); }
    void configDMA(CISPLogicalDMAManagerFiske* pDmaManager, Buffers buffers) const;
    void PrepareDMANew(CISPLogicalDMAManagerFiske* pDmaManager, Buffers buffers) override {
        configDMA(pDmaManager, buffers);
    }
    /// Waits for its end. Each buffer names its slot.
    void Operate(CIspOperationRuntimeResourceFiske& resource, const sCIspBuffer* pBufs,
                 std::size_t numBufs);
    /// The context is an sCIspBuffer, which gets an sCIspResKeyResult.
    void ReadAllResultFromHW(unsigned int bankId, void* pContext) override;
    /// What its last run has counted, until another job has used that bank.
    std::uint32_t KeyCountGet() const;

    static int ISRKeyProcDone(void*, unsigned int status, eQispInterruptSource, unsigned int,
                              unsigned int semaphore);
    static void InfoKeyConfig(const Config& cfg, int level);
};
