/*
 * Serves four streaming model protocols from one local server and refuses requests that break
 * their rules. A request is matched to a dialect by its path; the dialect checks the body and
 * splits it into a head and items. These are compared with the previous request of the same
 * conversation and with the answers issued so far. Only then is the next scripted reply streamed
 * in that protocol's events, and kept if it was complete. A refusal on the way ends as status 400
 * and is noted for the test.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  isRecord,
  isString,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";

/** What the model does next, in whichever protocol it is asked. */
export interface StrictReply {
  readonly thought?: string;
  readonly text?: string;
  readonly calls?: readonly { readonly name: string; readonly input: object }[];
  /** How the answer ends early: by its length, by a refusal, without a closing event, or with an error. */
  readonly end?: "length" | "refusal" | "broken" | "error";
}

/**
 * Tells a broken protocol rule from an unexpected error: the first is answered with status 400 and
 * noted, the second cuts the connection.
 */
class Refusal extends Error {}

/**
 * The return type never lets the compiler narrow types after a call, so code behind a check can
 * rely on what was checked.
 */
function refuse(message: string): never {
  throw new Refusal(message);
}

const digest = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");

/**
 * The allowed names come as one string, separated by spaces. The place is used just for the
 * message: "tools[]." and an unknown "foo" read as 'tools[].foo'.
 */
function expectFields(record: ValueRecord, names: string, place: string): void {
  const known = new Set(names.split(" "));
  for (const name of Object.keys(record))
    if (!known.has(name)) refuse(`Unknown parameter: '${place}${name}'.`);
}

const MAX_TOOLS = 128;

/** Most providers want an object at the root of a schema, and nothing beside it. */
function checkTools(tools: readonly (readonly [name: unknown, schema: unknown])[]): void {
  // Exactly 128 tools still pass; the 129th is refused.
  if (tools.length > MAX_TOOLS) refuse(`Invalid 'tools': array too long. Expected at most ${MAX_TOOLS}.`);
  const names = new Set<unknown>();
  for (const [name, schema] of tools) {
    if (!isString(name) || !/^[\w-]{1,64}$/.test(name)) refuse(`Invalid tool name '${String(name)}'.`);
    if (names.has(name)) refuse(`Tool names must be unique: '${name}'.`);
    names.add(name);
    // The properties must be there even for a tool that takes no input: a schema with nothing but
    // its type is refused.
    if (valueAt(schema, "type") !== "object" || !isRecord(valueAt(schema, "properties")))
      refuse(`Invalid schema for function '${name}': schema must be of type "object".`);
    // Searching the JSON text finds the keyword at any depth, whereas the loop below looks at the
    // root alone, so a property may still use enum or anyOf.
    if (JSON.stringify(schema).includes('"propertyNames"'))
      refuse(`Invalid schema for function '${name}': 'propertyNames' is not permitted.`);
    for (const key of ["anyOf", "oneOf", "allOf", "enum", "not"])
      if (valueAt(schema, key) !== undefined)
        refuse(`Invalid schema for function '${name}': '${key}' is not permitted at the top level.`);
  }
}

/** What this server has sent with an answer, and wants back whole where the answer stands. */
interface Issued {
  /**
   * Compared as JSON text later on, so the order of the fields counts as well as their values.
   */
  readonly items: readonly ValueRecord[];
}

/** One protocol: what its requests look like, and how its answers are streamed. */
interface Dialect {
  /** Checks the fields, and returns the parts that a later request must repeat. */
  read(body: ValueRecord): { head: unknown; items: readonly ValueRecord[] };
  /** The items that belong to one answer of the model. */
  answers(items: readonly ValueRecord[]): readonly (readonly ValueRecord[])[];
  /**
   * Streams the reply and returns its items as a later request must repeat them. The id has to be
   * worked into them, because that is how an answer is recognised when it comes back.
   */
  write(
    reply: StrictReply,
    id: string,
    send: (event: ValueRecord) => void,
    request: ValueRecord,
  ): readonly ValueRecord[];
  /**
   * The data of a last event that isn't JSON. It is sent only after a reply that ends normally.
   */
  readonly closes?: string;
}

