/*
 * Lays out a model's parameters, layers and keyword states as one run of bytes, with a header that
 * says where each section is. write() builds the sections of varying size first, because the
 * header needs their sizes, and then joins everything in the order of the offsets. The append()
 * overloads copy values as they lie in memory, so byte order and padding are those of the machine
 * that runs this.
 */
#pragma once
// Puts a configuration blob together, for the trainer and for tests.

#include "alwayson/audio/keyword/blob_wire.h"

#include <span>
#include <vector>

namespace trainer {

using Blob = std::vector<std::byte>;

template <typename T>
void append(Blob& blob, const T& value) {
    for (const std::byte byte : std::as_bytes(std::span(&value, 1)))
        blob.push_back(byte);
}
// Writes no count; whoever reads the values must find it elsewhere, as write() does by putting
// count(states) before the states.
template <typename T>
void append(Blob& blob, const std::vector<T>& values) {
    for (const T& value : values)
        append(blob, value);
}
/// Values and vectors of them, one after another.
Blob bytes_of(const auto&... values) {
    // The fold runs from left to right, so the order of the arguments is the layout.
    Blob blob;
    (append(blob, values), ...);
    return blob;
}

struct BlobDescription {
    static constexpr std::uint32_t buffer_size = 40960;

    struct Layer {
        nde::LayerKind kind;
        std::uint32_t outputs;
        Blob data{};
    };
    nde::ModelParameters model{};
    nde::FrontEndParameters frontEnd{};
    nde::NormParameters norm{};
    nde::NetworkHeader network{}; ///< its outputs and its count of layers follow from these
    std::vector<Layer> layers{};
    std::vector<std::vector<nde::StateEntry>> models{};

    /// The work area is the rest of the hub's buffer.
    Blob write() const {
        const Blob net = networkSection();
        Blob keywords = bytes_of(count(models));
        for (const auto& states : models)
            append(keywords, bytes_of(count(states), states));

        nde::BlobHeader header;
        // Each section starts where the one before it ends. The order must match that of
        // bytes_of() below.
        header.offModel = sizeof header;
        header.offFrontEnd = header.offModel + sizeof model;
        header.offNorm = header.offFrontEnd + sizeof frontEnd;
        header.offNet = header.offNorm + sizeof norm;
        header.sizeNet = count(net);
        header.offKeyword = header.offNet + header.sizeNet;
        header.sizeKeyword = count(keywords);
        header.offWork = header.offKeyword + header.sizeKeyword;
        // Sections that end at 30,000 leave 10,960 bytes. They have to fit into buffer_size, as
        // the subtraction is unsigned.
        header.sizeWork = buffer_size - header.offWork;
        return bytes_of(header, model, frontEnd, norm, net, keywords);
    }

    Blob networkSection() const {
        nde::NetworkHeader header = network;
        header.layers = count(layers);
        // There must be at least one layer.
        header.outputs = layers.back().outputs;
        Blob table, data;
        for (const Layer& layer : layers) {
            // The offset is taken before the layer's data is added, and counts from the start of
            // all layers' data. Layers of 40, 0 and 100 bytes get the offsets 0, 40 and 40.
            append(table,
                   nde::LayerEntry{layer.kind, layer.outputs, count(data), count(layer.data)});
            append(data, layer.data);
        }
        return bytes_of(header, table, data);
    }

  private:
    static std::uint32_t count(const auto& values) {
        return static_cast<std::uint32_t>(values.size());
    }
};

} // namespace trainer
