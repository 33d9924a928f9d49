#pragma once

#include <span>
#include <string_view>

#include "mem/atoms/atom_hit.h"
#include "mem/edges/edge.h"
#include "mem/erase/forget.h"
#include "mem/read/list_regions.h"
#include "mem/read/verify.h"
#include "mem/reembed/reembed.h"
#include "mem/write/remember_keyed.h"
#include "python/binding/definition.h"

namespace vorlane {

// The records of the memory engine in Python. An object keeps the record as it came, and makes the value of
// an attribute when that is read.

// A region as the maintenance lists it: whether it can be used is not known.
struct MemoryRegionInfo : RegionIdentity {};

template <>
inline constexpr bool kIsPythonClass<AtomHit> = true;
ClassDefinition describe_atom_hit();

template <>
inline constexpr bool kIsPythonClass<RememberOutcome> = true;
ClassDefinition describe_remember_outcome();

template <>
inline constexpr bool kIsPythonClass<RegionIdentity> = true;
ClassDefinition describe_region_identity();

template <>
inline constexpr bool kIsPythonClass<MemoryRegionInfo> = true;
ClassDefinition describe_region_info();

template <>
inline constexpr bool kIsPythonClass<RegionInventory> = true;
ClassDefinition describe_region_inventory();

template <>
inline constexpr bool kIsPythonClass<ReembedReport> = true;
ClassDefinition describe_reembed_report();

template <>
inline constexpr bool kIsPythonClass<ErasureReceipt> = true;
ClassDefinition describe_erasure_receipt();

template <>
inline constexpr bool kIsPythonClass<SlotErasure> = true;
ClassDefinition describe_slot_erasure();

template <>
inline constexpr bool kIsPythonClass<AtomAttestation> = true;
ClassDefinition describe_atom_attestation();

// Edges are dicts, and their kinds words in any letter case. Another word raises ValueError.
PyRef edges_to_python(std::span<const EdgeRecord> edges);
EdgeKind edge_kind_from_py(std::string_view word);

}  // namespace vorlane
