#include "python/agent/agent.h"
#include "python/agent/client.h"
#include "python/agent/config.h"
#include "python/agent/discovery.h"
#include "python/agent/graph.h"
#include "python/agent/records.h"
#include "python/agent/tools.h"
#include "python/binding/lock.h"
#include "python/connect.h"
#include "python/database.h"
#include "python/errors.h"
#include "python/mcp.h"
#include "python/memory/maintenance.h"
#include "python/memory/memory.h"
#include "python/memory/models.h"
#include "python/memory/policy.h"
#include "python/memory/recall.h"
#include "python/memory/records.h"
#include "python/options.h"
#include "python/result.h"
#include "python/shell.h"
#include "python/temporal.h"
#include "python/vector_functions.h"
#include "python/vector_index.h"

namespace vorlane {
namespace {

// Adds a name that `from ... import *` takes as well.
void add(PyObject* module, const char* name, PyObject* object) {
  PyRef names = find_attribute(module, "__all__");
  if (!names) {
    names = checked(PyList_New(0));
    check_status(PyObject_SetAttrString(module, "__all__", names.get()));
  }
  check_status(PyList_Append(names.get(), to_python(name).get()));
  check_status(PyObject_SetAttrString(module, name, object));
}

void add_functions(PyObject* module, const std::vector<FunctionDefinition>& functions) {
  const PyRef module_name = checked(PyModule_GetNameObject(module));
  for (PyMethodDef* method = make_methods(functions); method->ml_name != nullptr; ++method)
    add(module, method->ml_name, checked(PyCFunction_NewEx(method, module, module_name.get())).get());
}

template <class T>
void add_class(PyObject* module, const ClassDefinition& definition) {
  add(module, definition.name, reinterpret_cast<PyObject*>(class_of<T>(definition)));
}

void add_memory_classes(PyObject* module) {
  add_class<Memory>(module, describe_memory());
  add_class<RecallOptions>(module, describe_recall_options());
  add_class<SharedMockEmbedder>(module, describe_mock_embedder());
  add_class<AtomHit>(module, describe_atom_hit());
  add_class<RememberOutcome>(module, describe_remember_outcome());
  add_class<MemoryMaintenance>(module, describe_memory_maintenance());
  add_class<MemoryRegionInfo>(module, describe_region_info());
  add_class<RegionInventory>(module, describe_region_inventory());
  add_class<EvictionPolicy>(module, describe_eviction_policy());
  add_class<ErasureReceipt>(module, describe_erasure_receipt());
  add_class<ReembedReport>(module, describe_reembed_report());
  add_class<RegionIdentity>(module, describe_region_identity());
  add_class<SlotErasure>(module, describe_slot_erasure());
  add_class<AtomAttestation>(module, describe_atom_attestation());
  add_class<SharedMockReranker>(module, describe_mock_reranker());
}

void add_agent_classes(PyObject* module) {
  add_class<LlmClientHandle>(module, describe_llm_client());
  add_class<GraphHandle>(module, describe_belief_graph());
  add_class<Goal>(module, describe_goal());
  add_class<Task>(module, describe_task());
  add_class<Hypothesis>(module, describe_hypothesis());
  add_class<Evidence>(module, describe_evidence());
  add_class<Reflection>(module, describe_reflection());
  add_class<SelfModel>(module, describe_self_model());
  add_class<CoInstantiationCheck>(module, describe_check());
  add_class<ChainReport>(module, describe_chain_report());
  add_class<VerifiedExport>(module, describe_verified_export());
  add_class<TraceEvictionPolicy>(module, describe_trace_eviction_policy());
  add_class<ToolRegistry>(module, describe_tool_registry());
  add_class<AgentHandle>(module, describe_agent());
  add_class<AgentConfig>(module, describe_agent_config());
  add_class<AgentBudget>(module, describe_agent_budget());
  add_class<LlmProposer::Options>(module, describe_llm_proposer());
  add_class<Completer>(module, describe_completer());
  add_class<PromptLibrary>(module, describe_prompt_library());
  add_class<DiscoveryGoal>(module, describe_discovery_goal());
  add_class<AgentReport>(module, describe_agent_report());
  add_class<DiscoveryReport>(module, describe_discovery_report());
}

void fill(PyObject* module) {
  Py_AtExit(InterpreterUnlocked::register_end_under_threads);
  import_datetime();
  add(module, "__version__", to_python(VORLANE_VERSION).get());
  add_exceptions(add, module);
  add_functions(module, {describe_cli_main(), describe_mcp_main(), describe_connect()});
  add_class<CancelToken>(module, describe_cancel_token());
  add_class<DatabaseHandle>(module, describe_database());
  add_class<QueryResult>(module, describe_query_result());
  add_class<DatabaseOptions>(module, describe_database_options());
  add_class<VectorIndex>(module, describe_vector_index());
  add_class<AttrFilter>(module, describe_filter());
  add_functions(module, describe_vector_functions());
  add_memory_classes(module);
  add_agent_classes(module);
}

int fill_module(PyObject* module) {
  return guarded(-1, [&] {
    fill(module);
    return 0;
  });
}

PyModuleDef_Slot module_slots[] = {{Py_mod_exec, reinterpret_cast<void*>(fill_module)}, {0, nullptr}};

PyModuleDef module_definition = {PyModuleDef_HEAD_INIT, "_core", "",      0,      nullptr,
                                 module_slots,          nullptr, nullptr, nullptr};

}  // namespace
}  // namespace vorlane

PyMODINIT_FUNC PyInit__core() { return PyModuleDef_Init(&vorlane::module_definition); }
