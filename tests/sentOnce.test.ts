/*
 * Each test interrupts a send by killing the application, restarts it, and checks that the content
 * exists once: not lost and not doubled. Three of them put a controllable connection between
 * application and server, so that replies or requests can be held back at a chosen moment. The
 * order is the same throughout: wait until the content has reached a known place, kill, repair the
 * connection where one was cut, restart, then count.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { killProcesses, nextWindow } from "./support/application.ts";
import { startConnection } from "./support/connection.ts";
import { createSpeakingMicrophone } from "./support/microphone.ts";
import { startSignedInApplication, type SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

/**
 * The main process is told to die first and its end is awaited last, so leftover processes are
 * killed in between. Returning only when none remain keeps the next start from meeting processes
 * of the previous run.
 */
async function killAll(app: SignedInApplication): Promise<void> {
  const ended = app.quit("SIGKILL");
  killProcesses(app.instance.leftovers());
  await ended;
  await until("nothing is left", () => app.instance.leftovers().length === 0);
}

test("a comment with a file that has arrived before a crash is sent again and still there once", async () => {
  using connection = await startConnection();
  await using app = await startSignedInApplication({
    locale: "en-US",
    // The server's address is known only at this point, so the connection gets its target here and
    // hands its own address to the application instead.
    connectThrough(baseUrl) {
      connection.target = baseUrl;
      return connection.address;
    },
  });
  const comments = () => app.plane.sql.all`SELECT content FROM feedback_comments`;
  const { id } = await app.invoke<{ id: string }>("feedback.submit", app.workspace.id, {
    category: "BUG",
    title: "Export stalls",
    message: "At 80%",
    currentPath: "/",
    clientType: "DESKTOP",
    clientVersion: "1.0.0",
    systemVersion: "linux",
    attachments: [],
  });
  // Called before the crash and again after it. It reads app.page at each call, because a restart
  // may bring a new page.
  async function openComment() {
    await app.open("/feedback");
    await app.page.getByRole("button", { name: /Export stalls/ }).click();
    return app.page.getByLabel("Add a comment");
  }
  const field = await openComment();
  const chosen = app.page.waitForEvent("filechooser");
  await app.page.getByRole("button", { name: "Attach files" }).last().click();
  await (await chosen).setFiles({ name: "run.log", mimeType: "text/plain", buffer: Buffer.from("log") });
  await app.page.getByText("run.log").waitFor();
  await field.fill("Here is the log");
  // The assignment latches: isMute stays false while other requests pass, turns true at the first
  // one that names this comment path, and later requests cannot turn it back.
  connection.onSent = (text) => (connection.isMute ||= text.includes(`/feedback/${id}/comments`));
  await app.page.getByRole("button", { name: "Send" }).click();
  // The row shows that the server has the comment. Killing before this point would test a lost
  // request instead of an unconfirmed one.
  await expect.poll(comments).toHaveLength(1);
  await app.quit("SIGKILL");
  // The handler goes first, since the second send has the same path and would switch isMute on
  // again.
  connection.onSent = () => undefined;
  connection.restore();
  await app.restart();

  const kept = await openComment();
  await expect.poll(() => kept.inputValue()).toBe("Here is the log");
  // In the thread, and with what is about to be sent.
  await expect.poll(() => app.page.getByText("run.log").count()).toBe(2);
  await app.page.getByRole("button", { name: "Send" }).click();
  await expect.poll(() => kept.inputValue()).toBe("");
  // The second send must be recognised as the first one: still one comment, and below, one file.
  expect(comments()).toEqual([{ content: "Here is the log" }]);
  expect(app.plane.sql.all`SELECT file_name FROM files`).toHaveLength(1);
});

