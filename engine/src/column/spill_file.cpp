/*
 * Keeps blocks of bytes in a temporary file without a name and reads them back by offset and
 * length. An append collects its pieces in a Writer, which hands many of them to pwritev at once;
 * the file's size moves on only after the last flush. A Reader goes through one extent with preadv
 * and fetches a little more than it was asked for, so that small reads after it need no system
 * call. Both rely on move_all to carry on after partial transfers, and both pass explicit offsets,
 * so they share no file position.
 */
#include "column/spill_file.hpp"

#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <system_error>
#include <utility>
#include <vector>

#include "datadir.hpp"
#include "error.hpp"

namespace engine {

[[noreturn]] static void fail(std::string_view action, const std::string& path, const std::string& reason) {
  throw Error::internal("could not " + std::string(action) + " spill file \"" + path + "\": " + reason);
}

static std::string system_reason() { return std::generic_category().message(errno); }

SpillFile::SpillFile(const std::function<std::string()>& next_name) {
  do {
    path_ = engine_datadir() + "/" + next_name();
    // O_EXCL makes a name that exists fail with EEXIST, and the loop then asks for another. So
    // next_name must not give the same name over and over.
    descriptor_ = open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
  } while (descriptor_ < 0 && errno == EEXIST);
  if (descriptor_ < 0) fail("create", path_, system_reason());
  if (unlink(path_.c_str()) != 0) {
    // The reason is taken before close, which may change errno. The descriptor is closed by hand
    // because no destructor runs for an object whose constructor throws.
    std::string reason = system_reason();
    close(descriptor_);
    fail("unlink", path_, reason);
  }
}

SpillFile::~SpillFile() {
  if (descriptor_ >= 0) close(descriptor_);
}

/// Repeats preadv or pwritev until all pieces have been moved. Gives the reason if that can't be done.
static std::optional<std::string> move_all(decltype(preadv) call, int descriptor, std::span<iovec> pieces,
                                           uint64_t offset) {
  while (std::ranges::any_of(pieces, &iovec::iov_len)) {
    ssize_t moved = call(descriptor, pieces.data(), pieces.size(), offset);
    if (moved < 0 && errno == EINTR) continue;
    if (moved < 0) return system_reason();
    // Without this, a read past the end would repeat forever, as it is no error to the system.
    if (moved == 0) return "unexpected end of file";
    offset += moved;
    for (iovec& piece : pieces) {
      // If 120 bytes of two pieces of 100 and 50 were moved, the first shrinks to nothing and the
      // second to its last 30 bytes, which the next call takes from an offset 120 further on.
      size_t done = std::min<size_t>(moved, piece.iov_len);
      piece = {static_cast<uint8_t*>(piece.iov_base) + done, piece.iov_len - done};
      moved -= done;
    }
  }
  return std::nullopt;
}

/// Pieces wait for as long as they can, the small ones as copies. The system takes a block in one call much faster than
/// column by column, and then keeps it in larger pages.
class SpillFile::Writer final : public ByteSink {
 public:
  explicit Writer(const SpillFile& file) : end(file.size_), file_(file) {}

  uint64_t end;  // of all that has been handed in

  void write(const void* bytes, size_t count) override {
    if (count == 0) return;
    if (count <= sizeof copies_ - copied_) {
      add(std::memcpy(copies_ + std::exchange(copied_, copied_ + count), bytes, count), count);
    } else {
      // With 8000 of the 8192 bytes in use, 300 more don't fit. They are taken from where they
      // are, and as nothing holds that memory beyond this call, all pieces must be written before
      // it returns.
      add(bytes, count);
      flush();
    }
  }

  void write_shared(const SharedBuffer& holder, const void* bytes, size_t count) override {
    // Keeps the memory alive until flush has written the piece, so that it needs no copy.
    holders_.push_back(holder);
    add(bytes, count);
  }

  void flush() {
    if (auto reason = move_all(pwritev, file_.descriptor_, pieces_, written_)) fail("write", file_.path_, *reason);
    written_ = end;
    pieces_.clear();
    holders_.clear();
    copied_ = 0;
  }

 private:
  void add(const void* bytes, size_t count) {
    pieces_.push_back({const_cast<void*>(bytes), count});
    // Counted before the flush, which takes `end` as the position up to which all is written.
    end += count;
    if (pieces_.size() == IOV_MAX) flush();
  }

  const SpillFile& file_;
  uint64_t written_ = end;
  std::vector<iovec> pieces_;
  std::vector<SharedBuffer> holders_;
  uint8_t copies_[8192];
  size_t copied_ = 0;
};

SpillFile::Extent SpillFile::append(const std::function<void(ByteSink&)>& write) {
  Writer out(*this);
  write(out);
  out.flush();
  // Reached only if nothing was thrown: after a failed append the size is unchanged, and the next
  // one writes over the same place. With a size of 1000, 300 new bytes give the extent {1000,
  // 300}.
  uint64_t start = std::exchange(size_, out.end);
  return {start, size_ - start};
}

bool SpillFile::Reader::read(void* bytes, size_t count) {
  // Refused before anything is consumed, so the position stays as it was.
  if (count > left()) return false;
  size_t at_hand = std::min(count, ahead_end_ - ahead_begin_);
  if (at_hand > 0) std::memcpy(bytes, ahead_ + ahead_begin_, at_hand);
  ahead_begin_ += at_hand;
  if (at_hand == count) return true;

  // The bytes at hand are used up by now, so their buffer can be filled again. If 5000 bytes are
  // missing and 5600 unread, only 600 are read ahead, as the extent ends there.
  size_t missing = count - at_hand, ahead = std::min<uint64_t>(sizeof ahead_, unread_.len - missing);
  std::array<iovec, 2> pieces{{{static_cast<uint8_t*>(bytes) + at_hand, missing}, {ahead_, ahead}}};
  if (auto reason = move_all(preadv, file_.descriptor_, pieces, unread_.offset)) fail("read", file_.path_, *reason);
  unread_ = {unread_.offset + missing + ahead, unread_.len - missing - ahead};
  ahead_begin_ = 0;
  ahead_end_ = ahead;
  return true;
}

}  // namespace engine
