/*
 * Resolves a host and port with getaddrinfo and delivers the outcome, failures included, through a
 * channel for one item. A numeric address is answered before the call returns.
 */
#include "async/name_lookup.hpp"

#include "async/thread.hpp"

namespace engine {

NameLookup::NameLookup(const std::string& host, const std::string& port, int flags) : addresses(nullptr, freeaddrinfo) {
  addrinfo wanted = {}, *found = nullptr;
  wanted.ai_flags = flags;
  wanted.ai_socktype = SOCK_STREAM;
  failure = getaddrinfo(host.c_str(), port.c_str(), &wanted, &found);
  addresses.reset(found);
}

Receiver<NameLookup> look_up(const std::string& host, const std::string& port) {
  Channel<NameLookup> answer(1);
  NameLookup number(host, port, AI_NUMERICHOST);
  if (number.failure == 0)
    answer.sender.try_send(number);
  else
    start_thread([host, port, sender = std::move(answer.sender)] {
      NameLookup name(host, port, 0);
      try {
        sender.try_send(name);
      } catch (const std::bad_alloc&) {
        // An exception that left the thread would end the process.
        sender.break_off();
      }
    });
  return std::move(answer.receiver);
}

}  // namespace engine
