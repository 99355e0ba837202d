/*
 * Builds at compile time a table with a printable name for each endpoint number and looks names up
 * in it. Fixed names go in first, then each group of channels adds those of its devices. A lookup
 * is therefore only a bounds check and an index.
 */
#include "dmaio/channels.h"

#include <string_view>

namespace dmaio {

namespace {

// The longest name, ZEPH_DUNVO12_TX, has 15 letters and fills the array with its final zero.
struct Name {
    char text[16]{};

    constexpr Name operator+(std::string_view part) const {
        Name longer = *this;
        std::size_t length = std::string_view(text).size();
        for (const char letter : part)
            longer.text[length++] = letter; // without room for the end it doesn't compile
        return longer;
    }
    // Takes numbers below 100 and drops a leading zero: 7 gives "7", 12 gives "12".
    constexpr Name operator+(unsigned number) const {
        const char digits[] = {static_cast<char>('0' + number / 10),
                               static_cast<char>('0' + number % 10)};
        return *this +
               (number < 10 ? std::string_view(digits + 1, 1) : std::string_view(digits, 2));
    }
};

consteval auto make_names() {
    std::array<Name, endpoint_count> names;
    names.fill({"Unknown"});
    names[control_endpoint] = {"Control"};
    names[perf_endpoint] = {"Perf"};
    names[19] = {"AES"};
    // MCA 11 is device 1 of the group starting at 120, so its _RX name goes to 120 + 2 + 1 = 123.
    for (const Channels& group : channels)
        for (unsigned device = 0; device < group.devices; ++device)
            for (const Direction direction : directions)
                if (group.has(direction))
                    names[group.endpoint(device, direction)] =
                        Name() + group.name + (group.first_number + device) +
                        (direction == Direction::to_device ? "_TX" : "_RX");
    return names;
}
constexpr auto names = make_names();

} // namespace

const char* endpoint_name(std::uint32_t endpoint) {
    return endpoint < names.size() ? names[endpoint].text : "Out Of Range";
}

} // namespace dmaio
