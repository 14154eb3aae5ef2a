#pragma once

#include <gtest/gtest.h>

#include "host/host.h"
#include "host/server.hpp"

/// A test that makes values and nodes of the host. Each has memory of its own, as a statement has.
class HostMemory : public testing::Test {
 protected:
  void SetUp() override { CurrentMemoryContext = memory_; }
  void TearDown() override {
    CurrentMemoryContext = TopMemoryContext;
    MemoryContextDelete(memory_);
  }

  host::Server server;

 private:
  MemoryContext memory_ = AllocSetContextCreate(TopMemoryContext, "test", ALLOCSET_DEFAULT_SIZES);
};
