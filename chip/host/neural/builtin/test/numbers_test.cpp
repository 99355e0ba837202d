// Every procedure that can be called, judged by XNNPACK. The judge keeps half floats as floats.

#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/readings.h"
#include "chip/host/neural/builtin/samples.h"

#include <xnnpack.h>

namespace chip::builtin {
namespace {

using Values = std::vector<float>;

// Visits rows, then columns, then channels. This is the packed order that XNNPACK uses for
// pictures and for the kernel of a single output channel, so callers can simply push or read
// values in turn.
template <typename Visit>
void each_element(const Tensor& it, Visit visit) {
    for (std::uint32_t y = 0; y < it.height; ++y)
        for (std::uint32_t x = 0; x < it.width; ++x)
            for (std::uint32_t channel = 0; channel < it.channels; ++channel)
                visit(x, y, channel);
}

// Runs a procedure's steps a second time with XNNPACK. Its buffers have one float for each byte of
// the real ones, so the offsets of the tensors hold unchanged. A half float uses the first of its
// two places.
class Judge {
  public:
    Judge(const Procedure& procedure, const std::vector<Bytes>& inputs) {
        EXPECT_EQ(xnn_initialize(nullptr), xnn_status_success);
        // The buffers need their full size before the first step, because at() throws for a place
        // outside them.
        buffers_[scratch_bar].resize(procedure.scratch);
        buffers_[output_bar].resize(procedure.output);
        for (const std::byte byte : inputs[0])
            buffers_[input_bar].push_back(static_cast<std::uint8_t>(byte));
        // Only the correlation has a second input. Each pair of bytes becomes its value and a 0,
        // so the half at byte 6 is found at index 6.
        for (std::size_t at = 0; inputs.size() > 1 && at < inputs[1].size(); at += 2)
            buffers_[second_input_bar].insert(
                buffers_[second_input_bar].end(),
                {element(std::span(inputs[1]).subspan(at), tracker::template_, 0, 0), 0});
        // Steps run in the order of the procedure, since a later one may read what an earlier one
        // left in the scratch.
        for (const Step& step : procedure.steps)
            for (std::uint32_t object = 0; object < step.objects; ++object)
                work(step, object);
    }
    // Returns a reference, so that the same lookup serves for reading inputs and for storing
    // results.
    float& at(const Tensor& it, std::uint32_t x, std::uint32_t y, std::uint32_t channel,
              std::uint32_t object) {
        return buffers_[it.place.bar].at(offset_of(it, x, y, channel, object));
    }

  private:
    /// XNNPACK wants packed pixels, and has as many windows as fit: it gets just the input that
    /// lies under ours, with its padding. That is all unsigned, so 0 does for a pooling too.
    void work(const Step& step, std::uint32_t object) {
        const NetworkLayer& it = step.layer;
        const Tensor &in = step.input, &out = step.output;
        Tensor padded = in;
        // The windows for 64 outputs with a step of 2 and a width of 3 span 63 * 2 + 3 = 129
        // columns.
        padded.width = (out.width - 1) * it.step_x + it.width;
        padded.height = (out.height - 1) * it.step_y + it.height;
        Values input;
        each_element(padded, [&](std::uint32_t x, std::uint32_t y, std::uint32_t channel) {
            // The coordinates are unsigned: left of the input or above it they wrap round to huge
            // numbers, so one comparison for each axis catches the padding on all sides.
            x -= it.padding.left, y -= it.padding.top;
            input.push_back(x < in.width && y < in.height ? at(in, x, y, channel, object) : 0);
        });
        // XNNPACK may read a little past the end of its input and asks for this much room. Here it
        // is counted in values, which leaves enough in bytes too.
        input.resize(input.size() + XNN_EXTRA_BYTES);
        const Values output = out.element == Element::half ? in_floats(step, padded, input)
                                                           : in_bytes(step, padded, input);
        each_element(out, [&, next = output.begin()](auto x, auto y, auto channel) mutable {
            at(out, x, y, channel, object) = *next++;
        });
    }

    // The first arguments are the same for pooling and for both convolutions. The four zeros are
    // the padding, which work has already put into the input, and the two ones are the dilation.
    static void create(const NetworkLayer& it, auto function, auto... rest) {
        EXPECT_EQ(function(0, 0, 0, 0, it.height, it.width, it.step_y, it.step_x, 1, 1, rest...),
                  xnn_status_success);
    }
    static void finish(xnn_operator_t op) {
        EXPECT_EQ(xnn_run_operator(op, nullptr), xnn_status_success);
        xnn_delete_operator(op);
    }

