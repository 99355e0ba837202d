#pragma once
// A piece of work for a CJobTask, and who wants to know when it is over.

#include "pellum/objects/CObject.h"

class CJob : public CObject {
  public:
    using Callback = void (*)(void* data, CJob* job, std::size_t length, int status);

    CJob(const char* name, CObject* parent, Callback callback, void* data, std::size_t length)
        : CObject(name, parent), callback_(callback), data_(data), length_(length) {}

    virtual void Run() = 0;
    /// The job task's last use of the job: the callback may delete it. -1: it hasn't run.
    virtual void Complete(int status) {
        if (callback_ != nullptr) callback_(data_, this, length_, status);
    }

  protected:
    const Callback callback_;
    void* const data_;
    const std::size_t length_;
};
