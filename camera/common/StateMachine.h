#pragma once
// A typed handle for a state machine of the framework.

#include "pellum/check.h"
#include "pellum/objects/CFSM.h"

namespace camera {

/// One that hasn't been created rests in its first state and ignores events.
template <typename StateType, typename EventType>
class StateMachine {
  public:
    StateMachine() = default;
    StateMachine(const StateMachine&) = delete;
    ~StateMachine() { Delete(); }

    /// It is named after its owner, whom its actions get. `check` is what a failure stops with.
    template <typename Owner>
    void Create(const sCFSMElem* table, Owner* owner, const char* suffix, const char* check) {
        char name[CObject::nameSize];
        Create(table, owner->NameAppend(name, suffix), owner, queueSize, historySize, check);
    }
    void Create(const sCFSMElem* table, const char* name, void* context, std::size_t events,
                std::size_t logged, const char* check) {
        handle_ = CFSM::Instance()->Create(table, name, context, 0, events, logged, debugLevel);
        PELLUM_CHECK_TEXT(ASSERT, check, handle_ != nullptr);
    }
    void Delete() {
        if (handle_ != nullptr) CFSM::Instance()->Delete(handle_);
        handle_ = nullptr;
    }

    void Post(EventType event, CFSM::Callback callback = nullptr) {
        if (handle_ != nullptr) CFSM::PostCallback(handle_, static_cast<int>(event), callback);
    }
    void PostIfActive(EventType event) {
        if (Active()) Post(event);
    }
    void Reset() {
        if (handle_ != nullptr) CFSM::Reset(handle_);
    }

    bool Exists() const { return handle_ != nullptr; }
    bool Active() const { return Get() != StateType{}; }
    /// During a transition, the state that is being left.
    StateType Get() const { return static_cast<StateType>(handle_ ? CFSM::Get(handle_) : 0); }
    template <typename... States>
    bool In(States... states) const {
        return ((Get() == states) || ...);
    }
    const char* Label() const { return handle_ != nullptr ? CFSM::GetLabel(handle_) : ""; }
    void Log(PellumPrinter print) const {
        if (handle_ != nullptr) CFSM::Log(handle_, print);
    }
    void DebugLevelSet(int level) { CFSM::DebugLevelSet(handle_, level); }

  private:
    static constexpr std::size_t queueSize = 8, historySize = 64;
    static constexpr int debugLevel = 10;

    void* handle_ = nullptr;
};

} // namespace camera
