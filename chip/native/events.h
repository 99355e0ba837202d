#pragma once
// What can happen in a world, as a table. Stories for `Histories` are invented from it, and told by
// it: a step is an event's name and its numbers, such as "light 120 4000".

#include "chip/native/histories.h"

#include <cmath>
#include <numeric>
#include <span>
#include <sstream>
#include <stdexcept>

namespace chip {

/// What a number of an event can be.
struct Range {
    double least, most;
    enum Spread { evenly, by_ratio, whole } spread = evenly;

    double any(std::mt19937& random) const {
        const double part = random() / 4294967296.0;
        if (spread == by_ratio) return least * std::pow(most / least, part);
        if (spread == whole) return std::floor(least + (most + 1 - least) * part);
        return std::lerp(least, most, part);
    }
};

using Numbers = std::span<const double>;

template <class World>
struct Event {
    const char* name;
    unsigned weight; ///< how often it comes, beside the others
    std::vector<Range> numbers;
    void (*happen)(World& it, Numbers numbers);
};

/// An event that is a member function, which takes its numbers.
template <class World, auto Function>
constexpr auto calls = [](World& it, Numbers numbers) {
    const auto call = [&]<class... T>(void (World::*)(T...)) {
        [&]<std::size_t... k>(std::index_sequence<k...>) {
            (it.*Function)(static_cast<T>(numbers[k])...);
        }
        (std::index_sequence_for<T...>());
    };
    call(Function);
};

template <class World>
std::string invent_step(std::span<const Event<World>> events, std::mt19937& random) {
    const auto weigh = [](unsigned sum, const Event<World>& it) { return sum + it.weight; };
    auto left = random() % std::accumulate(events.begin(), events.end(), 0u, weigh);
    auto event = events.begin();
    for (; left >= event->weight; ++event)
        left -= event->weight;
    std::ostringstream step;
    step.precision(4); // so that the text says all
    step << event->name;
    for (const Range& range : event->numbers)
        step << ' ' << range.any(random);
    return step.str();
}

template <class World>
Story invent_story(std::span<const Event<World>> events, std::mt19937& random, std::size_t length) {
    Story story;
    while (story.size() < length)
        story.push_back(invent_step(events, random));
    return story;
}

template <class World>
void tell(World& world, std::span<const Event<World>> events, const std::string& step) {
    std::istringstream words(step);
    std::string name;
    words >> name;
    for (const Event<World>& event : events) {
        if (name != event.name) continue;
        std::vector<double> numbers;
        for (double number; words >> number;)
            numbers.push_back(number);
        if (numbers.size() != event.numbers.size()) break;
        return event.happen(world, numbers);
    }
    throw std::invalid_argument("no such event: " + step);
}

template <class World>
void tell(World& world, std::span<const Event<World>> events, const Story& story) {
    for (const std::string& step : story)
        tell(world, events, step);
}

} // namespace chip
