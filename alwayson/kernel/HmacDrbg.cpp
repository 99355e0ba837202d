/*
 * Generates pseudo-random bytes by feeding a value through a keyed hash again and again. The key,
 * the value and the request count are the whole state: instantiate() sets them up, reseed() mixes
 * in new entropy, and generate() draws output and then moves the state on. Until instantiate() has
 * succeeded the count is 0, and the other two refuse to work.
 */
#include "alwayson/kernel/HmacDrbg.h"

#include <algorithm>
#include <cstring>

namespace {

// Only the entropy has a lower limit: 15 bytes are refused, 16 to 65536 pass, and the other inputs
// may be empty.
bool are_in_range(HmacDrbg::Bytes entropy, HmacDrbg::Bytes second, HmacDrbg::Bytes third = {}) {
    return entropy.size() >= HmacDrbg::least_entropy &&
           std::max({entropy.size(), second.size(), third.size()}) <= HmacDrbg::longest;
}

/// Takes the same time wherever they differ.
bool are_equal(const Sha256::Digest& a, const Sha256::Digest& b) {
    std::byte difference{};
    for (std::size_t i = 0; i < a.size(); ++i)
        difference |= a[i] ^ b[i];
    return difference == std::byte{};
}

} // namespace

// Both hashes take in their padded key block here, once for each key, so that mac() can start from
// copies instead of hashing the key again.
void HmacDrbg::set_key(const Sha256::Digest& key) {
    constexpr std::byte outer_pad{0x5c}, inner_pad{0x36};
    std::array<std::byte, Sha256::block_size> block{};
    std::ranges::copy(key, block.begin());
    const auto begin = [&block](Sha256& hash, std::byte pad) {
        for (std::byte& each : block)
            each ^= pad;
        hash = {};
        hash.update(block);
    };
    begin(outer_, outer_pad);
    // The block already carries the outer pad, so this pad removes it and applies the inner one in
    // one step: 0x5c ^ 0x36 is 0x6a, and 0x5c ^ 0x6a is 0x36 again.
    begin(inner_, outer_pad ^ inner_pad);
    wipe(block);
}

Sha256::Digest HmacDrbg::mac(std::initializer_list<Bytes> message) const {
    // Working on a copy leaves the keyed state intact for the next message.
    Sha256 hash = inner_;
    for (const Bytes piece : message)
        hash.update(piece);
    Sha256::Digest inside = hash.finish();
    hash = outer_;
    hash.update(inside);
    wipe(inside);
    return hash.finish();
}

void HmacDrbg::update(Bytes first, Bytes second, Bytes third) {
    const bool has_input = !first.empty() || !second.empty() || !third.empty();
    // The second round, told apart by its byte of 1, runs only when there is input to mix in.
    for (const std::byte round : {std::byte{0}, std::byte{1}}) {
        Sha256::Digest key = mac({value_, {&round, 1}, first, second, third});
        set_key(key);
        wipe(key);
        // The new value is made under the new key, so set_key() has to come first.
        value_ = mac({value_});
        if (!has_input) return;
    }
}

HmacDrbg::Status HmacDrbg::instantiate(Bytes entropy, Bytes nonce, Bytes personalisation) {
    // A refusal comes before anything is changed, so an earlier seed stays usable.
    if (!are_in_range(entropy, nonce, personalisation)) return out_of_range;
    set_key({});
    value_.fill(std::byte{1});
    update(entropy, nonce, personalisation);
    requests_ = 1;
    return ok;
}

HmacDrbg::Status HmacDrbg::reseed(Bytes entropy, Bytes additional) {
    if (requests_ == 0 || !are_in_range(entropy, additional)) return out_of_range;
    update(entropy, additional);
    requests_ = 1;
    return ok;
}

HmacDrbg::Status HmacDrbg::generate(std::span<std::byte> out, Bytes additional) {
    if (out.size() > longest || additional.size() > longest) return out_of_range;
    // The count is compared with the interval only if enforces_reseeding is set; a missing seed is
    // refused in either case.
    if (requests_ == 0 || (enforces_reseeding && requests_ > reseed_interval)) return needs_reseed;
    if (!additional.empty()) update(additional);
    // A request for 70 bytes takes three blocks, of 32, 32 and 6 bytes; the rest of the last one
    // isn't handed out.
    while (!out.empty()) {
        Sha256::Digest previous = value_;
        value_ = mac({previous});
        const bool is_stuck = are_equal(value_, previous);
        wipe(previous);
        if (is_stuck) {
            // This wipes the count as well, so later requests get needs_reseed until the next
            // instantiate().
            uninstantiate();
            return repeated_itself;
        }
        const std::size_t taken = std::min(out.size(), value_.size());
        std::memcpy(out.data(), value_.data(), taken);
        out = out.subspan(taken);
    }
    // It runs without additional input too, so the key that made this output is replaced before
    // the call returns.
    update(additional);
    ++requests_;
    return ok;
}
