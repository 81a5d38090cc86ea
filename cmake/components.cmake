# A component is a folder with a build file of a few lines:
#
#   component(core/memory/dsm
#       NEEDS core/kernel core/services)
#
# Its sources, its tests (*_test.cpp) and its benchmarks (bench/*.cpp) are found, so nobody adds to
# a common list. NEEDS names other components, LINKS names host libraries.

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
    set(CMAKE_CXX_COMPILER_LAUNCHER ${compiler_cache})
endif()

function(add_components)
    foreach(layer ${ARGV})
        file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${layer}/CMakeLists.txt)
        foreach(file ${files})
            get_filename_component(folder ${file} DIRECTORY)
            add_subdirectory(${folder})
        endforeach()
    endforeach()
endfunction()

function(target_names out)
    string(REPLACE "/" "_" names "${ARGN}")
    set(${out} ${names} PARENT_SCOPE)
endfunction()

# Refuses a host header outside platform/ and an include of an upper layer.
function(check_includes target)
    set(stamp ${CMAKE_CURRENT_BINARY_DIR}/includes.checked)
    file(GLOB files CONFIGURE_DEPENDS *.h *.cpp)
    add_custom_command(OUTPUT ${stamp}
        COMMAND ${CMAKE_COMMAND} -D ROOT=${CMAKE_SOURCE_DIR} -D FOLDER=${CMAKE_CURRENT_SOURCE_DIR}
                -P ${CMAKE_SOURCE_DIR}/cmake/check_includes.cmake
        COMMAND ${CMAKE_COMMAND} -E touch ${stamp}
        DEPENDS ${files} ${CMAKE_SOURCE_DIR}/cmake/check_includes.cmake
        COMMENT "Checking the includes of ${target}")
    add_custom_target(${target}_includes DEPENDS ${stamp})
    add_dependencies(${target} ${target}_includes)
endfunction()

function(component path)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "NEEDS;LINKS")
    target_names(name ${path})
    target_names(needs ${arg_NEEDS})

    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
    file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
    list(REMOVE_ITEM sources ${tests} ${CMAKE_CURRENT_SOURCE_DIR}/main.cpp)

    if(sources)
        set(scope PUBLIC)
        set(kind STATIC)
        if(SHARED IN_LIST ARGN)
            set(kind SHARED)
        endif()
        add_library(${name} ${kind} ${sources})
        # The lowest components need each other.
        set_target_properties(${name} PROPERTIES LINK_INTERFACE_MULTIPLICITY 3)
        check_includes(${name})
    else()
        set(scope INTERFACE)
        add_library(${name} INTERFACE)
    endif()
    target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} ${scope} ${needs} ${arg_LINKS})

    if(tests AND SANITIZE)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test ${name} gtest_main gtest)
        # Each test runs in a process of its own: the firmware keeps static state.
        gtest_discover_tests(${name}_test TEST_PREFIX "${path}: " DISCOVERY_TIMEOUT 60
            PROPERTIES TIMEOUT 120)
    endif()
    if(benches AND NOT SANITIZE)
        add_executable(${name}_bench EXCLUDE_FROM_ALL ${benches})
        target_link_libraries(${name}_bench ${name} benchmark_main benchmark)
    endif()
endfunction()
