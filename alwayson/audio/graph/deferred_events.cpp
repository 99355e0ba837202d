#include "alwayson/audio/graph/deferred_events.h"

#include <utility>

namespace audio {

void DeferredEvent::deliver() const {
    const auto* const callbacks = std::get_if<Callbacks>(&body);
    if (callbacks && (kind == first_callback || kind == second_callback)) {
        const auto& [data, first, argument, second] = *callbacks;
        const Callbacks::Function function = kind == first_callback ? first : second;
        if (!function) return;
        trace(TraceEvent::callback, kind, data[0], data[kind == first_callback ? 20 : 8]);
        function(value, argument, &data);
    }

    const auto* const node = std::get_if<VemraZEPHAudioNodeBase*>(&body);
    if (node && (kind == notify_2 || kind == notify_1))
        (*node)->notify(kind == notify_2 ? 2 : 1, value);

    const auto* const request = std::get_if<ClientPowerRequest>(&body);
    if (request && (kind == completion || kind == second_completion)) {
        const bool isFirst = kind == completion;
        trace(isFirst ? TraceEvent::change_ends : TraceEvent::second_completion, request->target,
              request->client, value);
        if (const auto function = isFirst ? request->completion : request->secondCompletion)
            function(value, request);
    }
}

void DeferredEventRing::add(const DeferredEvent& event) {
    const kor_lock_guard guard(lock_);
    if (count_ < events_.size()) events_[(first_ + count_++) % events_.size()] = event;
}

std::optional<DeferredEvent> DeferredEventRing::take() {
    const kor_lock_guard guard(lock_);
    if (count_ == 0) return std::nullopt;
    --count_;
    return events_[std::exchange(first_, (first_ + 1) % events_.size())];
}

} // namespace audio
