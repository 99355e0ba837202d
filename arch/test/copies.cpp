// copies: the images' own memcpy and memmove, for every alignment, size and overlap that they tell
// apart.

#include <cstdio>
#include <cstring>

namespace {

constexpr std::size_t room = 512;
using Copy = void* (*)(void*, const void*, std::size_t);

/// The compiler must not know which function it is: it would copy by itself.
[[gnu::noipa]] bool is_right(Copy copy, std::size_t to, std::size_t from, std::size_t size) {
    alignas(16) unsigned char bytes[room];
    const auto before = [](std::size_t at) { return static_cast<unsigned char>(at % 251); };
    for (std::size_t at = 0; at < room; ++at)
        bytes[at] = before(at);
    bool right = copy(bytes + to, bytes + from, size) == bytes + to;
    for (std::size_t at = 0; at < room; ++at)
        right = right && bytes[at] == before(at - to < size ? at - to + from : at);
    if (!right) std::printf("%zu bytes from %zu to %zu went wrong\n", size, from, to);
    return right;
}

} // namespace

int main(int, char**) {
    for (std::size_t to = 0; to < 10; ++to)
        for (std::size_t from = 0; from < 10; ++from)
            for (std::size_t size = 0; size < 150; ++size)
                if (!is_right(std::memcpy, to, room / 2 + from, size) ||
                    !is_right(std::memmove, to, from, size))
                    return 1;
    return 0;
}
