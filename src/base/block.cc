#include "base/block.h"

#include <openssl/crypto.h>

#include <cstring>
#include <new>

namespace vorlane {
namespace {

void release(Block* block) noexcept {
  block->~Block();
  ::operator delete(block);
}

void wipe_and_release(Block* block) noexcept {
  OPENSSL_cleanse(block->data(), block->size);
  release(block);
}

}  // namespace

Block* Block::make_empty(size_t size) {
  void* memory = ::operator new(sizeof(Block) + size);
  return new (memory) Block{.size = size, .destroy = release};
}

Block* Block::make(std::string_view bytes) {
  Block* block = make_empty(bytes.size());
  if (!bytes.empty()) std::memcpy(block->data(), bytes.data(), bytes.size());
  return block;
}

Block* Block::make_secret(std::string_view bytes) {
  Block* block = make(bytes);
  block->destroy = wipe_and_release;
  return block;
}

}  // namespace vorlane
