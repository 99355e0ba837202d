/*
 * Sends and receives whole Words between host and coprocessor, and maps the memory that they
 * share.
 */
#include "chip/native/process_link.h"

#include <cerrno>
#include <stdexcept>
#include <sys/mman.h>
#include <sys/socket.h>

namespace chip::process_link {

bool say(int socket, const Word& word) {
    // Without MSG_NOSIGNAL, a dead partner would end this process by SIGPIPE instead of giving
    // false.
    return send(socket, &word, sizeof(word), MSG_NOSIGNAL) == sizeof(word);
}

bool hear(int socket, Word& word) {
    ssize_t size;
    do
        size = recv(socket, &word, sizeof(word), 0);
    while (size < 0 && errno == EINTR);
    // A closed connection gives 0 and an error -1, so both are false.
    return size == sizeof(word);
}

std::byte* map_memory(int file) {
    void* const memory =
        mmap(nullptr, memory_size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_NORESERVE, file, 0);
    if (memory == MAP_FAILED) throw std::runtime_error("no memory to share with a process");
    return static_cast<std::byte*>(memory);
}

} // namespace chip::process_link
