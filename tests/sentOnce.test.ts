import { expect, test } from "vitest";
import { startConnection } from "./support/connection.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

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
