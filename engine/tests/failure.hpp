#pragma once

#include "error.hpp"

/// What a call fails with: the detail of an `Error`, or "fault: " and the text of a `Fault`.
template <class F>
std::string failure(F call) {
  try {
    call();
  } catch (const engine::Error& error) {
    return error.detail();
  } catch (const engine::Fault& fault) {
    return std::string("fault: ") + fault.what();
  }
  return "none";
}
