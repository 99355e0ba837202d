#include "alwayson/wireless/TULODevice.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/kernel/log.h"

namespace {

using ChargerCommand = zeph::wireless::Command;

/// What the bus carries well within a transfer's time limit.
constexpr std::size_t longest_charger_transfer = 1024;
constexpr OSPRYResult empty_descriptor = 0xe00002ca;

OSPRYResult logged_result(const char* format, OSPRYResult result) {
    if (result != OSPRY_OK) OSPRY_log(OSPRY_level::error, "TULODevice", __LINE__, format, result);
    return result;
}

constexpr BusOperation select_command =
    BusOperation::with_value(BusOperation::address_to_write, zeph::wireless::command);

} // namespace

TULODevice::TULODevice()
    : bus_(static_cast<I2CSCMController*>(OSPRYBoard::get().scriptBusForKind(OSPRYBoard::charger)),
           zeph::board::charger_address_byte,
           OSPRYBoard::get().channels(OSPRYBoard::charger)->immediate),
      pin_(OSPRYBoard::get().pin(OSPRYBoard::charger_pin)) {}

OSPRYResult TULODevice::start(RunLoop* loop, InputHandler input, TransactionLog::Sink log,
                              void* context) {
    input_ = input;
    log_.sink = log;
    log_.context = context;
    if (const OSPRYResult result = bus_.open()) return result;
    further_report_.init<&TULODevice::interrupt>(this);
    loop->addEventSource(&further_report_);
    interrupt_.init<&TULODevice::interrupt>(this);
    interrupt_.setPin(pin_);
    interrupt_.setConfig(1, kor_gpio::level_high);
    interrupt_.oneShot = true;
    loop->addEventSource(&interrupt_);
    listen(0);
    return OSPRY_OK;
}

void TULODevice::enableTransportLogging(bool on) {
    OSPRY_log(OSPRY_level::information, "TULODevice", __LINE__, "%s [enable: %u]",
              "enableTransportLogging", on);
    logs_ = on;
}

OSPRYResult TULODevice::transfer(std::initializer_list<BusOperation> steps,
                                 std::span<std::byte> received) {
    const OSPRYResult result = bus_.transfer(BusOperations(steps), received);
    if (logs_) log_.write(steps, received);
    return result;
}

OSPRYResult TULODevice::read(zeph::wireless::Register address, std::span<std::byte> data) {
    return transfer({BusOperation::with_value(BusOperation::address_to_read, address),
                     BusOperation::reading(static_cast<std::uint16_t>(data.size()))},
                    data);
}

OSPRYResult TULODevice::getVendorID(std::uint16_t& id) {
    return logged_result("getVendorID result: 0x%08x",
                         read(zeph::wireless::vendor_id, OSPRY_room_of(id)));
}

OSPRYResult TULODevice::getProductID(std::uint16_t& id) {
    return logged_result("getProductID result: 0x%08x",
                         read(zeph::wireless::product_id, OSPRY_room_of(id)));
}

OSPRYResult TULODevice::getReportDescriptor(std::span<std::byte>& buffer) {
    const auto fetch = [&] {
        std::uint16_t length = 0;
        if (const OSPRYResult result =
                read(zeph::wireless::descriptor_length, OSPRY_room_of(length)))
            return result;
        if (length > std::min(buffer.size(), longest_charger_transfer)) return OSPRY_ERR_OVERRUN;
        if (length == 0) return empty_descriptor;
        return read(zeph::wireless::descriptor, buffer = buffer.first(length));
    };
    return logged_result("getReportDescriptor result: 0x%08x", fetch());
}

OSPRYResult TULODevice::setReport(ReportType type, OSPRYBytes report) {
    const auto send = [&] {
        if (report.empty()) return OSPRY_ERR_BAD_ARGUMENT;
        if (report.size() > longest_charger_transfer) return OSPRY_ERR_OVERRUN;
        const ChargerCommand command{ChargerCommand::code_of(type), ChargerCommand::set_report,
                                     static_cast<std::uint8_t>(report[0])};
        const auto length = static_cast<std::uint16_t>(report.size() - 1);
        std::uint8_t status = 0;
        const OSPRYResult result =
            transfer({select_command, BusOperation::writing(OSPRY_bytes_of(command)),
                      BusOperation::writing(OSPRY_bytes_of(length)),
                      BusOperation::writing(report.subspan(1)), BusOperation::reading(1)},
                     OSPRY_room_of(status));
        return status != 0 ? OSPRY_ERR_DEVICE : result;
    };
    return logged_result("setReport result: 0x%08x", send());
}

OSPRYResult TULODevice::getReportInfo(ReportType type, std::uint8_t number, std::uint16_t& length) {
    const ChargerCommand command{ChargerCommand::code_of(type), ChargerCommand::get_report, number};
    zeph::wireless::Answer answer{};
    OSPRYResult result = transfer({select_command, BusOperation::writing(OSPRY_bytes_of(command)),
                                   BusOperation::reading(sizeof answer)},
                                  OSPRY_room_of(answer));
    length = answer.length;
    if (result == OSPRY_OK)
        result = answer.status != 0   ? OSPRY_ERR_DEVICE
                 : length == 0        ? OSPRY_ERR_UNSUPPORTED
                 : length > UINT8_MAX ? OSPRY_ERR_OVERRUN
                                      : OSPRY_OK;
    return logged_result("getReportInfo result: 0x%08x", result);
}

OSPRYResult TULODevice::getReport(ReportType type, std::uint8_t number,
                                  std::span<std::byte>& buffer) {
    const auto fetch = [&] {
        std::uint16_t length = 0;
        if (const OSPRYResult result = getReportInfo(type, number, length)) return result;
        if (buffer.size() <= length) return OSPRY_ERR_OVERRUN;
        buffer = buffer.first(1 + length);
        buffer[0] = std::byte{number};
        return transfer({BusOperation::reading(length)}, buffer.subspan(1));
    };
    return logged_result("getReport result: 0x%08x", fetch());
}

// --- input reports ----------------------------------------------------------------------------

void TULODevice::interrupt() {
    constexpr std::uint64_t pause_after_failure = 100'000; // microseconds
    interrupt_.disable();
    further_report_.cancel();
    interrupt_.clearPending();
    std::byte room[64];
    std::span<std::byte> report = room;
    const bool has_read = getReport(ReportType::input, 0, report) == OSPRY_OK;
    if (has_read) input_(log_.context, report.subspan(1));
    listen(has_read ? 0 : pause_after_failure);
}

/// Only a change of the pin interrupts: a report that waits already is fetched after the pause.
void TULODevice::listen(std::uint64_t pause) {
    interrupt_.enable();
    bool is_high = false;
    OSPRY_gpio_controller_for(pin_).read_level(OSPRY_gpio_pin_index(pin_), &is_high);
    if (is_high) further_report_.arm(pause, 0);
}
