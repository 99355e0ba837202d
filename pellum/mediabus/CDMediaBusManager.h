#pragma once
// This processor's end of the media bus: up to four endpoints, over which two firmwares lend each
// other memory and send messages with buffers in it to numbered access points (SAPs).
//
// Any task may call the operations, but for an access point's callback. Each waits until the
// manager's task has done it, and answers 0, or -1 when nothing has changed. Messages are received
// only after Start().

#include "pellum/filters/CFilter.h"
#include "pellum/mediabus/Endpoint.h"

#include <array>

class CDMediaBusManager final : public CFilter {
  public:
    static constexpr unsigned maxEndpoint = 4;
    static constexpr std::uint32_t pingProperty = 1; ///< any value but 0 pings every endpoint

    /// `cmdDepth` commands of an endpoint may wait for their acknowledgement. The side with
    /// `initRings` is bound first. `timeCode` is for the log.
    CDMediaBusManager(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                      bool initRings, bool handleMarking,
                      CIOPRingBuffer::TimeStamp timeCode = nullptr);
    ~CDMediaBusManager() override;

    /// The caller has wired both rings.
    int IpcEndpointSet(unsigned endPointId, std::uintptr_t readRingBufferAddr,
                       unsigned readRingBufferLen, std::uintptr_t writeRingBufferAddr,
                       unsigned writeRingBufferLen, std::uintptr_t mappedWriteNotifierRegisterAddr,
                       unsigned writeNotifierValue, unsigned readIrq,
                       std::uintptr_t readAckRegisterAddr, unsigned readAckValue);
    /// Frees what was lent. The endpoint is idle once every borrowed buffer has been sent back.
    int IpcEndpointUnset(unsigned endPointId);
    /// While a client takes down what it has built on an endpoint, no new block is lent.
    void UnbindingSet(bool unbinding) { unbinding_ = unbinding; }
    int GetEndPointState(unsigned endPointId, eCDMediaBusManagerEndPointCBState& state);
    int WaitUntilEndPointState(unsigned endPointId, eCDMediaBusManagerEndPointCBState state);

    /// A block that the peer can reach, too.
    int IpcSharedMemoryMalloc(unsigned endPointId, std::size_t size, unsigned& sharedMemIndex,
                              unsigned& handle, void*& ptr);
    int IpcSharedMemoryFree(unsigned endPointId, void* sharedMemPtr, unsigned sharedMemIndex);

    /// A buffer's index is that of its block, or what came with it. After -1, as on a full ring,
    /// the caller still holds the buffers. Those that their lender no longer waits for are just let
    /// go: nothing is sent, and the answer is 0.
    int SendBufMsg(unsigned endPointId, unsigned sapId, const void* pSubPacket,
                   unsigned subPacketSize, unsigned bufNbr, const MediaBusAddress* pBufAddr,
                   const MediaBusSize* pBufSize, const unsigned* pBufIndex);
    int RegSAP(unsigned endPointId, unsigned sapId, MediaBusSapCallback callback, void* context);
    int UnRegSAP(unsigned endPointId, unsigned sapId);

    int PropertyWrite(std::uint32_t id, std::uint32_t value);
    int PropertyRead(std::uint32_t id);

    using CObject::Info;
    int Info() const override;

    static CDMediaBusManager* Instance() { return instance; }
    static CDMediaBusManager* instance;

  private:
    using Endpoint = pellum::mediabus::Endpoint;
    enum class Opcode : std::int32_t;
    struct Property {
        std::uint32_t id, value;
    };
    struct Request;

    int Ask(Opcode opcode, Request& request);
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int Execute(Opcode opcode, Request& request);
    void Announce(Opcode opcode, const Request& request) const;
    int CmdPropertyAccess(bool write, const Property& property);
    int SignalProcessor(SEMA semaphore) override;
    void Started() override;

    pellum::mediabus::Bus bus_;
    PELLUMMUTEX mutex_; ///< one caller at a time
    bool unbinding_ = false;
    std::array<Endpoint*, maxEndpoint> endPointCb_ = {};
};
