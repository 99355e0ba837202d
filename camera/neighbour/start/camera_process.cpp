/*
 * Runs lindu::reset in a process that serves a host.
 */
#include "chip/native/process.h"
#include "platform/lindu/native/reset.h"

int main() { return chip::serve_host(lindu::reset); }
