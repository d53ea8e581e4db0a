// SQLite's ODBC driver as one that gives a single row with each fetch, and counts none. All else comes from the library
// that it is linked to.
#include <dlfcn.h>
#include <sql.h>
#include <sqlext.h>

extern "C" SQLRETURN SQLSetStmtAttr(SQLHSTMT statement, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
    if (attribute == SQL_ATTR_ROW_ARRAY_SIZE || attribute == SQL_ATTR_ROWS_FETCHED_PTR) return SQL_ERROR;
    static const auto original = reinterpret_cast<decltype(&SQLSetStmtAttr)>(::dlsym(RTLD_NEXT, "SQLSetStmtAttr"));
    return original(statement, attribute, value, length);
}
