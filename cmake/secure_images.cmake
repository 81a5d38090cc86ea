# What the secure world loads. Everything of it is built into one folder, which the firmware's
# programs find by looking upwards from their own.
#
#   trusted_application(keyrix32 keymaster/entry)
#
# stands behind the component that holds the application's entry. It makes the shared object of that
# component and what it needs (target keyrix32, which a test may link), and the stripped image
# keyrix32.mbn (target keyrix32_mbn). Every start installs the image, unless it is FOR_TESTS.

set(secure_folder ${CMAKE_BINARY_DIR}/secure_world)

add_custom_target(secure_images)
file(GENERATE OUTPUT ${secure_folder}/images
    CONTENT "$<JOIN:$<TARGET_PROPERTY:secure_images,FILE_NAMES>,\n>\n")

function(secure_image name library)
    cmake_parse_arguments(PARSE_ARGV 2 arg FOR_TESTS "" "")
    # An image names no place: it finds only the library that the world has accepted before it.
    set_target_properties(${library} PROPERTIES SKIP_BUILD_RPATH ON)
    add_custom_command(OUTPUT ${secure_folder}/${name}.mbn
        COMMAND ${CMAKE_OBJCOPY} --strip-all $<TARGET_FILE:${library}> ${secure_folder}/${name}.mbn
        DEPENDS ${library})
    add_custom_target(${name}_mbn DEPENDS ${secure_folder}/${name}.mbn)
    if(NOT arg_FOR_TESTS)
        add_dependencies(secure_images ${name}_mbn)
        set_property(TARGET secure_images APPEND PROPERTY FILE_NAMES ${name}.mbn)
    endif()
endfunction()

function(trusted_application name path)
    target_names(entry ${path})
    add_library(${name} SHARED $<TARGET_OBJECTS:${entry}>)
    target_link_libraries(${name} PRIVATE ${entry})
    target_link_options(${name} PRIVATE -Wl,-Bsymbolic,-z,now,--no-undefined)
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
    secure_image(${name} ${name} ${ARGN})
endfunction()
