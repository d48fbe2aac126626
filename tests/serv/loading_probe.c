/// loading_probe LAYER unload|exit: loads the layer, runs a region, and unloads the layer or not.
/// Prints what it sees, one line each.

#define _GNU_SOURCE
#include <dlfcn.h>
#include <pthread.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include "zeb/serv.h"
#include "zeb/threader.h"

#define FIND(library, name) (__extension__(__typeof__(&name)) dlsym(library, #name))

#pragma GCC visibility push(default)

static pthread_key_t newest_key;
static long key_of_the_override = -1;

int pthread_key_create(pthread_key_t* key, void (*destructor)(void*)) {
  const int error = FIND(RTLD_NEXT, pthread_key_create)(key, destructor);
  newest_key = *key;
  return error;
}

/// Deletes nothing: the probe has keys to spare, and the loader may be busy.
int pthread_key_delete(pthread_key_t key) {
  if (key == key_of_the_override) puts("cleaned up");
  return 0;
}

static void nap(int index, int slot, int nslots, void* arg) {
  (void)index, (void)slot, (void)nslots, (void)arg;
  usleep(1000);
}

int main(int argc, char** argv) {
  void* const layer = argc == 3 ? dlopen(argv[1], RTLD_LAZY | RTLD_GLOBAL) : NULL;
  if (layer == NULL) return puts(argc == 3 ? dlerror() : "wrong arguments"), 1;

  Dl_info core;
  dladdr(dlsym(layer, "zeb_serv_lock"), &core);
  puts(core.dli_fname);

  FIND(layer, zeb_serv_set_num_threads_local)(2);
  key_of_the_override = newest_key;
  FIND(layer, zeb_vsl_serv_threader_sections)(0, NULL, nap);

  if (strcmp(argv[2], "unload") == 0) {
    dlclose(layer);
    if (dlopen(argv[1], RTLD_LAZY | RTLD_NOLOAD) == NULL) puts("unloaded");
    // Time for the workers to run into code that is gone.
    usleep(20000);
  }
}