const responsesDialect: Dialect = {
  read(body) {
    expectFields(
      body,
      "model instructions input tools tool_choice parallel_tool_calls stream store include reasoning text max_output_tokens prompt_cache_key temperature",
      "",
    );
    // Models whose name starts with "gpt-4" count as plain: they may get a temperature but no
    // reasoning. For the others it is the reverse, and they must also ask for their encrypted
    // thoughts.
    const isPlain = String(body["model"]).startsWith("gpt-4");
    // Leaving the field out is refused as well, since just an explicit false passes.
    if (body["store"] !== false) refuse("Zero data retention: 'store' must be false.");
    if (isPlain && body["reasoning"]) refuse("Unsupported parameter: 'reasoning.effort'.");
    if (!isPlain && body["temperature"] !== undefined) refuse("Unsupported parameter: 'temperature'.");
    if (!isPlain && !JSON.stringify(body["include"])?.includes("reasoning.encrypted_content"))
      refuse("The thoughts would be lost.");
    const tools = recordsIn(body["tools"]);
    for (const tool of tools) expectFields(tool, "type name description parameters strict", "tools[].");
    checkTools(tools.map(({ name, parameters }) => [name, parameters]));
    const items = recordsIn(body["input"]);
    // Calls and outputs are paired by call_id over the whole input, wherever they stand in it.
    const calls = new Set(
      items.filter(({ type }) => type === "function_call").map((item) => item["call_id"]),
    );
    const outputs = items.filter(({ type }) => type === "function_call_output");
    for (const { call_id: id } of outputs)
      if (!calls.has(id)) refuse(`No tool call found for function call output with call_id ${String(id)}.`);
    // Each output belongs to a known call by now, so a smaller number means that a call went
    // unanswered: two calls with one output are refused.
    if (outputs.length < calls.size) refuse("No tool output found for function call.");
    return { head: [body["instructions"], tools], items };
  },
  answers: (items) => {
    const groups: ValueRecord[][] = [];
    // Neighbouring items of the model form one answer, and an item from the client closes it.
    // Reasoning, call, output, reasoning, message thus give two groups of two.
    let isOpen = false;
    for (const item of items) {
      // The anchors matter: without them function_call_output, which the client writes, would
      // count as the model's own.
      const isOwn =
        item["role"] === "assistant" || /^(?:reasoning|function_call)$/.test(String(item["type"]));
      if (isOwn && isOpen) groups.at(-1)?.push(item);
      else if (isOwn) groups.push([item]);
      isOpen = isOwn;
    }
    return groups;
  },
  write({ thought = "", text = "", calls = [], end }, id, send) {
    const output: ValueRecord[] = [];
    const add = (item: ValueRecord, stream: (place: object) => void) => {
      // The length before the item is added is its index in the output, so the item must be pushed
      // only after its events were sent.
      const place = { output_index: output.length, item_id: item["id"] };
      // The first event shows a thought with unfinished encrypted content. A client that keeps
      // this version, not the one from the done event, sends back the wrong item and is refused.
      const early = item["type"] === "reasoning" ? { ...item, encrypted_content: "incomplete" } : item;
      send({ type: "response.output_item.added", ...place, item: early });
      stream(place);
      send({ type: "response.output_item.done", ...place, item });
      output.push(item);
    };
    send({ type: "response.created", response: { id } });
    // An event type that no client knows; it has to be passed over without harm to the answer.
    send({ type: "response.something_new", detail: { unheard: true } });
    // The reasoning item is sent even without a thought, then with an empty summary, so a client
    // has to keep items that show nothing to the user.
    add(
      {
        type: "reasoning",
        id: `rs_${id}`,
        summary: thought ? [{ type: "summary_text", text: thought }] : [],
        encrypted_content: `secret-${id}`,
      },
      (place) => thought && send({ type: "response.reasoning_summary_text.delta", ...place, delta: thought }),
    );
    if (text)
      add(
        {
          type: "message",
          role: "assistant",
          id: `msg_${id}`,
          status: "completed",
          phase: calls.length > 0 ? "commentary" : "final_answer",
          content: [{ type: "output_text", text, annotations: [] }],
        },
        (place) => {
          // Cuts the text into pieces of up to four characters, so "hello" goes out as "hell" and
          // "o". The s flag lets the dot match line breaks, which would otherwise be lost.
          for (const piece of text.match(/.{1,4}/gs) ?? [])
            send({ type: "response.output_text.delta", ...place, delta: piece });
        },
      );
    if (end === "refusal") send({ type: "response.refusal.delta", delta: "I can't help with that." });
    // The index keeps the ids of several calls in one reply apart, so that each output can name
    // its own call.
    calls.forEach(({ name, input }, index) => {
      const item = {
        type: "function_call",
        id: `fc_${id}_${index}`,
        call_id: `call_${id}_${index}`,
        name,
        arguments: JSON.stringify(input),
        status: "completed",
      };
      add(item, (place) =>
        send({ type: "response.function_call_arguments.delta", ...place, delta: item.arguments }),
      );
    });
    // The details are parts of the totals here: 60 of the 100 input tokens were cached and 4 of
    // the 10 output tokens were thoughts.
    const usage = {
      input_tokens: 100,
      input_tokens_details: { cached_tokens: 60 },
      output_tokens: 10,
      output_tokens_details: { reasoning_tokens: 4 },
      total_tokens: 110,
    };
    // A broken reply stops without any of these closing events. A refusal takes the last branch:
    // it ends as completed, and only its delta tells that it is one.
    if (end === "error")
      send({ type: "response.failed", response: { error: { code: "server_error", message: "Sorry." } } });
    else if (end === "length")
      send({
        type: "response.incomplete",
        response: { usage, incomplete_details: { reason: "max_output_tokens" } },
      });
    else if (end !== "broken") send({ type: "response.completed", response: { usage } });
    return output;
  },
};

