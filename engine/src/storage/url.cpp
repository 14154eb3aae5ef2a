#include "storage/url.hpp"

#include <charconv>

#include "error.hpp"

namespace engine {

static std::string percent_decoded(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); i++) {
    uint8_t byte = text[i];
    if (byte == '%') {
      const char* digits = text.data() + i + 1;
      if (text.size() - i < 3 || std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2)
        throw Error::internal("storage node URL: '%' without two hexadecimal digits");
      i += 2;
    }
    decoded += char(byte);
  }
  return decoded;
}

StorageUrl::StorageUrl(std::string_view url) {
  constexpr std::string_view scheme = "mysql://";
  if (!url.starts_with(scheme)) throw Error::internal("storage node URL: it doesn't start with mysql://");
  url.remove_prefix(scheme.size());
  url = url.substr(0, url.find('/'));

  if (size_t at = url.rfind('@'); at != url.npos) {
    std::string_view who = url.substr(0, at);
    size_t colon = who.find(':');
    user = percent_decoded(who.substr(0, colon));
    if (colon != who.npos) password = percent_decoded(who.substr(colon + 1));
    url.remove_prefix(at + 1);
  }
  size_t colon = url.rfind(':');  // an IPv6 address has others before it
  if (colon == url.npos) throw Error::internal("storage node URL: no port");
  host = url.substr(0, colon);
  std::string_view number = url.substr(colon + 1);
  auto [end, failure] = std::from_chars(number.begin(), number.end(), port);
  if (failure != std::errc() || end != number.end()) throw Error::internal("storage node URL: the port is no number");
}

}  // namespace engine
