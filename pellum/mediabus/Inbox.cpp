#include "pellum/mediabus/Inbox.h"

#include "pellum/port/port.h"

#include <cstring>
#include <new>
#include <utility>

namespace pellum::mediabus {

Inbox::Inbox(std::size_t letters) {
    while (letters-- != 0)
        if (Letter* const letter = new (std::nothrow) Letter) Spare(letter);
}

Inbox::~Inbox() {
    while (oldest_ != nullptr)
        DropOldest();
    while (spare_ != nullptr)
        delete std::exchange(spare_, spare_->next);
}

void Inbox::Spare(Letter* letter) { letter->next = std::exchange(spare_, letter); }

bool Inbox::Put(const sCDMediaBusManagerRecvBufMsg& message, const void* subPacket, unsigned size) {
    Letter* letter = nullptr;
    {
        const port::Section section;
        if (spare_ != nullptr) letter = std::exchange(spare_, spare_->next);
    }
    if (letter == nullptr) letter = new (std::nothrow) Letter;
    if (letter == nullptr) return false;
    letter->message = message;
    letter->size = size;
    if (size != 0) std::memcpy(letter->subPacket, subPacket, size);
    letter->next = nullptr;

    const port::Section section;
    (oldest_ != nullptr ? newest_->next : oldest_) = letter;
    newest_ = letter;
    return true;
}

const Inbox::Letter* Inbox::Oldest() const {
    const port::Section section;
    return oldest_;
}

void Inbox::DropOldest() {
    const port::Section section;
    Spare(std::exchange(oldest_, oldest_->next));
}

} // namespace pellum::mediabus
