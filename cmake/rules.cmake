# The rules between components: no cycles, and includes as check_includes.cmake allows them.

# These need each other, and are the only ones that may.
set(cycle_of_the_kernel
    core/buses/dsr core/debugtools core/kernel core/kernel/memory core/kernel/rcinit core/memory)
set(cycle_of_the_clocks core/services/timetick core/systemdrivers/chip core/systemdrivers/context)

set(component_list ${CMAKE_BINARY_DIR}/components.list)

function(hold_to_rules target path public needs)
    get_filename_component(folder ${path} NAME)
    set_property(GLOBAL APPEND PROPERTY components ${path})
    set_property(GLOBAL PROPERTY ${path}.public ${folder}.h ${public})
    set_property(GLOBAL PROPERTY ${path}.needs ${needs})

    set(stamp ${CMAKE_CURRENT_BINARY_DIR}/includes.checked)
    set(check ${CMAKE_SOURCE_DIR}/cmake/check_includes.cmake)
    file(GLOB files CONFIGURE_DEPENDS *.h *.cpp)
    add_custom_command(OUTPUT ${stamp}
        COMMAND ${CMAKE_COMMAND} -D ROOT=${CMAKE_SOURCE_DIR} -D COMPONENT=${path}
                -D LIST=${component_list} -P ${check}
        COMMAND ${CMAKE_COMMAND} -E touch ${stamp}
        DEPENDS ${files} ${check} ${component_list}
        COMMENT "Checking the includes of ${path}")
    add_custom_target(${target}_includes ALL DEPENDS ${stamp})
    add_dependencies(${target} ${target}_includes)
endfunction()

function(write_component_list)
    get_property(components GLOBAL PROPERTY components)
    set(text "set(components ${components})\n")
    foreach(path ${components})
        foreach(list public needs)
            get_property(values GLOBAL PROPERTY ${path}.${list})
            string(APPEND text "set(${path}.${list} ${values})\n")
        endforeach()
    endforeach()
    file(CONFIGURE OUTPUT ${component_list} CONTENT "${text}")
endfunction()

# Walks down from `path`, which was reached by way of the components in ARGN. An allowed cycle counts
# as one component.
function(walk_needs path)
    set(members ${path})
    foreach(cycle cycle_of_the_kernel cycle_of_the_clocks)
        if(path IN_LIST ${cycle})
            set(members ${${cycle}})
        endif()
    endforeach()
    list(GET members 0 first)
    if(first IN_LIST ARGN)
        list(JOIN ARGN " -> " way)
        message(FATAL_ERROR "Components need each other: ${way} -> ${path}")
    endif()
    get_property(walked GLOBAL PROPERTY ${first}.walked)
    if(walked)
        return()
    endif()

    foreach(member ${members})
        get_property(needs GLOBAL PROPERTY ${member}.needs)
        list(REMOVE_ITEM needs ${members})
        foreach(need ${needs})
            walk_needs(${need} ${ARGN} ${first})
        endforeach()
    endforeach()
    set_property(GLOBAL PROPERTY ${first}.walked ON)
endfunction()

function(refuse_cycles)
    get_property(components GLOBAL PROPERTY components)
    foreach(path ${components})
        walk_needs(${path})
    endforeach()
endfunction()
