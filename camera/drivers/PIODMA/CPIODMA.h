#pragma once
// The ISP's register DMA: writes registers from packet lists in memory, reads them back, and copies
// memory. The chip has two engines, each with a short queue of commands.

#include "camera/common/PooledMutex.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/devices/CDeviceDriver.h"
#include "camera/drivers/PIODMA/packets.h"
#include "camera/drivers/RegisterBlock.h"

#include <atomic>

inline constexpr std::uintptr_t ISP_PIODMA_BASE_ADDR = 0x22BA84000;
inline constexpr std::uintptr_t ISP_PIODMA_BASE_ADDR_2 = 0x22BA86000;
inline constexpr std::uint32_t PIODMA_CMD_SIZE_MAX_VALUE = 0x3FFFFF; ///< words in a list

class CPIODMA final : public CDeviceDriver {
  public:
    using Callback = void (*)(void* context); ///< in interrupt context
    enum pioDmaBase_e : std::uint32_t { PIODMA_BASE_QISP = 0 };
    enum _eSrcTableElementSize : std::uint32_t {};

    /// `base` is one of the two above.
    CPIODMA(const char* name, CObject* parent, void* base);
    ~CPIODMA() override;

    static inline CPIODMA* pInstance = nullptr;
    static inline CPIODMA* pInstance2 = nullptr;

    using CObject::Info;
    int Info() const override { return 0; }
    int Reset() override { return 1; }
    int Standby(bool) override { return 1; }
    /// With `again` after the ISP has been without power: what was under way is forgotten.
    void Init(bool again);

    // Commands run in their order. Addresses are the firmware's pointers and sizes count words; the
    // callback may be null. Each answers 0 once it is queued, or, when the queue is nearly full,
    // once the command before it is done.
    int UpdatePIO(unsigned long list, unsigned int packetSize, void* context, Callback callback,
                  bool cleanList);
    /// The list has headers only. The destination gets each, followed by its registers' values.
    int ReadbackPIO(unsigned long list, unsigned int srcPacketSize, unsigned long destination,
                    unsigned int dstPacketSize, void* context, Callback callback, bool cleanList,
                    bool invalidateDestination);
    /// Fewer than 2^20 words. With `wait` it comes back when the copy is done.
    int Memcpy(unsigned long source, unsigned long destination, unsigned int size, void* context,
               Callback callback, bool cleanSource, bool invalidateDestination, bool wait);

    // --- packets; a register offset from 0x100000 on means bank 1 ---
    static void GeneratebackPIO(pioDmaBase_e baseType, unsigned int count, unsigned int offset,
                                bool first, bool second, PIODMA_PacketHeader_u& header);
    static void GeneratebackGenericPIO(PIODMA_Generic_PacketHeader_u* header, bool first,
                                       bool second, bool sourceIsRegister,
                                       bool destinationIsRegister, unsigned long source,
                                       unsigned long destination, unsigned int bytes);
    static void PacketPIOUpdateBank(unsigned int bankId, PIODMA_PacketHeader_u& header);
    /// The packets that write a run of registers from a physical address on. Answers their words.
    static unsigned int GenPIOOneWrite(unsigned int* pDst, unsigned int dstSizeInDW,
                                       const unsigned int* values, unsigned int count,
                                       unsigned long long address);
    /// This generation's engine builds its tables' packets itself.
    static unsigned int GenPIOOneCompOfTableWrite(unsigned int*, unsigned int, void*,
                                                  _eSrcTableElementSize, unsigned int, unsigned int,
                                                  unsigned int, unsigned int&) {
        return 0;
    }
    /// In bytes. Defined beside the descriptors of the ISP engine's tables.
    static unsigned int GenPIOTableWriteMaximumSize(unsigned int tableId);

  private:
    struct Command {
        std::uint32_t word; ///< operation and length
        unsigned long source;
        unsigned long destination = 0; ///< none for an update
        void* context;
        Callback callback;
        bool wait = false;
    };
    struct Completion {
        Callback callback;
        void* context;
        bool notify;
    };

    static int ISR(void* driver);
    RegisterBlock Registers() const { return RegisterBlock(baseAddr_); }
    CPIODMA*& Slot() const { return index_ == 0 ? pInstance : pInstance2; }
    std::uint32_t CompletionCounter() const;
    int Submit(const Command& command);
    void AwaitCompletions(std::uint32_t count);

    const unsigned int index_;
    std::uint32_t pioIntId = 0;
    PooledMutex mutex_{"PELLUMMUTEX(0) != mutex"};
    PooledSignal piodmanotify_{"piodmanotify != (SEMA)0", "signalAvail == true"};

    // A ring of the commands that asked for an interrupt; both counts run freely.
    std::array<Completion, 128> completions_ = {};
    std::uint32_t submitted_ = 0;
    std::atomic<std::uint32_t> completed_ = 0;
    std::uint32_t lastCounter_ = 0;
    bool waitPending_ = false; ///< the next submitter waits for the ring's newest command
};