    static Values in_bytes(const Step& step, const Tensor& in, const Values& values) {
        const NetworkLayer& it = step.layer;
        const Tensor& out = step.output;
        // XNNPACK's output is unsigned here, so a signed result is shifted by 128 and back again
        // below: -3 travels as 125. Its limits of 0 and 255 thereby become -128 and 127.
        const int zero = out.element == Element::int8 ? 128 : 0;
        const std::vector<std::uint8_t> input(values.begin(), values.end());
        std::vector<std::uint8_t> output(out.width * out.height * out.channels), weights;
        // Weights are shifted in the same way, with 128 given as their zero point. A weight of
        // -128 becomes 0, and 127 becomes 255.
        for (const std::int8_t weight : it.weights)
            weights.push_back(static_cast<std::uint8_t>(weight + 128));
        xnn_operator_t op = nullptr;
        const bool pools = it.operation == layer::Operation::max_pooling;
        if (pools)
            create(it, xnn_create_max_pooling2d_nhwc_u8, in.channels, in.channels, in.channels, 0,
                   255, 0, &op);
        else
            create(it, xnn_create_convolution2d_nhwc_qu8, it.groups, in.channels / it.groups,
                   out.channels / it.groups, in.channels, out.channels, 0, 1.0f, 128, it.scale,
                   weights.data(), it.bias.data(), zero, 1.0f, 0, 255, 0, &op);
        (pools ? xnn_setup_max_pooling2d_nhwc_u8 : xnn_setup_convolution2d_nhwc_qu8)(
            op, 1, in.height, in.width, input.data(), output.data(), nullptr);
        finish(op);
        Values result;
        for (const std::uint8_t value : output)
            result.push_back(float(value - zero));
        return result;
    }

    Values in_floats(const Step& step, const Tensor& in, const Values& input) {
        const NetworkLayer& it = step.layer;
        const Tensor& out = step.output;
        Values weights(it.weights.begin(), it.weights.end()), bias(it.bias.begin(), it.bias.end());
        // A correlation takes its weights from a buffer, as halves of 2 bytes in rows of 2 *
        // it.width. The place belongs to the step, so the kernel is read as object 0 whichever
        // object is being worked on.
        if (it.operation == layer::Operation::correlation) {
            const Tensor kernel{
                step.weights, Element::half,       0, it.width, it.height, in.channels, 2,
                2 * it.width, step.weights_stride, 0};
            each_element(kernel,
                         [&](auto... where) { weights.push_back(at(kernel, where..., 0)); });
            // There is one output channel, so one bias.
            bias = {0};
        }
        Values output(out.width * out.height * out.channels);
        xnn_operator_t op = nullptr;
        create(it, xnn_create_convolution2d_nhwc_f32, 1, in.channels, out.channels, in.channels,
               out.channels, weights.data(), bias.data(), -INFINITY, INFINITY, 0, &op);
        xnn_setup_convolution2d_nhwc_f32(op, 1, in.height, in.width, input.data(), output.data(),
                                         nullptr);
        finish(op);
        // The float operator has no parameter for a scale, unlike the quantised one, which gets it
        // as the scale of its kernel.
        for (float& value : output)
            value *= it.scale;
        return output;
    }

    // Indexed by bar, so second_input_bar must stay the highest one in use.
    Values buffers_[second_input_bar + 1]; ///< a value for each byte
};

// The procedure's number is also the variant, so the procedures of a slot begin with different
// pictures.
void expect_equal(std::uint32_t slot, std::uint32_t number) {
    const Procedure procedure = procedure_of(slot, number);
    const std::vector inputs = sample_inputs(slot, number, number);
    const Bytes result = compute(procedure, inputs);
    // This has to stop the function, since the loops below read the result by the procedure's
    // offsets.
    ASSERT_EQ(result.size(), procedure.output);
    Judge judge(procedure, inputs);
    for (const Step& step : procedure.steps) {
        const Tensor& it = step.output;
        // Steps that write to the scratch are not compared themselves, but their errors show in
        // the outputs made from them.
        for (std::uint32_t object = 0; it.place.bar == output_bar && object < step.objects;
             ++object) {
            float largest = 0, error = 0;
            each_element(it, [&](auto... where) {
                const float wanted = judge.at(it, where..., object);
                largest = std::max(largest, std::fabs(wanted));
                error = std::max(error, std::fabs(element(result, it, where..., object) - wanted));
            });
            // Bytes must match exactly. Halves may differ by a thousandth of the object's largest
            // value, because they are rounded to 11 significant bits and the judge's floats are
            // not.
            EXPECT_LE(error, it.element == Element::half ? largest / 1000 : 0)
                << "slot " << slot << ", procedure " << number << ", at " << it.place.offset;
        }
    }
}

TEST(BuiltinNetworks, EveryProcedureEqualsXnnpack) {
    for (std::uint32_t slot = 0; const neural::link::Slot& it : neural::link::slots) {
        // Slots without a name are passed over but still counted, as the index is the slot's
        // number.
        for (std::uint32_t number = 0; it.name != nullptr && number <= it.last_procedure; ++number)
            expect_equal(slot, number);
        ++slot;
    }
}

} // namespace
} // namespace chip::builtin
