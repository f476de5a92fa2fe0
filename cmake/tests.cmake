# tests/FOLDER/NAME_test.cc is a program of its own, FOLDER_NAME_test, linked with what it tests; tests/support/ goes
# with all of them. The end of a file's name says how it is run:
#   NAME_nossl_test.cc     with the build of src/lib that has no OpenSSL
#   NAME_threads_test.cc   label threads: CI runs it under the thread sanitizer too
#   NAME_slow_test.cc      label slow: left out by run-tests --quick
#   NAME-plugin.cc, NAME-dir.cc, NAME-sd.cc   no test but a plug-in for the tests of its folder to load, built as
#                          plugins/FOLDER/NAME-plugin.so beside the test programs
#   NAME_test.sh           a shell test; it finds the build folder in BUILD_DIR, and exits with 77 where it can't run
# CTest runs each file as one process, so its tests can share what is costly to start, such as a database server.
enable_testing()
set(test_timeout 600) # seconds; others may load the machine
if("$ENV{CI}" STREQUAL "true") # on a machine of its own, where a test that hangs and runs again has to fit in too
    set(test_timeout 300)
endif()
find_package(GTest REQUIRED)

set(tests_lib plx)
set(tests_config plxcfg plx)
set(tests_applog plxlog)
set(tests_cats plxsql plxsql-mysql plxlog plx)
set(tests_findlib plxfind plx)
set(tests_objstore objstore-oss objstore-s3)
set(tests_storage dozuzedevice_parts)
set(tests_filed zazodevodovi_parts)
set(tests_director duvezederevu_parts)
set(tests_stack plxsql plxsql-mysql plxlog plx)

glob_sources(support_sources tests/support)
if(support_sources)
    add_library(test_support STATIC ${support_sources})
    target_include_directories(test_support PRIVATE ${mysql_INCLUDE_DIRS})
else()
    add_library(test_support INTERFACE)
endif()
add_custom_target(threads_tests)

