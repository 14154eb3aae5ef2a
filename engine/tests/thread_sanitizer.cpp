// What the thread sanitizer is not to report. Other builds never call this.

extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  // The library that looks up the symbols of backtraces synchronises in ways that the sanitizer doesn't see.
  return "race:backtrace_\n";
}
