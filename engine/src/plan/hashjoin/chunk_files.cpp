#include "plan/hashjoin/chunk_files.hpp"

namespace engine {

Chunk ChunkRecord::read(const ChunkTypes& types) const {
  SpillFile::Reader in(*file, extent);
  Chunk chunk{Column::from_reader(in, types.key).value(), DataBlock(types.data)};
  chunk.data.generic_read(in);
  return chunk;
}

ChunkRecord ChunkFiles::write(const Chunk& chunk) {
  // The first file that nobody is writing to: a further one is opened only where writers meet.
  auto to = std::ranges::find_if(files_, [](File& file) { return file.mutex.try_lock(); });
  if (to == files_.end()) (to = files_.begin())->mutex.lock();
  std::lock_guard lock(to->mutex, std::adopt_lock);

  if (!to->file) to->file = std::make_shared<SpillFile>([&] { return name_ + "-" + std::to_string(next_number_++); });
  SpillFile::Extent extent = to->file->append([&](ByteSink& out) {
    chunk.keys.generic_write(out);
    chunk.data.generic_write(out);
  });
  return {to->file, extent};
}

}  // namespace engine
