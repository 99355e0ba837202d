#include "neural/target/firmware.h"

int main() {
    neural::start().Idle();
    return 0; // never
}
