/** Whether the files of a conversation leave only redacted, and the files that are being redacted. */
import { isDesensitizationEnvironmentError } from "@corvane/client-sdk/desensitization/errors.ts";
import { CONTEXT_ID_PATTERN } from "@corvane/client-sdk/desensitization/governanceSchemas.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { NEW_TASK_DRAFT, type PendingFile } from "./drafts.ts";
import type { Screen } from "./screen.ts";

export interface Redaction {
  /**
   * True or undefined where no session is found: `false || undefined` gives undefined, so false
   * comes only from a session.
   */
  readonly enabled: boolean | undefined;
  /** Under which the platform keeps the policy for these files. */
  readonly contextId: string | undefined;
}

/** For a draft's key: a session's id, listed or not, or that of a new task. */
export function redactionOf(screen: Screen, key: string): Redaction {
  const session = screen.session(key);
  const { redactionId } = screen.draft(NEW_TASK_DRAFT);
  const contextId = key === NEW_TASK_DRAFT ? `draft:${redactionId}` : `session:${key}`;
  // Without a redaction id the text above would read `draft:undefined`, which must not pass as a
  // context. A session's key s1 gives `session:s1`.
  const isKnown = key !== NEW_TASK_DRAFT || redactionId !== undefined;
  return {
    enabled: session ? session.desensitizationEnabled : redactionId !== undefined || undefined,
    contextId: isKnown && CONTEXT_ID_PATTERN.test(contextId) ? contextId : undefined,
  };
}

export async function saveRedaction(
  screen: Screen,
  session: LocalWorkbenchSession | undefined,
  enabled: boolean,
): Promise<void> {
  const { actions } = screen;
  if (session) {
    const saved = await actions.updateRedaction?.(session.id, enabled);
    if (saved) screen.storeSession(saved);
    return;
  }
  const redactionId = enabled ? crypto.randomUUID() : undefined;
  // Comes before the draft takes the id: if saving fails, the draft keeps its former setting.
  if (redactionId) await actions.saveRedaction?.(`draft:${redactionId}`, true);
  screen.changeDraft(NEW_TASK_DRAFT, { redactionId });
}

/** Without a change they leave the draft. */
export function changePendingFiles(
  screen: Screen,
  key: string,
  changed: readonly { readonly id: string }[],
  change?: Partial<PendingFile>,
): void {
  // Matches by id against the draft's present list, so files added meanwhile stay. With a and b
  // pending, changing a without a `change` leaves b.
  const ids = new Set(changed.map(({ id }) => id));
  screen.changeDraft(key, {
    pendingFiles: screen
      .draft(key)
      .pendingFiles.flatMap((file) => (!ids.has(file.id) ? file : change ? { ...file, ...change } : [])),
  });
}

/**
 * Adds files to a draft one after the other. One that can't be redacted stays behind with the reason, and the
 * others go on without it; a cancelled one is gone.
 */
export async function stageRedacted(
  screen: Screen,
  key: string,
  directory: WorkbenchDirectory,
  files: readonly File[],
): Promise<void> {
  const { actions } = screen;
  const { contextId } = redactionOf(screen, key);
  // The files neither staged nor refused so far, in order. Their ids tie them to the entries in
  // `pendingFiles`.
  let remaining = files.map((file) => ({ id: crypto.randomUUID(), file }));
  const added = remaining.map(({ id, file: { name, webkitRelativePath } }) => ({
    id,
    name,
    relativePath: webkitRelativePath || undefined,
  }));
  screen.changeDraft(key, { pendingFiles: [...screen.draft(key).pendingFiles, ...added] });
  // The entry stays in the draft with its reason, while the file is out of all further attempts.
  const refuse = (refused: typeof remaining, error: unknown) => {
    changePendingFiles(screen, key, refused, { errorText: actions.errorMessage(error) });
    remaining = remaining.filter((each) => !refused.includes(each));
  };

  // `refuse` assigns a new array, so this loop still runs over the one it began with.
  for (const each of remaining) {
    await actions
      .validateAttachments?.(directory, [each.file], true)
      .catch((error: unknown) => refuse([each], error));
  }
  while (remaining.length > 0) {
    let hasStarted = false;
    // Stays fixed for this call while `onStaged` shortens `remaining`, whose head is then the file
    // in work. With a, b and c chosen and a staged, an error in b refuses b, and the next round
    // takes c alone.
    const chosen = remaining;
    try {
      await actions.stageAttachments?.(
        directory,
        chosen.map(({ file }) => file),
        true,
        contextId,
        {
          onJob(jobId) {
            hasStarted = true;
            changePendingFiles(screen, key, chosen, { jobId });
          },
          onStaged(staged) {
            // Each call counts as one finished file, in the order given, so the head moves from
            // the pending files to the attachments.
            changePendingFiles(screen, key, remaining.slice(0, 1));
            remaining = remaining.slice(1);
            screen.changeDraft(key, { attachments: [...screen.draft(key).attachments, ...staged] });
          },
        },
      );
      return;
    } catch (error) {
      // An error before any job has started, or one of the redaction environment, concerns all
      // remaining files: they are refused together and the loop ends. Any other error, or a
      // cancellation, takes away only the head, so each failed round leaves fewer files to try.
      const current = remaining.slice(0, 1);
      if (hasStarted && failureCode(error) === "DESENSITIZATION_PROCESS_CANCELLED") {
        changePendingFiles(screen, key, current);
        remaining = remaining.slice(1);
      } else refuse(hasStarted && !isDesensitizationEnvironmentError(error) ? current : remaining, error);
    }
  }
}
