#include "camera/common/TaskAccount.h"

#include <algorithm>

namespace {
void charge(TaskAccount::sTaskTime& bucket, std::uint32_t time) {
    bucket.time += time;
    ++bucket.slots;
}
} // namespace

TaskAccount::TaskAccount(std::span<sTaskTime> buckets)
    : tasks_(buckets.first(buckets.size() - 1)), interrupts_(buckets.back()) {
    std::ranges::fill(buckets, sTaskTime{});
}

bool TaskAccount::Add(const rtxc::Event& event) {
    if (event.task == nullptr || event.task->number >= tasks_.size()) return false;
    sTaskTime* const named = &tasks_[event.task->number];
    if (running_ == nullptr) {
        running_ = named;
        previous_ = event.timestamp;
    }
    const std::uint32_t delta = std::max(event.timestamp, previous_) - previous_;
    previous_ = event.timestamp;
    total_ += delta;

    switch (event.type) {
    case rtxc::EventType::interrupt_entry:
        if (nesting_++ == 0) charge(*running_, delta);
        break;
    case rtxc::EventType::interrupt_exit:
        if (nesting_ > 0) {
            charge(interrupts_, delta);
            --nesting_;
        }
        running_ = named;
        break;
    case rtxc::EventType::interrupt_handled:
        if (nesting_ > 0) interrupts_.time += delta;
        running_ = named;
        break;
    case rtxc::EventType::service:
        charge(*running_, delta);
        running_ = named;
        break;
    }
    return true;
}
