#include "chip/host/korvo/lent_buffer.h"

namespace chip {

BufferMessage LentBuffer::lend(BufferMessage request) {
    if (memory_.size < request.size()) {
        if (memory_) coprocessor_.take_back(memory_);
        memory_ = coprocessor_.lend(request.size());
    }
    return {request.payload | memory_.address};
}

} // namespace chip
