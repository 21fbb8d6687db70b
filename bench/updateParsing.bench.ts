/**
 * Parsing a long answer, with tool calls between its chunks, into events, against parsing its lines as JSON.
 */
import { getHeapStatistics } from "node:v8";
import { parseSessionUpdate } from "../src/host/acp/updates/sessionUpdate.ts";
import { report } from "./report.ts";

const CHUNKS = 50_000;
const ROUNDS = 15;

const actor = { id: "reviewer", name: "Reviewer", type: "AGENT" };

/**
 * Gives one chunk, and at each fiftieth index a whole tool call before it: start, output and
 * completion. The chunks vary too: each fifth is a thought, each third names an actor, and the
 * message changes after 512 of them.
 */
function updatesAt(index: number): object[] {
  const piece = {
    sessionUpdate: index % 5 === 0 ? "agent_thought_chunk" : "agent_message_chunk",
    messageId: `message-${index >> 9}`,
    content: { type: "text", text: `第 ${index} 段，and some words more. ` },
    ...(index % 3 === 0 && { _meta: { corvane: { actor } } }),
  };
  if (index % 50 > 0) return [piece];
  const call = { toolCallId: `call-${index}`, _meta: { corvane: { toolName: "read_file" } } };
  const content = [{ type: "content", content: { type: "text", text: "line\n".repeat(40) } }];
  const files = [{ op: "upsert", id: `file-${index}`, path: `notes/${index}.md`, change: "created" }];
  return [
    { ...call, sessionUpdate: "tool_call", title: "Read notes.md", kind: "read", rawInput: { index } },
    { ...call, sessionUpdate: "tool_call_update", content },
    {
      sessionUpdate: "tool_call_update",
      toolCallId: call.toolCallId,
      status: "completed",
      _meta: { corvane: { resourceDelta: { version: 1, files } } },
    },
    piece,
  ];
}

/**
 * 50,000 chunks and three updates for each of 1,000 tool calls make 53,000 lines.
 */
const lines = Array.from({ length: CHUNKS }, (_, index) => updatesAt(index))
  .flat()
  .map((update) => JSON.stringify(update));

const none = new Map<string, never>();
/**
 * This total only grows, so a garbage collection between two readings doesn't distort their
 * difference.
 */
const allocated = () => getHeapStatistics().total_allocated_bytes;

/**
 * The least of all rounds is kept, as disturbances can only add time. Infinity lets the first
 * round always win.
 */
let [parsing, reading, bytes] = [Infinity, Infinity, Infinity];
for (let round = 0; round < ROUNDS; round += 1) {
  // The parser keeps running calls here, and the same ids return in each round, so each starts
  // with an empty map.
  const toolCalls = new Map();
  const start = performance.now();
  // All lines are parsed before the first is turned into an event, which keeps the two times
  // apart.
  const updates = lines.map((line): unknown => JSON.parse(line));
  const parsed = performance.now();
  const before = allocated();
  for (const update of updates) parseSessionUpdate(update, toolCalls, none);
  reading = Math.min(reading, performance.now() - parsed);
  bytes = Math.min(bytes, allocated() - before);
  parsing = Math.min(parsing, parsed - start);
  // Every call in the input is completed, so an entry left over here would stay for as long as the
  // session does.
  if (toolCalls.size > 0) throw new Error("Ended tool calls are kept");
}
console.log(
  `${lines.length} updates: ${parsing.toFixed(1)} ms as JSON, ${reading.toFixed(1)} ms into events`,
);
report("reading an answer's updates", reading / parsing, "times their JSON", 1);
report("memory for one update", bytes / lines.length, "bytes", 500);
