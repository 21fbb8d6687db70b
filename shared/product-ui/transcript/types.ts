import type {
  StructuredHistoryEntry,
  WorkbenchMessageAttachment,
} from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { ReactNode } from "react";
import type { ResourceProps } from "../preview/types.ts";
import type { TranscriptHistory } from "./history/transcriptHistory.ts";

/** In the place of a session's id: other devices may lately have changed any of them. */
export const RECENT_SESSIONS = "recent-sessions";

export interface ChangeSignal {
  readonly sessionId: string;
  readonly areas: readonly string[];
  readonly historyRevision?: number | undefined;
}

export interface HistorySignal {
  readonly sessionId: string;
  readonly historyRevision: number;
  readonly entry: StructuredHistoryEntry;
  readonly requiresHistoryRefresh?: true | undefined;
}

/** The history operations among the workbench's actions. One of the two reads is needed. */
export interface HistoryActions {
  readonly historyPage?:
    | ((sessionId: string, request: WorkbenchHistoryPageRequest) => Promise<WorkbenchHistoryPage>)
    | undefined;
  readonly history?: ((sessionId: string) => Promise<readonly StructuredHistoryEntry[]>) | undefined;
  readonly subscribe?: ((listener: (signal: ChangeSignal) => void) => () => void) | undefined;
  readonly subscribeHistoryDeltas?: ((listener: (signal: HistorySignal) => void) => () => void) | undefined;
}

/** A message that was just sent. It is shown until the history holds it. */
export interface PendingSubmission {
  readonly prompt: string;
  readonly attachments?: readonly WorkbenchMessageAttachment[] | undefined;
  /** When it was sent, in milliseconds since the epoch. */
  readonly at: number;
}

/** Something that a prompt started elsewhere, such as an orchestration run. It is shown under that prompt. */
export interface PromptLinkedItem {
  readonly id: string;
  readonly prompt: string;
  readonly at: number;
  readonly content: ReactNode;
}

export interface TranscriptProps extends ResourceProps {
  /** From `useTranscriptHistory`. */
  readonly history: TranscriptHistory;
  /** Whether a turn is in progress. */
  readonly running: boolean;
  readonly pendingSubmission?: PendingSubmission | undefined;
  /** Each turn lists the files that it produced. */
  readonly outputs?: WorkbenchOutputSnapshot | undefined;
  /** Scrolls to an entry, loading it if necessary, whenever a new object is passed. */
  readonly focus?: { readonly sequence?: number | undefined } | undefined;
  /** Draws a user's text, for command chips. Keep it stable. Mentions become chips without it. */
  readonly renderUserText?: ((text: string) => ReactNode) | undefined;
  /** Offered on the error that ended the last turn. Never rejects. */
  readonly onRetry?: (() => unknown) | undefined;
  readonly onConfigureModels?: (() => void) | undefined;
  readonly promptLinkedItems?: readonly PromptLinkedItem[] | undefined;
  /** Shown in a conversation without entries. */
  readonly empty?: ReactNode;
  /** Scrolls with the transcript, after its last entry. */
  readonly children?: ReactNode;
}
