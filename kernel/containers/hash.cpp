/*
 * A key's hash picks a bucket, and look-ups and changes walk its chain with IRQ masked. Inserting
 * first tries to overwrite the key's value; failing that, it allocates unmasked and tries again
 * before it hangs in the new entry.
 */
#include "kernel/containers/hash.h"

#include "arch/processor.h"
#include "kernel/memory/malloc.h"

namespace {

kor_hash_table::bucket& bucket_of(const kor_hash_table* table, std::uint64_t key) {
    // The remainder needs at least one bucket.
    return table->buckets[table->hash(key) % table->buckets.size()];
}

kor_hash_entry* find(const kor_hash_table* table, std::uint64_t key) {
    for (kor_hash_entry* entry = bucket_of(table, key).first(); entry;
         entry = kor_hash_table::bucket::next(entry))
        if (entry->key == key) return entry;
    return nullptr;
}

bool replace(const kor_hash_table* table, std::uint64_t key, std::uint64_t value) {
    kor_hash_entry* const entry = find(table, key);
    if (entry) entry->value = value;
    return entry;
}

} // namespace

kor_status _kor_hash_insert(kor_hash_table* table, std::uint64_t key, std::uint64_t value) {
    {
        const arch::IrqMask masked;
        if (replace(table, key, value)) return KOR_ST_OK;
    }
    auto* const entry = static_cast<kor_hash_entry*>(_kor_malloc(sizeof(kor_hash_entry)));
    if (!entry) return KOR_ST_NO_MEMORY;
    {
        const arch::IrqMask masked;
        if (!replace(table, key, value)) { // nobody else was faster
            entry->key = key;
            entry->value = value;
            // Sets both links, so the fresh memory needs no other preparation.
            bucket_of(table, key).push_back(entry);
            return KOR_ST_OK;
        }
    }
    // The key was added while the allocation ran unmasked. That entry has taken the new value, so
    // the spare one goes.
    _kor_free(entry);
    return KOR_ST_OK;
}

kor_status _kor_hash_lookup(const kor_hash_table* table, std::uint64_t key, std::uint64_t* value) {
    const arch::IrqMask masked;
    const kor_hash_entry* const entry = find(table, key);
    // An unknown key leaves the caller's value untouched.
    if (!entry) return KOR_ST_NOT_FOUND;
    *value = entry->value;
    return KOR_ST_OK;
}
