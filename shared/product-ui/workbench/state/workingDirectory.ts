/** Where a new task works, and the files that are staged there. */
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { messageAttachmentPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import type { WorkbenchExecutionLocation } from "@corvane/client-sdk/workbench/sessions.ts";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { withRelativePath } from "../../attachments/relativePath.ts";
import type { StagedAttachment } from "../types.ts";
import { NEW_TASK_DRAFT, withoutFiles } from "./drafts.ts";
import { authorizeProject, rememberProject } from "./projects.ts";
import { redactionOf, saveRedaction, stageRedacted } from "./redaction.ts";
import { draftKeyOf, selectedSession, type Screen } from "./screen.ts";

interface Place {
  readonly executionLocation: WorkbenchExecutionLocation;
  readonly directory: WorkbenchDirectory | undefined;
}

export async function connectCloudSandbox({ actions }: Screen) {
  const sandbox = await actions.cloudSandbox?.();
  if (sandbox?.state !== "ready") throw new Error("WORKBENCH_CLOUD_SANDBOX_UNAVAILABLE");
  return sandbox;
}

async function resolvePlace(
  screen: Screen,
  { executionLocation, directory }: Place,
): Promise<WorkbenchDirectory> {
  if (directory) return authorizeProject(screen, directory);
  if (executionLocation === "cloud") return (await connectCloudSandbox(screen)).directory;
  const created = await screen.actions.createConversationDirectory?.();
  if (!created) throw new Error("DIRECTORY_MANAGED_CREATE_UNAVAILABLE");
  return created;
}

/** The granted directory of the task that is being started; without a chosen one it is created now. */
export async function newTaskDirectory(screen: Screen): Promise<WorkbenchDirectory> {
  const { executionLocation, directory } = screen.state;
  const resolved = await resolvePlace(screen, { executionLocation, directory });
  if (screen.state.directory === directory) screen.store.set({ directory: resolved });
  return resolved;
}

/** Where the files of a draft are staged. */
export const draftDirectory = async (screen: Screen, key: string): Promise<WorkbenchDirectory> =>
  screen.session(key)?.directory ?? newTaskDirectory(screen);

/** Staged files count only in their own directory, so they follow the task to the new one. */
async function moveAttachments(
  screen: Screen,
  from: WorkbenchDirectory,
  to: WorkbenchDirectory,
): Promise<void> {
  const { readResource, stageAttachments } = screen.actions;
  if (!readResource || !stageAttachments) throw new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED");
  const attachments: StagedAttachment[] = [];
  const { enabled, contextId } = redactionOf(screen, NEW_TASK_DRAFT);
  for (const attachment of screen.draft(NEW_TASK_DRAFT).attachments) {
    const reading = readResource(from, messageAttachmentPath(attachment, from));
    const file = await (attachment.isMissing ? reading.catch(() => undefined) : reading);
    if (!file) {
      attachments.push(attachment);
      continue;
    }
    const moved = withRelativePath(file, attachment.relativePath ?? "");
    attachments.push(...(await stageAttachments(to, [moved], enabled, contextId)));
  }
  screen.changeDraft(NEW_TASK_DRAFT, { attachments, directory: { path: to.path, binding: to.binding } });
}

/** Changes where the task that is being written will work. */
export async function choosePlace(screen: Screen, place: Place): Promise<void> {
  if (screen.state.attaching === NEW_TASK_DRAFT) return;
  await screen.whileBusy(async () => {
    const { generation } = screen;
    const previous = screen.state.directory;
    let { directory } = place;
    if (previous && screen.draft(NEW_TASK_DRAFT).attachments.length > 0) {
      const from = await authorizeProject(screen, previous);
      directory = await resolvePlace(screen, place);
      await moveAttachments(screen, from, directory);
    }
    screen.store.set({
      directory,
      ...(generation === screen.generation && { executionLocation: place.executionLocation }),
    });
    if (place.directory) rememberProject(screen.memory, place.directory.path);
    screen.memory.preferences.set({ lastProject: place.directory?.path });
  });
}

export async function pickFolder(screen: Screen): Promise<void> {
  const directory = await screen.actions.pickDirectory?.().catch(screen.report);
  if (directory) await choosePlace(screen, { executionLocation: "local", directory });
}

/**
 * Switches redaction for the shown conversation or draft. Files that were added before are redacted now;
 * redacted copies stay what they are, whatever the switch says later.
 */
export async function switchRedaction(screen: Screen, enabled: boolean): Promise<void> {
  const { state, actions } = screen;
  const key = draftKeyOf(state);
  const session = selectedSession(state);
  await saveRedaction(screen, session, enabled);
  const attachments = screen
    .draft(key)
    .attachments.filter(({ redaction, isMissing }) => !redaction && !isMissing);
  const directory = session?.directory ?? state.directory;
  if (!enabled || attachments.length === 0 || !directory || !actions.readResource) return;
  const from = session ? directory : await authorizeProject(screen, directory);
  const files: File[] = [];
  for (const attachment of attachments) {
    const file = await actions.readResource(from, messageAttachmentPath(attachment, from));
    files.push(withRelativePath(file, attachment.relativePath ?? ""));
  }
  if (draftKeyOf(screen.state) !== key) return;
  // They leave the draft only at the end: one that a quit interrupts must not go missing from the message.
  screen.store.set({ replacedAttachments: attachments });
  await attachFiles(screen, files);
  screen.changeDraft(key, { attachments: withoutFiles(screen.draft(key).attachments, attachments) });
  screen.store.set({ replacedAttachments: [] });
  // The agent could still read the originals in its folder.
  const replaced = attachments.map(({ id }) => id);
  await actions.discardAttachments?.(from, replaced);
}

const attachQueues = new WeakMap<Screen, Promise<void>>();

/** Adds files to the current draft; without `files` the user picks them. Additions run one after another. */
export function attachFiles(
  screen: Screen,
  files?: readonly File[] | Promise<readonly File[]>,
): Promise<void> {
  const key = draftKeyOf(screen.state);
  const session = selectedSession(screen.state);
  // The page's own file chooser names the files, so that each can show its progress. Their paths are looked up
  // at once: later each would pause the page for a moment, which loses what is being typed.
  const given =
    files ??
    (redactionOf(screen, key).enabled
      ? pickFiles({ needsPaths: true }).then((picked) => picked ?? [])
      : undefined);
  const reading = Promise.resolve(given).catch((error: unknown) => (screen.report(error), []));
  async function attach() {
    const { pickAttachments, validateAttachments, stageAttachments } = screen.actions;
    screen.store.set({ attaching: key });
    const chosen = await reading;
    if (chosen?.length === 0) return;
    const directory = (screen.session(key) ?? session)?.directory ?? (await newTaskDirectory(screen));
    const { enabled, contextId } = redactionOf(screen, key);
    // Known before the first file is there, since a quit may come after it.
    if (key === NEW_TASK_DRAFT)
      screen.changeDraft(key, { directory: { path: directory.path, binding: directory.binding } });
    if (!enabled && chosen) await validateAttachments?.(directory, chosen, enabled);
    if (enabled && chosen) await stageRedacted(screen, key, directory, chosen);
    const staged = await (!chosen
      ? pickAttachments?.(directory, enabled, contextId)
      : enabled
        ? []
        : stageAttachments?.(directory, chosen, enabled, contextId));
    screen.changeDraft(key, {
      attachments: [...screen.draft(key).attachments, ...(staged ?? [])],
    });
  }
  const done = Promise.resolve(attachQueues.get(screen))
    .then(attach)
    .catch(screen.report)
    .finally(() => screen.store.set({ attaching: undefined }));
  attachQueues.set(screen, done);
  return done;
}
