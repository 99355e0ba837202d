#include "neural/common/framework/CRPCEventMap.h"

#include "neural/common/misc/time_code.h"
#include "pellum/objects/CLogger.h"

CRPCEventMap::CRPCEventMap(std::size_t size)
    : size_(size), elements_(neural::make_array<Element>("eventMap", size)), free_(size) {
    for (Element& element : std::span(elements_.get(), size))
        free_.Put(&element);
}

CRPCEventMap::~CRPCEventMap() {
    for (std::size_t index = 0; index < size_; ++index)
        if (elements_[index].dirty)
            CLogger::Print("RPCEventMap[%d] is dirty. (No ack from driver) : cmd[%d]\n",
                           static_cast<int>(index), elements_[index].id);
    free_.Flush();
}

CRPCEventMap::Element* CRPCEventMap::Take(std::uint16_t id, const Waiter& waiter) {
    constexpr std::uint16_t last_sequence = 0xFFFE;
    auto* const element = static_cast<Element*>(free_.Get());
    if (element == nullptr) return nullptr;
    const auto index = static_cast<std::uint32_t>(element - elements_.get());
    *element = {id, true, std::uint32_t{sequence_} << 16 | index, IspTimeCodeGet(), waiter};
    sequence_ = sequence_ == last_sequence ? 0 : sequence_ + 1;
    return element;
}

void CRPCEventMap::Return(Element* element) {
    *element = {};
    free_.Put(element);
}
