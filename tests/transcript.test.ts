/*
 * Plays conversations in a workbench whose model is a scripted provider, and checks what a reader
 * sees, copies and shares on the session's page. Each journey connects a provider of its own,
 * sends a prompt with run and opens the page by the id that run returns. The callback given to the
 * provider picks the reply: a string is a complete answer, while a function gets the raw response
 * and can hold the stream open for as long as the test needs it.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { expect } from "vitest";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { journey } from "./support/journey.ts";
import { richTurn, sessionRoute } from "./support/transcript.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

journey(
  "a turn's blocks are drawn, its page runs apart from the application, and it can be shared",
  async ({ app }) => {
    // Prompts with a password aren't sent, but an agent may have found one.
    using provider = await startScriptedProvider((chat) => {
      const reply = richTurn(chat);
      // Only streamed text answers get the password. A reply that isn't a string, or one to a
      // request with stream set to false, passes through unchanged.
      return typeof reply === "string" && chat.stream !== false ? `${reply}\n\n密码：hunter2` : reply;
    });
    await connectProvider(app, provider);
    const { run, untilState } = await openWorkbenchFolder(app);
    const { id } = await run("Analyse the sales");
    await untilState(id, "completed");
    await app.open(sessionRoute(id));
    const { page } = app;
    await page.locator(".cvn-code span[style]").first().waitFor();
    await page.locator(".recharts-bar").first().waitFor();

    await page.getByRole("log").getByRole("button", { name: "预览 index.html" }).click();
    await page.frameLocator("iframe[title='index.html']").getByText("Total 42, isolated").waitFor();

    await page.getByRole("button", { name: /^分享/ }).click();
    await page.getByRole("button", { name: "创建链接" }).click();
    const link = await page.getByText(/\/share\?shareid=/).innerText();

    // Node's fetch has none of the browser's cookies, so it sees the link as an outsider does.
    const visit = () => fetch(link);
    const html = await (await visit()).text();
    // Without this check, an empty page would pass the next one.
    expect(html).toContain("<h2>Sales in 2026</h2>");
    expect(html).not.toContain("hunter2");
    await page.getByRole("button", { name: "撤销" }).click();
    // The confirming button has the same name as the one that opened the dialog, so the search is
    // limited to the dialog.
    await page.getByRole("alertdialog").getByRole("button", { name: "撤销" }).click();
    await until("the link is gone", async () => (await visit()).status === 404);
  },
);

journey("who copies a conversation gets all of a long answer, also what is out of sight", async ({ app }) => {
  const { page } = app;
  const days = Array.from({ length: 200 }, (_, index) => `Day ${index}.\n\n`);
  const log = page.getByRole("log");
  using provider = await startScriptedProvider(({ stream }) =>
    stream === false
      ? "Diary"
      : async (response) => {
          // The handler stops halfway until the list shows on a page that the test opens further
          // down, so run has to return while the answer is still under way. The 200 days then come
          // as a second part.
          response.writeHead(200, streamHeaders).write(words("1. Sailed\n2. Landed\n\n"));
          await log.getByText("Landed").waitFor();
          response.write(words(days.join("")));
          response.end(END_OF_ANSWER);
        },
  );
  await connectProvider(app, provider);
  const { id } = await (await openWorkbenchFolder(app)).run("Write the diary");
  await app.open(sessionRoute(id));
  const last = log.getByText("Day 199.");
  await last.waitFor();
  // A click just inside the prompt's corner sets where the selection begins, and the Shift click
  // on the last day extends it over what lies between.
  await log.getByText("Write the diary").click({ position: { x: 1, y: 1 } });
  await last.click({ modifiers: ["Shift"] });
  await page.keyboard.press("ControlOrMeta+c");
  const copied = () => page.evaluate<string>("navigator.clipboard.readText()");
  // Day 0 to Day 199 make 200 matches; a copy of only the paragraphs near the view would give
  // fewer.
  await expect.poll(async () => (await copied()).match(/Day \d+/g)?.length).toBe(200);
});

journey(
  "the guest view shows a site that forbids frames, follows its navigation, and never loads the application",
  async ({ app }) => {
    const { page } = app;
    await using site = createServer(({ url }, response) => {
      // The address is read when the request comes, so this redirects the frame to wherever the
      // application is at that moment.
      if (url === "/own") return void response.writeHead(302, { Location: page.url() }).end();
      response.writeHead(200, {
        "Content-Type": "text/html",
        "Content-Encoding": "gzip",
        "X-Frame-Options": "DENY",
        "Content-Security-Policy": "frame-ancestors 'none'",
        Connection: "close",
      });
      response.end(gzipSync(`<h1>At ${url}</h1><a href="/next">Next</a> <a href="/own">Own</a>`));
    });
    await once(site.listen(0, "127.0.0.1"), "listening");
    const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
    using provider = await startScriptedProvider(() => `[The site](${origin}/start)`);
    await connectProvider(app, provider);
    const { id } = await (await openWorkbenchFolder(app)).run("Show it");
    await app.open(sessionRoute(id));
    await page.getByRole("log").getByRole("button", { name: "The site" }).click();

    const guest = page.frameLocator(".cvn-simulated-browser-frame");
    await guest.getByText("Next").click();
    await until(
      "the address follows",
      async () => (await page.getByLabel("网址").inputValue()) === `${origin}/next`,
    );
    // The wait is set up before the click, or a quick failure could be missed. The click itself
    // must not wait for a navigation that never completes.
    const refused = page.waitForEvent("requestfailed");
    await guest.getByText("Own").click({ noWaitAfter: true });
    await refused;
    await guest.getByText("At /next").waitFor();
    // Closing the server waits for its open connections, so they are ended before it is disposed
    // of.
    site.closeAllConnections();
  },
);

journey(
  "the transcript follows an answer until the user scrolls up, then holds its place",
  async ({ app }) => {
    const streaming = Promise.withResolvers<ServerResponse>();
    // Only the streamed request whose last message says "Go on" is left open, and its response is
    // handed to the test to write to. The others get a short answer at once.
    using provider = await startScriptedProvider(({ stream, messages }) =>
      stream !== false && JSON.stringify(messages.at(-1)).includes("Go on")
        ? (response) => streaming.resolve(response.writeHead(200, streamHeaders))
        : "An answer.\n\n".repeat(4),
    );
    await connectProvider(app, provider);
    const { run, untilState } = await openWorkbenchFolder(app);
    const { id } = await run("The first question");
    // A turn is sent only when the one before it is completed. With the first question this makes
    // 31 prompts, and the last one isn't waited for because its answer stays open.
    for (let turn = 1; turn <= 30; turn += 1) {
      await untilState(id, "completed");
      await run(turn === 30 ? "Go on" : `Question ${turn}`, { resumeSessionId: id });
    }
    await app.open(sessionRoute(id));
    const log = app.page.getByRole("log");
    const response = await streaming.promise;
    const write = async (marker: string) => {
      response.write(words(`${"More text.\n\n".repeat(30)}${marker} is here.\n\nAnd so on. `));
      await log.getByText(marker).waitFor();
    };
    // Heights are whole numbers but scrollTop can be a fraction: 5000 - 800 - 4199.5 leaves 0.5,
    // which still counts as the end.
    const isAtEnd = () =>
      log.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop < 2);
    await write("Marker one");
    await until("it follows", isAtEnd);

    // Scrolling to the top loads the page before it, while the answer goes on below.
    const messages = log.locator("[data-slot=user-message]");
    const loaded = await messages.count();
    // Scrolling and measuring happen in one call, so no older message can be put above this one in
    // between.
    const { text, top } = await log.evaluate((element) => {
      element.scrollTop = 0;
      const message = element.querySelector("[data-slot=user-message] .leading-6");
      return { text: message?.textContent ?? "", top: message?.getBoundingClientRect().top ?? 0 };
    });
    await until("older messages are there", async () => (await messages.count()) > loaded);
    await write("Marker two");
    // The log corrects its place before it draws a frame.
    await app.page.evaluate(
      "new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve())))",
    );
    // The message is found by its text, since it is no longer the first in the log. "Question 2"
    // also matches "Question 20", but the earlier one comes first.
    const now = await log
      .locator("[data-slot=user-message] .leading-6", { hasText: text })
      .first()
      .boundingBox();
    // A message without a box gives NaN, which is not less than 2, so the test fails rather than
    // passes.
    expect(Math.abs((now?.y ?? NaN) - top)).toBeLessThan(2);

    await app.page.getByRole("button", { name: "回到最新消息" }).click();
    await write("Marker three");
    await until("it follows again", isAtEnd);
    response.end(END_OF_ANSWER);
  },
);
