/// The context drivers' calls for a factor on disk. The context route has no store, so they fail.

#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/records.hpp"

#define ZEB_FAIL_WITHOUT_STORE(signature) \
  ZEB_DEFINE_LONG(signature, void(zeb::direct_solver::context_of(context).failure = ZEB_KIV_DISK))

#define ZEB_EXPORT_RIGHT_KERNEL(sp, field, T, R) \
  ZEB_FAIL_WITHOUT_STORE(ZEB_KIV_CONTEXT_KERNEL(zeb_kiv_##sp##kiv_fct_right_single##field))
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_RIGHT_KERNEL)
ZEB_FAIL_WITHOUT_STORE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_kiv_ooc_read))
ZEB_FAIL_WITHOUT_STORE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_kiv_ooc_write))
ZEB_FAIL_WITHOUT_STORE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_sp_kiv_ooc_read))
ZEB_FAIL_WITHOUT_STORE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_sp_kiv_ooc_write))
