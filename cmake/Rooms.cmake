# A build with CMAKE_UNITY_BUILD compiles the sources of a folder in bundles, where a name can stand for one thing only.
# These folders are compiled file by file all the same:
set(SONORIX_APART
  # Each file is a part of the plug-in, and names its entries as its neighbours do.
  codecs
  # The codec library takes from them only what it asks for: more would need the framework's inside.
  src/bitstreams
  src/utility
  # A test program takes from it only what it asks for.
  tests/support)

function(sonorix_bundle target folder)
  if(folder IN_LIST SONORIX_APART)
    set_target_properties(${target} PROPERTIES UNITY_BUILD OFF)
  endif()
endfunction()

# Finds the folders below TREES that hold C++ sources and makes an object library of each,
# named after its path: src/file/mp4 becomes room_src_file_mp4.
function(sonorix_rooms out)
  set(rooms "")
  foreach(tree IN LISTS ARGN)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/${tree}/*.cpp)
    foreach(source IN LISTS sources)
      get_filename_component(folder ${source} DIRECTORY)
      string(REPLACE "/" "_" room room_${folder})
      if(NOT TARGET ${room})
        add_library(${room} OBJECT)
        set_target_properties(${room} PROPERTIES UNITY_BUILD_BATCH_SIZE 16)  # with CMake's 8, headers take a tenth more
        target_link_libraries(${room} PRIVATE sonorix_flags)
        sonorix_bundle(${room} ${folder})
        list(APPEND rooms ${room})
      endif()
      target_sources(${room} PRIVATE ${PROJECT_SOURCE_DIR}/${source})
      file(STRINGS ${PROJECT_SOURCE_DIR}/${source} targets REGEX "foreach_target")
      if(targets)  # it is compiled for each kind of processor, and includes itself for that
        # Two kinds gain next to nothing over their neighbours, and would take a sixth of the time.
        set(kinds "HWY_DISABLED_TARGETS=(HWY_AVX3_DL|HWY_SSSE3)")
        if(SONORIX_SANITIZE STREQUAL "thread")  # its threads are the same on all
          set(kinds HWY_COMPILE_ONLY_STATIC)
        endif()
        set_source_files_properties(${PROJECT_SOURCE_DIR}/${source} PROPERTIES
          SKIP_UNITY_BUILD_INCLUSION ON COMPILE_DEFINITIONS "${kinds}")
      endif()
    endforeach()
  endforeach()
  set(${out} ${rooms} PARENT_SCOPE)
endfunction()