test("a message that is being sent when everything is killed is in its task or back in its field", async () => {
  using provider = await startScriptedProvider(() => "Done");
  await using app = await startSignedInApplication({ locale: "en-US" });
  await connectProvider(app, provider);
  const { folder, run, history } = await openWorkbenchFolder(app);
  /** Others, such as the assistant's conversation, may stand beside these tasks. */
  async function countSent(words: string): Promise<number> {
    const tasks = await app.invoke<StoredWorkbenchSession[]>("workbench.list", folder.workspaceId);
    const entries = await Promise.all(tasks.map(({ id }) => history(id)));
    return entries.flat().filter((entry) => entry.kind === "user-message" && entry.text === words).length;
  }
  /** In every field, in view or not. */
  const countWritten = async (words: string) =>
    (await app.page.evaluate<string>("Object.values(localStorage).join()")).split(`"text":"${words}"`)
      .length - 1;
  // The files are read directly, because the question is what already lies on disk at the moment
  // of the kill.
  const database = path.join(app.instance.userData, "browser/**/IndexedDB/**/*.log");
  // The text may be stored with one or two bytes per character, so both forms are searched.
  const isKept = (words: string) =>
    globSync(database).some((file) =>
      [words, Buffer.from(words, "utf16le")].some((each) => readFileSync(file).includes(each)),
    );
  // Two, because the same words were already sent once by the separate run before.
  const isSent = async (words: string) => (await countSent(words)) === 2;

  // The two rounds kill at different moments: once when the words are in the browser's database,
  // once when they have reached the history of a task.
  for (const [words, isStored] of [
    ["Sum up the year", isKept],
    ["Plan the next one", isSent],
  ] as const) {
    // Another task has the same words.
    await run(words);
    await app.open("/work");
    const field = app.page.locator("[data-guide=composer]").getByRole("textbox");
    await field.fill(words);
    await field.press("Enter");
    await until("the message is stored", async () => isStored(words));
    await killAll(app);
    await app.restart();
    await app.open("/work");
    // One of the two is the earlier task. The other is either sent (2 + 0) or back in a field (1 +
    // 1). A sum of 1 would mean a lost message, and 3 a message that was both sent and restored,
    // or sent twice.
    await expect.poll(async () => (await countSent(words)) + (await countWritten(words))).toBe(2);
  }
});

test("messages that a room shows arrive once, in their order, though everything is killed at that moment", async () => {
  using connection = await startConnection();
  await using app = await startSignedInApplication({
    locale: "en-US",
    connectThrough(baseUrl) {
      connection.target = baseUrl;
      return connection.address;
    },
  });
  const created = { title: "Launch", description: "", visibility: "PRIVATE", participants: [] };
  const { id } = await app.invoke<{ id: string }>("groupChats.createRoom", app.workspace.id, created);
  const field = () => app.page.getByRole("textbox", { name: /Launch/ });
  await app.open(`/group-chat?room=${id}`);
  await field().waitFor();
  // Cut before the typing starts, so both messages can be shown in the room but have to wait for
  // the next run to arrive.
  connection.isLost = true;
  for (const text of ["One", "Two"]) {
    await field().click();
    await app.page.keyboard.type(text);
    await app.page.keyboard.press("Enter");
  }
  await app.page.getByRole("log").getByText("Two", { exact: true }).waitFor();
  await killAll(app);
  connection.restore();
  await app.restart();

  const texts = async () => {
    type Room = { readonly messages: readonly { readonly content: string }[] };
    const { messages } = await app.invoke<Room>("groupChats.getRoom", app.workspace.id, id);
    // Other messages in the room are left out, so the comparison covers the two texts, their order
    // and any repetition.
    return messages.map(({ content }) => content).filter((text) => /^(?:One|Two)$/.test(text));
  };
  await expect.poll(texts).toEqual(["One", "Two"]);
  await app.open(`/group-chat?room=${id}`);
  // What was sent must not also come back as a draft.
  await expect.poll(() => field().innerText()).toMatch(/^\s*$/);
});

test("a note of a meeting without a connection arrives once, though everything is killed after it was saved", async () => {
  using microphone = createSpeakingMicrophone();
  using connection = await startConnection();
  await using app = await startSignedInApplication({
    locale: "en-US",
    browserSwitches: microphone.browserSwitches,
    connectThrough(baseUrl) {
      connection.target = baseUrl;
      return connection.address;
    },
  });
  await app.open("/meetings");
  // The wait for the second window starts before the click that opens it.
  const opened = nextWindow(app.page, "meeting-window");
  await app.page.getByRole("button", { name: "Record", exact: true }).click();
  const window = await opened;
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  connection.isLost = true;
  const field = window.getByRole("textbox", { name: /note/ });
  await field.fill("Ask Legal");
  await field.press("Enter");
  // IndexedDB answers through events, so the script wraps them in a promise that yields the number
  // of notes. It runs in the main page, although the note was written in the meeting window.
  const countStored = () =>
    app.page.evaluate<number>(`new Promise((resolve) => {
      const opening = indexedDB.open("cvn.unsent-notes");
      opening.onsuccess = () => {
        const counting = opening.result.transaction("notes").objectStore("notes").count();
        counting.onsuccess = () => resolve(counting.result);
      };
    })`);
  // Enter alone does not mean saved. The kill has to wait for the stored note, or there would be
  // nothing to send after the restart.
  await until("the note is stored", async () => (await countStored()) === 1);
  await killAll(app);
  connection.restore();
  await app.restart();

  const notes = () => app.plane.sql.all`SELECT text FROM meeting_notes`;
  await expect.poll(notes).toEqual([{ text: "Ask Legal" }]);
});
