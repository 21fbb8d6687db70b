/*
 * Takes skills through their whole life in one long test: a scripted agent writes, installs and
 * runs one, then the user edits it and imports others from an archive and from the device. The
 * provider replays fixed tool calls, while the application really carries them out, so files and
 * requests can be checked afterwards. Later parts build on earlier ones: the edited skill is the
 * agent's, and the link in the device folder points at the file its command wrote.
 */
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { newSkillManifest } from "@corvane/client-sdk/skills/manifest.ts";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, test } from "vitest";
import {
  startScriptedProvider,
  type ChatRequest,
  type Reply,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { openExecutions } from "./support/executions.ts";
import { chooseFile } from "./support/fileChooser.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

/** Writes a skill, installs it, and then uses it. */
function script({ stream, messages }: ChatRequest): Reply {
  // Requests that are not streamed get a plain text and take no part in the steps below.
  if (stream === false) return "A skill";
  // The number of tool results so far is the index of the next step: none gives the first
  // write_file, six give run_command, and seven run past the end to "Done."
  const results = messages.filter(({ role }) => role === "tool").map(({ content }) => content);
  // Only the last step uses this, when the latest result is that of skill_materialize; the folder
  // is the rest of the line after "read-only): ". Earlier it may be undefined, but then the
  // command that holds it is not chosen.
  const root = /read-only\): (.*)/.exec(results.at(-1) ?? "")?.[1];
  const steps: Reply[] = [
    { tool: "write_file", input: { path: "draft/SKILL.md", content: newSkillManifest("sum", "Run sum.sh") } },
    { tool: "write_file", input: { path: "draft/sum.sh", content: "#!/bin/sh\necho $((6 * 7))" } },
    { tool: "skill_install", input: { source: "draft" } },
    { tool: "skill_list", input: {} },
    { tool: "skill_read", input: { name: "personal:sum" } },
    { tool: "skill_materialize", input: { name: "sum" } },
    { tool: "run_command", input: { command: `'${root}/sum.sh' > total.txt` } },
  ];
  return steps[results.length] ?? "Done.";
}

test("an agent installs and runs a skill; the user edits it, and imports others", async () => {
  // Disposal runs in reverse order, so the application ends before the provider it talks to.
  using provider = await startScriptedProvider(script);
  await using app = await startSignedInApplication({ locale: "en-US" });
  const { page } = app;
  await connectProvider(app, provider);
  const { folder, run, summary } = await openWorkbenchFolder(app);
  const { id: sessionId } = await run("Make a skill");
  const asked = new Map<string, string>();
  await until("the turn ends", async () => {
    const [request] = await app.invoke<WorkbenchPermissionRequest[]>("workbench.permissions", sessionId);
    // A request can still be listed at the next poll; remembering its id keeps it from being
    // answered twice.
    if (request && !asked.has(request.requestId)) {
      asked.set(request.requestId, JSON.stringify(request));
      const optionId = request.options.find(({ kind }) => kind === "allow_once")?.id;
      await app.invoke("workbench.resolvePermission", { sessionId, requestId: request.requestId, optionId });
    }
    return (await summary(sessionId))?.state === "completed";
  });
  // A Map keeps insertion order, so this is the first request. JSON escapes line breaks, which
  // lets .* reach from the skill's name to the text of its script.
  expect([...asked.values()][0]).toMatch(/Install skill draft.*echo \$\(\(6 \* 7\)\)/);
  expect(await readFile(path.join(folder.directory, "total.txt"), "utf8")).toBe("42\n");
  expect(JSON.stringify(provider.requests)).toMatch(/personal:sum: Run sum\.sh.*# sum/);
  expect(await app.invoke("workbench.commands", folder)).toContainEqual(
    expect.objectContaining({ invocation: "personal:sum" }),
  );

  // The page and a dialog over it can both have a button of this name, as with Import; the last in
  // the document is taken, and only once it is enabled.
  const button = (name: string) => page.getByRole("button", { name, exact: true, disabled: false }).last();
  await app.open("/skills");
  await page.getByRole("cell", { name: "sum Run sum.sh", exact: true }).click();
  await button("Edit").click();
  await page.getByRole("textbox", { name: "Content of SKILL.md" }).fill("# Add it up");
  await button("Save").click();
  await page.getByRole("heading", { name: "Add it up" }).waitFor();
  // The toast may lie over it.
  await button("Back").press("Enter");

  const upload = async (...names: string[]) => {
    // Every entry holds just the word "text", so SKILL.md gives no name, and the skill is later
    // expected as "pack", like the archive.
    const buffer = Buffer.from(await writeZip(names.map((name) => ({ name, content: "text" }))));
    await chooseFile(button("Choose a file"), { name: "pack.zip", mimeType: "application/zip", buffer });
    await button("Import").click();
  };
  await button("Import").click();
  await page.getByRole("menuitem", { name: "Upload files or a folder" }).click();
  // One archive has to bring up both complaints. The next upload goes on in the same dialog,
  // without the menu.
  await upload("SKILL.md", ".env", "../escape.sh");
  await page.getByText("leads outside the skill").waitFor();
  await page.getByText("may hold keys: .env").waitFor();
  await upload("SKILL.md");
  await page.getByRole("switch", { name: "Enable pack" }).click();
  await page.getByText("pack is disabled").waitFor();

  // From this computer, by way of the control plane and the host program.
  const local = path.join(app.instance.folder, ".agents/skills/local");
  await mkdir(local, { recursive: true });
  // The manifest's name differs from the folder's, and the pages below are expected to show
  // from-disk, not local.
  await writeFile(path.join(local, "SKILL.md"), newSkillManifest("from-disk", "On this device"));
  await writeFile(path.join(local, ".env"), "API_KEY=tangerine");
  // This link leads out of the skill's folder, so its target must not come along with the import.
  await symlink(path.join(folder.directory, "total.txt"), path.join(local, "secret.txt"));
  await openExecutions(app);
  await button("Import").click();
  await page.getByRole("menuitem", { name: "Import from my device" }).click();
  await page.getByRole("checkbox", { name: "from-disk" }).click();
  await button("Import").click();
  await page.getByText("may hold keys: from-disk/.env").waitFor();
  await page.getByRole("cell", { name: "from-disk On this device", exact: true }).click();
  await page.getByRole("heading", { name: "SKILL.md" }).waitFor();
  // count() does not wait; without the heading before it, zero would also hold for a page that is
  // still loading.
  expect(await page.getByText("secret.txt").count()).toBe(0);
});
