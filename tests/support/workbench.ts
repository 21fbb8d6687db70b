import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { connectTestModel } from "../../platform/control-plane/models/testing/connectTestModel.ts";
import { workspaceScopeOf } from "../../platform/control-plane/workspaces/membership.ts";
import { WAIT_LIMIT_MS } from "../../scripts/testLimits.ts";
import type { DirectorySelection } from "../../src/shared/directories/types.ts";
import type { WorkbenchRunInput } from "../../src/shared/workbench/payloads.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { confirmFilePicker, nextFilePicker, processesWith } from "./application.ts";
import type { SignedInApplication } from "./signedInApplication.ts";

export const SCRIPTED_MODEL = { provider: "CUSTOM", model: "scripted" } as const;

/** Polls until `read` returns something other than false or undefined. */
export async function until<Value>(
  what: string,
  read: () => Value | false | undefined | Promise<Value | false | undefined>,
  timeoutMs = WAIT_LIMIT_MS,
): Promise<Value> {
  const start = Date.now();
  // Less often as the wait grows: asking takes processor time from what is waited for.
  const pause = () => delay(Math.min(200, 20 + (Date.now() - start) / 20));
  for (; Date.now() - start < timeoutMs; await pause()) {
    const value = await read();
    if (value !== undefined && value !== false) return value;
  }
  throw new Error(`Timed out waiting until ${what}`);
}

/** Makes a scripted provider the model of the application's current workspace. */
export async function connectProvider(
  { plane, workspace }: SignedInApplication,
  { baseUrl }: { baseUrl: string },
) {
  connectTestModel(plane, workspaceScopeOf(plane, workspace.id), { baseUrl, models: [SCRIPTED_MODEL.model] });
}

export const agentRuntimePids = ({ instance }: SignedInApplication): number[] =>
  processesWith(`acp --cwd ${instance.userData}`);

/** A new managed folder, and the workbench's requests for it as a page makes them. */
export async function openWorkbenchFolder(app: SignedInApplication) {
  const { path, bookmark } = await app.invoke<DirectorySelection>("directories.createManaged");
  const folder = { workspaceId: app.workspace.id, directory: path, directoryBookmark: bookmark };
  const runInput = (prompt: string, more?: Partial<WorkbenchRunInput>): WorkbenchRunInput => ({
    ...folder,
    directoryBinding: "conversation",
    model: SCRIPTED_MODEL,
    prompt,
    userText: prompt,
    ...more,
  });
  const summary = async (id: string) =>
    (await app.invoke<StoredWorkbenchSession[]>("workbench.list", folder.workspaceId, id))[0];
  return {
    folder,
    runInput,
    summary,
    run: (prompt: string, more?: Partial<WorkbenchRunInput>) =>
      app.invoke<StoredWorkbenchSession>("workbench.run", runInput(prompt, more)),
    history: (id: string) => app.invoke<StoredWorkbenchSession["history"]>("workbench.history", id),
    untilState: (id: string, state: StoredWorkbenchSession["state"]) =>
      until(`the session is ${state}`, async () => (await summary(id))?.state === state),
  };
}

/** Creates a folder in the home directory and grants it as a project, through the real picker. */
export async function pickProjectFolder(app: SignedInApplication, name: string) {
  const directory = join(app.instance.folder, name);
  await mkdir(directory, { recursive: true });
  const opened = nextFilePicker(app.page);
  const picked = app.invoke<DirectorySelection>("directories.pickProject", directory);
  await confirmFilePicker(await opened);
  return { directory, directoryBookmark: (await picked).bookmark };
}
