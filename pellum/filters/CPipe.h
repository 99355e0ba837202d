#pragma once
// A bounded way for messages, from any number of producers to one consuming object. A message is
// copied. The buffers that it refers to stay alive while it travels: posting takes a reference on
// each, which belongs to whoever takes the message out.
//
// A message posted without a consumer is dropped, as if it had been consumed at once.

#include "pellum/filters/message.h"
#include "pellum/objects/CObject.h"
#include "pellum/tasks/queue.h"

class CPipe final : public CObject {
  public:
    CPipe(const char* name, CObject* parent, int messages);
    ~CPipe() override; ///< empty and without a consumer

    /// Null: no consumer. A task that calls Pend() by itself attaches any object.
    void AttachFilter(CObject* consumer);
    /// Signalled while there are messages, so that one can be taken at each signal; 0 detaches.
    void AttachSemaphore(SEMA semaphore);

    // Both answer -1 when the time is up.
    int Post(const pellumMsg* pMsg, int timeout);
    int Pend(pellumMsg* pMsg, int timeout);

    struct Dropped {
        std::size_t messages = 0, buffers = 0;
    };
    /// Takes out what is there and releases the buffers.
    Dropped Drop();

    using CObject::Info;
    int Info() const override;

  private:
    struct Traffic {
        std::size_t posted = 0;
        std::size_t exchanged = 0; ///< taken out
        std::size_t watermark = 0;
    };
    bool Send(const pellumMsg& message, int timeout);
    void BuffersEnter(std::size_t count);
    void BuffersLeave(std::size_t count);
    pellum::Queue& Queue() const { return pellum::queue(queue_); }

    std::byte* array_ = nullptr;
    PELLUMMUTEX mutex_ = 0; ///< guards who consumes
    PELLUMQUEUE queue_ = 0;
    CObject* filter_ = nullptr;
    SEMA semaphore_ = 0;
    Traffic messages_, buffers_;
    std::size_t buffersInUse_ = 0;
};
