#pragma once
// For programs that run a core without a kernel: tests, digests, demonstrations and benchmarks.

#include "arch/processor.h"
#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace aaa::test {

/// Keeps the first lines that are logged while it exists. Without one, nothing is printed.
class Log {
  public:
    Log();
    ~Log();

    std::string_view text() const { return {text_, size_}; }
    bool has(std::string_view words) const { return text().find(words) != text().npos; }
    void clear() { size_ = 0; }

  private:
    static int Append(const char* format, va_list arguments);

    CLogger logger_;
    char text_[8192];
    std::size_t size_ = 0;
};

/// A digest of a run's results, to compare the two processors by.
class Digest {
  public:
    template <typename... Values>
    void add(Values... values) {
        (mix(values), ...);
    }
    u32 value() const { return digest_; }

  private:
    void mix(std::integral auto number) {
        for (const u32 half : {u32(number), u32(u64(number) >> 32)})
            digest_ = std::rotl((digest_ ^ half) * 16777619u, 13);
    }
    /// The processors' not-a-numbers differ in their sign.
    void mix(float number) { mix(number == number ? std::bit_cast<u32>(number + 0.0f) : 0); }

    u32 digest_ = 2166136261u;
};

/// On the machine an instruction takes a nanosecond. The clock resolves about 40 of them.
template <typename Work>
u64 instructions_of(Work&& work) {
    const u64 start = arch::counter();
    work();
    return (arch::counter() - start) * 1'000'000'000 / arch::counter_frequency();
}

} // namespace aaa::test
