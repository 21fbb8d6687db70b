/*
 * Tests how declared requests turn arguments into payloads, and how request rows turn payloads
 * back into service calls. A made-up group of requests and a matching service stand for the real
 * ones, and table builds the handlers for whichever service a test passes in. The mock called is
 * shared by the tests and records each method name with its arguments, so a test that expects no
 * call must clear it first.
 */
import { expect, test, vi } from "vitest";
import { readRecord, readString } from "../shared/ipc/payload.ts";
import {
  buildPayload,
  byDefault,
  first,
  flag,
  integer,
  oneOf,
  optional,
  orNone,
  orNull,
  parsed,
  record,
  request,
  requestGroup,
  sentAs,
  spread,
  text,
  rawPayload,
  type Request,
} from "../shared/ipc/contract.ts";
import { lazy } from "../shared/async/lazy.ts";
import { createSerialQueue } from "../shared/async/serialQueue.ts";
import { requestRows, unavailable, type RequestContext } from "./requestRows.ts";

/**
 * The entries differ in how they shape arguments. Two names differ from what one would expect:
 * importFile travels on the channel notes:import, and select has no service method of that name.
 */
const notesRequests = requestGroup("notes", {
  list: request(text("workspaceId"), spread(optional(integer("page")))).returns<string>(),
  find: request(
    text("workspaceId"),
    sentAs((tag?: string) => tag || undefined, optional(text("tag"))),
  ),
  create: request(text("workspaceId"), spread(text("title"), optional(oneOf("kind", ["A", "B"])))),
  search: request(text("workspaceId"), record("query", text("words"), orNull(integer("before")))),
  refresh: request(byDefault(false, flag("everything")), orNone(flag("quietly"))),
  pick: request(text("path")).optionalPayload(),
  importFile: request(rawPayload((payload) => readString(readRecord(payload), "name"))).as("import"),
  move: request(parsed("place", (place) => [place])),
  select: request(text("workspaceId")),
  check: request(first(oneOf("surface", ["agents"])), text("id")),
});

interface Notes {
  list(workspaceId: string, query: { page?: number }): Promise<string>;
  find(workspaceId: string, tag?: string): Promise<void>;
  create(workspaceId: string, note: { title: string; kind?: "A" | "B" }): Promise<void>;
  search(workspaceId: string, query: { words: string; before?: number }): Promise<void>;
  refresh(everything: boolean, quietly?: boolean): Promise<void>;
  pick(path?: string): Promise<void>;
  importFile(name: string): Promise<void>;
  move(places: unknown[]): Promise<void>;
  /**
   * Serves the request select, through the explicit entry in table.
   */
  choose(workspaceId: string): void;
  check(surface: "agents", id: string): Promise<void>;
}

const called = vi.fn((..._call: readonly unknown[]) => "result");
/**
 * Any method name yields a function that records the name and arguments, so no method has to be
 * written out.
 */
const notes = new Proxy({} as Notes, {
  get:
    (_, name) =>
    (...values: unknown[]) =>
      called(name, ...values),
});

/**
 * Passing undefined plays a service that is unavailable; an empty object plays one that exists but
 * lacks the method.
 */
function table(service: Partial<Notes> | undefined) {
  const context: RequestContext = {
    dependencies: {},
    serializeWorkspaceLifecycle: createSerialQueue(),
    invoke: async () => undefined,
  };
  // The select entry names another method and has the call wait in the workspace lifecycle queue.
  const rows = requestRows(notesRequests, () => (service as Notes | undefined) ?? unavailable(), {
    select: { serialized: "choose" },
  });
  // All handlers share one context, so a test can put its own work in the same queue through the
  // returned context.
  const handlers = new Map(rows.map(({ channel, handler }) => [channel, handler(context)]));
  const sendRequest = (channel: string, payload?: unknown) => handlers.get(channel)?.(payload);
  return { sendRequest, context };
}

// Each row holds the method, the caller's arguments, the payload they become and the service call
// that results. For find, the empty tag is left out of the payload and arrives as undefined; for
// search, a missing before travels as null and is left out again on arrival.
test.each<[keyof Notes | "select", unknown[], unknown, unknown[]]>([
  ["list", ["w"], { workspaceId: "w" }, ["list", "w", {}]],
  ["find", ["w", ""], { workspaceId: "w" }, ["find", "w", undefined]],
  [
    "create",
    ["w", { title: "t", other: 1 }],
    { workspaceId: "w", title: "t" },
    ["create", "w", { title: "t" }],
  ],
  [
    "search",
    ["w", { words: "a" }],
    { workspaceId: "w", query: { words: "a", before: null } },
    ["search", "w", { words: "a" }],
  ],
  ["refresh", [], { everything: false, quietly: undefined }, ["refresh", false, undefined]],
  ["pick", [], undefined, ["pick"]],
  ["pick", ["/a"], { path: "/a" }, ["pick", "/a"]],
  ["importFile", [{ name: "n" }], { name: "n" }, ["importFile", "n"]],
  ["move", [[1]], { place: [1] }, ["move", [[1]]]],
  ["select", ["w"], { workspaceId: "w" }, ["choose", "w"]],
])("%s%j travels as a payload and reaches its service", async (method, given, payload, call) => {
  // The cast only satisfies the types; at run time the row's own method is looked up.
  const spec: Request = notesRequests.requests[method as "list"];
  // The strict comparison tells a missing key from an undefined one: find must have no tag key,
  // while refresh must keep quietly as undefined.
  expect(buildPayload(spec, given)).toStrictEqual(payload);
  await expect(table(notes).sendRequest(notesRequests.channel(method as "list"), payload)).resolves.toBe(
    "result",
  );
  expect(called).toHaveBeenLastCalledWith(...call);
});

