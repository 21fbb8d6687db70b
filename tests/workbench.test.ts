/*
 * Tests the workbench from the page's calls down to the agent runtime's processes, with a scripted
 * provider as the model. One long conversation passes through an attachment, a permission, a
 * title, a side question, a restart and a change of account, and each stage builds on the session
 * left by the one before. A second test kills processes during turns and counts the messages that
 * were acknowledged.
 */
import { symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import type { InboxList } from "@corvane/client-sdk/inbox/types.ts";
import { expect, test } from "vitest";
import {
  startScriptedProvider,
  streamHeaders,
  words,
  type ChatRequest,
  type Reply,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StagedWorkbenchAttachment } from "../src/shared/workbench/files.ts";
import type { WorkbenchHistoryDeltaNotification } from "../src/shared/workbench/notifications.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { agentRuntimePids, connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";
import { killDuringTurns } from "./torture/workbench.ts";

/**
 * Writes the first words and never ends the response, so the turn stays running until something
 * cuts it off.
 */
const neverEnding: Reply = (response) =>
  response.writeHead(200, streamHeaders).write(words("Thinking it over. "));

/**
 * Chooses by the last message alone. Once the command has run, the last message is its result and
 * no longer "Sum up", so the script falls through to the total instead of asking for the command
 * again. For the same reason "And again?" completes although "Take your time" is still in the
 * history.
 */
function script({ stream, messages }: ChatRequest): Reply {
  const last = JSON.stringify(messages.at(-1));
  // The side question arrives as a request without streaming and expects JSON, so it is told apart
  // before the rules for ordinary turns.
  if (stream === false && last.includes("How far")) return '{"kind":"question","reply":"Halfway."}';
  if (last.includes("Take your time")) return neverEnding;
  if (last.includes("Sum up"))
    return { tool: "run_command", input: { command: "echo $((6 * 7)) > total.txt" } };
  return "The total is 42.";
}

test("a conversation runs from a page, outlives a restart and stays with its account", async () => {
  // The title is wrapped in a thinking block, quotation marks and a trailing line, all of which
  // must be gone from the stored one. It is given only if the first message names the attachment.
  using provider = await startScriptedProvider(script, {
    title: ({ messages }) =>
      messages[0]?.content.includes("sales.csv")
        ? "<think>\nA sum.\n</think>\n“Sales total”\nAnything else?"
        : "",
    suggestion: () => "Chart the totals",
  });
  await using app = await startSignedInApplication();
  await connectProvider(app, provider);
  await until("signing in has started the runtime", () => agentRuntimePids(app).length === 1);
  const { folder, run, history, summary, untilState } = await openWorkbenchFolder(app);

  // A turn with an attachment and a permission, followed through the pushes.
  await app.page.evaluate(
    `globalThis.deltas = [], corvaneDesktop.workbench.onHistoryDelta((d) => deltas.push(d)), 0`,
  );
  // The text "6,7" becomes the plain numbers [54, 44, 55].
  const files = [{ name: "sales.csv", mediaType: "text/csv", bytes: [...Buffer.from("6,7")] }];
  const staged = await app.invoke<StagedWorkbenchAttachment[]>("workbench.stageAttachments", {
    ...folder,
    files,
  });
  // Comes back while the turn is still running, which is needed here: the turn cannot end before
  // its permission is resolved below.
  const { id, state } = await run("Sum up the sales", { attachmentIds: staged.map((file) => file.id) });
  expect(state).toBe("running");
  const { requestId, options } = await until(
    "the agent asks",
    async () => (await app.invoke<WorkbenchPermissionRequest[]>("workbench.permissions", id))[0],
  );
  const optionId = options.find(({ kind }) => kind === "allow_once")?.id;
  await app.invoke("workbench.resolvePermission", { sessionId: id, requestId, optionId });
  await untilState(id, "completed");
  expect(JSON.stringify(provider.requests[0])).toContain("sales.csv");
  await until("the title is settled", async () => (await summary(id))?.titleStatus !== "provisional");
  expect(await summary(id)).toMatchObject({ title: "Sales total", titleStatus: "generated" });
  const deltas = () => app.page.evaluate<WorkbenchHistoryDeltaNotification[]>("deltas");
  // The last agent message pushed to the page has to carry the full text.
  await expect
    .poll(async () => (await deltas()).findLast(({ entry }) => entry.kind === "agent-message"))
    .toMatchObject({
      sessionId: id,
      entry: { text: "The total is 42." },
    });
  // Reads a file by its path in the opened folder. The content "42" followed by a line break shows
  // that the approved command really ran there.
  const preview = (file: string) => app.invoke("workbench.previewResource", { ...folder, path: file });
  expect(await preview("total.txt")).toMatchObject({ kind: "TEXT", content: "42\n" });
  await symlink(app.instance.folder, path.join(folder.directory, "outside"));
  const secret = path.join(app.instance.folder, "secret.txt");
  await writeFile(secret, "secret");
  // Three ways out of the folder: a relative path that climbs up, a link inside the folder that
  // points outside, and an absolute path. Each has to be refused, although the file exists.
  for (const file of [path.relative(folder.directory, secret), "outside/secret.txt", secret]) {
    await expect(preview(file)).rejects.toThrow("WORKBENCH_RESOURCE_SCOPE_DENIED");
  }
  const directory = { path: folder.directory, authorizationId: folder.directoryBookmark };
  expect(await app.invoke("workbench.suggestPrompt", { sessionId: id, directory, locale: "en-US" })).toBe(
    "Chart the totals",
  );
  await until("the turn is reported", () => app.plane.sql.get`SELECT 1 FROM workbench_usage_turns`);
  await until("the inbox has the answered request and the completion", async () => {
    const { items } = await app.invoke<InboxList>("inbox.list", app.workspace.id, {
      scope: "ACTIVE",
      kind: "ALL",
    });
    // The completion comes first and the answered request second, and nothing else may be listed.
    return items.map(({ context }) => context?.["state"]).join() === "COMPLETED,HANDLED";
  });

  // A side question is answered while the turn goes on; the quit then cuts the turn off.
  await run("Take your time", { resumeSessionId: id });
  // Sent as a follow-up while the earlier turn hangs. The session must still be running after the
  // answer, or the question would have ended the turn.
  await run("How far are you?", { resumeSessionId: id, delivery: "followup" });
  await until("the question is answered", async () => JSON.stringify(await history(id)).includes("Halfway."));
  expect(await summary(id)).toMatchObject({ state: "running" });
  // The hanging turn cannot go on after the restart, so it has to show as failed and not as
  // running. The session itself stays usable, and the next request still carries the first
  // message.
  await app.restart();
  expect(await summary(id)).toMatchObject({ state: "failed" });
  await run("And again?", { resumeSessionId: id });
  await untilState(id, "completed");
  expect(JSON.stringify(provider.requests.at(-1))).toContain("Sum up the sales");

  // Signing out leaves no runtime, and no page can bring it back.
  await app.invoke("identity.logout");
  await until(
    "detection fails",
    async () => (await app.invoke<{ kind: string }>("workbench.detect")).kind !== "ready",
  );
  await expect.poll(() => agentRuntimePids(app)).toEqual([]);
  // The challenge brings its own code, so another account can sign in without reading any mail.
  const challenge = await app.invoke<Record<string, string>>("identity.requestCode", "bob@example.com");
  await app.invoke("identity.verifyCode", challenge["challengeId"], challenge["developmentCode"]);
  await app.invoke("identity.createWorkspace", { name: "Bob", slug: "bob", workItemPrefix: "BOB" });
  // The new account knows the session's id, yet neither its history nor its summary may be read
  // with it.
  await expect(history(id)).rejects.toThrow("WORKBENCH_SESSION_NOT_FOUND");
  await expect(summary(id)).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  await expect.poll(() => agentRuntimePids(app)).toHaveLength(1);
});

// The seed makes the run repeatable. The lower bound keeps the test from passing when hardly any
// message was acknowledged and there was little to lose.
test.skipIf(process.platform === "win32")(
  "no acknowledged message is lost when host, runtime or provider dies during a turn",
  async () => {
    const { acknowledged } = await killDuringTurns({ turns: 6, seed: 1 });
    expect(acknowledged).toBeGreaterThanOrEqual(3);
  },
);
