import type { QuickCreateAssignee, QuickCreateMode } from "@corvane/client-sdk/quickCreate/records.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { createSignal } from "../data/signal.ts";

/** What an entry point fills in beforehand. */
export interface QuickCreatePreset {
  readonly mode?: QuickCreateMode | undefined;
  /** This and the description hold what others have said or written; the prompt is the user's own. */
  readonly title?: string | undefined;
  readonly description?: string | undefined;
  readonly descriptionKind?: TextKind | undefined;
  readonly prompt?: string | undefined;
  /** What of the prompt was typed. */
  readonly userText?: string | undefined;
  readonly status?: string | undefined;
  /** A day, as in "2027-01-31". */
  readonly dueDate?: string | undefined;
  readonly projectId?: string | undefined;
  readonly memberId?: string | undefined;
  readonly worker?:
    | (QuickCreateAssignee & { readonly name: string; readonly avatarUrl?: string | undefined })
    | undefined;
  readonly parent?:
    | {
        readonly id: string;
        readonly identifier?: string;
        readonly title?: string;
        /** In which its subtasks stay. Whoever works on it may not see the project itself. */
        readonly projectName?: string | undefined;
      }
    | undefined;
  readonly files?: readonly File[] | undefined;
  /** The message that these files came with. Another one with the same text may have others. */
  readonly messageId?: string | undefined;
  readonly onCreated?: ((workItemId: string) => void) | undefined;
}

/** Opens the quick create dialog from anywhere in the page. */
export const { emit: requestProductQuickCreate, subscribe: subscribeProductQuickCreate } =
  createSignal<QuickCreatePreset | void>();
