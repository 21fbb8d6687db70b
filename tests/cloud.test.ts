/*
 * Follows one conversation between two desktops that are signed in to the same account, with a
 * scripted model in place of a real one. The first desktop runs a command in the cloud sandbox,
 * restarts and is left with an open permission question; the second then takes the conversation
 * over, and the first takes it back. The order of the steps matters, because replies are queued
 * just before the message that uses them and the later checks build on the files, history and
 * lease of the earlier ones.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication, type SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, until } from "./support/workbench.ts";

const SHOTS = process.env["CORVANE_TOUR_SHOTS"];
/**
 * Without the environment variable this gives a falsy value and takes no picture, so the awaits on
 * it cost nothing in an ordinary run.
 */
const shoot = async (app: SignedInApplication, name: string, colorScheme: "light" | "dark" = "light") =>
  SHOTS && app.screenshot(join(SHOTS, `cloud-${name}.png`), { colorScheme });

async function send({ page }: SignedInApplication, text: string) {
  await page.locator("[data-guide=composer]").getByRole("textbox").fill(text);
  await page.getByRole("button", { name: "Send", exact: true }).click();
}

test("a conversation runs in the sandbox, moves to a second desktop and comes back", async () => {
  const replies: Reply[] = [];
  // A request that finds the queue empty gets "Done.", so a turn can't hang for want of a reply.
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await using first = await startSignedInApplication({ locale: "en-US" });
  await connectProvider(first, provider);
  // Starting takes longer than all the rest, so the second desktop does it meanwhile.
  const starting = startSignedInApplication({ locale: "en-US", sameAccountAs: first });
  // The comma expression waits until the page is open, then passes on the application itself.
  const secondStarted = starting.then(async (app) => (await app.open("/work"), app));
  // Takes up a failed start at once. Otherwise it would count as an unhandled rejection while the
  // first desktop is still busy, long before `secondStarted` is awaited.
  const settled = Promise.allSettled([secondStarted]);
  // Disposal runs in reverse order of declaration, so the second desktop ends before the first,
  // whose account it shares. It waits for the start to settle and then disposes of what `starting`
  // gave, so an application whose page failed to open is closed too.
  await using _second = {
    [Symbol.asyncDispose]: () => settled.then(async () => (await starting)[Symbol.asyncDispose]()),
  };
  const { plane, workspace } = first;
  const leases = () => plane.sql.all`SELECT id FROM sandbox_leases WHERE purpose = 'TASK'`;
  // Takes the first session in the list, which is enough because the test has just one
  // conversation.
  const session = async (app: SignedInApplication) =>
    (await app.invoke<StoredWorkbenchSession[]>("workbench.list", workspace.id))[0] as StoredWorkbenchSession;
  const untilCompleted = () =>
    until("the turn has ended", async () => (await session(first)).state === "completed");
  const lastStep = () => provider.requests.at(-1);
  const lastToolResult = () => lastStep()?.messages.at(-1)?.content;

  await first.open("/work");
  await first.page.getByRole("button", { name: /Where to run/ }).click();
  await first.page.getByRole("menuitemradio", { name: "Cloud sandbox" }).click();
  // The file is dropped by a synthetic event, evaluated as text in the page. The doubled
  // backslashes leave `\n` for the page's own string, so the file has two lines: apples and pears.
  await first.page.evaluate(`{
    const files = new DataTransfer();
    files.items.add(new File(["apples\\npears\\n"], "stock.txt", { type: "text/plain" }));
    document.querySelector("[data-new-task]")
      .dispatchEvent(new DragEvent("drop", { dataTransfer: files, bubbles: true, cancelable: true }));
  }`);
  await first.page.getByText("stock.txt").waitFor();
  // One turn takes two replies: the tool call, then the text that follows its result.
  replies.push(
    { tool: "run_command", input: { command: "sort -r attachments/*/stock.txt > sorted.txt; pwd" } },
    "The stock is sorted.",
  );
  await send(first, "Sort the stock");
  await first.page.getByRole("button", { name: "Run", exact: true }).click();
  await first.page.getByText("sorted.txt", { exact: true }).waitFor();
  await untilCompleted();
  const { id, directory } = await session(first);
  // The command ends with `pwd`, so its result names the folder that it ran in. This path holds
  // the session's id and shows that it worked in the sandbox.
  expect(lastToolResult()).toContain(`/workspace/sessions/${id}`);
  const history = await first.invoke<StoredWorkbenchSession["history"]>("workbench.history", id);
  const answer = history.findLast((entry) => entry.kind === "agent-message");
  expect(answer?.text).toBe("The stock is sorted.");
  // Reads from the conversation's folder on this computer, so a file made in the sandbox must have
  // arrived here. `sort -r` turns apples, pears into pears, apples. Without an attachment the path
  // would be the folder itself, and reading that fails.
  expect(await readFile(join(directory, answer?.attachments?.[0]?.path ?? ""), "utf8")).toBe(
    "pears\napples\n",
  );
  await first.page.locator("[data-toggle=outputs]").click();
  const outputs = first.page.locator("[data-slot=outputs-panel]");
  await outputs.getByText("sort -r attachments").waitFor();
  await shoot(first, "result");
  await outputs.getByText("sorted.txt", { exact: true }).click();
  await first.page.getByText(/pears\s+apples/).waitFor();

  await first.page.getByRole("button", { name: "View the cloud desktop" }).click();
  await first.page.getByRole("dialog").frameLocator("iframe").getByText("no graphical desktop").waitFor();
  await shoot(first, "desktop", "dark");

  // A quit gives the lease back, and the conversation is still this desktop's own afterwards.
  await first.restart();
  // Checked without polling: the lease must be gone by the time that the restart has returned.
  expect(leases()).toEqual([]);
  await first.open("/work");
  await first.page.locator(`[data-session-id="${id}"] button`).first().click();
  await first.page.getByText("The stock is sorted.").waitFor();
  replies.push({ tool: "run_command", input: { command: "touch never.txt" } });
  await send(first, "Count the pears");
  // The question is left unanswered on purpose, so the second desktop takes over a conversation
  // that is still waiting for permission.
  await first.page.getByRole("button", { name: "Run", exact: true }).waitFor();
  expect((await session(first)).directory).toBe(directory);

  const second = await secondStarted;
  const search = () => second.invoke<unknown[]>("workbench.search", workspace.id, "count the pears");
  await until("the second desktop finds the conversation", async () => (await search()).length > 0);
  await second.page.locator(`[data-session-id="${id}"] button`).first().click();
  await second.page.getByText("running on another device").waitFor();
  await second.page.getByText("sorted.txt", { exact: true }).click();
  await second.page.getByText(/pears\s+apples/).waitFor();
  await shoot(second, "elsewhere");
  replies.push({ tool: "read_file", input: { path: "sorted.txt" } }, "There is one line of pears.");
  // Its toast may be gone by the time that the answer is there.
  const stoppedHere = first.page.getByText("so it has stopped running here").waitFor();
  await send(second, "Go on here");
  await second.page.getByText("There is one line of pears.").waitFor();
  expect(lastToolResult()).toContain("pears");
  // The request made for the second desktop still holds the first one's answer, so the history has
  // moved along with the conversation.
  expect(JSON.stringify(lastStep())).toContain("The stock is sorted.");

  await stoppedHere;
  await first.page.getByText("There is one line of pears.").waitFor();
  await first.page.getByText("Another device holds this conversation").waitFor();
  // The old question must disappear, or its command could still be allowed on a desktop that no
  // longer holds the conversation.
  await expect.poll(() => first.page.getByRole("button", { name: "Run", exact: true }).count()).toBe(0);
  await shoot(first, "taken-over", "dark");
  replies.push("Back on the first desktop.");
  await send(first, "Come back");
  await second.page.getByText("Back on the first desktop.").waitFor();
  await untilCompleted();
  // Exactly one: moving there and back must not leave a second lease behind.
  expect(leases()).toHaveLength(1);

  // What ends with a sign-out isn't at work for other desktops either.
  replies.push(() => undefined);
  await send(first, "Think for long");
  await until("the second desktop sees it run", async () => (await session(second)).state === "running");
  await first.invoke("identity.logout");
  await until("it has ended there, too", async () => (await session(second)).state === "failed");

  // Deleted from the second desktop, as the first has signed out.
  await second.invoke("workbench.deleteSession", id);
  await until("the lease is released", () => leases().length === 0);
});
