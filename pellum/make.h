#pragma once
// New objects. When there is no room for one without which its owner can't be, the firmware stops:
//
//     focus_ = pellum::make<CAutoFocus>("hFocus != 0", name, this);
//
// What its owner can do without is null then:
//
//     const auto record = pellum::try_make<Record>();
//     if (record == nullptr) return -1;

#include "pellum/check.h"

#include <memory>
#include <new>
#include <source_location>
#include <utility>

namespace pellum {

/// What the stop says, and where: at the caller's place.
struct Need {
    const char* text;
    std::source_location place;

    Need(const char* what, std::source_location where = std::source_location::current())
        : text(what), place(where) {}
    void Check(bool holds) const {
        if (!holds) [[unlikely]]
            check_failed(pellum::Check::ASSERT, place.file_name(), place.line(), text);
    }
};

/// Its owner deletes it.
template <typename T, typename... Arguments>
T* create(Need need, Arguments&&... arguments) {
    T* const object = new (std::nothrow) T(std::forward<Arguments>(arguments)...);
    need.Check(object != nullptr);
    return object;
}

/// It goes with its owner.
template <typename T, typename... Arguments>
std::unique_ptr<T> make(Need need, Arguments&&... arguments) {
    return std::unique_ptr<T>(create<T>(need, std::forward<Arguments>(arguments)...));
}

/// Is null when there is no room.
template <typename T, typename... Arguments>
std::unique_ptr<T> try_make(Arguments&&... arguments) {
    return std::unique_ptr<T>(new (std::nothrow) T(std::forward<Arguments>(arguments)...));
}

/// Its elements are value-initialised. Its owner deletes it.
template <typename T>
T* create_array(Need need, std::size_t count) {
    T* const array = new (std::nothrow) T[count]();
    need.Check(array != nullptr);
    return array;
}

/// The same, but it goes with its owner.
template <typename T>
std::unique_ptr<T[]> make_array(Need need, std::size_t count) {
    return std::unique_ptr<T[]>(create_array<T>(need, count));
}

} // namespace pellum
