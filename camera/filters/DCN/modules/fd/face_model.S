// What face_model.cpp has written.

    .section .rodata.fwDetectorFaceModel, "a"
    .balign 16
    .globl fwDetectorFaceModel
fwDetectorFaceModel:
    .incbin MODEL_FILE

    .section .note.GNU-stack, "", %progbits
