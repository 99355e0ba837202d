#pragma once
// The deterministic random bit generator HMAC_DRBG of NIST SP 800-90A, with SHA-256.

#include "alwayson/kernel/sha256.h"

#include <initializer_list>

class HmacDrbg {
  public:
    using Bytes = std::span<const std::byte>;
    enum Status : int { ok = 0, repeated_itself = -61, needs_reseed = -62, out_of_range = -63 };

    /// The most bytes that an input has, and one request.
    static constexpr std::size_t longest = 65536;
    static constexpr std::size_t least_entropy = 16;
    static constexpr std::uint64_t reseed_interval = std::uint64_t{1} << 48;

    Status instantiate(Bytes entropy, Bytes nonce, Bytes personalisation);
    Status reseed(Bytes entropy, Bytes additional = {});
    /// Two equal blocks in a row are taken for a defect, and end the generator's life.
    Status generate(std::span<std::byte> out, Bytes additional = {});
    void uninstantiate() { wipe(*this); }

    bool enforces_reseeding = false;

  private:
    void set_key(const Sha256::Digest& key);
    Sha256::Digest mac(std::initializer_list<Bytes> message) const;
    void update(Bytes first, Bytes second = {}, Bytes third = {});

    // The key, as the two hashes that have taken in their padded blocks of it.
    Sha256 inner_, outer_;
    Sha256::Digest value_{};
    std::uint64_t requests_ = 0; ///< since the latest seed, plus one; 0 without any
};
