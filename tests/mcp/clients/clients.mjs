// The protocol's own clients against the server. Once they have listed the tools, they test every result against its
// published schema and throw if it differs. scripts/mcp-clients runs this, with the command of the server as arguments.

import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const [command, ...words] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "vorlanedb-mcp-"));

async function sdk(name) {
  const { Client } = await import(`${name}/client/index.js`);
  const { StdioClientTransport } = await import(`${name}/client/stdio.js`);
  const call = (client, params, options) => client.callTool(params, undefined, options);
  return { name, Client, StdioClientTransport, call };
}

async function negotiating(name, mode) {
  const { Client } = await import("client-2.6");
  const { StdioClientTransport } = await import("client-2.6/stdio");
  const call = (client, params, options) => client.callTool(params, options);
  return { name, Client, StdioClientTransport, call, options: { versionNegotiation: { mode } } };
}

async function connect(kind, file) {
  const client = new kind.Client({ name: "check", version: "1" }, kind.options);
  const args = [...words, "--db", join(folder, file), "--embedder", "mock", "--tool-rate-limit", "1000000"];
  const env = { VORLANE_KEY: "pass", PYTHONPATH: process.env.PYTHONPATH ?? "" };
  await client.connect(new kind.StdioClientTransport({ command, args, env, stderr: "ignore" }));
  client.onerror = (error) => assert.fail(error); // as for an answer to what was cancelled
  return client;
}

// For each tool, arguments that succeed after those before them, and some that are refused.
const calls = [
  ["mem_remember", { text: "Ada drinks tea", payload: { who: "Ada" } }, { text: " " }],
  ["mem_remember_batch", { atoms: [{ text: "Ada wants green tea", idempotency_key: "a" }] }, { atoms: [] }],
  ["mem_link", { src: 2, dst: 1, kind: "derived_from", evidence: "she said so" }, { src: 1, dst: 1, kind: "causes" }],
  ["mem_recall", { query: "green", k: 1, graph_depth: 1, provenance: true, attest: true }, { query: "tea", k: 0 }],
  ["mem_profile", { query: "tea" }, { query: "" }],
  ["mem_fetch", { limit: 1 }, { newest: true, after_id: 1 }],
  ["mem_get", { ids: [1, 99] }, { ids: [1, 1] }],
  ["mem_evolve", { atom_id: 1, max_distance: 2 }, { atom_id: 99, max_distance: 2 }],
  ["mem_edges", { limit: 1 }, { kind: "likes" }],
  ["mem_summarize", {}, { limit: 0 }],
  ["mem_verify", { ids: [1, 99] }, { ids: [] }],
  ["mem_update", { id: 1, payload: null }, { id: 99, payload: null }],
  ["mem_unlink", { src: 2, dst: 1, kind: "derived_from" }, { src: 2, dst: 99, kind: "causes" }],
  ["mem_evict", { policy: "expired" }, { policy: "purge_region", confirm_region: "default" }],
  ["mem_forget", { ids: [2] }, { ids: [1], force: true, confirm_region: "default" }],
];

async function useEveryTool(kind, client) {
  const { tools } = await client.listTools();
  assert.deepEqual(tools.map((tool) => tool.name).sort(), calls.map(([name]) => name).sort());
  for (const [name, good, bad] of calls) {
    const result = await kind.call(client, { name, arguments: good });
    assert.deepEqual(JSON.parse(result.content[0].text), result.structuredContent, name);
    assert.equal((await kind.call(client, { name, arguments: bad })).isError, true, name);
  }
  const { contents } = await client.readResource({ uri: "memory://atom/1" });
  assert.equal(JSON.parse(contents[0].text).text, "Ada drinks tea");
}

// The first recall of a server opens every atom, which gives the cancellation time to come.
async function storeMany(kind, client) {
  for (let batch = 0; batch < 20; ++batch) {
    const atoms = Array.from({ length: 1000 }, (_, i) => ({ text: `note ${i}`, idempotency_key: `${batch} ${i}` }));
    await kind.call(client, { name: "mem_remember_batch", arguments: { atoms } });
  }
}

async function check(kind) {
  const first = await connect(kind, kind.name);
  await useEveryTool(kind, first);
  await storeMany(kind, first);
  await first.close();

  const second = await connect(kind, kind.name);
  const recall = { name: "mem_recall", arguments: { query: "Ada drinks tea" } };
  await assert.rejects(kind.call(second, recall, { signal: AbortSignal.timeout(5) }));
  assert.equal((await kind.call(second, recall)).structuredContent.hits[0].text, "Ada drinks tea");
  await second.close();
  console.log(`${kind.name}: ok`);
}

// This mode asks one server what it speaks, ends it with SIGTERM, and starts another on the same file.
async function checkProbing(kind) {
  for (let file = 0; file < 20; ++file) {
    const client = await connect(kind, `probe ${file}`);
    assert.equal((await kind.call(client, { name: "mem_remember", arguments: { text: "x" } })).isError, false);
    await client.close();
  }
  console.log(`${kind.name}, twenty new files: ok`);
}

try {
  const auto = await negotiating("client-2.6 auto", "auto");
  await check(await sdk("sdk-1.32"));
  await check(await sdk("sdk-1.22"));
  await check(await negotiating("client-2.6 legacy", "legacy"));
  await check(await negotiating("client-2.6 pinned", { pin: "2026-07-28" }));
  await check(auto);
  await checkProbing(auto);
} finally {
  rmSync(folder, { recursive: true });
}
