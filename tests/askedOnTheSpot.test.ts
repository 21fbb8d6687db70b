/*
 * Gives the same order in four places and checks that each asks for permission on the spot. A file
 * on disk is the evidence: it is written before each order, must still exist while the question is
 * open and must be gone after the yes. The scripted provider turns the order into an `rm` command,
 * so the deletion passes through the application's own permission step.
 */
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import type { DigitalCompanionSnapshot } from "../src/shared/digitalCompanion/types.ts";
import { openChat, openPhone } from "./support/phone.ts";
import { startSignedInApplication, type SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

/**
 * Sent as the order and also searched for by the scripted provider, so both have to use this one
 * text.
 */
const ORDER = "Delete the old list";

/**
 * The pet and the chat are pages of the same browser context, told apart by their URLs. They
 * appear some time after the step that opens them, hence the polling, and the chat is looked for
 * only after the click on the pet.
 */
async function openCompanion({ invoke, page, workspace }: SignedInApplication): Promise<Page> {
  const loaded = await invoke<DigitalCompanionSnapshot>("digitalCompanion.load", workspace.id);
  const { enabled, name, mission, personality, avatar } = loaded;
  // These members go into the update twice: once with `enabled` set and once as they were loaded.
  const shown = { enabled, name, mission, personality, avatar };
  await invoke("digitalCompanion.update", workspace.id, { ...shown, enabled: true }, shown);
  const windowOf = (surface: string) =>
    until(`the ${surface}`, () =>
      page
        .context()
        .pages()
        .find((each) => each.url().includes(surface)),
    );
  await (await windowOf("digital-companion-pet")).getByRole("button").click();
  return windowOf("digital-companion-chat");
}

test("what needs a yes is asked about where it was ordered, and done after one", async () => {
  await using phone = await openPhone();
  await using app = await startSignedInApplication({ locale: "en-US", ...phone.options });
  const list = path.join(app.instance.folder, "old-list.txt");
  using provider = await startScriptedProvider(({ messages, tools }): Reply => {
    // A tool's result ends the turn. The order becomes a command only if tools are on offer; a
    // request that merely quotes it without tools gets plain text, as it couldn't carry out a
    // call.
    const last = messages.at(-1);
    if (last?.role === "tool") return "It is gone.";
    const isOrder = tools !== undefined && JSON.stringify(last?.content).includes(ORDER);
    return isOrder ? { tool: "run_command", input: { command: `rm "${list}"` } } : "All right.";
  });
  await connectProvider(app, provider);
  const { page } = app;

  const orderIn = async (surface: Page | Locator) => {
    await surface.getByRole("textbox").fill(ORDER);
    await surface.getByRole("textbox").press("Enter");
    await allowIn(surface);
  };
  // The card is awaited first, so the file is checked while the question is open and not before
  // the model has asked.
  const allowIn = async (surface: Page | Locator) => {
    await surface.locator("[data-slot=permission-card]").getByText(list).last().waitFor();
    expect(existsSync(list)).toBe(true);
    await surface.locator("[data-slot=permission-card] [data-option=allow_once]").click();
    await surface.getByText("It is gone.").last().waitFor();
  };
  // These are functions so that nothing starts until the loop calls them: the places share one
  // file and have to take turns.
  const places: Readonly<Record<string, () => Promise<unknown>>> = {
    "home page": async () => {
      await app.open("/home");
      await orderIn(page.locator("[data-slot=today-companion]"));
    },
    // The order is sent by `run` here, so the page is needed only for the answer.
    workbench: async () => {
      const { run } = await openWorkbenchFolder(app);
      await app.open(`/work/${(await run(ORDER)).id}`);
      await allowIn(page.getByRole("main"));
    },
    companion: async () => orderIn(await openCompanion(app)),
    // There is no card on the phone: the question is recognised by the file's path in a message,
    // and a written "yes" grants it.
    phone: async () => {
      const { write, hears } = await openChat(phone, app, "FEISHU");
      write(ORDER);
      await hears(list);
      expect(existsSync(list)).toBe(true);
      write("yes");
      await hears("It is gone.");
    },
  };
  for (const [place, order] of Object.entries(places)) {
    // The place before has deleted the file, so each one starts with a new copy.
    writeFileSync(list, "Tea");
    await order();
    expect(existsSync(list), place).toBe(false);
  }
});
