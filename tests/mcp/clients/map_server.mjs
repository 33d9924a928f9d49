// The least that a server made with the SDK does: it keeps texts in a Map. bench/mcp_bench.py compares ours with it.

import { Server } from "sdk-1.32/server/index.js";
import { StdioServerTransport } from "sdk-1.32/server/stdio.js";
import { CallToolRequestSchema } from "sdk-1.32/types.js";

const texts = new Map();
const store = ({ text }) => ({ id: texts.set(texts.size + 1, text).size });
const tools = {
  mem_remember: store,
  mem_remember_batch: ({ atoms }) => ({ results: atoms.map(store) }),
  mem_get: ({ ids }) => ({ results: ids.map((id) => ({ id, text: texts.get(id) })) }),
  mem_recall: ({ query }) => ({ hits: [...texts].filter(([, text]) => text.includes(query)).slice(0, 5) }),
};

const server = new Server({ name: "map", version: "1" }, { capabilities: { tools: {} } });
server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
  const result = tools[params.name](params.arguments);
  return { content: [{ type: "text", text: JSON.stringify(result) }], structuredContent: result, isError: false };
});
await server.connect(new StdioServerTransport());
