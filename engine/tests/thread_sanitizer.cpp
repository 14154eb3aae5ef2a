// What the thread sanitizer is not to report in a program that uses gRPC. That is not built for the sanitizer, which so
// doesn't see how it synchronises.
//
// "race:" hides every report with the name anywhere in one of its stacks. So it must name nothing that calls code of
// ours: neither gRPC's C++ library nor its headers as a whole, which are below every call that an executor serves.

#include <string>

extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return
      // What these libraries themselves allocate, copy and free.
      "called_from_lib:libgrpc++_unsecure.so\n"
      "called_from_lib:libgrpc_unsecure.so\n"
      "called_from_lib:libgpr.so\n"
      // gRPC's core, and the libraries below it.
      "race:libgrpc_unsecure.so\n"
      "race:libabsl_\n"
      "race:libupb.so\n"
      // The code in its headers that begins an operation on one thread and completes it on another.
      "race:grpc::ChannelInterface::NotifyOnStateChange<\n"
      "race:grpc::ClientAsyncReaderWriter<\n"
      "race:grpc::ClientAsyncResponseReader<\n"
      "race:grpc::internal::CallOpSet<\n";
}

// gRPC takes these functions in place of the standard library's, in which a stack ends without naming who has called.
template class std::basic_string<char>;
