// Preloaded into a server that runs under a sanitizer. The real functions of these names hang there.

extern "C" {
char* bindtextdomain(const char*, const char* folder) { return const_cast<char*>(folder); }
char* textdomain(const char* domain) { return const_cast<char*>(domain); }
}
