import { expect, test, vi } from "vitest";
import { createBridgeApi } from "./api.ts";
import { createRequestFrame } from "./requestFrame.ts";

const signedIn = {
  authenticated: true,
  actorId: "a",
  appearance: "system",
  displayName: "A",
  locale: "zh-CN",
  selectionVersion: 1,
  workspaces: [],
};

/** A host whose responses the test resolves manually, in any order. */
function openHost() {
  const open = new Map<string, PromiseWithResolvers<unknown>>();
  const frame = createRequestFrame((channel) => {
    const response = Promise.withResolvers<unknown>();
    open.set(channel, response);
    return response.promise;
  });
  const settle = async (channel: string, outcome: unknown) => {
    const response = open.get(channel);
    if (outcome instanceof Error) response?.reject(outcome);
    else response?.resolve(outcome);
    await new Promise((resolve) => setTimeout(resolve));
  };
  const send = (channel: string) => void frame.invoke(channel).catch(() => undefined);
  return { frame, send, settle };
}

const expired = new Error("Error invoking remote method 'inbox:list': Error: DESKTOP_AUTH_EXPIRED");

test("a page is notified that it must sign in, but not from requests of an earlier session", async () => {
  const { frame, send, settle } = openHost();
  const required = vi.fn();
  frame.onAuthRequired(required);

  send("inbox:list");
  await settle("inbox:list", expired);
  expect(required).toHaveBeenCalledTimes(1);

  send("inbox:list");
  send("identity:logout");
  await settle("identity:logout", { authenticated: false });
  await settle("inbox:list", expired);
  expect(required).toHaveBeenCalledTimes(1);

  send("runs:list");
  send("identity:verify-code");
  await settle("identity:verify-code", signedIn);
  expect(frame.signedOutByUser()).toBe(false);
  await settle("runs:list", expired);
  expect(required).toHaveBeenCalledTimes(1);
});

test("only a sign-in ends a user's sign-out; a failed sign-out ends by itself", async () => {
  const { frame, send, settle } = openHost();
  send("identity:logout");
  send("identity:restore");
  await settle("identity:restore", signedIn);
  expect(frame.signedOutByUser()).toBe(true);
  await settle("identity:logout", new Error("IDENTITY_UNAVAILABLE"));
  expect(frame.signedOutByUser()).toBe(false);
});

test("a request carries its arguments under their keys, or no payload at all", async () => {
  const invoke = vi.fn(async (_channel: string, _payload?: unknown): Promise<unknown> => null);
  const api = createBridgeApi(invoke);
  await api.app.info();
  await api.shell.setRouteContext("/desktop");
  await api.recovery.restore({ workspaceId: "w", route: "/work", state: {}, capturedAt: 1 });
  expect(invoke.mock.calls).toEqual([
    ["app:get-info", undefined],
    ["shell:set-route-context", { route: "/desktop" }],
    ["recovery:restore", { workspaceId: "w", route: "/work", state: {}, capturedAt: 1 }],
  ]);
  expect(Object.isFrozen(api) && Object.values(api).every(Object.isFrozen)).toBe(true);
  expect(api.shell).toHaveProperty("closeWindow");
  expect(api.shell).not.toHaveProperty("consumeNotificationOpen");
});

test("a clicked to-do reaches the page once, through the claim; other clicks from the push", async () => {
  const todo = {
    workspaceSlug: "acme",
    target: { type: "EXTERNAL_TODO", id: "0b5a7d1c-9d0e-4a11-8b22-0123456789ab" },
  };
  const work = { ...todo, target: { ...todo.target, type: "WORK_ITEM" } };
  let pending: unknown = todo;
  let push: (payload: unknown) => void = () => undefined;
  const api = createBridgeApi(
    async () => {
      const claimed = pending;
      pending = null;
      return claimed;
    },
    (_channel, listener) => {
      push = listener;
      return () => undefined;
    },
  );
  const opened = vi.fn();
  const stop = api.shell.onNotificationOpen(opened);
  await new Promise((resolve) => setTimeout(resolve));
  push(todo);
  push(work);
  push({ ...todo, workspaceSlug: "No" });
  await new Promise((resolve) => setTimeout(resolve));
  expect(opened.mock.calls).toEqual([[todo], [work]]);
  stop();
});

test("an installation's progress is delivered with its own fields only", () => {
  const scope = { id: "1", actorId: "2", workspaceId: "3", applicationId: "4", applicationName: "5" };
  const delivered: unknown[] = [];
  const pushes: ((payload: unknown) => void)[] = [];
  const api = createBridgeApi(
    async () => null,
    (_channel, listener) => {
      pushes.push(listener);
      return () => undefined;
    },
  );
  api.app.onOstrelCliInstallationProgress((progress) => delivered.push(progress));
  for (const extra of [
    { status: "installing", secret: "x" },
    { status: "failed", reason: "r" },
    { status: "failed", step: "s", reason: "r", directory: 1 },
    { status: "authorizationFailed", reason: "r" },
    { status: "other", step: "s", reason: "r" },
  ]) {
    pushes[0]?.({ ...scope, ...extra });
  }
  expect(delivered).toEqual([
    { ...scope, status: "installing" },
    { ...scope, status: "failed", step: "s", reason: "r" },
    { ...scope, status: "authorizationFailed", reason: "r" },
  ]);
});

test("films and sound travel by path within their limits, other files as bytes", async () => {
  const invoke = vi.fn(async (_channel: string, _payload?: unknown): Promise<unknown> => null);
  const path = { filePath: () => "/films/a", resolveFilePath: async () => "/films/a" };
  const upload = (name: string, size: number, paths?: typeof path) => {
    const file = new File(["text"], name);
    Object.defineProperty(file, "size", { value: size });
    return createBridgeApi(invoke, undefined, paths).knowledgeCenter.uploadFile("w", "l", false, file);
  };
  await expect(upload("clip.MP4", 6 * 1024 ** 3, path)).rejects.toThrow("uploadSizeError");
  await expect(upload("data.csv", 3 * 1024 ** 3, path)).rejects.toThrow("uploadSizeError");
  await expect(upload("talk.mp4", 2 * 1024 ** 3)).rejects.toThrow("uploadSizeError");
  expect(invoke).not.toHaveBeenCalled();
  await upload("talk.mp4", 2 * 1024 ** 3, path);
  await upload("notes.txt", 4, path);
  // An attachment is no file of this computer.
  await upload("attached.mp4", 4);
  expect(invoke.mock.calls.map(([, payload]) => Object.keys(payload as object).at(-1))).toEqual([
    "sourcePath",
    "bytes",
    "bytes",
  ]);
});
