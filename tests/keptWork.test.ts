/*
 * Checks that what a person has in hand stays as it was: the place in a list while a task moves,
 * text in a dialog when the window is to close, scroll positions and playback across tabs, and a
 * selection that reaches past the drawn pages. The journeys seed their data directly and then act
 * with real keys, wheel and clicks. Positions are measured before a tab is left and compared on
 * return, with polls wherever drawing may take a while.
 */
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { Locator } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { attachFile, RECORDING_BYTES_PER_SECOND, silentRecording } from "./support/attachments.ts";
import { journey } from "./support/journey.ts";
import { knowledgeOf } from "./support/knowledge.ts";
import { skillFolder } from "./support/skills.ts";
import { openWorkItems } from "./support/workItems.ts";
import { seedWiki } from "./tour/seeds/wiki.ts";

journey("two keys change one task, also when its new group isn't drawn yet", async ({ app }) => {
  const { page } = app;
  const { create, invoke } = openWorkItems(app);
  const assignees = [{ type: "MEMBER", id: app.actorId } as const];
  const others = Array.from({ length: 80 }, (_, index) =>
    create({ title: `Call guest ${index}`, status: index % 2 ? "TODO" : "BACKLOG", assignees }),
  );
  const moved = create({ title: "Book the venue", status: "TODO", assignees });
  await app.open("/issues");
  await page.getByRole("link", { name: "Book the venue" }).press("s");
  await page.keyboard.type("已取消");
  // Enter takes the option that is selected, so it has to wait until typing has narrowed the
  // choice to this one.
  await page.getByRole("option", { name: "已取消", selected: true }).waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(async () => (await invoke<WorkItemDetail>("get", moved.id)).status).toBe("CANCELLED");
  // Names no task: the keys go to whichever one is current. The first call therefore also tests
  // that the venue stays current after it has moved to another group.
  const makeUrgent = async () => {
    await page.keyboard.press("p");
    await page.keyboard.type("紧急");
    await page.keyboard.press("Enter");
  };
  await makeUrgent();
  // The next task gets only what is meant for it.
  await page.keyboard.press("j");
  await makeUrgent();
  const urgent = async () => {
    const items = await Promise.all(others.map(({ id }) => invoke<WorkItemDetail>("get", id)));
    return items.filter(({ priority }) => priority === "URGENT").map(({ title }) => title);
  };
  // An exact list catches both mistakes: a second change that hits the venue again leaves it
  // empty, and a first one that strays adds another title.
  await expect.poll(urgent).toEqual(["Call guest 79"]);
});

journey("what is typed into a dialog is asked about before the window closes", async ({ app }) => {
  const { page } = app;
  await app.open("/projects");
  await page.getByRole("button", { name: "创建第一个项目" }).click();
  const description = page.getByLabel("描述");
  await description.fill("Spring launch");
  const stay = page.getByRole("alertdialog").getByRole("button", { name: "取消" });
  // The window must ask instead of closing; declining has to lead back to the dialog with its text
  // untouched.
  await app.invoke("shell.closeWindow");
  await stay.click();
  expect(await description.inputValue()).toBe("Spring launch");
});

journey("a room and a recording stay where they were left, also in another window width", async ({ app }) => {
  const { page, plane, workspace, actorId } = app;
  const knowledge = knowledgeOf(plane, { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId });
  // A minute of sound, long enough to be still playing when its tab is looked at again.
  await knowledge.add(PERSONAL_LIBRARY, "call.wav", silentRecording(44 + RECORDING_BYTES_PER_SECOND * 60));
  const room = { title: "发布", description: "", visibility: "PRIVATE", participants: [] };
  const { id } = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, room);
  // Sent one after the other, so that their order in the room is certain. The repeated words make
  // them long enough to wrap differently when the width changes.
  for (let note = 0; note < 40; note++)
    await app.invoke(
      "groupChats.sendMessage",
      workspace.id,
      id,
      `Note ${note} ${"about the release ".repeat(5)}`,
    );
  await app.open(`/group-chat?room=${id}`);
  const search = { id: "tab-search", route: "/knowledge/search?query=call", title: "call" };
  await app.invoke("tabs.apply", workspace.id, { kind: "add", tab: search });
  await page.reload();
  const tabs = page.getByRole("tablist").first().getByRole("tab");
  const log = page.getByRole("log");
  const shown = page.locator("[data-tab-active]");
  // Matches 0:02 to 0:59. The first two readings are left out, so a match means that the sound has
  // really moved on.
  const playedFor = shown.getByText(/^0:(?:0[2-9]|[1-5]\d)$/);

  await shown.getByRole("button", { name: "播放", exact: true }).click();
  await playedFor.waitFor();
  await tabs.first().click();
  const note = log.getByText(/^Note 20 /);
  await log.getByText(/^Note 39 /).waitFor();
  await log.hover();
  // The log starts at its end with note 20 somewhere above. Each try scrolls up by 100 until the
  // note is more than 100 pixels below the window's top; a note that isn't drawn has no box and
  // counts as 0.
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, -100);
      return ((await note.boundingBox())?.y ?? 0) > 100;
    })
    .toBe(true);
  const before = (await note.boundingBox())?.y ?? 0;

  await tabs.last().click();
  await playedFor.waitFor();
  // Registered before the width changes, so the old size comes back even if a later step fails.
  onTestFinished(() => page.setViewportSize({ width: 1280, height: 820 }));
  await page.setViewportSize({ width: 1600, height: 820 });
  await tabs.first().click();
  // Wrapped text can't land on the very same pixel. From 130 the note may go to 189, but 190 is
  // too far.
  await expect.poll(async () => Math.abs(((await note.boundingBox())?.y ?? 0) - before)).toBeLessThan(60);
});

