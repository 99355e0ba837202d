#pragma once
// The pipes and pools of all channels, and what is bound where. It carries out the tables, and
// since it remembers every binding, it can take a channel apart whatever was done to it.
//
// Two tasks may work on it at once as long as each keeps to its own channels.

#include "camera/common/HeapArray.h"
#include "camera/imageflow/rows.h"
#include "pellum/filters/CFilter.h"
#include "pellum/filters/CMultiFilter.h"

namespace imageflow {

/// A filter as one channel sees it, whether it serves that one or several. An empty one ignores
/// everything.
class Node {
  public:
    Node() = default;
    Node(CFilter* filter) : single_(filter) {}
    Node(CMultiSink* sink) : multi_(sink) {}
    Node(CMultiFilter* filter) : multi_(filter), withOutputs_(filter) {}

    CIOObject* Object() const {
        return single_ != nullptr ? static_cast<CIOObject*>(single_) : multi_;
    }
    int Bind(std::size_t ch, Pin pin, CObject* to) const;
    /// The channel of a filter with several; else the filter.
    int Start(std::size_t ch) const;
    int Stop(std::size_t ch, int timeout) const;

  private:
    CFilter* single_ = nullptr;
    CMultiSink* multi_ = nullptr;
    CMultiFilter* withOutputs_ = nullptr;
};

/// Who has the filters.
class Nodes {
  public:
    virtual Node NodeGet(std::size_t ch, eImageFlowFilter filter) const = 0;

  protected:
    ~Nodes() = default;
};

/// Null when there is no room. With a size in its shape, a static pool takes memory from the heap.
CBufferPool* create_pool(const char* name, CObject* parent, const PoolShape& shape,
                         const Features& features = {});

class Graph {
  public:
    /// Whose the pipe or pool in a slot is.
    enum class Owner : std::uint8_t {
        channel,    ///< goes when the slots are emptied
        controller, ///< lent for this channel
        flow,       ///< shared by all channels
    };

    /// What it creates are children of `parent`.
    Graph(CObject& parent, const Nodes& nodes, std::size_t channels);

    // --- slots ---
    void Create(std::size_t ch, std::span<const PipeRow> rows, const Features& features);
    void Create(std::size_t ch, std::span<const PoolRow> rows, const Features& features);
    void Put(std::size_t ch, Pin slot, CObject* object, Owner owner);
    CBufferPool* Pool(std::size_t ch, Pin slot) const;
    /// Disconnects the channel, empties its slots and deletes what it owns.
    void Clear(std::size_t ch);

    // --- bindings: each waits for the filter's task; those with a result answer 0 ---
    int Bind(std::size_t ch, std::span<const Wire> wires, const Features& features = {});
    /// To what a slot holds, which may be another channel's.
    void Bind(std::size_t ch, Pin pin, std::size_t slotChannel, Pin slot);
    /// To something that is in no slot.
    void Bind(std::size_t ch, Pin pin, CObject* object);
    void Unbind(std::size_t ch, Pin pin) { Bind(ch, pin, nullptr); }
    /// The pins of these wires, the last first.
    int Unbind(std::size_t ch, std::span<const Wire> wires);
    int Unbind(std::size_t ch, eImageFlowFilter filter);
    /// All pins of the channel, and those of other channels that use its pipes and pools.
    void Disconnect(std::size_t ch);

  private:
    static constexpr std::uint8_t noChannel = 0xFF;

    struct Entry {
        // The slot.
        CObject* held;
        Owner owner;
        std::uint8_t consumerChannel; ///< of a pipe: the input that it was last bound to
        Pin consumer;
        // The pin.
        std::uint8_t boundChannel; ///< with whose tear-down `bound` goes
        CObject* bound;
    };

    Entry& At(std::size_t ch, Pin pin) const {
        PELLUM_CHECK_TEXT(PRE, "ch < chTot", ch < channels_);
        return entries_[ch * pin_total + pin.place()];
    }
    void Connect(std::size_t ch, Pin pin, CObject* object, std::size_t objectChannel);
    void Fill(std::size_t ch, const Slot& slot, CObject* object);

    CObject& parent_;
    const Nodes& nodes_;
    const std::size_t channels_;
    const HeapArray<Entry> entries_;
};

} // namespace imageflow
