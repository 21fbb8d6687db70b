import { expect, test, vi } from "vitest";
import type { RequestSender } from "../../../platform/desktop-shell/index.ts";
import { fakeWindow } from "../testing/fakeShell.ts";
import { createRequestInvocation, type RequestInvocationOptions } from "./invocation.ts";

const recorded = vi.hoisted(() => [] as unknown[][]);
vi.mock("../diagnostics/log.ts", () => ({
  recordDesktopError: (...values: unknown[]) => void recorded.push(values),
}));

const workspaceId = "0b5a7d1c-9d0e-4a11-8b22-0123456789ab";
const sender = {} as RequestSender;
const settled = () => new Promise((resolve) => setTimeout(resolve));

/** A host whose services return a value or throw an error. */
function host(outcome: unknown, options: Partial<RequestInvocationOptions> = {}) {
  recorded.length = 0;
  const invoke = createRequestInvocation({
    entry: {
      invoke: async () => {
        if (outcome instanceof Error) throw outcome;
        return outcome;
      },
    },
    followers: [],
    windows: () => [],
    ...options,
  });
  return (channel: string, payload?: unknown) => invoke(channel, payload, sender);
}

test.each<[string, Error, unknown[][]]>([
  [
    "workbench:run",
    new Error("A"),
    [["DESKTOP_WORKBENCH_SUBMIT_FAILED", new Error("A"), { route: "workbench:run", workspaceId }]],
  ],
  ["runs:load", new Error("A"), []],
  ["updates:check", new Error("UPDATE_BUSY"), []],
  ["updates:check", new Error("x"), [["DESKTOP_UPDATE_CHECK_FAILED", new Error("UPDATE_CHECK_FAILED")]]],
  [
    "productSettings:list-external-todos",
    Object.assign(new Error("TODO_DOWN"), { code: "no code", status: 502, body: "secret" }),
    [
      [
        "DESKTOP_EXTERNAL_TODO_LIST_FAILED",
        { code: "TODO_DOWN", status: 502, traceId: undefined },
        { route: "productSettings:list-external-todos", workspaceId },
      ],
    ],
  ],
])("%s failing with %s fails for the page too", async (channel, failure, records) => {
  await expect(host(failure)(channel, { workspaceId })).rejects.toBe(failure);
  expect(recorded).toEqual(records);
});

test("a wiki failure is recorded with its cause, and without a workspace that is none", async () => {
  const cause = new Error("EACCES");
  await expect(host(new Error("A", { cause }))("personalWiki:page", { workspaceId: "w" })).rejects.toThrow(
    "A",
  );
  expect(recorded.map(([code, failure]) => [code, failure])).toEqual([
    ["DESKTOP_PERSONAL_WIKI_OPERATION_FAILED", new Error("A", { cause })],
    ["DESKTOP_PERSONAL_WIKI_OPERATION_CAUSE", cause],
  ]);
  expect(recorded[0]?.[2]).toEqual({ route: "personalWiki:page" });
});

test("every window is notified of a change to the wiki", async () => {
  const windows = [fakeWindow(), fakeWindow()];
  const invoke = host("done", { windows: () => windows as never });
  await invoke("personalWiki:favorite", { workspaceId });
  await invoke("personalWiki:page", { workspaceId });
  for (const { sent } of windows) expect(sent).toEqual([["personalWiki:changed", workspaceId]]);
});

test("who signs in is followed once, and again after a failure", async () => {
  const state = { authenticated: false };
  const follower = {
    failureCode: "FOLLOWER_FAILED",
    unawaitedBy: ["identity:status"],
    reconcile: vi.fn(async (_state: unknown, _routine: boolean) => undefined),
  };
  const invoke = host(state, { followers: [follower] });
  const sendRequest = async () => {
    await invoke("identity:status");
    await settled();
  };
  follower.reconcile.mockRejectedValueOnce(new Error("DOWN"));
  await sendRequest();
  expect(recorded).toEqual([["FOLLOWER_FAILED", new Error("DOWN"), { route: "identity:status" }]]);
  await sendRequest();
  await sendRequest();
  expect(follower.reconcile.mock.calls).toEqual([
    [state, true],
    [state, true],
  ]);

  follower.reconcile.mockRejectedValueOnce(new Error("DOWN"));
  await expect(invoke("identity:select-workspace")).rejects.toThrow("DOWN");
  await sendRequest();
  expect(follower.reconcile).toHaveBeenCalledTimes(4);
});

test("responses that are not a signed-in state trigger no followers", async () => {
  const reconcile = vi.fn();
  const invoke = host({ methods: [] }, { followers: [{ failureCode: "X", reconcile }] });
  await invoke("identity:login-policy");
  await settled();
  expect(reconcile).not.toHaveBeenCalled();
});

test("meeting windows and draft previews handle their own requests", async () => {
  const meetingWindows = {
    request: async (_sender: RequestSender, payload: unknown) => ["window", payload],
    downloadFrom: async (_sender: RequestSender, download: () => Promise<unknown>) => [
      "in",
      await download(),
    ],
  };
  const draftHtmlPreview = {
    open: () => {
      throw new Error("DESKTOP_DRAFT_HTML_PREVIEW_INVALID");
    },
    close: () => undefined,
  };
  const invoke = host("entry", { meetingWindows, draftHtmlPreview });
  await expect(invoke("meetings:window-request", 1)).resolves.toEqual(["window", 1]);
  await expect(invoke("meetings:downloadAudio")).resolves.toEqual(["in", "entry"]);
  await expect(invoke("workItems:open-draft-html-preview")).rejects.toThrow("DRAFT_HTML_PREVIEW_INVALID");
  expect(recorded[0]?.[0]).toBe("DESKTOP_WORK_ITEM_OPERATION_FAILED");
});
