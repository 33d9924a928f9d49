#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vorlane {

// Every word that the grammar asks for. CurrentDate is the word CURRENT_DATE.
#define VORLANE_KEYWORDS                                                                                     \
  Absent, Action, Add, After, All, Alter, Always, Analyze, And, Anti, Any, Apply, Array, As, Asc, Asof, At,  \
      Attach, AutoIncrement, Autoincrement, Before, Begin, Between, Both, Brin, By, Call, Cascade, Case,     \
      Cast, Ceil, Chain, Char, Character, Check, Close, Cluster, Collate, Column, Columns, Comment, Commit,  \
      Committed, Concurrently, Conflict, Connect, Constraint, Continue, Convert, Copy, Create, Cross, Cube,  \
      Current, CurrentDate, CurrentTime, CurrentTimestamp, Data, Database, Day, Deallocate, Declare,         \
      Default, Deferrable, Deferred, Delayed, Delete, Desc, Describe, Detach, Disable, Discard, Distinct,    \
      Distinctrow, Distribute, Div, Do, Double, Drop, Duplicate, Each, Else, Enable, End, Enforced, Escape,  \
      Estimate, Except, Exclude, Exclusive, Execute, Exists, Explain, Extract, False, Fetch, Fill, Filter,   \
      First, Floor, Following, For, Force, Foreign, Format, From, Full, Function, Generated, Gist, Global,   \
      Grant, Group, Grouping, Groups, Hash, Having, HighPriority, Hour, Identity, If, Ignore, Ilike,         \
      Immediate, In, Include, Index, Inherits, Initially, Inner, Insert, Instead, Interpolate, Intersect,    \
      Interval, Into, Is, Isnull, Isolation, Join, JsonTable, Key, Kill, Last, Lateral, Leading, Left,       \
      Level, Like, Limit, Listen, Load, Local, Localtime, Localtimestamp, Lock, LowPriority, Match,          \
      MatchCondition, MatchRecognize, Materialized, Member, Merge, Minus, Minute, Month, Name, Natural,      \
      Nested, New, No, Not, Nothing, Notify, Notnull, Null, Nulls, Of, Offset, Old, On, Only, Open,          \
      Openjson, Operator, Or, Order, Ordinality, Outer, Over, Overlaps, Overlay, Overwrite, Partition, Path, \
      Pivot, Plan, Position, Pragma, Preceding, Precision, Prepare, Prewhere, Primary, Purge, Qualify,       \
      Query, Range, Read, Recursive, References, Referencing, Refresh, Regexp, Reindex, Release, Rename,     \
      Repeatable, Replace, Reset, Respect, Restart, Restrict, Returning, Revoke, Right, Rlike, Rollback,     \
      Rollup, Row, Rowid, Rows, SafeCast, Sample, Savepoint, Schema, Second, Select, Semi, Separator,        \
      Serializable, Session, Set, Sets, Settings, Share, Show, Similar, Snapshot, Some, Sort, Spgist,        \
      SqlBigResult, SqlCalcFoundRows, SqlNoCache, SqlSmallResult, Start, Statement, Stored, StraightJoin,    \
      Strict, Struct, Substr, Substring, System, SystemTime, Table, Tablesample, Tablespace, Temp,           \
      Temporary, Then, Ties, Time, To, Top, Totals, Trailing, Tran, Transaction, Trigger, Trim, True,        \
      Truncate, TryCast, Unbounded, Uncommitted, Union, Unique, Unlisten, Unnest, Unpivot, Unsigned, Update, \
      Use, Using, Vacuum, Value, Values, Varying, Verbose, Version, View, Virtual, When, Where, Window,      \
      With, Within, Without, Work, Write, Xmltable, Xor, Year, Zone

enum class Keyword : uint16_t {
  None,  // any other word
  VORLANE_KEYWORDS,
  kEnd,
};
inline constexpr size_t kKeywordCount = static_cast<size_t>(Keyword::kEnd);

// The keyword that a word is, in any letter case.
Keyword find_keyword(std::string_view word) noexcept;
std::string_view keyword_text(Keyword keyword) noexcept;

}  // namespace vorlane
