# Makes tovk/errors.h, which gives clients a name for every code of the errors.def files.
function(write_error_names output)
  set(names "")
  foreach(file ${ARGN})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(READ ${file} text)
    string(REPLACE ";" "," text "${text}")
    string(REGEX MATCHALL "ERROR\\([A-Za-z0-9]+, 0x[0-9A-Fa-f]+, \"[^\n]*\"\\)" lines "${text}")
    foreach(line IN LISTS lines)
      string(REGEX MATCH "ERROR\\((.)([A-Za-z0-9]*), (0x[0-9A-Fa-f]+), \"(.*)\"\\)" line "${line}")
      string(TOUPPER ${CMAKE_MATCH_1} initial)
      string(APPEND names "/** ${CMAKE_MATCH_4} */\n#define kBXErr${initial}${CMAKE_MATCH_2} ${CMAKE_MATCH_3}\n")
    endforeach()
  endforeach()
  file(CONFIGURE OUTPUT ${output} @ONLY CONTENT "\
/* The codes that the library raises, each with the text that BXGetErrorString returns for it. The build makes
 * this file from the errors.def files of the sources. */
#ifndef TOVK_ERRORS_H
#define TOVK_ERRORS_H

@names@
#endif
")
endfunction()
