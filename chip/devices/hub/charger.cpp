/*
 * Answers a wireless charger's I2C registers and report commands. A write selects what to answer
 * and fills a byte queue, which send() then empties one byte at a time. Input reports wait in a
 * second queue, and the interrupt line stays high until the last one has been fetched.
 */
#include "chip/devices/hub/charger.h"

namespace chip::hub {

namespace wireless = zeph::wireless;

void Charger::report(const Bytes& input) {
    inputs_.push_back(input);
    interrupt_.set(true);
}

void Charger::answer_number(std::size_t value) {
    answer_.push_back(static_cast<std::uint8_t>(value));
    answer_.push_back(static_cast<std::uint8_t>(value >> 8));
}

std::uint8_t Charger::send() {
    if (answer_.empty()) return 0xff;
    const std::uint8_t next = answer_.front();
    answer_.pop_front();
    return next;
}

void Charger::receive(std::span<const std::uint8_t> bytes) {
    if (bytes.empty()) return; // a plain read goes on with the answer
    // A new request drops whatever was left unread of the previous answer.
    answer_.clear();
    switch (bytes[0]) {
    case wireless::command:
        return command(bytes.subspan(1));
    case wireless::product_id:
        return answer_number(product);
    case wireless::vendor_id:
        return answer_number(vendor);
    case wireless::descriptor_length:
        return answer_number(claimed_length.value_or(descriptor.size()));
    case wireless::descriptor:
        return answer_.assign(descriptor.begin(), descriptor.end());
    }
}

void Charger::command(std::span<const std::uint8_t> bytes) {
    using wireless::Command;
    constexpr std::size_t data_offset = sizeof(Command) + 2;
    if (bytes.size() < sizeof(Command)) return;
    const Command wanted{bytes[0], Command::Operation{bytes[1]}, bytes[2]};
    const bool is_feature = wanted.type_code == Command::code_of(wireless::ReportType::feature);

    if (wanted.operation == Command::set_report) {
        // The size test has to come before the length bytes are looked at. The length counts the
        // data alone and must match exactly, or the command gets no answer.
        if (!is_feature || bytes.size() < data_offset ||
            bytes.size() != data_offset + (bytes[3] | bytes[4] << 8))
            return;
        answer_.push_back(status);
        // A failing status is still answered, but the report isn't kept.
        if (status != 0) return;
        Bytes report(bytes.begin() + data_offset, bytes.end());
        features[wanted.number] = report;
        report.insert(report.begin(), wanted.number);
        return received.push_back(report);
    }

    Bytes data;
    // Every operation other than setting ends up here. A feature that was never set, or an empty
    // input queue, gives a length of 0.
    if (is_feature) {
        data = features[wanted.number];
    } else if (!inputs_.empty()) {
        data = inputs_.front();
        inputs_.pop_front();
        interrupt_.set(!inputs_.empty());
    }
    answer_.push_back(status);
    // A claimed length changes only the number that is announced; the real data follows unchanged.
    answer_number(claimed_length.value_or(data.size()));
    answer_.insert(answer_.end(), data.begin(), data.end());
}

} // namespace chip::hub
