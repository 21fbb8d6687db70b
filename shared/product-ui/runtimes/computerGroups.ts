import type { MessageKey } from "@corvane/localization";

/** How the list of runtimes tells the computer at hand from the others. */
export interface RuntimeComputerGroupLabels {
  /** Unknown while this computer has no runtime. */
  readonly currentId: string | undefined;
  readonly current: MessageKey;
  readonly currentBadge: MessageKey;
  readonly others: MessageKey;
}

interface KnownRuntimes {
  /** Of the computer that shows the list. */
  readonly localId?: string | undefined;
  /** The one that currently works. */
  readonly runningId?: string | undefined;
}

/** Only the desktop application runs on a computer that can be in the list. */
export const runtimeComputerGroupLabels = (
  surface: "desktop" | "web",
  { localId, runningId }: KnownRuntimes,
): RuntimeComputerGroupLabels =>
  surface === "desktop"
    ? {
        currentId: localId,
        current: "runtime.workspace.local",
        currentBadge: "runtime.workspace.localComputerBadge",
        others: "runtime.workspace.remote",
      }
    : {
        currentId: runningId,
        current: "runtime.workspace.currentRunning",
        currentBadge: "runtime.workspace.currentRunning",
        others: "runtime.workspace.other",
      };
