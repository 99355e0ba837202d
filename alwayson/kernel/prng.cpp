#include "alwayson/kernel/prng.h"

#include "alwayson/kernel/patches.h"

#include <algorithm>

namespace {

/// The loader may have shortened a patch.
template <typename T>
HmacDrbg::Bytes patch_bytes(const kor_patch<T>& patch) {
    return {reinterpret_cast<const std::byte*>(&patch) + offsetof(kor_patch<T>, value),
            std::min<std::size_t>(patch.length, sizeof(T))};
}

} // namespace

kor_status dev_prng::start() {
    const auto bytes = [](const std::uint64_t& word) { return std::as_bytes(std::span(&word, 1)); };
    if (seed && (!seed->entropy.data() || seed->entropy.size() < seed_size))
        KOR_abort("PRNG !setup seed=%p, seed_len=%zu < %zu",
                  static_cast<const void*>(seed->entropy.data()), seed->entropy.size(), seed_size);

    const HmacDrbg::Bytes entropy =
        seed ? seed->entropy.first(seed_size) : patch_bytes(OSPRY_patch_entropy);
    const HmacDrbg::Bytes nonce = seed ? bytes(seed->nonce) : patch_bytes(OSPRY_patch_nonce);
    const std::uint64_t chip = seed ? seed->device_information : OSPRY_patch_personalisation.get();
    const bool is_blank =
        std::ranges::all_of(entropy, [](auto each) { return each == std::byte{}; });
    if (chip == 0 || is_blank ||
        generator_.instantiate(entropy, nonce, bytes(chip)) != HmacDrbg::ok)
        KOR_abort("PRNG !patchbay ecid=%llx di=%p", static_cast<unsigned long long>(chip),
                  static_cast<const void*>(seed));
    return KOR_ST_OK;
}

kor_status dev_prng::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    switch (operation) {
    case KOR_DEV_START:
    case KOR_DEV_RESTART:
        return start();
    case KOR_PRNG_LOCK:
        return KOR_lock_lock(&lock_);
    case KOR_PRNG_UNLOCK:
        KOR_lock_unlock(&lock_);
        return KOR_ST_OK;
    default:
        return dispatch_common(operation, argument, out);
    }
}

kor_status dev_prng::generate(std::uint32_t flags, void* buffer, std::size_t* length) {
    if (!(flags & read_bytes))
        return flags & write_bytes ? KOR_ST_NOT_SUPPORTED : KOR_ST_INVALID_ARGUMENT;
    const kor_lock_guard guard(lock_);
    if (generator_.generate({static_cast<std::byte*>(buffer), *length}) != HmacDrbg::ok)
        KOR_abort("prng reseed");
    return KOR_ST_OK;
}

kor_status dev_prng::reseed(HmacDrbg::Bytes entropy, HmacDrbg::Bytes additional) {
    const kor_lock_guard guard(lock_);
    return generator_.reseed(entropy, additional) == HmacDrbg::ok ? KOR_ST_OK
                                                                  : KOR_ST_BAD_CONFIGURATION;
}
