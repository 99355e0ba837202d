#pragma once
// An object with a task of its own, which hands it messages, notes of interrupts and remote
// requests, one at a time. eispPellumInit() comes first.

#include "neural/ssi/src/rtxc/system.h"

#include <cstddef>

class CWorkTaskCore;

struct _sMessage {
    std::uint32_t id;
    std::byte body[140];
};
struct _sIntInfo {
    std::uint64_t data;
    std::uint32_t source;
};
struct _sRpcMsg {
    static constexpr std::uint16_t validMark = 0x3030;
    std::uint32_t status; ///< of a response
    std::uint32_t unused;
    std::uint16_t mark;
    std::byte body[78];
};
static_assert(sizeof(_sMessage) == 144 && sizeof(_sIntInfo) == 16 && sizeof(_sRpcMsg) == 88);

class CWorkTask {
  public:
    /// The larger `priority`, the more urgent: the framework's is 200 less this.
    CWorkTask(std::uint32_t tag, std::uint32_t depth, int priority);
    virtual ~CWorkTask();
    CWorkTask(const CWorkTask&) = delete;
    CWorkTask& operator=(const CWorkTask&) = delete;

    virtual CWorkTask* myInit() { return this; }
    // On the work task.
    virtual void msgHandler(const _sMessage&, std::uint32_t /*length*/) {}
    virtual void intHandler(const _sIntInfo&, std::uint32_t /*length*/) {}
    virtual bool rpcHandler(const _sRpcMsg& request, _sRpcMsg& response);

    bool sendMsg(const _sMessage& message); ///< from any task; waits for room
    bool threadMe() const { return false; }

  protected:
    CWorkTaskCore* pCore = nullptr;

  private:
    friend class CWorkTaskCore;

    const std::uint32_t tag_;
    const msgQId_t msgQ, intQ;
    const semaId_t semaphore_;
    bool stopping_ = false;
};
