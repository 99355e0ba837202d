#pragma once
// The random-number device. Its seed comes from the host, and the hub doesn't run without one.

#include "alwayson/kernel/HmacDrbg.h"
#include "alwayson/kernel/device.h"
#include "kernel/sync/lock.h"

/// Operations besides the common ones: for several requests with nobody in between.
enum : std::uint32_t { KOR_PRNG_LOCK = 13, KOR_PRNG_UNLOCK = 14 };

class dev_prng : public kor_hub_device<dev_prng> {
  public:
    static constexpr std::size_t seed_size = 32;
    struct Seed {
        std::span<const std::byte> entropy;
        std::uint64_t nonce;
        std::uint64_t device_information;
    };
    // Flags of a request.
    static constexpr std::uint32_t read_bytes = 1 << 0, write_bytes = 1 << 1;

    constexpr dev_prng() : kor_hub_device(0, 0) {}
    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);

    // Thread context.
    kor_status generate(std::uint32_t flags, void* buffer, std::size_t* length);
    kor_status reseed(HmacDrbg::Bytes entropy, HmacDrbg::Bytes additional);

    /// For the start. Null: the boot patches have it.
    const Seed* seed = nullptr;

  private:
    kor_status start();

    kor_lock lock_{};
    HmacDrbg generator_;
};
