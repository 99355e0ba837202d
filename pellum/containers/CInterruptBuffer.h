#pragma once
// What interrupt handlers have seen, for the task that deals with it. When it is full, later events
// are lost, and the buffer says so.

#include "pellum/objects/CObject.h"

struct sInterruptBufferNode {
    std::uint32_t source;
    std::uint32_t status;
    std::uint64_t data;
    std::uint32_t extra;
};

class CInterruptBuffer final : public CObject {
  public:
    CInterruptBuffer(const char* name, CObject* parent, std::size_t depth);
    ~CInterruptBuffer() override;

    /// False: lost. For interrupt handlers and tasks.
    bool Put(const sInterruptBufferNode& node);
    /// The oldest; false when there is none.
    bool Get(sInterruptBufferNode* node);
    bool Overflow() const { return errorCode_ != 0; }

    using CObject::Info;
    int Info() const override;

  private:
    std::size_t After(std::size_t place) const { return place + 1 < nodes_ ? place + 1 : 0; }

    std::size_t nodes_; ///< one more than it holds: full and empty differ
    sInterruptBufferNode* pNodeBuf_;
    std::size_t write_ = 0;
    std::size_t read_ = 0;
    std::uint32_t readCount_ = 0;
    std::uint32_t writeCount_ = 0;
    std::uint32_t errorCode_ = 0;
};
