#pragma once
// A chained hash table of words. Mask IRQ for changes and look-ups; a new entry is allocated
// with interrupts as the caller had them.

#include "kernel/containers/list.h"
#include "kernel/status.h"

#include <cstddef>
#include <cstdint>
#include <span>

struct kor_hash_entry {
    std::uint64_t key;
    std::uint64_t value;
    kor_link<kor_hash_entry> link;
};
static_assert(sizeof(kor_hash_entry) == 32);

struct kor_hash_table {
    using bucket = kor_list<kor_hash_entry, &kor_hash_entry::link>;
    std::span<bucket> buckets;
    std::uint64_t (*hash)(std::uint64_t key);
};

/// Replaces the value of a key that is there already.
kor_status _kor_hash_insert(kor_hash_table* table, std::uint64_t key, std::uint64_t value);
kor_status _kor_hash_lookup(const kor_hash_table* table, std::uint64_t key, std::uint64_t* value);
