#pragma once
// A host that writes to memory which the firmware is reading.

#include <atomic>
#include <thread>

namespace camera::test {

/// Repeats a step on another processor for as long as it lives.
class Meanwhile {
  public:
    explicit Meanwhile(auto step)
        : thread_([this, step] {
              for (unsigned round = 0; !ends_; ++round)
                  step(round);
          }) {}
    ~Meanwhile() {
        ends_ = true;
        thread_.join();
    }

  private:
    std::atomic<bool> ends_ = false;
    std::thread thread_;
};

} // namespace camera::test
