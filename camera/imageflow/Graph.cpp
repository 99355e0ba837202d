#include "camera/imageflow/Graph.h"

#include "camera/filters/Flow/CFlowBundlePool.h"
#include "pellum/buffers/CBufferPoolDiscrete.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"

namespace imageflow {

// --- filters -----------------------------------------------------------------------------------

int Node::Bind(std::size_t ch, Pin pin, CObject* to) const {
    constexpr std::size_t port = 0;
    if (pin.side == Side::pool) {
        auto* const buffers = static_cast<CBufferPool*>(to);
        return single_ != nullptr ? single_->BindBufferPool(pin.index, buffers)
                                  : withOutputs_->BindBufferPool(ch, port, pin.index, buffers);
    }
    auto* const messages = static_cast<CPipe*>(to);
    if (pin.side == Side::output)
        return single_ != nullptr ? single_->BindOutput(pin.index, messages)
                                  : withOutputs_->BindOutput(ch, port, pin.index, messages);
    return single_ != nullptr ? single_->BindInput(pin.index, messages)
                              : multi_->BindInput(ch, port, pin.index, messages);
}

int Node::Start(std::size_t ch) const {
    if (single_ != nullptr) return single_->Start();
    return multi_ != nullptr ? multi_->ChannelStart(ch) : 0;
}

int Node::Stop(std::size_t ch, int timeout) const {
    if (single_ != nullptr) return single_->Stop();
    return multi_ != nullptr ? multi_->ChannelStop(ch, timeout) : 0;
}

// --- slots -------------------------------------------------------------------------------------

CBufferPool* create_pool(const char* name, CObject* parent, const PoolShape& shape,
                         const Features& features) {
    std::array<std::size_t, CBuffer::idTot> size, alignment, stride;
    size.fill(shape.size);
    alignment.fill(shape.alignment == statistics_alignment ? features.statisticsAlignment
                                                           : shape.alignment);
    stride.fill(shape.stride);
    const std::size_t buffers = shape.buffers.of(features.depth);
    if (shape.kind == PoolShape::BUNDLES)
        return new (std::nothrow) CFlowBundlePool(name, parent, buffers);
    if (shape.kind == PoolShape::DISCRETE)
        return new (std::nothrow) CBufferPoolDiscrete(name, parent, buffers, shape.planes,
                                                      size.data(), alignment.data(), stride.data());
    return new (std::nothrow) CBufferPoolStatic(name, parent, buffers, shape.planes, size.data(),
                                                alignment.data(), stride.data());
}

Graph::Graph(CObject& parent, const Nodes& nodes, std::size_t channels)
    : parent_(parent), nodes_(nodes), channels_(channels),
      entries_(channels * pin_total, "chEntry->pipe != 0") {}

void Graph::Create(std::size_t ch, std::span<const PipeRow> rows, const Features& features) {
    for (const PipeRow& row : rows) {
        if (!features.meet(row.when)) continue;
        char name[CObject::nameSize];
        parent_.NameAppend(name, row.suffix, static_cast<int>(ch));
        Fill(ch, row.slot,
             new (std::nothrow)
                 CPipe(name, &parent_, static_cast<int>(row.depth.of(features.depth))));
    }
}

void Graph::Create(std::size_t ch, std::span<const PoolRow> rows, const Features& features) {
    for (const PoolRow& row : rows) {
        if (!features.meet(row.when)) continue;
        char buffer[CObject::nameSize];
        const char* name = row.suffix;
        if (const CObject* const filter = nodes_.NodeGet(ch, row.named_after).Object()) {
            const int number = row.number == PoolRow::CHANNEL ? static_cast<int>(ch) : 0;
            name = row.number == PoolRow::PLAIN ? filter->NameAppend(buffer, row.suffix)
                                                : filter->NameAppend(buffer, number, row.suffix);
        }
        Fill(ch, row.slot, create_pool(name, &parent_, row.shape, features));
    }
}

void Graph::Fill(std::size_t ch, const Slot& slot, CObject* object) {
    PELLUM_CHECK_TEXT(ASSERT, slot.check, object != nullptr && At(ch, slot.pin).held == nullptr);
    Put(ch, slot.pin, object, Owner::channel);
}

void Graph::Put(std::size_t ch, Pin slot, CObject* object, Owner owner) {
    Entry& entry = At(ch, slot);
    entry.held = object;
    entry.owner = owner;
    entry.consumer = {};
}

CBufferPool* Graph::Pool(std::size_t ch, Pin slot) const {
    return static_cast<CBufferPool*>(At(ch, slot).held);
}

void Graph::Clear(std::size_t ch) {
    Disconnect(ch);
    for (Entry& entry : std::span(&entries_[ch * pin_total], pin_total)) {
        if (entry.owner == Owner::channel) delete entry.held;
        entry = {};
    }
}

// --- bindings ----------------------------------------------------------------------------------

void Graph::Connect(std::size_t ch, Pin pin, CObject* object, std::size_t objectChannel) {
    Entry& entry = At(ch, pin);
    if (object == nullptr && entry.bound == nullptr) return;
    const Node node = nodes_.NodeGet(ch, pin.filter);
    if (node.Object() == nullptr) return;
    const int rc = node.Bind(ch, pin, object);
    PELLUM_CHECK(ASSERT, rc == 0);
    entry.bound = object;
    entry.boundChannel = static_cast<std::uint8_t>(objectChannel);
}

void Graph::Bind(std::size_t ch, Pin pin, CObject* object) { Connect(ch, pin, object, noChannel); }

void Graph::Bind(std::size_t ch, Pin pin, std::size_t slotChannel, Pin slot) {
    Entry& source = At(slotChannel, slot);
    if (pin.side == Side::input && source.held != nullptr) {
        // A pipe has one consumer. An input that kept it would cut off the new one when it lets go.
        if (source.consumer && At(source.consumerChannel, source.consumer).bound == source.held)
            Unbind(source.consumerChannel, source.consumer);
        source.consumerChannel = static_cast<std::uint8_t>(ch);
        source.consumer = pin;
    }
    Connect(ch, pin, source.held, source.owner == Owner::flow ? noChannel : slotChannel);
}

int Graph::Bind(std::size_t ch, std::span<const Wire> wires, const Features& features) {
    for (const Wire& wire : wires) {
        if (!features.meet(wire.when)) continue;
        for (std::size_t i = 0; i < wire.count; ++i)
            if (wire.slot)
                Bind(ch, wire.pin + i, ch, wire.slot + i);
            else
                Unbind(ch, wire.pin + i);
    }
    return 0;
}

int Graph::Unbind(std::size_t ch, std::span<const Wire> wires) {
    for (auto wire = wires.rbegin(); wire != wires.rend(); ++wire)
        for (std::size_t i = wire->count; i-- > 0;)
            Unbind(ch, wire->pin + i);
    return 0;
}

int Graph::Unbind(std::size_t ch, eImageFlowFilter filter) {
    for (const Pin first : {input(filter, 0), output(filter, 0), pool(filter, 0)})
        for (std::size_t i = 0; i < first.count(); ++i)
            Unbind(ch, first + i);
    return 0;
}

// All inputs go first: then no filter gets work that would need its outputs and pools.
void Graph::Disconnect(std::size_t ch) {
    for (const Side side : {Side::input, Side::output, Side::pool})
        for (std::size_t filter = FILTER_TOT; filter-- > 0;) {
            const Pin first{static_cast<eImageFlowFilter>(filter), side};
            for (std::size_t user = 0; user < channels_; ++user)
                for (std::size_t i = 0; i < first.count(); ++i)
                    if (user == ch || At(user, first + i).boundChannel == ch)
                        Unbind(user, first + i);
        }
}

} // namespace imageflow