file(GLOB_RECURSE plugin_sources CONFIGURE_DEPENDS
    ${CMAKE_SOURCE_DIR}/tests/*-plugin.cc ${CMAKE_SOURCE_DIR}/tests/*-dir.cc ${CMAKE_SOURCE_DIR}/tests/*-sd.cc)
foreach(source ${plugin_sources})
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/tests ${source})
    string(REGEX REPLACE "/.*" "" folder ${path})
    get_filename_component(name ${source} NAME_WE)
    add_library(${name} MODULE ${source})
    set_target_properties(${name} PROPERTIES PREFIX ""
        LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests/plugins/${folder})
    list(APPEND plugins_${folder} ${name})
endforeach()

file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/*_test.cc)
foreach(source ${test_sources})
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/tests ${source})
    string(REGEX REPLACE "/.*" "" folder ${path})
    string(REGEX REPLACE "\\.cc$" "" name ${path})
    string(REPLACE "/" "_" name ${name})

    add_executable(${name} ${source})
    target_compile_options(${name} PRIVATE -O0 -g1) # half the time to build; what is tested keeps its options
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(${name} PRIVATE test_support) # first: it uses what follows
    if(name MATCHES "_nossl_test$")
        target_link_libraries(${name} PRIVATE lib_plain)
    else()
        set(tested ${tests_${folder}})
        if(folder STREQUAL plugins) # each by itself: they have classes of the same names
            string(REGEX REPLACE "^plugins/([^/]*)/.*" "\\1" plugin ${path})
            set(tested plugin_common ${plugin_${plugin}_tests} PkgConfig::jsoncpp plxlog)
        endif()
        target_link_libraries(${name} PRIVATE ${tested})
        relink_when_needed(${name} ${tested})
    endif()
    if(plugins_${folder})
        add_dependencies(${name} ${plugins_${folder}})
    endif()
    target_link_libraries(${name} PRIVATE GTest::gmock GTest::gtest GTest::gtest_main)

    set(labels ${folder})
    set(cost 0)
    if(name MATCHES "_slow_test$")
        list(APPEND labels slow)
        set(cost 100) # they begin first, so that no long one is left alone at the end
    endif()
    if(name MATCHES "_threads_test$")
        list(APPEND labels threads)
        add_dependencies(threads_tests ${name})
    endif()
    add_test(NAME ${name} COMMAND ${name})
    set_tests_properties(${name} PROPERTIES TIMEOUT ${test_timeout} COST ${cost} LABELS "${labels}")
endforeach()

# What a test program starts beside itself: run-tests NAME builds no more than the test and this.
add_dependencies(storage_daemon_program_test dozuzedevice)
add_dependencies(storage_daemon_management_tape_library_test dozuzedevice)
add_dependencies(cats_system_plans_slow_test duvezederevu zazodevodovi dozuzedevice tool_console)

file(GLOB_RECURSE test_scripts CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/*_test.sh)
foreach(script ${test_scripts})
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/tests ${script})
    string(REGEX REPLACE "/.*" "" folder ${path})
    string(REGEX REPLACE "\\.sh$" "" name ${path})
    string(REPLACE "/" "_" name ${name})
    set(labels ${folder})
    set(cost 0)
    if(name MATCHES "_slow_test$")
        list(APPEND labels slow)
        set(cost 100) # they begin first, so that no long one is left alone at the end
    endif()
    if(name MATCHES "_threads_test$")
        list(APPEND labels threads)
        set(whole_system_threads ON)
    endif()
    add_test(NAME ${name} COMMAND bash ${script})
    set_tests_properties(${name} PROPERTIES TIMEOUT ${test_timeout} COST ${cost} LABELS "${labels}" SKIP_RETURN_CODE 77
        ENVIRONMENT "BUILD_DIR=${CMAKE_BINARY_DIR}" WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
endforeach()

# tests/tools/NAME.cc is a program that tests and scripts use, built as tests/tools/NAME.
file(GLOB tool_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/tools/*.cc)
foreach(source ${tool_sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(tool_${name} ${source})
    set_target_properties(tool_${name} PROPERTIES
        OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests/tools)
    target_include_directories(tool_${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(tool_${name} PRIVATE test_support lib_plain OpenSSL::Crypto)
endforeach()
target_link_libraries(tool_any_requests PRIVATE management_client)

# tests/standin/NAME/ stands in for a program or a library that cannot be had here; it is built into tests/standin.
add_executable(standin_rman tests/standin/rman/rman.cc)
set_target_properties(standin_rman PROPERTIES OUTPUT_NAME rman RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests/standin)
add_dependencies(standin_rman tool_ask_client)
add_library(standin_vddk MODULE tests/standin/vddk/vddk.cc)
set_target_properties(standin_vddk PROPERTIES OUTPUT_NAME vixDiskLib LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests/standin)

# tests/preload/NAME.cc is a library that stands in front of the system's own in one daemon: LD_PRELOAD names
# tests/preload/NAME.so.
file(GLOB preload_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/preload/*.cc)
foreach(source ${preload_sources})
    get_filename_component(name ${source} NAME_WE)
    add_library(preload_${name} MODULE ${source})
    set_target_properties(preload_${name} PROPERTIES
        PREFIX "" OUTPUT_NAME ${name} LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests/preload)
endforeach()

# Whoever builds to install doesn't wait for the tests.
if(CMAKE_BUILD_TYPE STREQUAL "Release")
    get_property(only_by_name DIRECTORY PROPERTY BUILDSYSTEM_TARGETS)
    list(FILTER only_by_name INCLUDE REGEX "_test$|^preload_")
    set_target_properties(${only_by_name} PROPERTIES EXCLUDE_FROM_ALL ON)
endif()

if(whole_system_threads)
    add_dependencies(threads_tests duvezederevu zazodevodovi dozuzedevice tool_console tool_manage)
endif()

# bench/NAME.cc is a measure of its own, built and run by bench/run; director_NAME.cc, filed_NAME.cc and storage_NAME.cc
# measure parts of that daemon.
add_custom_target(bench)
file(GLOB bench_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/bench/*.cc)
foreach(source ${bench_sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(bench_${name} EXCLUDE_FROM_ALL ${source})
    set_target_properties(bench_${name} PROPERTIES
        OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
    target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    set(measured plxsql plxfind plxlog plx)
    if(name MATCHES "^director_")
        set(measured duvezederevu_parts)
    elseif(name MATCHES "^storage_")
        set(measured dozuzedevice_parts)
    elseif(name MATCHES "^filed_")
        set(measured zazodevodovi_parts)
    endif()
    target_link_libraries(bench_${name} PRIVATE test_support ${measured})
    relink_when_needed(bench_${name} ${measured})
    if(name MATCHES "^filed_")
        add_dependencies(bench_${name} ${plugins_filed})
    endif()
    add_dependencies(bench bench_${name})
endforeach()
