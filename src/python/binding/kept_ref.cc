#include "python/binding/kept_ref.h"

#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "python/binding/lock.h"

namespace vorlane {
namespace {

// Never destroyed, since threads may outlive the static objects.
struct Abandoned {
  std::mutex mutex;
  std::vector<PyObject*> objects;
};
Abandoned& abandoned = *new Abandoned;

}  // namespace

KeptRef::~KeptRef() {
  if (!Py_IsInitialized()) return;
  if (InterpreterUnlocked::has_lock()) {
    Py_DECREF(object_);
    return;
  }
  const std::lock_guard lock(abandoned.mutex);
  try {
    abandoned.objects.push_back(object_);
    any_abandoned_ = true;
  } catch (const std::bad_alloc&) {  // the object is never given back
  }
}

void KeptRef::release_all_abandoned() noexcept {
  std::vector<PyObject*> objects;
  {
    const std::lock_guard lock(abandoned.mutex);
    objects.swap(abandoned.objects);
    any_abandoned_ = false;
  }
  for (PyObject* object : objects) Py_DECREF(object);  // may run code of its own, so the mutex is free
}

}  // namespace vorlane
