/*
 * Hands control to OSPRY_main() and returns 0 if that comes back.
 */
#include "alwayson/main.h"

int main() {
    OSPRY_main();
    return 0;
}
