#include "chip/host/korvo/lent_buffer.h"

namespace chip {

kor_buffer_message LentBuffer::lend(kor_buffer_message request) {
    if (memory_.size < request.size()) {
        if (memory_) coprocessor_.take_back(memory_);
        memory_ = coprocessor_.lend(request.size());
    }
    return {request.value | memory_.address};
}

} // namespace chip
