/*
 * Renders a reply of the assistant, as an article carrying its phase and state and as the blocks
 * within it. The blocks are sorted by kind rather than shown in their given order: text first,
 * then the numbered steps, then the places to be filled. Drafts and finished replies go through
 * the same two components, so both look alike.
 */
import type { AssistantReply } from "@corvane/client-sdk/orchestrations/assistant/clarifications.ts";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleDashed from "lucide-react/icons/circle-dashed";
import type { ReactNode } from "react";
import { decorativeIcon } from "../../components/icon.tsx";
import { Markdown } from "../../components/text/Markdown.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

export function AssistantReplyArticle({
  phase,
  state,
  children,
}: Pick<AssistantReply, "phase" | "state"> & { readonly children: ReactNode }) {
  const t = useTranslate();
  return (
    <article aria-label={t("orchestration.assistant.title")} data-phase={phase} data-state={state}>
      <div className="space-y-3">{children}</div>
    </article>
  );
}

/** The steps of a proposal stand in it already. */
export function ReplyBlocks({
  reply: { blocks },
  withSteps,
  onShow,
}: {
  readonly reply: AssistantReply;
  /**
   * Without it the STEP blocks are dropped, while text and places still show.
   */
  readonly withSteps: boolean;
  /**
   * Gets the block's node and the first of its fields, or no field if the block names none.
   */
  readonly onShow: (nodeId: string, field?: string) => void;
}) {
  const t = useTranslate();
  // Taken out of the blocks so that they form one numbered list, whatever stands between them.
  const steps = withSteps ? blocks.filter(({ kind }) => kind === "STEP") : [];
  // Open and filled places share a list and keep their order, so one that gets filled changes its
  // icon and label but not its position. A place without a node can't be shown, and its button is
  // disabled.
  const bindings = blocks.filter(({ kind }) => kind === "PENDING" || kind === "CONFIGURED");
  return (
    <>
      {blocks.map(
        ({ id, kind, text }) =>
          (kind === "SUMMARY" || kind === "RULE" || kind === "CONFIGURING") && (
            <Markdown key={id} kind="answer" text={text} />
          ),
      )}
      {steps.length > 0 && (
        <ol className="list-decimal space-y-1 pl-5 marker:text-muted">
          {steps.map(({ id, text }) => (
            <li key={id}>{text}</li>
          ))}
        </ol>
      )}
      {bindings.length > 0 && (
        <ul className="-mx-1.5">
          {bindings.map(({ id, kind, text, nodeId, fields = [] }) => (
            <li key={id}>
              <button
                type="button"
                disabled={nodeId === undefined}
                className="flex min-h-8 w-full items-center gap-2 rounded-md px-1.5 py-1 text-left enabled:hover:bg-fill"
                onClick={() => nodeId !== undefined && onShow(nodeId, fields[0])}
              >
                {kind === "PENDING"
                  ? decorativeIcon(CircleDashed, "size-3.5 text-warning-ink")
                  : decorativeIcon(CircleCheck, "size-3.5 text-success-ink")}
                <span className="min-w-0 grow wrap-anywhere">{text}</span>
                <span className="shrink-0 text-sm text-muted">
                  {t(kind === "PENDING" ? "orchestration.build.pending" : "orchestration.build.configured")}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
