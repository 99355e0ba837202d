#pragma once
// Where the numbers of kernel objects come from: queues, mailboxes, mutexes and events are made in
// tables at the start, and whoever needs one takes a number here. The oldest free one goes out
// first.

#include "pellum/objects/CObject.h"
#include "pellum/tasks/queue.h"

class CRTOSObjectPool : public CObject {
  public:
    ~CRTOSObjectPool() override;

    long ObjectAcquire();          ///< 0: none left
    int ObjectReturn(long number); ///< -1: more come back than there are
    std::size_t Available() const; ///< free ones
    std::size_t Managed() const { return tot_; }

    using CObject::Info;
    int Info() const override;

  protected:
    CRTOSObjectPool(const char* name, CObject* parent) : CObject(name, parent) {}
    void Start(long first, std::size_t count);
    void Stop();

    PELLUMQUEUE queue_ = 0; ///< of the free numbers
    std::size_t tot_ = 0;

  private:
    long* array_ = nullptr;
    std::uint32_t watermark_ = 0; ///< most in use at once
};
