#   korvo_image(NAME source... [LINK library...] WINDOW bytes)
#       a firmware image on this kernel. One of its sources holds the record (kernel/image.h).
function(korvo_image name)
    fw_image(${name} ${ARGN} SCRIPT ${PROJECT_SOURCE_DIR}/kernel/aarch64/korvo.ld LINK kernel)
    if(TARGET ${name})
        add_custom_command(TARGET ${name} POST_BUILD VERBATIM
            COMMAND ${PROJECT_SOURCE_DIR}/tools/stamp-image
                $<TARGET_FILE:${name}> "${FW_OUTPUT}/images/${name}.bin")
    endif()
endfunction()
