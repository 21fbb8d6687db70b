import { MAX_MESSAGE_LENGTH } from "@corvane/assistant-runtime/channels/text.ts";
import { cardQuestion, formatCardQuestion } from "@corvane/client-sdk/assistantChannels/cardQuestions.ts";
import { approvalCard } from "@corvane/client-sdk/executions/approvalCard.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { pagesIn } from "@corvane/client-sdk/text/namedAddresses.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { pendingApproval } from "../executions/approvals.ts";
import { stepFilesFor } from "../executions/stepFiles.ts";
import type { ControlPlane } from "../module.ts";

/** What the cloud's agent has to be allowed, as a question in the chat. */
export interface CardQuestion {
  readonly approvalId: string;
  readonly createdAt: string;
  readonly question: string;
  /** What its button says, which is also an answer. */
  readonly act: string;
  /** Their values are what a phone could answer. */
  readonly options: readonly { readonly label: string; readonly value: string }[];
  /** For the phone; nothing where no message holds all of it. */
  readonly text: string;
  /** The pages that a yes opens, also for later messages. */
  readonly pages: readonly string[];
}

/** Undefined when the execution waits for nothing of the kind, or for an administrator. */
export function pendingCard(
  plane: ControlPlane,
  { actorId }: WorkbenchOwnerScope,
  attemptId: string,
  locale: Locale,
): CardQuestion | undefined {
  const approval = pendingApproval(plane, attemptId);
  if (!approval || approval.reviewedBy) return undefined;
  const { approvalId, createdAt, action, target } = approval;
  const t = createTranslator(locale);
  const files = stepFilesFor(plane, approval, actorId);
  const card = approvalCard({ ...approval, files }, t, locale);
  const whole = formatCardQuestion(card, locale);
  const { question, options } = cardQuestion(card, locale);
  return {
    approvalId,
    createdAt,
    question,
    act: card.act,
    options: options.map(({ label }, index) => ({ label, value: index === 0 ? "yes" : "no" })),
    text: whole.length > MAX_MESSAGE_LENGTH ? "" : whole,
    pages: action === "web_fetch" ? pagesIn(target) : [],
  };
}