/**
 * Marks for the cache may move between requests while the words stay the same, so they are dropped
 * at every depth before the comparison. A replacer that returns undefined leaves the key out.
 */
const withoutMarks = (item: ValueRecord): ValueRecord =>
  JSON.parse(JSON.stringify(item, (key, value: unknown) => (key === "cache_control" ? undefined : value)));

const messagesDialect: Dialect = {
  read(body) {
    expectFields(
      body,
      "model max_tokens messages system tools tool_choice stream thinking output_config temperature stop_sequences metadata cache_control",
      "",
    );
    if (typeof body["max_tokens"] !== "number") refuse("max_tokens: Field required");
    const thinking = valueAt(body, "thinking", "type");
    if (thinking !== undefined && thinking !== "adaptive")
      refuse(`"thinking.type" is not supported for this model: ${JSON.stringify(thinking)}`);
    // Splitting at n marks gives n + 1 parts, so more than five parts means more than four marks,
    // wherever in the body they stand.
    if (JSON.stringify(body).split('"cache_control"').length > 5)
      refuse("A maximum of 4 blocks with cache_control may be provided.");
    const tools = recordsIn(body["tools"]);
    for (const tool of tools) expectFields(tool, "name description input_schema cache_control", "tools.0.");
    checkTools(tools.map(({ name, input_schema: schema }) => [name, schema]));
    const items = recordsIn(body["messages"]);
    items.forEach((message, index) => {
      expectFields(message, "role content", `messages.${index}.`);
      // Even positions belong to the user and odd ones to the model, so two user messages in a row
      // have to be merged by the client.
      if (message["role"] !== (index % 2 === 0 ? "user" : "assistant"))
        refuse(`messages.${index}: roles must alternate, beginning with "user"`);
      const blocks = recordsIn(message["content"]);
      if (blocks.length === 0) refuse(`messages.${index}: content must not be empty`);
      if (blocks.some(({ type, text }) => type === "text" && text === ""))
        refuse("messages: text content blocks must be non-empty");
      // The calls of the message just before, which this one has to answer if it is the user's.
      const called = recordsIn(valueAt(items, index - 1, "content")).filter(
        ({ type }) => type === "tool_use",
      );
      // Only as many leading blocks as there were calls are searched, so the results must come
      // before anything else. After two calls, the blocks result, text, result are refused because
      // the second result stands third.
      const results = blocks.slice(0, called.length).map((block) => block["tool_use_id"]);
      if (message["role"] === "user" && called.some(({ id }) => !results.includes(id)))
        refuse("tool_use ids were found without tool_result blocks immediately after.");
    });
    return { head: withoutMarks({ system: body["system"], tools }), items: items.map(withoutMarks) };
  },
  answers: (items) =>
    items.filter(({ role }) => role === "assistant").map(({ content }) => recordsIn(content)),
  write({ thought = "", text = "", calls = [], end }, id, send) {
    const content: ValueRecord[] = [];
    // The start event shows the block with its fields emptied and the deltas fill them in. The
    // full block is what gets stored, so a client has to put the pieces together exactly.
    const add = (block: ValueRecord, empty: object, deltas: readonly object[]) => {
      const index = content.length;
      send({ type: "content_block_start", index, content_block: { ...block, ...empty } });
      for (const delta of deltas) send({ type: "content_block_delta", index, delta });
      send({ type: "content_block_stop", index });
      content.push(block);
    };
    // The three counts exclude one another: 30 new, 10 written to the cache and 60 read from it
    // make 100 input tokens.
    const usage = { input_tokens: 30, cache_creation_input_tokens: 10, cache_read_input_tokens: 60 };
    send({ type: "message_start", message: { id, usage: { ...usage, output_tokens: 1 } } });
    send({ type: "ping" });
    // Like the ping before it, this carries nothing for the answer and has to be passed over.
    send({ type: "something_new", detail: {} });
    const signature = `signed-${id}`;
    // The signature comes even when there is no thought, so a block with empty thinking must still
    // be kept and sent back.
    add({ type: "thinking", thinking: thought, signature }, { thinking: "", signature: "" }, [
      ...(thought ? [{ type: "thinking_delta", thinking: thought }] : []),
      { type: "signature_delta", signature },
    ]);
    if (text)
      add(
        { type: "text", text },
        { text: "" },
        (text.match(/.{1,4}/gs) ?? []).map((piece) => ({ type: "text_delta", text: piece })),
      );
    calls.forEach(({ name, input }, index) => {
      // An input without fields arrives as one empty piece, which a client must read as an empty
      // object. Others are cut every nine characters, in the midst of the JSON, so they can be
      // parsed only when the block is complete.
      const pieces = Object.keys(input).length > 0 ? (JSON.stringify(input).match(/.{1,9}/gs) ?? []) : [""];
      // The caller field is sent along with the start of the block and has to come back with it,
      // even if a client has no use for it.
      add(
        { type: "tool_use", id: `toolu_${id}_${index}`, name, input, caller: { type: "direct" } },
        { input: {} },
        pieces.map((piece) => ({ type: "input_json_delta", partial_json: piece })),
      );
    });
    if (end === "error") send({ type: "error", error: { type: "overloaded_error", message: "Overloaded" } });
    // Both endings leave out message_delta and message_stop, so the client never learns a stop
    // reason.
    if (end === "error" || end === "broken") return content;
    const reasons = { length: "max_tokens", refusal: "refusal" };
    // An early end outranks the calls: a reply with calls that ends by its length reports
    // max_tokens, not tool_use.
    const reason = end ? reasons[end] : calls.length > 0 ? "tool_use" : "end_turn";
    send({ type: "message_delta", delta: { stop_reason: reason }, usage: { output_tokens: 10 } });
    send({ type: "message_stop" });
    return content;
  },
};

