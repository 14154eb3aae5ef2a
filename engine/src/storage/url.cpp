#include "storage/url.hpp"

#include <charconv>

#include "error.hpp"
#include "percent_decoded.hpp"

namespace engine {

static std::string decoded(std::string_view text) {
  auto plain = percent_decoded(text);
  if (!plain) throw Error::internal("storage node URL: '%' without two hexadecimal digits");
  return std::move(*plain);
}

StorageUrl::StorageUrl(std::string_view url) {
  constexpr std::string_view scheme = "mysql://";
  if (!url.starts_with(scheme)) throw Error::internal("storage node URL: it doesn't start with mysql://");
  url.remove_prefix(scheme.size());
  url = url.substr(0, url.find('/'));

  if (size_t at = url.rfind('@'); at != url.npos) {
    std::string_view who = url.substr(0, at);
    size_t colon = who.find(':');
    user = decoded(who.substr(0, colon));
    if (colon != who.npos) password = decoded(who.substr(colon + 1));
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
