#pragma once
// The table of interrupt handlers. The platform's subclass knows the interrupt controller: it
// finds out what is pending, calls HandleSource() for it, and masks and unmasks sources.
//
// Callbacks run in interrupt context. They acknowledge their hardware, count and signal; anything
// more is for a task.

#include "pellum/objects/CObject.h"

class CISRManager : public CObject {
  public:
    /// Both answer whether the interrupt was theirs.
    using Callback = int (*)(void* argument);
    using CallbackWithSource = int (*)(void* argument, unsigned source);

    CISRManager(const char* name, CObject* parent, std::size_t banks); ///< of 32 sources
    ~CISRManager() override;

    /// The newest callback of a source is called first. 0: the source has five already.
    std::uint32_t Register(unsigned source, Callback callback, void* argument);
    std::uint32_t Register(unsigned source, CallbackWithSource callback, void* argument);
    void Unregister(std::uint32_t handle); ///< ignores an unknown one
    bool HasCallbacks(unsigned source) const {
        return irqLine_[source / perBank].sources[source % perBank].active != nullptr;
    }

    virtual void Mask(unsigned source) = 0;
    virtual void Unmask(unsigned source) = 0;
    /// Serves everything that is pending. In interrupt context.
    virtual void ServiceRoutine() = 0;

    using CObject::Info;
    int Info() const override;
    void Stats(PellumPrinter printer, const char* title, bool delimit) const;

    static CISRManager* Instance() { return instance; }
    static CISRManager* instance;

  protected:
    void HandleSource(unsigned source);
    virtual void LogHandled(unsigned) {}

  private:
    static constexpr unsigned perBank = 32;
    static constexpr unsigned callbacksMax = 5;

    struct Record {
        std::uint32_t handle = 0;
        Record* next = nullptr;
        Callback callback = nullptr;
        CallbackWithSource callback_with_source = nullptr;
        void* argument = nullptr;
        std::size_t handled = 0;
    };
    struct Source {
        Record records[callbacksMax];
        Record* free = nullptr;
        Record* active = nullptr;
        std::size_t registered = 0;
        std::size_t count = 0;
    };
    struct Bank {
        Source sources[perBank];
        std::size_t count = 0;
    };

    std::uint32_t Add(unsigned source, const Record& wanted);

    std::size_t lines_;
    Bank* irqLine_;
};