const geminiDialect: Dialect = {
  read(body) {
    expectFields(body, "contents systemInstruction tools toolConfig generationConfig safetySettings", "");
    const tools = recordsIn(valueAt(body, "tools", 0, "functionDeclarations"));
    for (const tool of tools) expectFields(tool, "name description parametersJsonSchema", "tools[].");
    checkTools(tools.map(({ name, parametersJsonSchema: schema }) => [name, schema]));
    const items = recordsIn(body["contents"]);
    items.forEach(({ role, parts }, index) => {
      // Only the first call of a message needs a signature, in line with the answers below, which
      // sign their first call alone.
      const [call] = recordsIn(parts).filter(({ functionCall }) => functionCall);
      if (role === "model" && call && !call["thoughtSignature"])
        refuse("Function call is missing a thought_signature in functionCall parts.");
      // Responses are matched to calls by number, since not every call has an id. After two calls
      // the user's message needs exactly two responses, and after none it may hold none.
      const count = (key: string, of: unknown) => recordsIn(of).filter((part) => part[key]).length;
      const calls = count("functionCall", valueAt(items, index - 1, "parts"));
      if (role === "user" && count("functionResponse", parts) !== calls)
        refuse("The number of function response parts must equal that of the function call parts.");
    });
    return { head: [body["systemInstruction"], tools], items };
  },
  answers: (items) => items.filter(({ role }) => role === "model").map(({ parts }) => recordsIn(parts)),
  write({ thought, text = "", calls = [], end }, id, send) {
    const parts: ValueRecord[] = [];
    // Each part is an event of its own and is stored just as it was sent, so a client must not
    // merge a signed part with its neighbours.
    const add = (part: ValueRecord, finishReason?: string) => {
      send({
        candidates: [{ content: { role: "model", parts: [part] }, ...(finishReason && { finishReason }) }],
      });
      parts.push(part);
    };
    if (thought) add({ text: thought, thought: true });
    if (text) add({ text });
    calls.forEach(({ name, input }, index) =>
      add({
        // Not every call has an id.
        functionCall: { ...(index === 0 && { id: `call_${id}` }), name, args: input },
        ...(index === 0 && { thoughtSignature: `signed-${id}` }),
      }),
    );
    if (end === "error") send({ error: { code: 503, status: "UNAVAILABLE", message: "Overloaded." } });
    if (end === "error" || end === "broken") return parts;
    const finishReason = end === "length" ? "MAX_TOKENS" : end === "refusal" ? "SAFETY" : "STOP";
    // Thoughts are counted apart from the answer here: 6 and 4 together make the 10 output tokens
    // of the other protocols.
    const usageMetadata = {
      promptTokenCount: 100,
      cachedContentTokenCount: 60,
      candidatesTokenCount: 6,
      thoughtsTokenCount: 4,
    };
    // The last event has a reason and the usage but no content, so a client can't expect parts in
    // every candidate.
    send({ candidates: [{ finishReason }], usageMetadata });
    return parts;
  },
};

