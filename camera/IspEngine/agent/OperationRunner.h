#pragma once
// Runs lists of actions on the ISP engine, and keeps the operations that they use: the global ones
// from one request to the next. It has an engine client of its own.
//
// Not thread-safe: it belongs to one task.

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationResKeyFiske.h"
#include "camera/IspEngine/agent/lists.h"

class OperationRunner {
  public:
    /// Where an action's entry lies.
    struct Place {
        /// At the entry's offset in `memory`.
        static Place In(std::span<std::byte> memory, const sCIspActionBuffer& entry);

        CIspOperationFiske::_sBufferInfo picture;
        std::uint64_t room = 0; ///< bytes from there to the buffer's end
    };
    class Request {
      public:
        /// For the entries that are in use. Asked twice, it must answer the same.
        virtual isp::Refusal Bind(std::size_t action, std::size_t slot,
                                  const sCIspActionBuffer& entry, Place& place) const = 0;

        std::span<const isp::ListedOperation> operations;
        std::span<const isp::ListedAction> actions;
        /// Each action is prepared while the one before it runs.
        bool dualBank = false;

      protected:
        ~Request() = default;
    };

    /// `memoryTag` names the operations' shared memory, which the first request takes.
    OperationRunner(CObject& owner, const char* clientName, unsigned int nbrOfReq,
                    std::uint32_t memoryTag);
    ~OperationRunner();

    /// Checks all of a request and finds the memory for it. No operation changes.
    isp::Refusal Prepare(const Request& request);
    /// For the request that has just been prepared. Comes back when its last action has ended.
    void Run(const Request& request);

    static constexpr std::size_t opBlock = CIspOperationResKeyFiske::sharedMemorySize();

  private:
    using Operation = CIspOperationResKeyFiske;
    /// What one running action needs for itself.
    struct Bank {
        CISPLogicalDMAManagerFiske* pDmaManager = nullptr;
        unsigned int dmaId = 0;
        PooledSignal semaProcDone{"semaProcDone[i] != (SEMA)0", "signalAvail == true"};
        sCIspBuffer result;
    };

    static int ISRVisProcDone(void*, unsigned int status, eQispInterruptSource, unsigned int,
                              unsigned int semaphore);
    int DbgLevelGet() const { return owner_.DbgLevelGet(); }

    static std::size_t PlaceInTable(const isp::ListedAction& action) {
        return action.Operation() + (action.IsLocal() ? maxGlobalOpNbr : 0);
    }
    isp::Refusal Check(const Request& request) const;
    isp::Refusal Provide(std::size_t place);
    void CheckAndUpdateAnGlobalOp(const isp::ListedOperation& item);
    void UpdateAnLocalOp(const isp::ListedOperation& item, std::size_t index);
    void Start(const Request& request, std::size_t index, Bank& bank);

    CObject& owner_;
    const std::uint32_t memoryTag_;
    const std::unique_ptr<CIspEngineClientFiske> pIspClient;
    int isrHandle_;
    std::array<Bank, 2> banks_;

    /// The global ones by their identifiers, then the local ones by their places in the list. Each
    /// has the block of the same number.
    std::array<std::unique_ptr<Operation>, maxGlobalOpNbr + maxOpNbrPerRequest> operations_;
    std::byte* pMemoryNewM2MGlobal = nullptr;
    std::bitset<maxGlobalOpNbr> globalDefined_;
    std::bitset<maxOpNbrPerRequest> localEverUsed_, localUpdated_;
};
