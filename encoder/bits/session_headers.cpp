/*
 * Keeps views of headers without copying their bytes, and later writes them into one buffer in the
 * order they were added.
 */
#include "encoder/bits/session_headers.h"

#include <algorithm>

MirelStatus SessionHeaders::add(std::span<const std::uint8_t> area, std::uint32_t header_len) {
    if (header_len / 8 > area.size() || count_ == headers_.size())
        return MIREL_STATUS_INVALID_PARAMETERS;
    headers_[count_++] = area.first(header_len / 8);
    bits_ += header_len;
    return MIREL_STATUS_SUCCESS;
}

MirelStatus SessionHeaders::fits(std::uint32_t bufferSize) const {
    return bufferSize < bits_ / 8 ? MIREL_STATUS_HEADER_BUFFER_TOO_SMALL : MIREL_STATUS_SUCCESS;
}

void SessionHeaders::copy(std::span<std::uint8_t> buffer) const {
    auto next = buffer.begin();
    // Slots that add hasn't filled are empty spans and copy nothing.
    for (const std::span<const std::uint8_t> header : headers_)
        next = std::ranges::copy(header, next).out;
}
