/*
 * Submits a new task and remembers how far it got, so that a retry can resume. A submit runs
 * begin, which has the plan completed, its files redacted and the item created, and then complete,
 * which uploads the files and hands over the deferred assignee. Creating the item is the turning
 * point: a failure before it leaves progress empty and the next submit starts over, while a
 * failure after it keeps progress and the next submit goes on with the same item. Both report
 * through problem, whose message is a function of the translator and so is worded when shown.
 */
import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { failureCode, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { uploadFilesWithRecovery } from "@corvane/client-sdk/files/uploadRecovery.ts";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import { quickCreateErrorKey } from "@corvane/client-sdk/quickCreate/errorKeys.ts";
import type {
  QuickCreateAssignee,
  QuickCreateInput,
  QuickCreateResult,
} from "@corvane/client-sdk/quickCreate/records.ts";
import { executionOriginErrorKey } from "@corvane/client-sdk/workItems/errorKeys.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { errorMessage } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import type { Wording } from "../i18n/useShownText.ts";
import { followUpload } from "../shell/tabs/OngoingWork.ts";
import { ATTACHMENT_ERRORS } from "../workAttachments/errors.ts";
import type { WorkAttachmentPort } from "../workAttachments/types.ts";
import type { QuickCreatePlan } from "./draft.ts";

export type CreatedItem = Extract<QuickCreateResult, { kind: "created" }>;

/**
 * Called in the order prepare, redact, create, onCreated, upload, finalizeAssignment. A plan
 * without files skips redact, and one without a deferred assignee skips finalizeAssignment.
 */
export interface QuickCreatePort {
  /** Asks what else is needed, and adds its files. Resolves to nothing when the user gives up. */
  readonly prepare: (plan: QuickCreatePlan) => Promise<QuickCreatePlan | undefined>;
  readonly create: (plan: QuickCreatePlan) => Promise<QuickCreateResult>;
  readonly attachments: Pick<WorkAttachmentPort, "upload"> & {
    readonly batch: (workItemId: string, redacted: boolean) => WorkAttachmentPort["batch"];
    /** Redacts them now; their uploads then send the copies. Without a context, they are sent as they are. */
    readonly redact: (contextId: string | undefined, files: readonly File[]) => Promise<void>;
  };
  readonly finalizeAssignment: (
    item: CreatedItem,
    assignee: QuickCreateAssignee,
    input: QuickCreateInput,
  ) => Promise<void>;
  /** As soon as the item exists, whatever becomes of its files. */
  readonly onCreated: (item: CreatedItem) => void;
}

/** What is left to do for an item that exists. */
interface Progress {
  readonly item: CreatedItem;
  readonly plan: QuickCreatePlan;
  readonly remainingFiles: readonly File[];
  /**
   * Taken from a failed upload's retryBatchId and handed to the next try; absent on the first.
   */
  readonly batchId?: string | undefined;
}

export interface SubmissionProblem {
  readonly message: Wording;
  /** The item that it is about. */
  readonly workItemId?: string;
}

/**
 * The first match wins. A failure with an execution origin key gets that text in whichever phase
 * it came; otherwise the execution and assignment phases have one fixed text each. Only the
 * attachments phase looks further: first for a desensitization reason, then for the unconfirmed
 * code, and last it falls back to the general attachment text.
 */
export function quickCreateFollowUpFailureMessage(
  failure: unknown,
  t: Translate,
  phase: "attachments" | "assignment" | "execution" = "attachments",
): string {
  const key = executionOriginErrorKey(failure);
  if (key) return t(key);
  if (phase === "execution") return t("quickActions.createdConversationFailed");
  if (phase === "assignment") return t("quickActions.createdAssignmentFailed");
  const reason = desensitizationErrorMessage(failure, t);
  if (reason) return t("quickActions.createdDesensitizationFailed", { reason });
  return t(
    failureCode(failure) === "DESENSITIZATION_TRANSFER_UNCONFIRMED"
      ? "work.attachments.unconfirmed"
      : "quickActions.createdAttachmentFailed",
  );
}

interface SubmissionCallbacks {
  readonly onDone: (item: CreatedItem, plan: QuickCreatePlan) => void;
  /** An earlier try with other contents has created an item after all. */
  readonly onKeyUsed: () => void;
}

/** Creates the item, uploads its files and starts its agent. After a failure it goes on where it stopped. */
export function useSubmission(port: QuickCreatePort, { onDone, onKeyUsed }: SubmissionCallbacks) {
  const [progress, setProgress] = useState<Progress>();
  const [problem, setProblem] = useState<SubmissionProblem>();

  async function begin(given: QuickCreatePlan): Promise<Progress | void> {
    const plan = await port.prepare(given);
    // Giving up is no failure: no problem is set, and submit ends without calling complete.
    if (!plan) return;
    const { redactionContextId, files } = plan;
    try {
      // Before the item exists, so that none is left without the files that it is about.
      if (files.length > 0) await port.attachments.redact(redactionContextId, files);
    } catch (failure) {
      // If the failure names a file, the name goes with the reason, so that the user knows which
      // of several to change.
      const name = failureField(failure, "fileName");
      const message: Wording = (t) => {
        const reason = desensitizationErrorMessage(failure, t) ?? errorMessage(failure, ATTACHMENT_ERRORS, t);
        return isString(name) ? t("desensitization.error.named", { name, reason }) : reason;
      };
      return setProblem({ message });
    }
    try {
      const item = await port.create(plan);
      // Here no item was made, so onCreated is not called and no progress is kept. The problem
      // carries the id of the item that already exists.
      if (item.kind === "duplicate")
        return setProblem({
          message: (t) => t("quickActions.duplicateActive", { identifier: item.identifier }),
          workItemId: item.id,
        });
      port.onCreated(item);
      return { item, plan, remainingFiles: plan.files };
    } catch (failure) {
      if (failureCode(failure) === "IDEMPOTENCY_KEY_CONFLICT") onKeyUsed();
      const key = quickCreateErrorKey(failure);
      // The general key says little, so the refusal's own text is tried first; if there is none,
      // the general text is used after all.
      const isGeneral = key === "work.notice.operationFailed";
      setProblem({ message: (t) => (isGeneral ? refusalText(failure, t) : undefined) ?? t(key) });
    }
  }

  async function complete(started: Progress): Promise<void> {
    const { item, plan } = started;
    // Without a phase, the message function's default applies, which is attachments.
    const fail = (failure: unknown, phase?: "assignment" | "execution") =>
      setProblem({
        message: (t) => quickCreateFollowUpFailureMessage(failure, t, phase),
        workItemId: item.id,
      });
    setProgress(started);
    const upload = uploadFilesWithRecovery(
      started.remainingFiles,
      async (file, batchId) => {
        await port.attachments.upload(item.id, file, batchId);
        // Works on the latest progress, not on started, as earlier uploads may have shortened the
        // list: after b, [a, b, c] is [a, c]. Files are compared as objects, so two with the same
        // name stay apart.
        setProgress(
          (now) => now && { ...now, remainingFiles: now.remainingFiles.filter((each) => each !== file) },
        );
      },
      port.attachments.batch(item.id, plan.redactionContextId !== undefined),
      started.batchId,
    );
    const outcome = await followUpload(upload);
    if (!outcome.completed) {
      // Replaces the running list by the outcome's own and keeps its batch id, so that the next
      // submit continues from there.
      setProgress({ item, plan, remainingFiles: outcome.remainingFiles, batchId: outcome.retryBatchId });
      return fail(outcome.error);
    }
    try {
      // Comes after the files, so that a failed upload returns before the assignee is set. A plan
      // that waits for its repository is left unassigned here.
      if (plan.deferred && !plan.waitsForRepository)
        await port.finalizeAssignment(item, plan.deferred, plan.input);
    } catch (failure) {
      return fail(failure, plan.input.conversationExecution ? "execution" : "assignment");
    }
    // Must be cleared, or the next submit would resume this finished item instead of creating a
    // new one.
    setProgress(undefined);
    onDone(item, plan);
  }

  const { mutate: submit, isPending } = useMutation(async (plan: QuickCreatePlan) => {
    setProblem(undefined);
    // With progress present, the plan passed in is ignored: the resumed item keeps the plan that
    // it was created with.
    const started = progress ?? (await begin(plan));
    if (started) await complete(started);
  });
  return { submit, isPending, progress, problem, setProblem };
}