// Each row holds the channel, the payload, the code with a working service and the code without
// one. A wrong workspaceId type is reported as invalid only if the service exists, while an extra
// key is invalid either way. The surface of check is declared with first, so a bad value there is
// refused before the service is looked at.
test.each<[string, unknown, string, string]>([
  // Keys first, then the service, then the fields.
  ["notes:list", { workspaceId: "w", extra: 1 }, "IPC_PAYLOAD_INVALID", "IPC_PAYLOAD_INVALID"],
  ["notes:list", undefined, "IPC_PAYLOAD_INVALID", "IPC_PAYLOAD_INVALID"],
  ["notes:list", { workspaceId: 1 }, "IPC_PAYLOAD_INVALID", "IPC_CAPABILITY_UNAVAILABLE"],
  [
    "notes:search",
    { workspaceId: "w", query: { words: "a" } },
    "IPC_PAYLOAD_INVALID",
    "IPC_CAPABILITY_UNAVAILABLE",
  ],
  ["notes:import", null, "IPC_PAYLOAD_INVALID", "IPC_CAPABILITY_UNAVAILABLE"],
  ["notes:pick", {}, "IPC_PAYLOAD_INVALID", "IPC_PAYLOAD_INVALID"],
  ["notes:check", { surface: "squads", id: "i" }, "IPC_PAYLOAD_INVALID", "IPC_PAYLOAD_INVALID"],
  ["notes:check", { surface: "agents", id: 1 }, "IPC_PAYLOAD_INVALID", "IPC_CAPABILITY_UNAVAILABLE"],
])("%s refuses %j", async (channel, payload, code, codeWithoutService) => {
  await expect(table(notes).sendRequest(channel, payload)).rejects.toThrow(code);
  await expect(table(undefined).sendRequest(channel, payload)).rejects.toThrow(codeWithoutService);
  // A missing method is reported before the wrong field type, just like a missing service.
  await expect(table({}).sendRequest("notes:list", { workspaceId: 1 })).rejects.toThrow(
    "IPC_CAPABILITY_UNAVAILABLE",
  );
});

test("a change of workspace waits for the one before it", async () => {
  const { sendRequest, context } = table(notes);
  const before = Promise.withResolvers<void>();
  // Occupies the queue until the promise is settled below.
  const earlier = context.serializeWorkspaceLifecycle(() => before.promise);
  called.mockClear();
  const result = sendRequest("notes:select", { workspaceId: "w" });
  // Lets pending promise callbacks run, so a handler that did not wait would have called the
  // service by now.
  await new Promise(setImmediate);
  expect(called).not.toHaveBeenCalled();
  // The earlier change ends in failure, which shows that a failed task does not block the next
  // one.
  before.reject(new Error("failed"));
  await expect(earlier).rejects.toThrow("failed");
  await expect(result).resolves.toBe("result");
});

test("a lazy service is loaded once by its first valid requests, and again after a failed load", async () => {
  // The first load fails and later ones succeed.
  const create = vi
    .fn(async () => ({ list: () => "result" }))
    .mockRejectedValueOnce(new Error("LOAD_FAILED"));
  const service = lazy(create);
  const [row] = requestRows(requestGroup("notes", { list: notesRequests.requests.list }), () => service);
  const list = row!.handler(table(notes).context);
  // An invalid payload is refused without loading the service, as the two checks below confirm.
  await expect(list({})).rejects.toThrow("IPC_PAYLOAD_INVALID");
  expect(await service.ifLoaded(() => "loaded")).toBeUndefined();
  expect(create).not.toHaveBeenCalled();

  await expect(list({ workspaceId: "w" })).rejects.toThrow("LOAD_FAILED");
  // The two requests share one load, and ifLoaded, called while it is still running, waits for it
  // too.
  const results = [list({ workspaceId: "w" }), list({ workspaceId: "w" }), service.ifLoaded(() => "loaded")];
  expect(await Promise.all(results)).toEqual(["result", "result", "loaded"]);
  // One failed load and one shared successful load make two.
  expect(create).toHaveBeenCalledTimes(2);
});

// The expected errors matter to the type checker: if one disappears, its directive is reported
// instead. At run time only the number of rows is checked, one for each of the ten requests.
test("a row must be explicit where the service's method does not match", () => {
  // @ts-expect-error: nothing handles `select`.
  expect(requestRows(notesRequests, () => notes)).toHaveLength(10);
  // @ts-expect-error: the method takes other arguments.
  expect(requestRows(notesRequests, () => notes, { select: "refresh" })).toHaveLength(10);
});
