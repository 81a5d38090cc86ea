# Customers' modules: any folder's build file may have one.
#
#   add_customer_module(hello hello.cpp
#       SETTINGS start_priority=200 start_stack=16384)
#
# gives hello.bin in the build folder of the caller, and hello.elf beside it for a debugger. With the
# word DEBUG it is built without optimisation, and stops at its entry when there is a debugger's port.

# Modules are complete in themselves, whatever the firmware around them is built with. Their loader
# looks for no symbols: weak ones that nobody defines are null, and those of C++ that a process has
# only once are a module's own.
set(module_compile_options
    -m32 -msse2 -mfpmath=sse -O2 -g -Wall -Wextra -Wshadow -Werror -fPIC -ffreestanding
    -fvisibility=hidden -fno-gnu-unique -fno-exceptions $<$<COMPILE_LANGUAGE:CXX>:-fno-rtti>
    -fno-stack-protector -fno-asynchronous-unwind-tables -fcf-protection=none -fno-strict-aliasing
    -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=)

add_custom_target(customer_modules)

function(add_customer_module name)
    cmake_parse_arguments(PARSE_ARGV 1 arg DEBUG "" "SETTINGS")
    if(arg_DEBUG)
        list(APPEND module_compile_options -O0)
        # Compiled in this folder, not taken from another clone: the debugger looks for its sources here.
        list(REMOVE_ITEM CMAKE_CXX_COMPILER_LAUNCHER CCACHE_NOHASHDIR=1)
        list(APPEND arg_SETTINGS debug)
    endif()
    # A warning in a customer's own module must not keep the firmware from being built.
    if(NOT CMAKE_CURRENT_SOURCE_DIR MATCHES "/m2m/sdk(/|$)" AND
       NOT arg_UNPARSED_ARGUMENTS MATCHES "^testing/")
        list(REMOVE_ITEM module_compile_options -Werror)
    endif()
    add_library(${name}_module SHARED ${arg_UNPARSED_ARGUMENTS})
    target_link_libraries(${name}_module PRIVATE module_library gcc)
    set_target_properties(${name}_module PROPERTIES
        COMPILE_OPTIONS "${module_compile_options}"
        LINK_OPTIONS "-m32;-nostdlib;-Wl,-Bsymbolic,-z,now,-z,noexecstack,-z,text,-z,nodynamic-undefined-weak,--no-undefined,--gc-sections,-e,module_start"
        PREFIX "" OUTPUT_NAME ${name} SUFFIX .elf)
    add_custom_command(OUTPUT ${name}.bin
        COMMAND ${CMAKE_OBJCOPY} --strip-all $<TARGET_FILE:${name}_module> ${name}.stripped
        COMMAND module_image ${name}.stripped ${name}.bin ${arg_SETTINGS}
        DEPENDS module_image ${name}_module)
    if(arg_UNPARSED_ARGUMENTS MATCHES "^testing/")  # built for the tests that load it
        set_target_properties(${name}_module PROPERTIES EXCLUDE_FROM_ALL ON)
        add_custom_target(${name}_bin DEPENDS ${name}.bin)
    else()
        add_custom_target(${name}_bin ALL DEPENDS ${name}.bin)
        add_dependencies(customer_modules ${name}_bin)
    endif()
endfunction()