journey("files stay where they are being read during a look at another tab", async ({ app }) => {
  const { page, workspace } = app;
  const picture = await page.screenshot();
  const pdf = { "guide.pdf": samplePdf("Guide", 9) };
  const folder = skillFolder("forms", "Forms", pdf);
  const skill = await app.invoke<{ readonly id: string }>(
    "skills.importUploaded",
    workspace.id,
    "PERSONAL",
    folder,
    "FAIL",
  );
  const item = openWorkItems(app).create({ title: "Screens" });
  const { parent, root } = await seedWiki(app);
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  await writeFile(path.join(root, "trip.html"), "<p>Day</p>".repeat(300));

  await app.open("/projects");
  const other = { id: "tab-other", route: "/inbox", title: "Inbox" };
  await app.invoke("tabs.apply", workspace.id, { kind: "add", tab: other });
  const shown = page.locator("[data-tab-active]");
  const tabs = page.getByRole("tablist").first().getByRole("tab");
  // Expects the tab under test to be in front and the last in the bar, since it leaves for the
  // first tab and returns to the last.
  async function staysInPlace(scroller: Locator): Promise<void> {
    const place = () => scroller.evaluate(({ scrollTop }) => scrollTop);
    await scroller.hover();
    // Each try turns the wheel by 100 and the first place above 90 ends it, so scrolling normally
    // stops at 100.
    await expect
      .poll(async () => {
        await page.mouse.wheel(0, 100);
        return place();
      })
      .toBeGreaterThan(90);
    const before = await place();
    await tabs.first().click();
    // Makes sure that the other tab is really in front; otherwise the place would be compared
    // without ever having been left.
    await scroller.waitFor({ state: "hidden" });
    await tabs.last().click();
    await scroller.waitFor();
    await expect.poll(place).toBe(before);
    // What loads anew does so by now.
    await page.waitForLoadState("networkidle");
    // A second look, since contents that load late could still throw the place back after the
    // first one has passed.
    expect(await place()).toBe(before);
  }

  await app.open(`/skills/${skill.id}`);
  await shown.getByText("guide.pdf", { exact: true }).click();
  await staysInPlace(shown.locator("[data-slot=pdf-pages]"));
  await app.open((await attachFile(app, item.id, "screen.png", picture)).route);
  await shown.locator("button:has(img)").click();
  // The scroller is found by what it holds: the div directly around the button with the picture.
  await staysInPlace(shown.locator("div:has(> button > img)"));
  await app.open("/wiki");
  await shown.getByText("trip.html", { exact: true }).first().click();
  const text = shown.frameLocator("iframe").locator("html");
  await staysInPlace(text);
  // Holds on to this very element. A locator would look again and also accept a new frame put in
  // its place.
  const read = await shown.locator("iframe").elementHandle();
  await writeFile(path.join(root, "packing.html"), "<p>Tent</p>");
  // The new name in the list proves that the change of the folder has arrived, so the frame is
  // checked after it and not before.
  await shown.getByText("packing.html", { exact: true }).waitFor();
  expect(await read?.evaluate(({ isConnected }) => isConnected)).toBe(true);
  expect(await text.evaluate(({ scrollTop }) => scrollTop)).toBe(100);
});

journey(
  "who copies the text of a PDF gets that of all pages, also of those out of sight",
  async ({ app }) => {
    const { page, workspace } = app;
    const folder = skillFolder("guides", "Guides", { "guide.pdf": samplePdf("Guide to the harbour", 9) });
    const skill = await app.invoke<{ readonly id: string }>(
      "skills.importUploaded",
      workspace.id,
      "PERSONAL",
      folder,
      "FAIL",
    );
    await app.open(`/skills/${skill.id}`);
    await page.getByText("guide.pdf", { exact: true }).click();
    const pages = page.locator("[data-slot=pdf-pages]");
    const first = pages.locator("[data-page='1']").getByText("Guide to the harbour");
    // Puts the start of the selection at the beginning of the text on page 1.
    await first.click({ position: { x: 1, y: 1 } });
    // Takes page 1 out of sight, so copying can't rely on the pages that are drawn at the moment.
    await pages.evaluate((element) => element.scrollTo(0, element.scrollHeight));
    const last = pages.locator("[data-page='9']").getByText("Guide to the harbour");
    // As fast as can be: the browser tells of a selection some time later.
    await last.evaluate((element) => {
      // extend keeps the start on page 1 and moves only the end, so the selection spans all nine
      // pages.
      element.ownerDocument.getSelection()?.extend(element, element.childNodes.length);
      element.ownerDocument.execCommand("copy");
    });
    const copied = () => page.evaluate<string>("navigator.clipboard.readText()");
    // The text stands once on each of the nine pages. Without a match the length is undefined, and
    // the poll tries again.
    await expect.poll(async () => (await copied()).match(/Guide to the harbour/g)?.length).toBe(9);
  },
);
