#pragma once
// What the filters of exposure and white balance have in common: a record for each channel that
// they serve, and commands that find their way to it. A row of a filter's table names what is to
// get a command's arguments:
//
//     Row<&Record::CmdLock>(command::Lock)   a method of the record, or a function of it
//     Row<&Core::SetGain>(command::GainSet)  a method of the record's Core()
//     Row<&Core::GetGain>(command::GainGet)  one whose result is the command's answer
//
// The first two refuse the command by answering false; they log why themselves.

#include "camera/bases/CAMFBase.h"

#include <bit>
#include <functional>
#include <memory>

namespace camera {

template <typename Base, typename Record>
class ChannelFilter : public Base {
  public:
    /// `live` has a bit for each channel that the filter serves.
    ChannelFilter(const char* name, CObject* parent, int priority, std::uint32_t live)
        : Base(name, parent, priority, std::size_t(std::bit_width(live))), live_(live) {}

    bool ChannelInMF(std::size_t ch) const override {
        ch &= ~group_flag;
        return ch < records_.size() && (live_ >> ch & 1) != 0;
    }

    template <auto target, typename... Arguments>
    static constexpr Handler Row(const Command<ChannelHead, Arguments...>& command) {
        return command.template on<&ChannelFilter::Run<target, detail::Value<Arguments>...>>();
    }

  protected:
    /// Null for a channel that isn't served.
    Record* RecordOf(std::size_t ch) const {
        return ch < records_.size() ? records_[ch].get() : nullptr;
    }
    template <typename Visit>
    void EachRecord(Visit&& visit) const {
        for (const auto& record : records_)
            if (record) visit(*record);
    }

    /// For CmdProcessor(). A channel beyond the last means the last. `handler` may be null.
    int Intake(sEntry::Handler handler, std::size_t opcode, std::size_t size, void* arguments) {
        auto head = load<ChannelHead>(arguments);
        const std::size_t original = head.channel;
        head.channel =
            std::min<std::uint64_t>(head.channel & (group_flag - 1), std::bit_width(live_) - 1);
        std::memcpy(arguments, &head.channel, sizeof(head.channel));
        const int level = this->DbgLevelGet();
        if (RecordOf(head.channel) == nullptr)
            PELLUM_ERROR(level, "%s: command (%zu) send to wrong channel %zu, original %zu\n",
                         this->NameGet(), opcode, std::size_t(head.channel), original);
        else if (handler == nullptr)
            PELLUM_ERROR(level, "%s: Unknown command (%zu)", this->NameGet(), opcode);
        else if (this->commands_.Process(head.now, opcode, size, arguments, handler) == 0)
            return 0;
        this->CmdRefuse();
        return 0;
    }

    std::array<std::unique_ptr<Record>, std::tuple_size_v<MultiCamSession>> records_;

  private:
    static constexpr std::size_t group_flag = 0x80000000;

    template <auto target, typename... Values>
    void Run(const ChannelHead& head, Values&... values) {
        using Target = decltype(target);
        Record& record = *records_[head.channel];
        if constexpr (std::is_invocable_v<Target, Record&, Values&...>)
            Call(target, record, values...);
        else if constexpr (std::is_invocable_v<Target, decltype(record.Core()), Values&...>)
            Call(target, record.Core(), values...);
        else
            ((values = std::invoke(target, record.Core())), ...);
    }
    template <typename Target, typename... Values>
    void Call(Target target, Values&... values) {
        if constexpr (std::is_void_v<std::invoke_result_t<Target, Values&...>>)
            std::invoke(target, values...);
        else if (!std::invoke(target, values...))
            this->CmdRefuse();
    }

    const std::uint32_t live_;
};

} // namespace camera
