/*
 * Shows the statements that digital employees could remember and sends back those the viewer
 * agrees to share. Unticked statements are collected in `left`, and `shared` is derived from it on
 * each render. Both buttons answer through the same mutation, so they share its pending state and
 * its error, which appears inside the card.
 */
import type { MemoryOffer } from "@corvane/client-sdk/agents/memory.ts";
import BookmarkPlus from "lucide-react/icons/bookmark-plus";
import { use, useId, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { useMemberNames, WorkspaceMemberNamesProvider } from "../../components/identity/memberDirectory.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";

interface MemoryOfferCardProps {
  readonly offer: MemoryOffer;
  /** Without statements nothing is shared. */
  readonly onAnswer: (statements: readonly string[]) => Promise<unknown>;
}

/** Below an answer: what digital employees may remember of the message, and who reads it then. */
export function MemoryOfferCard({ offer: { employees, statements }, onAnswer }: MemoryOfferCardProps) {
  const t = useTranslate();
  const format = useFormat();
  const titleId = useId();
  const nameOf = useMemberNames();
  const { viewerActorId } = use(WorkspaceMemberNamesProvider);
  // Keeps what is left out rather than what is chosen, so every statement starts ticked. Each
  // toggle builds a new Set from `statements`, because React would not notice a change made inside
  // the old one.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  const answer = useMutation(onAnswer, {
    errors: { fallback: "desktop.workbench.memoryConsolidationFailed" },
    inlineError: true,
  });
  // Statements are matched by their text and keep the order of the offer: A, B and C with B
  // unticked give A and C. A lone statement has no checkbox and therefore stays in this list.
  const shared = statements.filter((statement) => !left.has(statement));
  const name = format.list(employees.map((employee) => employee.name));
  // Names the owners other than the viewer. An owner without a name gives an empty array, which
  // flatMap drops, and the Set merges repeats: employees owned by the viewer, X and X list X once.
  const owners = new Set(
    employees.flatMap(({ ownerId }) => (ownerId === viewerActorId ? [] : nameOf(ownerId) || [])),
  );
  // Sharing is disabled when nothing is ticked, so an empty answer can come only from the decline
  // button.
  return (
    <section
      data-slot="memory-offer"
      aria-labelledby={titleId}
      className="my-2 flex max-w-180 flex-col gap-2.5 rounded-xl border border-line bg-surface p-3.5 animate-appear"
    >
      <div className="flex gap-2">
        <BookmarkPlus aria-hidden="true" className="mt-0.5 size-4.5 shrink-0 text-accent-ink" />
        <h2 id={titleId} className="font-medium wrap-anywhere">
          {t("agents.memoryOffer.title", { name })}
        </h2>
      </div>
      <ul className="grid gap-1 wrap-anywhere">
        {statements.map((statement) => (
          <li key={statement}>
            {statements.length === 1 ? (
              <p className="border-l-2 border-line pl-3">{statement}</p>
            ) : (
              <Checkbox
                checked={!left.has(statement)}
                onCheckedChange={(checked) =>
                  setLeft(
                    new Set(statements.filter((each) => (each === statement ? !checked : left.has(each)))),
                  )
                }
              >
                {statement}
              </Checkbox>
            )}
          </li>
        ))}
      </ul>
      <p className="text-sm text-muted">
        {owners.size > 0
          ? t("agents.memoryOffer.readersWithOwner", { name, owner: format.list(owners) })
          : t("agents.memoryOffer.readers", { name })}
      </p>
      {answer.errorText && <Alert>{answer.errorText}</Alert>}
      <div className="flex justify-end gap-2">
        <Button disabled={answer.isPending} onClick={() => answer.mutate([])}>
          {t("agents.memoryOffer.decline")}
        </Button>
        <Button
          tone="primary"
          busy={answer.isPending}
          disabled={shared.length === 0}
          onClick={() => answer.mutate(shared)}
        >
          {t("agents.memoryOffer.share")}
        </Button>
      </div>
    </section>
  );
}
