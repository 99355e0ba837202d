#include "alwayson/OSPRY/baseband/UartBasebandService.h"
#include "alwayson/OSPRY/serial/OSPRYSerialDevice.h"
#include "alwayson/services.h"

namespace {

constexpr std::uint32_t modem_trace_index = 0;

constinit dev_uart modem_uart;
OSPRYSerialDevice modem_device(zeph::board::modem_port, &modem_uart);
BasebandLink modem_link(modem_trace_index, modem_device, BasebandLink::starts_disabled,
                        zeph::board::modem_baud_rate);
UartBasebandService baseband_service(modem_link);

} // namespace

constinit OSPRYService* const OSPRY_services::baseband = &baseband_service;

void OSPRY_modem_link_start(RunLoop* loop) {
    KOR_dev_configure_mmio(&modem_uart, zeph::board::modem_port.address, zeph::board::window_size);
    modem_uart.interrupt = zeph::board::modem_port.interrupt;
    modem_link.start(loop);
}
