// SQLite, bound by name from the library "dblite.so" beside the module.
//
// Each function has a namesake here that calls through the table. One that the library lacks, or
// any before Load, answers its failure value. That is never SQLITE_ERROR, which a cache would take
// for a fault of its file.
#pragma once

#include <sqlite3.h>

// Name and failure value.
#define OXU_SQLITE_FUNCTIONS(FUNCTION)                   \
  FUNCTION(sqlite3_soft_heap_limit, 0)                   \
  FUNCTION(sqlite3_backup_init, nullptr)                 \
  FUNCTION(sqlite3_backup_step, SQLITE_MISUSE)           \
  FUNCTION(sqlite3_backup_finish, SQLITE_MISUSE)         \
  FUNCTION(sqlite3_finalize, SQLITE_MISUSE)              \
  FUNCTION(sqlite3_reset, SQLITE_MISUSE)                 \
  FUNCTION(sqlite3_clear_bindings, SQLITE_MISUSE)        \
  FUNCTION(sqlite3_step, SQLITE_MISUSE)                  \
  FUNCTION(sqlite3_column_blob, nullptr)                 \
  FUNCTION(sqlite3_column_bytes, 0)                      \
  FUNCTION(sqlite3_column_bytes16, 0)                    \
  FUNCTION(sqlite3_column_double, 0)                     \
  FUNCTION(sqlite3_column_int, 0)                        \
  FUNCTION(sqlite3_column_int64, 0)                      \
  FUNCTION(sqlite3_column_text, nullptr)                 \
  FUNCTION(sqlite3_column_value, nullptr)                \
  FUNCTION(sqlite3_column_text16, nullptr)               \
  FUNCTION(sqlite3_column_type, SQLITE_NULL)             \
  FUNCTION(sqlite3_bind_blob, SQLITE_MISUSE)             \
  FUNCTION(sqlite3_bind_double, SQLITE_MISUSE)           \
  FUNCTION(sqlite3_bind_int, SQLITE_MISUSE)              \
  FUNCTION(sqlite3_bind_int64, SQLITE_MISUSE)            \
  FUNCTION(sqlite3_bind_null, SQLITE_MISUSE)             \
  FUNCTION(sqlite3_bind_text, SQLITE_MISUSE)             \
  FUNCTION(sqlite3_bind_text16, SQLITE_MISUSE)           \
  FUNCTION(sqlite3_bind_value, SQLITE_MISUSE)            \
  FUNCTION(sqlite3_bind_zeroblob, SQLITE_MISUSE)         \
  FUNCTION(sqlite3_prepare, SQLITE_MISUSE)               \
  FUNCTION(sqlite3_prepare_v2, SQLITE_MISUSE)            \
  FUNCTION(sqlite3_prepare16, SQLITE_MISUSE)             \
  FUNCTION(sqlite3_prepare16_v2, SQLITE_MISUSE)          \
  FUNCTION(sqlite3_initialize, SQLITE_MISUSE)            \
  FUNCTION(sqlite3_shutdown, SQLITE_MISUSE)              \
  FUNCTION(sqlite3_last_insert_rowid, 0)                 \
  FUNCTION(sqlite3_changes, 0)                           \
  FUNCTION(sqlite3_close, SQLITE_MISUSE)                 \
  FUNCTION(sqlite3_exec, SQLITE_MISUSE)                  \
  FUNCTION(sqlite3_free, 0)                              \
  FUNCTION(sqlite3_busy_timeout, SQLITE_MISUSE)          \
  FUNCTION(sqlite3_errmsg, nullptr)                      \
  FUNCTION(sqlite3_errmsg16, nullptr)                    \
  FUNCTION(sqlite3_errcode, SQLITE_MISUSE)               \
  FUNCTION(sqlite3_extended_errcode, SQLITE_MISUSE)      \
  FUNCTION(sqlite3_open_v2, SQLITE_MISUSE)               \
  FUNCTION(sqlite3_extended_result_codes, SQLITE_MISUSE) \
  FUNCTION(sqlite3_unlock_notify, SQLITE_MISUSE)         \
  FUNCTION(sqlite3_threadsafe, 0)                        \
  FUNCTION(sqlite3_file_control, SQLITE_MISUSE)          \
  FUNCTION(sqlite3_get_autocommit, 1)                    \
  FUNCTION(sqlite3_txn_state, SQLITE_TXN_READ)           \
  FUNCTION(sqlite3_vfs_find, nullptr)

namespace oxu::sqlite_loader {

// Loads the library for good and fills the table, unless that has been done. Raises
// CheckResultFailedException when it can't; the next call tries again.
void Load();

// Whether the functions are there that tell what a statement has done. They have no way to fail, so
// without one a stored value would look empty, or a changed row absent.
bool CanReadResults();

template <class Function, auto kFailure>
struct BoundFunction;

template <class Result, class... Arguments, auto kFailure>
struct BoundFunction<Result(Arguments...), kFailure> {
  Result operator()(Arguments... arguments) const {
    return address ? address(arguments...) : static_cast<Result>(kFailure);
  }

  Result (*address)(Arguments...) = nullptr;
};

#define OXU_DECLARE_FUNCTION(name, failure) \
  inline constinit BoundFunction<decltype(::name), failure> name;
OXU_SQLITE_FUNCTIONS(OXU_DECLARE_FUNCTION)
#undef OXU_DECLARE_FUNCTION

}  // namespace oxu::sqlite_loader
