// What the thread sanitizer is not to report. Other builds never call this.

extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  // The library that looks up the symbols of backtraces synchronises in ways that the sanitizer doesn't see.
  // So does gRPC, which is not built for the sanitizer, with the libraries below it and the code in its headers.
  return "race:backtrace_\n"
         "race:libgrpc\nrace:libgpr\nrace:libabsl\nrace:libupb\nrace:libprotobuf\n"
         "race:include/grpcpp/\nrace:include/google/protobuf/\n";
}
