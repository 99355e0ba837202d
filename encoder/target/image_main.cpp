/*
 * Enters the firmware from main(), which gets no return from it.
 */
#include "encoder/target/main.h"

int main() { encoder_main(); }
