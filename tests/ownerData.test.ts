/*
 * Spreads one unusual word over everything that a workspace stores, deletes the workspace and
 * checks that the word is gone. `files` searches the app's folder and `stored` searches what the
 * page keeps, and both run again at each poll. Before the deletion the journey proves that the
 * word had arrived in the expected places, because an empty result afterwards would otherwise mean
 * nothing.
 */
import path from "node:path";
import type { DigitalCompanionConversation } from "../src/shared/digitalCompanion/types.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { openExecutions } from "./support/executions.ts";
import { readFilesBelow } from "./support/files.ts";
import { journey } from "./support/journey.ts";
import { recorderOf } from "./tour/seeds/recordings.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL, until } from "./support/workbench.ts";

const WORD = "Quittenmarmelade";

/** All texts of the local storage, and those of each database. */
const STORED_BY_PAGES = `(async () => {
  const settled = (request) => new Promise((resolve) => (request.onsuccess = () => resolve(request.result)));
  const texts = [JSON.stringify(localStorage)];
  for (const { name } of await indexedDB.databases()) {
    const database = await settled(indexedDB.open(name));
    const values = [];
    for (const store of database.objectStoreNames)
      values.push(await settled(database.transaction(store).objectStore(store).getAll()));
    database.close();
    texts.push(JSON.stringify(values));
  }
  return texts;
})()`;

journey(
  "nothing that was said, shown or filmed in a deleted workspace stays on this computer",
  async ({ app }) => {
    // The answers contain the word as well, so replies leave traces just as questions do.
    using provider = await startScriptedProvider(() => `${WORD}: noted.`);
    await connectProvider(app, provider);
    const { page, workspace } = app;
    /** The browser's own files keep what was deleted until it tidies them up. */
    const files = () =>
      readFilesBelow(app.instance.folder, () => true)
        .filter(
          ({ file, content }) => !file.includes(`${path.sep}browser${path.sep}`) && content.includes(WORD),
        )
        .map(({ file }) => path.relative(app.instance.folder, file));
    const stored = () => page.evaluate<readonly string[]>(STORED_BY_PAGES);

    const { run, untilState } = await openWorkbenchFolder(app);
    const { id } = await run(`Remember ${WORD}`);
    await untilState(id, "completed");
    const executions = await openExecutions(app);
    await executions.untilState(executions.enqueue(`Sum up ${WORD}`), "SUCCEEDED");
    const homeContext = { version: 2, section: "partner", timeZone: "Asia/Shanghai", cards: [] };
    await app.invoke("digitalCompanion.send", workspace.id, `请记住：我们决定多买${WORD}`, SCRIPTED_MODEL, {
      userText: `请记住：我们决定多买${WORD}`,
      homeContext,
    });
    let companionId = "";
    await until("the companion has answered", async () => {
      const conversation = await app.invoke<DigitalCompanionConversation>(
        "digitalCompanion.conversationPage",
        workspace.id,
      );
      // Set again in each round; the value from the round that saw "completed" is the one used
      // below.
      companionId = conversation.sessionId ?? "";
      return conversation.state === "completed";
    });
    await app.invoke("todayInsights.latest", workspace.id, companionId, "zh-CN");
    await recorderOf(app).record(WORD, "", WORD);
    const recording = {
      title: WORD,
      objective: "",
      microphoneEnabled: false,
      speechRecognitionEnabled: false,
    };
    // Nothing stops this recording before the deletion, which therefore has to cope with one that
    // was started and left.
    await app.invoke("workflowRecorder.start", workspace.id, recording);
    await app.open("/home");
    await page.locator("[data-slot=today-companion]").getByText(`${WORD}: noted.`).waitFor();
    await app.open("/work");
    await page.getByRole("textbox", { name: "消息" }).fill(`A draft about ${WORD}`);
    // Counts places, not occurrences: the local storage is one text and each database another, so
    // a word that stands three times in one database counts once.
    const placesWithWord = async () => (await stored()).filter((text) => text.includes(WORD)).length;
    await expect.poll(placesWithWord).toBe(2);
    const tab = { id: "named", route: "/skills", title: WORD };
    await app.invoke("tabs.apply", workspace.id, { kind: "add", tab });
    // Reduces each path to its area. The dot in the pattern stands for either path separator, so
    // `desktop/tabs/x.json` and `desktop\tabs\x.json` both give `tabs`.
    const areas = new Set(files().map((file) => file.replace(/^desktop./, "").split(path.sep)[0]));
    // The found areas are spread into the expected set, so additional ones are allowed and the
    // comparison fails only if one of the five named areas is missing.
    expect(areas).toEqual(
      new Set([...areas, ".corvane", "tabs", "today-insights", "workbench", "workflow-recordings"]),
    );

    await app.invoke("identity.deleteWorkspace", workspace.id);
    // Polled, so that files which go shortly after the call has returned don't fail the journey.
    await expect.poll(files).toEqual([]);
    await expect.poll(placesWithWord).toBe(0);
  },
);
