# What makes builds quick and changes nothing else: precompiled headers, and a faster linker where there is one.

# Parsing the standard library takes half of the time of compiling a source. Further headers may follow the target.
function(precompile_standard_headers target)
  target_precompile_headers(${target} PRIVATE <algorithm> <array> <bit> <charconv> <cmath> <cstring> <deque> <functional>
    <list> <map> <memory> <mutex> <numeric> <optional> <set> <span> <string> <string_view> <unordered_map>
    <unordered_set> <utility> <variant> <vector> ${ARGN})
  # ccache needs these to recognise a source that was compiled before.
  target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-fpch-preprocess>
    "$<$<CXX_COMPILER_ID:Clang>:SHELL:-Xclang -fno-pch-timestamp>")
endfunction()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
