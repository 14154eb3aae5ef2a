// What the thread sanitizer is not to report. Other builds never call this.

extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  // gRPC is not built for the sanitizer, which so doesn't see how it synchronises. The same goes for the libraries
  // below it and the code in its headers.
  return "race:libgrpc\nrace:libgpr\nrace:libabsl\nrace:libupb\nrace:libprotobuf\n"
         "race:include/grpcpp/\nrace:include/google/protobuf/\n"
         // Where gRPC copies a string, the stack ends in the standard library and doesn't name it.
         "race:^std::__cxx11::basic_string<*>::_M_assign\nrace:^std::__cxx11::basic_string<*>::_M_append\n"
         "race:^std::__cxx11::basic_string<*>::_M_mutate\nrace:^std::__cxx11::basic_string<*>::_M_replace\n";
}
