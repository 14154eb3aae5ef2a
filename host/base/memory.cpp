// Memory contexts. Small chunks are cut from blocks that double in size, large ones have a block of their own.

#include <cstdlib>

#include "host/base.h"

#ifdef __SANITIZE_ADDRESS__
constexpr bool all_large = true;  // the sanitizer knows every chunk by itself
#else
constexpr bool all_large = false;
#endif

MemoryContext CurrentMemoryContext, TopMemoryContext, ErrorContext;

namespace {

// Heads each piece of memory taken with malloc. The links go both ways so that pfree can unlink a
// large block without a search.
struct Block {
  Block *next, *previous;
  char *free, *end;  // what is left of it
};

/// Stands before every chunk.
struct Chunk {
  MemoryContext context;
  uint32 capacity;  // without this header
  uint32 large;     // has a block of its own
};

constexpr Size alignment = 16;
constexpr Size largest_small = 4096;
constexpr int size_classes = 9;  // 16 to 4096 bytes
constexpr Size largest_request = 0x3fffffff;

// Headers and small capacities are multiples of 16, so each chunk cut from a block stays as
// aligned as the block itself.
static_assert(sizeof(Chunk) == alignment && sizeof(Block) % alignment == 0);

// Rounds up to a power of two: 16 gives 0, 17 and 32 give 1, 33 gives 2, 4096 gives 8. Sizes up to
// 16 are handled apart because the builtin is undefined for 0.
int size_class(Size size) { return size <= 16 ? 0 : 60 - __builtin_clzll(size - 1); }

}  // namespace

struct MemoryContextData {
  const char* name;
  MemoryContext parent, first_child, next_sibling;
  Block* blocks;  // the first one is being filled
  Block* large;
  Chunk* recycled[size_classes];  // each begins with a pointer to the next
  Size next_block, largest_block;
  // Bytes in both block lists with their headers, but without this record.
  Size allocated;
};

namespace {

Chunk* header(void* pointer) { return static_cast<Chunk*>(pointer) - 1; }

[[noreturn]] void out_of_memory(MemoryContext context, Size size) {
  ereport(ERROR, (errcode(ERRCODE_OUT_OF_MEMORY), errmsg("out of memory"),
                  errdetail("Failed on request of size %zu in memory context \"%s\".", size, context->name)));
}

// The new block becomes the head of its list, which is what makes it the one being filled in the
// list of small blocks.
Block* new_block(MemoryContext context, Block** list, Size size) {
  Block* block = static_cast<Block*>(malloc(sizeof(Block) + size));
  if (!block) out_of_memory(context, size);
  block->free = reinterpret_cast<char*>(block + 1);
  block->end = block->free + size;
  block->previous = nullptr;
  block->next = *list;
  if (*list) (*list)->previous = block;
  *list = block;
  context->allocated += sizeof(Block) + size;
  return block;
}

void free_block(MemoryContext context, Block** list, Block* block) {
  if (block->next) block->next->previous = block->previous;
  (block->previous ? block->previous->next : *list) = block->next;
  // Measured from the header, so it takes off exactly what new_block added.
  Size size = static_cast<Size>(block->end - reinterpret_cast<char*>(block));
  context->allocated -= size;
  free(block);
}

void* hand_out(void* place, Chunk header) {
  Chunk* chunk = static_cast<Chunk*>(place);
  *chunk = header;
  return chunk + 1;
}

// Large requests keep their exact size, small ones are rounded up to their class: 100 bytes get
// index 3 and a capacity of 128. A recycled chunk is preferred to cutting a new one.
void* allocate(MemoryContext context, Size size) {
  if (size > largest_request) elog(ERROR, "invalid memory alloc request size %zu", size);
  if (all_large || size > largest_small) {
    Block* block = new_block(context, &context->large, sizeof(Chunk) + size);
    return hand_out(block + 1, {context, static_cast<uint32>(size), 1});
  }
  int index = size_class(size);
  uint32 capacity = 16u << index;
  if (Chunk* chunk = context->recycled[index]) {
    // The link lies in the chunk's body, so it has to be read before the chunk is handed out and
    // overwritten.
    memcpy(&context->recycled[index], chunk + 1, sizeof(Chunk*));
    return hand_out(chunk, {context, capacity, 0});
  }
  Size needed = sizeof(Chunk) + capacity;
  Block* block = context->blocks;
  // What is left of the old block goes unused until a reset. A new block has at least 8192 bytes,
  // so the largest small chunk, 4096 + 16, fits.
  if (!block || static_cast<Size>(block->end - block->free) < needed) {
    block = new_block(context, &context->blocks, context->next_block);
    if (context->next_block < context->largest_block) context->next_block *= 2;
  }
  char* place = block->free;
  block->free += needed;
  return hand_out(place, {context, capacity, 0});
}

}  // namespace

