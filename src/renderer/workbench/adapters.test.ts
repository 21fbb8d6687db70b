/*
 * Checks the workbench's adapters against a fake bridge: how errors are worded, what the
 * initialization cache keeps, which model list is shown, and where an attachment preview comes
 * from. The cases centre on order and precedence, such as an answer that arrives after a newer one
 * or a message that holds two codes. Promises resolved by hand and one-time mock answers fix that
 * order, so moving a step can change what a test proves.
 */
import { createTranslator } from "@corvane/localization";
import { publishProductModelConfigurationChange } from "@corvane/product-ui/models/configurationChanges.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { DesktopWorkbenchAttachmentPreviews } from "./attachments/previews.ts";
import { workbenchError } from "./errors.ts";
import { createDesktopWorkbenchInitialization } from "./initialization.ts";
import { observeDesktopWorkbenchModels } from "./models.ts";

const t = createTranslator("en-US");
/**
 * The grant is the same throughout, so two folders differ by path alone.
 */
const folder = (path: string) => ({ path, authorizationId: "grant", binding: "project" }) as const;

// A code counts as a whole word, so a leading `x` makes it unknown, and `4090` is not read as
// `409`. After a launch failure a known inner code decides the wording; otherwise the remaining
// text is shown without its control characters, though a tab stays.
test.each([
  ["Error invoking IPC: WORKBENCH_MESSAGE_QUEUE_FULL", t("desktop.workbench.error.queueFull")],
  ["xWORKBENCH_MESSAGE_QUEUE_FULL", t("desktop.workbench.error.operationUnknown")],
  ["Error invoking IPC: CONTROL_PLANE_TIMEOUT", t("common.error.networkConnection")],
  ["Error invoking IPC: database or disk is full", t("desktop.workbench.error.storageFull")],
  ["WORKBENCH_LAUNCH_FAILED: \u0001 ", t("desktop.workbench.error.launchFailed")],
  ["WORKBENCH_LAUNCH_FAILED: no\u0007\tmemory", "The agent couldn't be started: no\tmemory"],
  [
    "WORKBENCH_LAUNCH_FAILED: WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE",
    t("connectors.workbench.credentialError"),
  ],
  [
    "WORKBENCH_LAUNCH_FAILED: WORKBENCH_MODEL_GATEWAY_MODEL_DENIED",
    t("desktop.workbench.error.modelUnavailable"),
  ],
  ["DIRECTORY_UNAVAILABLE CLOUD_WORKBENCH_REQUEST_FAILED:409", t("desktop.workbench.error.sessionChanged")],
  [
    "CLOUD_WORKBENCH_REQUEST_FAILED:4090 DIRECTORY_UNAVAILABLE",
    t("desktop.workbench.error.directoryUnavailable"),
  ],
  ["DESENSITIZATION_FORMAT_UNSUPPORTED", t("desensitization.error.formatUnsupported")],
])("%j is worded", (message, expected) => {
  expect(workbenchError(new Error(message), t)).toBe(expected);
});

test("the cache forgets the least recently used directory, and a load that an invalidation overtook", async () => {
  const cache = createDesktopWorkbenchInitialization();
  for (let index = 0; index < 32; index += 1) await cache.commands(folder(`/${index}`)).load(async () => []);
  // The cache now holds `/0` to `/31`. Touching `/0` makes `/1` the oldest, so asking for `/32`
  // pushes out `/1`.
  cache.commands(folder("/0"));
  cache.commands(folder("/32"));
  expect([cache.commands(folder("/0")).peek(), cache.commands(folder("/1")).peek()]).toEqual([[], undefined]);

  // Whoever awaits the overtaken load still gets its result, but the result is not stored.
  const late = cache.models.load(async () => []);
  cache.invalidateCatalogs();
  expect([await late, cache.models.peek()]).toEqual([[], undefined]);
});

test("only the models read after a save are shown, and they outlast a failed refresh", async () => {
  const provider = (model: string) => [{ provider: "CUSTOM" as const, models: [model], isDefault: true }];
  // Holds the first read open, so that its answer can be delivered after that of a later read.
  const slow = Promise.withResolvers<ReturnType<typeof provider>>();
  const available = vi.fn(() => slow.promise);
  const { bridge } = fakeBridge({ modelProviders: { available } });
  const { models } = createDesktopWorkbenchInitialization();
  const shown: string[] = [];
  const observe = () =>
    observeDesktopWorkbenchModels(bridge.modelProviders, models, "w1", "acme", (options) =>
      shown.push(options[0]?.model ?? "none"),
    );
  const stop = observe();
  await vi.waitFor(() => expect(available).toHaveBeenCalled());
  // Queued for the next two reads: the one caused by the save succeeds, and the one after
  // observing again fails.
  available.mockResolvedValueOnce(provider("new")).mockRejectedValueOnce(new Error("OFFLINE"));
  publishProductModelConfigurationChange("acme");
  await vi.waitFor(() => expect(shown).toContain("new"));
  slow.resolve(provider("old"));
  stop();
  observe();
  // `old` never shows up although its read did finish, and the last entry is still `new` after the
  // failed read.
  await vi.waitFor(() => expect(shown).toEqual(["none", "new", "new", "new"]));
});

test("a lost attachment previews from the platform, but never one that was only staged here", async () => {
  const id = crypto.randomUUID();
  const path = `.corvane-agentic/attachments/${id}/page.html`;
  const { bridge } = fakeBridge({
    workbench: { previewResource: () => Promise.reject(new Error("DIRECTORY_UNAVAILABLE")) },
  });
  const previews = new DesktopWorkbenchAttachmentPreviews();
  const preview = previews.create("w1", bridge.workbench, {}, t);
  // The platform object is empty, which is enough here: an HTML preview is just an address built
  // from the id and name in the path.
  expect(await preview(folder("/a"), path)).toMatchObject({
    kind: "WEB_APP",
    content: `cvn-file://web-preview/w1/${id}?name=page.html`,
  });
  // A bare file name carries no id to ask the platform for, so the host's error stands.
  await expect(preview(folder("/a"), "page.html")).rejects.toThrow("DIRECTORY_UNAVAILABLE");
  // From here on the same path counts as staged, and the fallback that worked above must be
  // refused.
  previews.remember("w1", folder("/a"), folder("/b"), [
    { id, path, name: "page.html", mediaType: "text/html", size: 1, sourceSize: 1 },
  ]);
  await expect(preview(folder("/a"), path)).rejects.toThrow("DIRECTORY_UNAVAILABLE");
});
