// Preloaded into a server that runs under a sanitizer. The real functions of these names hang there.

extern "C" {
[[gnu::visibility("default")]] char* bindtextdomain(const char*, const char* folder) {
  return const_cast<char*>(folder);
}
[[gnu::visibility("default")]] char* textdomain(const char* domain) { return const_cast<char*>(domain); }
}
