#pragma once
// A self-test of the key-point operation, from five files on the host: "operationbuf.bin" and
// "actionbuf.bin" with lists, of which the first items count; "iobuf0.bin" with the input;
// "iobuf1.bin" and "iobuf2.bin" with what is to come out. What has come out is saved under "ref/".

class CObject;

/// Runs on the caller's task. Its outcome is in the log.
void execGPCommand(const CObject& caller);
