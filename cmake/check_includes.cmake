# Checks the includes of the files of COMPONENT; LIST is what rules.cmake has written.
#
# - Outside platform/ only the standard library and the kits listed here; tests may use their host.
# - Never a header of an upper layer.
# - Of another component only its public headers, and only if it is in NEEDS; tests get by with what
#   their program links.
cmake_minimum_required(VERSION 3.25)
include(${LIST})

set(layers platform core dataservices m2m keymaster image)
set(standard
    algorithm any array atomic bit bitset cctype cerrno charconv climits clocale cmath compare
    concepts cstdarg cstddef cstdint cstdio cstdlib cstring ctime deque functional initializer_list
    iterator limits list map memory new numeric optional ranges queue set source_location span
    string string_view tuple type_traits unordered_map unordered_set utility variant vector)
set(kits lzma/Lzma.* lzo/.* mbedtls/.* psa/.* zlib\\.h)

string(REGEX MATCH "^[^/]+" layer ${COMPONENT})
list(FIND layers ${layer} height)
list(JOIN kits "|" kit)

# Sets `fault` to what is wrong with including `header` of this tree.
function(judge_own header in_test)
    string(REGEX MATCH "^[^/]+" its_layer ${header})
    list(FIND layers ${its_layer} its_height)
    get_filename_component(owner ${header} DIRECTORY)
    while(owner AND NOT owner IN_LIST components)
        get_filename_component(owner ${owner} DIRECTORY)
    endwhile()
    file(RELATIVE_PATH name /${owner} /${header})

    if(its_height GREATER height)
        set(fault "an upper layer" PARENT_SCOPE)
    elseif(NOT owner OR owner STREQUAL COMPONENT OR (in_test AND name MATCHES "^testing"))
        return()
    elseif(NOT name IN_LIST ${owner}.public)
        set(fault "a header that is not PUBLIC in ${owner}" PARENT_SCOPE)
    elseif(NOT in_test AND NOT owner IN_LIST ${COMPONENT}.needs)
        set(fault "${owner}, which is not in NEEDS" PARENT_SCOPE)
    endif()
endfunction()

set(faults "")
file(GLOB files RELATIVE ${ROOT} ${ROOT}/${COMPONENT}/*.h ${ROOT}/${COMPONENT}/*.cpp)
foreach(file ${files})
    string(REGEX MATCH "_test\\.cpp$|/testing[^/]*\\.h$|/testing/" in_test ${file})
    string(COMPARE NOTEQUAL "${in_test}" "" in_test)
    file(STRINGS ${ROOT}/${file} includes REGEX "^ *# *include")
    foreach(include ${includes})
        set(fault "")
        if(include MATCHES "\"([^\"]+/[^\"]+)\"")
            judge_own(${CMAKE_MATCH_1} ${in_test})
        elseif(NOT layer STREQUAL platform AND NOT in_test AND include MATCHES "<([^>]+)>")
            set(header ${CMAKE_MATCH_1})
            if(NOT header IN_LIST standard AND NOT header MATCHES "^(${kit})$")
                set(fault "a host header")
            endif()
        endif()
        if(fault)
            string(APPEND faults " ${file}: includes ${fault}: ${include}\n")
        endif()
    endforeach()
endforeach()
if(faults)
    message(FATAL_ERROR "\n${faults}")
endif()
