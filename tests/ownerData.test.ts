import path from "node:path";
import type { DigitalCompanionConversation } from "../src/shared/digitalCompanion/types.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { readFilesBelow } from "./support/files.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL, until } from "./support/workbench.ts";

const WORD = "Quittenmarmelade";

journey("nothing that was said in a deleted workspace stays on this computer", async ({ app }) => {
  using provider = await startScriptedProvider(() => `${WORD}: noted.`);
  await connectProvider(app, provider);
  const { page, workspace } = app;
  /** The browser's own files keep what was deleted until it tidies them up. */
  const files = () =>
    readFilesBelow(app.instance.userData, () => true)
      .filter(
        ({ file, content }) => !file.includes(`${path.sep}browser${path.sep}`) && content.includes(WORD),
      )
      .map(({ file }) => path.relative(app.instance.userData, file));
  const drafts = () => page.evaluate<string>("JSON.stringify(localStorage)");

  const { run, untilState } = await openWorkbenchFolder(app);
  const { id } = await run(`Remember ${WORD}`);
  await untilState(id, "completed");
  await app.invoke("digitalCompanion.send", workspace.id, `请记住：我喜欢${WORD}`, SCRIPTED_MODEL);
  await until("the companion has answered", async () => {
    const conversation = await app.invoke<DigitalCompanionConversation>(
      "digitalCompanion.conversation",
      workspace.id,
    );
    return conversation.state === "completed";
  });
  await app.open("/work");
  await page.getByRole("textbox").last().fill(`A draft about ${WORD}`);
  await expect.poll(drafts).toContain(WORD);
  expect(files()).not.toEqual([]);

  await app.invoke("identity.deleteWorkspace", workspace.id);
  await expect.poll(files).toEqual([]);
  await expect.poll(drafts).not.toContain(WORD);
});
