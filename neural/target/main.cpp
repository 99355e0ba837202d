#include "neural/target/firmware.h"

int main() { neural::firmware_main(); }
