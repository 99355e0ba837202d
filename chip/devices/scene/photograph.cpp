/*
 * Turns an 8-bit sRGB picture into a stack of ever smaller images in the sensor's colours, and
 * samples them. read() takes a file's head apart with Head and hands the samples to the
 * constructor, which makes them linear and adds the halved levels. level() picks the size that
 * suits a blur, and Level::at() blends that level's pixels.
 */
#include "chip/devices/scene/photograph.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

namespace chip {

namespace {

const std::array<float, 256> linear_values = [] {
    std::array<float, 256> values;
    for (unsigned code = 0; code < values.size(); ++code)
        values[code] = linear_colour(code, code, code).g;
    return values;
}();

// Takes the mean of each block of two by two pixels. An odd last column or row is dropped, so 5 by
// 3 pixels become 2 by 1. Both sides must be at least 2, or the result is empty.
Photograph::Level halved(const Photograph::Level& whole) {
    Photograph::Level half = {whole.width / 2, whole.height / 2, {}};
    half.pixels.reserve(std::size_t{half.width} * half.height);
    for (std::size_t y = 0; y < half.height; ++y)
        for (std::size_t x = 0; x < half.width; ++x) {
            const Rgb* const upper = &whole.pixels[2 * y * whole.width + 2 * x];
            const Rgb* const lower = upper + whole.width;
            half.pixels.push_back((upper[0] + upper[1] + lower[0] + lower[1]) * 0.25f);
        }
    return half;
}

/// Words of a PPM file's head, which white space parts and comments interrupt.
class Head {
  public:
    explicit Head(std::span<const std::byte> file) : rest_(file) {}

    std::optional<std::uint32_t> number() {
        constexpr std::uint32_t most = 65535;
        while (!rest_.empty() && (is_space() || front() == '#'))
            if (front() != '#')
                skip();
            else
                while (!rest_.empty() && front() != '\n')
                    skip();
        if (rest_.empty() || !is_digit()) return {};
        std::uint32_t value = 0;
        // Stops as soon as the value passes 65535, so it never grows beyond 655359 and can't
        // overflow. 65536 gives nothing.
        for (; !rest_.empty() && is_digit() && value <= most; skip())
            value = 10 * value + static_cast<std::uint32_t>(front() - '0');
        return value <= most ? std::optional(value) : std::nullopt;
    }
    /// Behind the one character that ends the head.
    std::span<const std::byte> samples() const { return rest_.subspan(!rest_.empty()); }

  private:
    char front() const { return static_cast<char>(rest_.front()); }
    bool is_space() const { return front() == ' ' || (front() >= '\t' && front() <= '\r'); }
    bool is_digit() const { return front() >= '0' && front() <= '9'; }
    void skip() { rest_ = rest_.subspan(1); }

    std::span<const std::byte> rest_;
};

} // namespace

// `srgb` must hold at least 3 * width * height bytes, which isn't checked here. The samples become
// linear before halved() averages them: means of sRGB codes would be too dark.
Photograph::Photograph(std::uint32_t width, std::uint32_t height, std::span<const std::byte> srgb) {
    Level& whole = levels_.emplace_back(Level{width, height, {}});
    whole.pixels.reserve(std::size_t{width} * height);
    const auto sample = [&](std::size_t at) {
        return linear_values[std::to_integer<std::size_t>(srgb[at])];
    };
    for (std::size_t at = 0; whole.pixels.size() < std::size_t{width} * height; at += 3)
        whole.pixels.push_back(sensor_colour({sample(at), sample(at + 1), sample(at + 2)}));
    // 640 by 480 pixels end with a ninth level of 2 by 1. `whole` mustn't be used from here on, as
    // push_back may move the levels.
    while (levels_.back().width > 1 && levels_.back().height > 1)
        levels_.push_back(halved(levels_.back()));
}

std::shared_ptr<const Photograph> Photograph::read(std::span<const std::byte> ppm) {
    if (ppm.size() < 2 || ppm[0] != std::byte{'P'} || ppm[1] != std::byte{'6'}) return nullptr;
    Head head(ppm.subspan(2));
    const auto width = head.number(), height = head.number(), brightest = head.number();
    // An empty optional differs from 255 too, so a missing third number also ends here.
    if (!width || !height || *width == 0 || *height == 0 || brightest != 255) return nullptr;
    const auto samples = head.samples();
    if (samples.size() < std::size_t{3} * *width * *height) return nullptr;
    return std::make_shared<const Photograph>(*width, *height, samples);
}

const Photograph::Level& Photograph::level(float detail) const {
    const float pixels = std::max(detail * static_cast<float>(levels_[0].width), 1.0f);
    // The maximum above keeps the logarithm from going negative. For a width of 1024, a detail of
    // 0.01 is 10.24 pixels, so level 3 is taken, whose pixels span 8.
    const auto halvings = static_cast<std::size_t>(std::log2(pixels));
    return levels_[std::min(halvings, levels_.size() - 1)];
}

Rgb Photograph::Level::at(float x, float y) const {
    const auto place = [](float at, std::uint32_t size) {
        // Pixel centres lie at halves. With a size of 4, 0.5 becomes 1.5, midway between pixels 1
        // and 2, while 0 and 1 are held at pixels 0 and 3.
        const float pixel =
            std::clamp(at * static_cast<float>(size) - 0.5f, 0.0f, static_cast<float>(size - 1));
        const auto first = static_cast<std::uint32_t>(pixel);
        return std::tuple(first, std::min(first + 1, size - 1), pixel - static_cast<float>(first));
    };
    const auto [left, right, across] = place(x, width);
    const auto [upper, lower, down] = place(y, height);
    const auto row = [&, left = left, right = right, across = across](std::size_t number) {
        const Rgb* const first = &pixels[number * width];
        return first[left] * (1 - across) + first[right] * across;
    };
    return row(upper) * (1 - down) + row(lower) * down;
}

} // namespace chip
