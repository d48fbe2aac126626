/// Calls only the core, and must have the layer all the same.

#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>

int zeb_serv_lsame(const char* a, const char* b);

int main(void) {
  if (zeb_serv_lsame("n", "N") && dlsym(RTLD_DEFAULT, "zeb_serv_get_max_threads") != NULL) {
    puts("both libraries");
  }
}
