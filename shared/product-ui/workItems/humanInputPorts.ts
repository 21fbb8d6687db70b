import type {
  WorkItemHumanRequest,
  WorkItemHumanRequestDraft,
} from "@corvane/client-sdk/workItems/executions.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";

/** The files of a reply to an agent's question. */
export interface HumanReplyAttachmentPort {
  readonly upload: (humanRequestId: string, file: File) => Promise<WorkItemFile>;
  readonly remove: (requestId: string, file: Pick<WorkItemFile, "id" | "version">) => Promise<void>;
}

/** Has no way to answer: each caller does that through its own channel. */
export interface HumanInputAccessPort {
  readonly load: (workItemId: string, requestId: string) => Promise<WorkItemHumanRequest>;
  readonly loadDraft: (workItemId: string, requestId: string) => Promise<WorkItemHumanRequestDraft>;
  readonly saveDraft: (
    workItemId: string,
    requestId: string,
    answers: WorkItemHumanRequestDraft["answers"],
    activeQuestionId: string | undefined,
    expectedVersion: number,
  ) => Promise<WorkItemHumanRequestDraft>;
  readonly attachments: (workItemId: string) => HumanReplyAttachmentPort;
}