const completionsDialect: Dialect = {
  read(body) {
    expectFields(
      body,
      "model messages tools tool_choice stream stream_options reasoning_effort thinking enable_thinking preserve_thinking max_tokens max_completion_tokens temperature",
      "",
    );
    const tools = recordsIn(body["tools"]);
    checkTools(
      tools.map((tool) => [valueAt(tool, "function", "name"), valueAt(tool, "function", "parameters")]),
    );
    // The first message is set aside as the instruction. If it turns out to have another role, it
    // goes back to the front of the items below.
    const [system, ...items] = recordsIn(body["messages"]);
    for (const message of items) {
      expectFields(message, "role content reasoning_content tool_calls tool_call_id", "messages[].");
      // An assistant message with tool calls must bring its thoughts along; one with text alone
      // may leave them out.
      if (message["tool_calls"] && !message["reasoning_content"])
        refuse("The reasoning_content in the thinking mode must be passed back to the API.");
      if (message["role"] === "system") refuse("The system message must be the first one.");
    }
    const isInstruction = system?.["role"] === "system";
    return {
      head: [isInstruction && system, tools],
      items: isInstruction || !system ? items : [system, ...items],
    };
  },
  answers: (items) => items.filter(({ role }) => role === "assistant").map((message) => [message]),
  // The thought has a default here, so that a scripted call without one still comes with the
  // reasoning_content that a later request must repeat.
  write({ thought = "I think.", text = "", calls = [], end }, id, send, request) {
    const chunk = (delta: object, finish: string | null = null) =>
      send({ choices: [{ index: 0, delta, finish_reason: finish }] });
    const toolCalls = calls.map(({ name, input }, index) => ({
      id: `call_${id}_${index}`,
      type: "function",
      function: { name, arguments: JSON.stringify(input) },
    }));
    chunk({ role: "assistant", reasoning_content: thought });
    for (const piece of text.match(/.{1,4}/gs) ?? []) chunk({ content: piece });
    // The index exists only in the stream, where it tells the calls apart. The stored message has
    // none, and since unknown parts would break the comparison, a client has to drop it.
    toolCalls.forEach((call, index) => chunk({ tool_calls: [{ index, ...call }] }));
    if (end === "error") send({ error: { code: "overloaded", message: "Overloaded" } });
    else if (end === "length" || end === "refusal") chunk({}, end === "length" ? "length" : "content_filter");
    else if (end !== "broken") chunk({}, calls.length > 0 ? "tool_calls" : "stop");
    // Usage comes in a further chunk with an empty list of choices, and only if the request asked
    // for it and the reply ended normally.
    if (!end && valueAt(request, "stream_options", "include_usage"))
      send({ choices: [], usage: { prompt_tokens: 100, completion_tokens: 10, total_tokens: 110 } });
    return [
      {
        role: "assistant",
        content: text,
        reasoning_content: thought,
        ...(toolCalls.length > 0 && { tool_calls: toolCalls }),
      },
    ];
  },
  closes: "[DONE]",
};