MemoryContext AllocSetContextCreate(MemoryContext parent, const char* name, Size, Size initial_block,
                                    Size largest_block) {
  // Taken with calloc and not from the parent, so all lists start empty and MemoryContextDelete
  // must free it. No block is allocated until the first request.
  auto context = static_cast<MemoryContext>(calloc(1, sizeof(MemoryContextData)));
  if (!context) out_of_memory(parent, sizeof(MemoryContextData));
  context->name = name;
  context->next_block = initial_block < 2 * largest_small ? 2 * largest_small : initial_block;
  context->largest_block = largest_block;
  if (parent) {
    context->parent = parent;
    context->next_sibling = parent->first_child;
    parent->first_child = context;
  }
  return context;
}

// Each deleted child unlinks itself, which ends the first loop. The size for the next block isn't
// set back, so a context that grew goes on with large blocks.
void MemoryContextReset(MemoryContext context) {
  while (context->first_child) MemoryContextDelete(context->first_child);
  while (context->large) free_block(context, &context->large, context->large);
  // The latest and largest block stays: most contexts are reset for every row or batch.
  while (context->blocks && context->blocks->next) free_block(context, &context->blocks, context->blocks->next);
  if (context->blocks) context->blocks->free = reinterpret_cast<char*>(context->blocks + 1);
  // Recycled chunks lay in blocks now freed or rewound; keeping them would hand out the same
  // memory twice.
  memset(context->recycled, 0, sizeof context->recycled);
}

// Children pass the same check, as the reset deletes them through here. The context needs a
// parent, since it is unlinked from the parent's list.
void MemoryContextDelete(MemoryContext context) {
  Assert(context != TopMemoryContext && context != CurrentMemoryContext);
  MemoryContextReset(context);
  while (context->blocks) free_block(context, &context->blocks, context->blocks);
  MemoryContext* link = &context->parent->first_child;
  while (*link != context) link = &(*link)->next_sibling;
  *link = context->next_sibling;
  free(context);
}

MemoryContext GetMemoryChunkContext(void* pointer) { return header(pointer)->context; }

Size MemoryContextMemAllocated(MemoryContext context) {
  Size total = context->allocated;
  for (MemoryContext child = context->first_child; child; child = child->next_sibling)
    total += MemoryContextMemAllocated(child);
  return total;
}

void* MemoryContextAllocZero(MemoryContext context, Size size) { return memset(allocate(context, size), 0, size); }

void* palloc(Size size) { return allocate(CurrentMemoryContext, size); }

void* palloc0(Size size) { return memset(allocate(CurrentMemoryContext, size), 0, size); }

// The chunk returns to the context it came from, whichever is current. A large one goes back to
// the system at once; a small one waits in its class's list and still counts as allocated.
void pfree(void* pointer) {
  Chunk* chunk = header(pointer);
  MemoryContext context = chunk->context;
  // A large chunk stands directly behind its block's header, so one step back finds the block.
  if (chunk->large) return free_block(context, &context->large, reinterpret_cast<Block*>(chunk) - 1);
  int index = size_class(chunk->capacity);
  memcpy(pointer, &context->recycled[index], sizeof(Chunk*));
  context->recycled[index] = chunk;
}

// Shrinking, or growing within the rounded capacity, keeps the pointer. Otherwise the data moves
// to a new chunk in the same context, not the current one, and the old pointer becomes invalid.
void* repalloc(void* pointer, Size size) {
  const Chunk* chunk = header(pointer);
  if (size <= chunk->capacity) return pointer;
  void* larger = allocate(chunk->context, size);
  // The size first asked for isn't recorded, so the whole capacity is copied; it is smaller than
  // the new size here.
  memcpy(larger, pointer, chunk->capacity);
  pfree(pointer);
  return larger;
}

char* MemoryContextStrdup(MemoryContext context, const char* text) {
  Size size = strlen(text) + 1;
  return static_cast<char*>(memcpy(allocate(context, size), text, size));
}

char* pstrdup(const char* text) { return MemoryContextStrdup(CurrentMemoryContext, text); }

char* pnstrdup(const char* text, Size length) {
  // Stops at a NUL or at the limit, so the text needs no NUL within that length: "abcdef" with 3
  // gives "abc".
  length = strnlen(text, length);
  char* copy = static_cast<char*>(memcpy(palloc(length + 1), text, length));
  copy[length] = '\0';
  return copy;
}
