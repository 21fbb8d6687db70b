import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { killProcesses } from "./support/application.ts";
import { startConnection } from "./support/connection.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

test("a comment with a file that has arrived before a crash is sent again and still there once", async () => {
  using connection = await startConnection();
  await using app = await startSignedInApplication({
    locale: "en-US",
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
  connection.onSent = (text) => (connection.isMute ||= text.includes(`/feedback/${id}/comments`));
  await app.page.getByRole("button", { name: "Send" }).click();
  await expect.poll(comments).toHaveLength(1);
  await app.quit("SIGKILL");
  connection.onSent = () => undefined;
  connection.restore();
  await app.restart();

  const kept = await openComment();
  await expect.poll(() => kept.inputValue()).toBe("Here is the log");
  // In the thread, and with what is about to be sent.
  await expect.poll(() => app.page.getByText("run.log").count()).toBe(2);
  await app.page.getByRole("button", { name: "Send" }).click();
  await expect.poll(() => kept.inputValue()).toBe("");
  expect(comments()).toEqual([{ content: "Here is the log" }]);
  expect(app.plane.sql.all`SELECT file_name FROM files`).toHaveLength(1);
});

test("a message that the host has stored when everything is killed is in its task, and not in its field, too", async () => {
  using provider = await startScriptedProvider(() => "Done");
  await using app = await startSignedInApplication({ locale: "en-US" });
  await connectProvider(app, provider);
  const { folder, run, history } = await openWorkbenchFolder(app);
  const words = "Sum up the year";
  /** Others, such as the assistant's conversation, may stand beside them. */
  const tasks = async () =>
    (await app.invoke<StoredWorkbenchSession[]>("workbench.list", folder.workspaceId)).filter(
      ({ prompt }) => prompt === words,
    );
  await run(words);
  await app.open("/work");
  const field = app.page.locator("[data-guide=composer]").getByRole("textbox");
  await field.fill(words);
  const stored = path.join(app.instance.userData, "browser/**/Local Storage/**/*.*");
  await until("the browser has stored the draft", () =>
    globSync(stored).some((file) => readFileSync(file).includes(words)),
  );
  await field.press("Enter");
  await until("the host has stored the message", async () => (await tasks()).length === 2);
  killProcesses(app.instance.leftovers());
  await until("nothing is left", () => app.instance.leftovers().length === 0);

  await app.restart();
  await app.open("/work");
  // Of every field, in view or not.
  const drafts = () => app.page.evaluate<string>("JSON.stringify(localStorage)");
  await expect.poll(drafts).not.toContain(words);
  const sent = await Promise.all((await tasks()).map(({ id }) => history(id)));
  const messages = sent.map((entries) => entries.filter(({ kind }) => kind === "user-message"));
  expect(messages).toMatchObject([[{ text: words }], [{ text: words }]]);
});
