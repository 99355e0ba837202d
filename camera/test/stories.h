#pragma once
// For players of random stories whose filter needs no more than the rig.

#include "camera/test/rig.h"
#include "chip/native/events.h"

namespace camera::test {

/// Tells a player a story, and judges. Answers how white, lenses or whatever it may be go on from a
/// common place, and how they do that if a host has ordered nothing. Events without a weight are
/// what a host is like, and so he has those, too.
template <class Player>
auto play(std::span<const chip::Event<Player>> orders, const chip::Story& story,
          chip::Sight& sight) {
    struct Bench : Rig {
        void TestBody() override {}
    };
    std::array<decltype(std::declval<Player&>().Resume()), 2> ways;
    Bench().run([&] {
        auto player = std::make_unique<Player>(sight);
        chip::tell<Player>(*player, orders, story);
        player->Judge();
        ways[0] = player->Resume();
        player.reset();
        chip::Sight other;
        player = std::make_unique<Player>(other);
        for (const std::string& step : story)
            if (std::ranges::any_of(orders,
                                    [&](auto& it) { return !it.weight && it.name == step; }))
                chip::tell<Player>(*player, orders, step);
        ways[1] = player->Resume();
    });
    if (testing::Test::HasFailure()) sight.note("a check", "fails");
    return ways;
}

} // namespace camera::test
