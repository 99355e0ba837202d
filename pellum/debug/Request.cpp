#include "pellum/debug/Request.h"

#include "pellum/debug/CDebugAgent.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>

namespace pellum::debug {

PellumPrinter Request::printer(std::size_t offset, std::size_t capacity) const {
    if (capacity == 0) return CLogger::Print;
    CDebugAgent::PrintInto({reinterpret_cast<char*>(bytes_.data()) + offset,
                            std::min(capacity, bytes_.size() - offset)});
    return CDebugAgent::Print;
}

PellumPrinter Request::quiet_printer(const Report& record) const {
    return record.capacity != 0 || prints() ? printer(record) : CObject::InfoOutputterNull;
}

Frame::Frame(PellumPrinter print) : print_(print) {
    CObject::StringDelimiter(print, CEnvironment::instance->NameGet());
}
Frame::~Frame() { CObject::StringDelimiter(print_, nullptr); }

} // namespace pellum::debug