/**
 * Matched against the path together with its query. The streaming address for Gemini therefore has
 * to end in alt=sse, and the other three fail if a query is added.
 */
const DIALECTS: readonly (readonly [route: RegExp, dialect: Dialect])[] = [
  [/\/responses$/, responsesDialect],
  [/\/v1\/messages$/, messagesDialect],
  [/:streamGenerateContent\?alt=sse$/, geminiDialect],
  [/\/chat\/completions$/, completionsDialect],
];

/**
 * What follows the origin in a provider's base address; those not listed get "/v1". For ANTHROPIC
 * it is empty because the route matched above already contains "/v1".
 */
const BASES: Partial<Record<ModelProviderId, string>> = {
  ANTHROPIC: "",
  MINIMAX: "/anthropic",
  GOOGLE: "/v1beta/openai",
};

export const STRICT_PROVIDER_KEY = "sk-strict-0123456789";

/**
 * A model in the protocols of all large providers, as strict as these: it refuses unknown fields, more than
 * 128 tools, schemas that aren't objects, calls without results, and conversations whose beginning has changed or
 * whose answers come back without the items that it gave them. `connectTestModel` leads a provider here.
 */
export async function startStrictProvider(script: readonly StrictReply[] | ((index: number) => StrictReply)) {
  const requests: {
    readonly path: string;
    readonly headers: IncomingMessage["headers"];
    readonly body: ValueRecord;
  }[] = [];
  const refusals: string[] = [];
  // Holds the latest accepted head and items of each conversation as JSON text, ready to be
  // compared with the next request.
  const conversations = new Map<string, { head: string; items: string[] }>();
  const issued = new Map<string, Issued>();
  // Counts the replies given, not the requests received, so a refused request doesn't use up a
  // step of the script.
  let replies = 0;

  function checkBeginning(key: string, head: unknown, items: readonly ValueRecord[]): void {
    const before = conversations.get(key);
    const now = { head: JSON.stringify(head), items: items.map((item) => JSON.stringify(item)) };
    // A shorter one has begun anew with the same words.
    if (before && before.items.length <= now.items.length) {
      // A request with at least as many items continues the conversation, so its instructions and
      // tools must be the same to the letter.
      if (before.head !== now.head)
        refuse("bound to a different conversation: instructions or tools changed");
      // Words that follow without an answer join the last message.
      const changed = before.items.findIndex((item, index) => {
        const isLast = index === before.items.length - 1;
        // Dropping the last two characters opens the end of the item. A content of "hi" may so
        // become "hi there", and a list of blocks may gain another block, while a change further
        // up is still found.
        return now.items[index] !== item && !(isLast && now.items[index]?.startsWith(item.slice(0, -2)));
      });
      if (changed >= 0) refuse(`bound to a different conversation: item ${changed} changed`);
    }
    // Reached only if nothing was refused above, so a conversation with a changed beginning
    // doesn't replace the record it was measured by.
    conversations.set(key, now);
  }

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? "";
    const body = (await json(request)) as ValueRecord;
    const { headers } = request;
    const fail = (status: number, message: string) =>
      void response
        .writeHead(status, { "content-type": "application/json" })
        .end(JSON.stringify({ error: { type: "invalid_request_error", message } }));
    // Google's header is tried first, then the bearer token that the other protocols send.
    const key = headers["x-goog-api-key"] ?? headers.authorization?.replace("Bearer ", "");
    // A wrong key and an unknown address are answered directly, so they show up neither in the
    // requests nor in the refusals.
    if (key !== STRICT_PROVIDER_KEY) return fail(401, "Incorrect API key");
    const dialect = DIALECTS.find(([route]) => route.test(path))?.[1];
    if (!dialect) return fail(404, `Unknown address ${path}`);
    // Noted before the dialect reads the body, so a test can also look at requests that are then
    // refused.
    requests.push({ path, headers, body });
    const { head, items } = dialect.read(body);
    if (items.length === 0) refuse("No messages.");
    // Requests carry no conversation id, so path, model and first item stand in for one. Another
    // first message begins a new conversation.
    checkBeginning(`${path} ${String(body["model"])} ${digest(items[0])}`, head, items);
    for (const answer of dialect.answers(items)) {
      const text = JSON.stringify(answer);
      // An answer that contains an issued id must contain all items of that reply, unchanged and
      // side by side. The outer brackets are cut off so that the items can be found within a
      // longer list.
      for (const [id, { items: whole }] of issued)
        if (text.includes(id) && !text.includes(JSON.stringify(whole).slice(1, -1)))
          refuse(`reasoning item missing: the answer ${id} has to come back whole`);
    }
    const reply =
      typeof script === "function" ? script(replies) : (script[replies] ?? { text: "(nothing more)" });
    replies += 1;
    // The first reply is a1x. The closing letter keeps ids apart in a text search: a1x isn't found
    // within a10x.
    const id = `a${replies}x`;
    // Sent after the last check, because a refusal can set status 400 only while no header has
    // gone out.
    response.writeHead(200, { "content-type": "text/event-stream" });
    const send = (event: ValueRecord) => {
      // Events with a type also get an event line by that name; the protocols without types send
      // data lines alone.
      const name = isString(event["type"]) ? `event: ${event["type"]}\n` : "";
      response.write(`${name}data: ${JSON.stringify(event)}\n\n`);
    };
    const own = dialect.write(reply, id, send, body);
    // A reply that was cut short isn't kept, so the client is free to drop it or to send a part of
    // it.
    if (!reply.end) issued.set(id, { items: own });
    response.end(dialect.closes && !reply.end ? `data: ${dialect.closes}\n\n` : "");
  }

  const server = createServer((request, response) => {
    respond(request, response).catch((failure: unknown) => {
      // Anything but a refusal, such as a body that isn't JSON, cuts the connection and leaves no
      // entry in the refusals.
      if (!(failure instanceof Refusal)) return response.destroy();
      refusals.push(failure.message);
      return response
        .writeHead(400, { "content-type": "application/json" })
        .end(JSON.stringify({ error: { type: "invalid_request_error", message: failure.message } }));
    });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin,
    requests,
    /** What was refused, and why. */
    refusals,
    baseUrl: (provider: ModelProviderId) => origin + (BASES[provider] ?? "/v1"),
    [Symbol.dispose]() {
      server.close();
      server.closeAllConnections();
    },
  };
}
