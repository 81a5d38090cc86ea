# Checks the includes of the files in FOLDER: outside platform/ only the standard library and the
# kits listed here, and never a header of an upper layer. Tests may use the host they run on.
set(layers platform core dataservices m2m keymaster image)
set(standard
    algorithm any array atomic bit bitset cctype cerrno charconv climits clocale cmath compare
    concepts cstdarg cstddef cstdint cstdio cstdlib cstring ctime deque functional initializer_list
    iterator limits list map memory new numeric optional queue set span string string_view tuple
    type_traits unordered_map unordered_set utility variant vector)
set(kits mbedtls/.* psa/.* zlib\\.h)

file(RELATIVE_PATH folder ${ROOT} ${FOLDER})
string(REGEX MATCH "^[^/]+" layer ${folder})
list(FIND layers ${layer} height)
set(faults "")

file(GLOB files ${FOLDER}/*.h ${FOLDER}/*.cpp)
foreach(file ${files})
    file(RELATIVE_PATH name ${ROOT} ${file})
    file(STRINGS ${file} includes REGEX "^ *# *include")
    foreach(include ${includes})
        if(include MATCHES "\"([^/\"]+)/")
            list(FIND layers ${CMAKE_MATCH_1} included)
            if(included GREATER height)
                string(APPEND faults "${name}: includes an upper layer: ${include}\n")
            endif()
        elseif(NOT layer STREQUAL platform AND NOT name MATCHES "_test\\.cpp$"
               AND include MATCHES "<([^>]+)>")
            set(header ${CMAKE_MATCH_1})
            list(FIND standard ${header} known)
            foreach(kit ${kits})
                if(header MATCHES "^${kit}$")
                    set(known 0)
                endif()
            endforeach()
            if(known LESS 0)
                string(APPEND faults "${name}: includes a host header: ${include}\n")
            endif()
        endif()
    endforeach()
endforeach()
if(faults)
    message(FATAL_ERROR "\n${faults}")
endif()
