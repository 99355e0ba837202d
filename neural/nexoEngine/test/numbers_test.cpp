// The numbers that come out of the firmware and the engine, judged by XNNPACK.

#include "neural/nexoEngine/test/chains.h"
#include "neural/nexoEngine/test/subject.h"

#include <xnnpack.h>

namespace {

using Bytes = std::vector<std::byte>;

/// XNNPACK has all operators for both elements; its unsigned weights have their zero at 128.
template <typename T>
Bytes judge_layer(const chip::NetworkLayer& it, const chip::TensorShape& in, Bytes input) {
    const chip::TensorShape out = it.output(in);
    // XNNPACK may read up to XNN_EXTRA_BYTES past the end of its input. The input is passed by
    // value so that it can grow here; the output gets the same margin and loses it before it is
    // returned.
    input.resize(input.size() + XNN_EXTRA_BYTES);
    Bytes output(out.size() + XNN_EXTRA_BYTES);
    const auto* const from = reinterpret_cast<const T*>(input.data());
    auto* const to = reinterpret_cast<T*>(output.data());
    // The layer's limits may lie outside the range of the element, and a bare cast would wrap
    // them. A maximum of 255 becomes 127 for int8, not -1.
    const auto min = static_cast<T>(std::max<int>(it.min, std::numeric_limits<T>::min()));
    const auto max = static_cast<T>(std::min<int>(it.max, std::numeric_limits<T>::max()));
    // The two arguments may have different types, such as two functions with different signatures,
    // so the choice has to be made at compile time.
    const auto pick = [](auto for_signed, auto for_unsigned) {
        if constexpr (std::is_signed_v<T>)
            return for_signed;
        else
            return for_unsigned;
    };
    // Passes what both kinds of operator take first: padding, kernel size, steps and a dilation of
    // 1. The rest differs and is appended by the caller.
    const auto create = [&](auto function, auto... rest) {
        EXPECT_EQ(function(it.padding.top, it.padding.right, it.padding.bottom, it.padding.left,
                           it.height, it.width, it.step_y, it.step_x, 1, 1, rest...),
                  xnn_status_success);
    };

    xnn_operator_t op = nullptr;
    if (it.operation == chip::layer::Operation::max_pooling) {
        create(pick(xnn_create_max_pooling2d_nhwc_s8, xnn_create_max_pooling2d_nhwc_u8),
               in.channels, in.channels, in.channels, min, max, 0, &op);
        pick(xnn_setup_max_pooling2d_nhwc_s8,
             xnn_setup_max_pooling2d_nhwc_u8)(op, 1, in.height, in.width, from, to, nullptr);
    } else {
        std::vector<T> weights;
        // Adding 128 moves -128..127 to 0..255 for unsigned weights: -3 becomes 125. With the
        // kernel's zero at 128 the products stay the same.
        for (const std::int8_t weight : it.weights)
            weights.push_back(static_cast<T>(weight + pick(0, 128)));
        // XNNPACK rescales by input scale * kernel scale / output scale. With 1.0 for input and
        // output, the layer's own scale is the whole factor. The signed operator takes no zero for
        // its kernel, so that argument is a pack that may be empty.
        const auto convolution = [&](auto function, auto... kernel_zero) {
            create(function, it.groups, in.channels / it.groups, out.channels / it.groups,
                   in.channels, out.channels, in.zero, 1.0f, kernel_zero..., it.scale,
                   weights.data(), it.bias.data(), out.zero, 1.0f, min, max, 0, &op);
        };
        if constexpr (std::is_signed_v<T>)
            convolution(xnn_create_convolution2d_nhwc_qs8);
        else
            convolution(xnn_create_convolution2d_nhwc_qu8, 128);
        pick(xnn_setup_convolution2d_nhwc_qs8,
             xnn_setup_convolution2d_nhwc_qu8)(op, 1, in.height, in.width, from, to, nullptr);
    }
    EXPECT_EQ(xnn_run_operator(op, nullptr), xnn_status_success);
    xnn_delete_operator(op);
    output.resize(out.size());
    return output;
}

// Feeds each layer's output to the next one and follows the shape along with it, as the shape
// decides both the sizes and whether signed or unsigned operators are used. The input itself is
// copied and stays as it is.
Bytes judge(const chip::Network& network, std::span<const std::byte> input) {
    EXPECT_EQ(xnn_initialize(nullptr), xnn_status_success);
    Bytes data(input.begin(), input.end());
    chip::TensorShape shape = network.input;
    for (const chip::NetworkLayer& it : network.layers) {
        data = shape.element == chip::layer::Element::int8
                   ? judge_layer<std::int8_t>(it, shape, data)
                   : judge_layer<std::uint8_t>(it, shape, data);
        shape = it.output(shape);
    }
    return data;
}

} // namespace

TEST_F(NeuralEngine, RandomChainsEqualXnnpack) {
    std::uint32_t digest = chip::digest({});
    // Counts outputs with more than eight different values. More than 225 of the 300 chains must
    // have them.
    std::size_t lively = 0;
    for (std::uint32_t seed = 0; seed < chain_count; ++seed) {
        const chip::Network network = chip::random_network(seed);
        // Odd seeds get wrong links, which loading has to put right. The digest holds for the
        // image too only while both runs build and fill their networks alike.
        Subject it(host, {network}, {.wrong_links = seed % 2 != 0});
        chip::fill_randomly(it.input(), seed);
        ASSERT_TRUE(it.start()) << seed << log;
        // Priorities go round from 2 to 7, so the chains pass through all six.
        ASSERT_EQ(it.run(it.call(2 + seed % 6)), ProgramEvent::completed) << seed;
        const Bytes wanted = judge(network, it.input());
        ASSERT_TRUE(std::ranges::equal(it.output(), wanted)) << seed;
        digest = chip::digest(wanted, digest);
        lively += std::set(wanted.begin(), wanted.end()).size() > 8;
        // The program must be unloaded before the next seed, because there are more chains than
        // the 256 programs that the firmware can hold.
        ASSERT_TRUE(it.stop());
    }
    EXPECT_GT(lively, chain_count * 3 / 4) << "clamped results would prove little";
    EXPECT_EQ(digest, chains_digest);
}

TEST_F(NeuralEngine, EachProcedureRunsItsOwnOperation) {
    const std::vector networks{chip::random_network(11), chip::random_network(12),
                               chip::random_network(13)};
    // 1,020 bytes is one word below the size at which a first TD is refused, so the copies of it
    // are tested near their limit.
    Subject it(host, networks, {.td_size = 1020, .wrong_links = true});
    ASSERT_TRUE(it.start());
    // More calls than the process has slots, so that each copy of a first TD gets its turn.
    for (std::uint32_t call = 0; call < 100; ++call) {
        const std::uint32_t procedure = call % 3;
        chip::fill_randomly(it.input(procedure), call);
        ASSERT_EQ(it.run(it.call(4, procedure)), ProgramEvent::completed);
        // The three networks differ, so a call that ran another procedure's operation, or an old
        // copy of its first TD, would give other numbers.
        ASSERT_TRUE(std::ranges::equal(it.output(procedure),
                                       judge(networks[procedure], it.input(procedure))))
            << call;
    }
}
