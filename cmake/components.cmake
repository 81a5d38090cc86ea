# A component is a folder with a build file of a few lines:
#
#   component(core/memory/dsm
#       PUBLIC watermark.h
#       NEEDS core/kernel core/services/utils)
#
# Its sources, its tests (*_test.cpp) and its benchmarks (bench/*.cpp) are found, so nobody adds to
# a common list.
#
#   SHARED        a shared object in place of an archive
#   PUBLIC        headers that others may include, besides the one named like the folder and those
#                 for tests (testing*)
#   NEEDS         the components whose headers it includes
#   LINKS         host libraries
#   TEST_NEEDS    what only its tests and benchmarks stand on
#   TEST_MODULES  customer modules that they load: a source (testing/port.cpp), or the name of a
#                 module that is added elsewhere (hello). PORT_IMAGE and HELLO_IMAGE are their paths.
#   TEST_APPLICATIONS  trusted applications that they install (probe, keyrix32)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# The target is a 32-bit core. The firmware's heap hands out blocks on 4-byte boundaries, which is
# enough for the target's 64-bit loads and for this host's; hence no alignment check.
add_compile_options(-m32 -msse2 -mfpmath=sse -g -Wall -Wextra -Wshadow -Werror -fno-strict-aliasing
                    -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=)
add_link_options(-m32 -pie)
if(SANITIZE)
    set(flags -fsanitize=address,undefined -fno-sanitize=alignment -fno-sanitize-recover=all)
    add_compile_options(-O1 -fno-omit-frame-pointer ${flags})
    add_link_options(${flags})
    enable_testing()
    include(GoogleTest)
else()
    add_compile_options(-O2)
endif()

find_program(compiler_cache ccache)
if(compiler_cache)
    # With paths counted from the tree's root, clones and build folders share what was compiled.
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_MAXSIZE=20G ${compiler_cache})
endif()

include(${CMAKE_CURRENT_LIST_DIR}/rules.cmake)

function(add_components)
    foreach(layer ${ARGV})
        file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${layer}/CMakeLists.txt)
        foreach(file ${files})
            get_filename_component(folder ${file} DIRECTORY)
            add_subdirectory(${folder})
        endforeach()
    endforeach()
    refuse_cycles()
    write_component_list()
endfunction()

function(target_names out)
    string(REPLACE "/" "_" names "${ARGN}")
    set(${out} ${names} PARENT_SCOPE)
endfunction()

# What a test or benchmark program gets besides its component.
function(equip program needs modules applications)
    target_names(targets ${needs})
    target_link_libraries(${program} ${targets})
    foreach(application ${applications})
        add_dependencies(${program} ${application}_mbn)
    endforeach()
    foreach(module ${modules})
        get_filename_component(name ${module} NAME_WE)
        if(module MATCHES "\\.cpp$" AND NOT TARGET ${name}_bin)
            add_customer_module(${name} ${module})
        endif()
        string(TOUPPER ${name}_IMAGE macro)
        add_dependencies(${program} ${name}_bin)
        target_compile_definitions(${program} PRIVATE
            ${macro}="$<TARGET_FILE_DIR:${name}_module>/${name}.bin")
    endforeach()
endfunction()

function(component path)
    cmake_parse_arguments(PARSE_ARGV 1 arg SHARED ""
        "PUBLIC;NEEDS;LINKS;TEST_NEEDS;TEST_MODULES;TEST_APPLICATIONS")
    target_names(name ${path})
    target_names(needs ${arg_NEEDS})

    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
    file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
    list(REMOVE_ITEM sources ${tests} ${CMAKE_CURRENT_SOURCE_DIR}/main.cpp)

    if(sources)
        set(scope PUBLIC)
        set(kind STATIC)
        if(arg_SHARED)
            set(kind SHARED)
        endif()
        add_library(${name} ${kind} ${sources})
        # The lowest components need each other.
        set_target_properties(${name} PROPERTIES LINK_INTERFACE_MULTIPLICITY 3)
    else()
        set(scope INTERFACE)
        add_library(${name} INTERFACE)
    endif()
    target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} ${scope} ${needs} ${arg_LINKS})
    hold_to_rules(${name} ${path} "${arg_PUBLIC}" "${arg_NEEDS}")

    if(tests AND SANITIZE)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test ${name} gtest_main gtest)
        equip(${name}_test "${arg_TEST_NEEDS}" "${arg_TEST_MODULES}" "${arg_TEST_APPLICATIONS}")
        # Tests are most of what is compiled. Without any optimisation some would run too long.
        target_compile_options(${name}_test PRIVATE -Og)
        # Each test runs in a process of its own: the firmware keeps static state. The closing line
        # must be the last: status 0 alone is also what a power-off halfway gives.
        gtest_discover_tests(${name}_test TEST_PREFIX "${path}: " DISCOVERY_TIMEOUT 60
            PROPERTIES TIMEOUT 300 PASS_REGULAR_EXPRESSION "PASSED  . 1 test..$")
    endif()
    if(benches AND NOT SANITIZE)
        add_executable(${name}_bench EXCLUDE_FROM_ALL ${benches})
        target_link_libraries(${name}_bench ${name} benchmark_main benchmark gtest)  # for the fixtures
        equip(${name}_bench "${arg_TEST_NEEDS}" "${arg_TEST_MODULES}" "${arg_TEST_APPLICATIONS}")
    endif()
endfunction()
