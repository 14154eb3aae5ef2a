// Resource owners.

#include "host/nodes/traversal.hpp"

struct ResourceOwnerData {
  // Kept as the caller's pointer, so the string must outlive the owner.
  const char* name;
  ResourceOwner parent, first_child, next_sibling;
};

ResourceOwner CurrentResourceOwner;

namespace {

struct Registered {
  ResourceReleaseCallback callback;
  void* arg;
};
List* callbacks;  // Registered, in the top context

}  // namespace

void RegisterResourceReleaseCallback(ResourceReleaseCallback callback, void* arg) {
  MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
  Registered* entry = static_cast<Registered*>(palloc(sizeof(Registered)));
  *entry = {callback, arg};
  // Put in front, so the callback registered last runs first.
  callbacks = lcons(entry, callbacks);
  MemoryContextSwitchTo(old_context);
}

ResourceOwner ResourceOwnerCreate(ResourceOwner parent, const char* name) {
  auto owner = static_cast<ResourceOwner>(MemoryContextAllocZero(TopMemoryContext, sizeof(ResourceOwnerData)));
  owner->name = name;
  owner->parent = parent;
  if (parent) {
    owner->next_sibling = parent->first_child;
    parent->first_child = owner;
  }
  return owner;
}

// Goes down to the children first: for an owner with two childless children each callback runs
// three times per phase, for the owner itself last. No owner is freed here; ResourceOwnerDelete
// does that.
void ResourceOwnerRelease(ResourceOwner owner, ResourceReleasePhase phase, bool isCommit, bool isTopLevel) {
  for (ResourceOwner child = owner->first_child; child; child = child->next_sibling)
    ResourceOwnerRelease(child, phase, isCommit, isTopLevel);
  ResourceOwner saved = CurrentResourceOwner;
  // The callbacks get no owner as an argument, so this global tells them whose turn it is.
  CurrentResourceOwner = owner;
  for (Registered* entry : host::each<Registered>(callbacks)) entry->callback(phase, isCommit, isTopLevel, entry->arg);
  CurrentResourceOwner = saved;
}

// Each child takes itself out of first_child, which is what ends the loop below. Neither the owner
// nor a descendant may be the current owner.
void ResourceOwnerDelete(ResourceOwner owner) {
  Assert(owner != CurrentResourceOwner);
  while (owner->first_child) ResourceOwnerDelete(owner->first_child);
  if (owner->parent) {
    ResourceOwner* link = &owner->parent->first_child;
    while (*link != owner) link = &(*link)->next_sibling;
    *link = owner->next_sibling;
  }
  pfree(owner);
}
