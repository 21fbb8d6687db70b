import type { KnowledgeDocument, KnowledgeRevision } from "@corvane/client-sdk/knowledge/records.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { useDocumentChange } from "./actions.ts";

interface HistorySheetProps {
  readonly document: KnowledgeDocument;
  /** Shows an earlier version in the document's place. */
  readonly onView: (revision: number) => void;
  readonly onClose: () => void;
}

export function HistorySheet({ document, onView, onClose }: HistorySheetProps) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const change = useDocumentChange(document, onClose);
  const lifecycle = useKnowledgeQuery({
    key: ["lifecycle", document.id],
    load: ({ api }) => api.getKnowledgeLifecycle(document.id),
    documentId: document.id,
  });

  async function restore(revision: number): Promise<void> {
    const title = t("knowledgeCenter.restoreVersionTitle", { revision });
    if (await confirm({ title, confirmLabel: t("knowledgeCenter.restoreVersion") }))
      change.mutate({ action: "restore-version", revision });
  }
  const renderRevision = ({ revision, author, createdAt, byteSize }: KnowledgeRevision) => (
    <li key={revision} className="flex items-center gap-3 px-3 py-2">
      <div className="min-w-0 grow">
        <p className="flex items-center gap-2 font-medium">
          {t("knowledgeCenter.version", { revision })}
          {revision === document.publishedRevision && (
            <Badge tone="success">{t("knowledgeCenter.published")}</Badge>
          )}
        </p>
        <p className="truncate text-sm text-muted">
          {[author.displayName, format.dateTime(createdAt), format.bytes(byteSize)].join(" · ")}
        </p>
      </div>
      {revision < document.revision && document.actions.includes("restore-version") && (
        <Button size="compact" busy={change.isPending} onClick={() => void restore(revision)}>
          {t("knowledgeCenter.restoreVersion")}
        </Button>
      )}
      <Button size="compact" onClick={() => onView(revision)}>
        {t("knowledgeCenter.viewVersion")}
      </Button>
    </li>
  );
  return (
    <Sheet
      title={t("knowledgeCenter.lifecycleHistory")}
      description={t("knowledgeCenter.lifecycleHistoryHint")}
      onClose={onClose}
    >
      <AsyncView query={lifecycle} errors={knowledgeErrors}>
        {({ revisions, history }) => (
          <div className="grid gap-6">
            <Section title={t("knowledgeCenter.versions")}>
              <ul className="divide-y divide-line rounded-lg border border-line">
                {revisions.map(renderRevision)}
              </ul>
            </Section>
            <Section title={t("knowledgeCenter.events")}>
              <ol className="grid gap-3">
                {history.map(({ action, actor, revision, note, at }, index) => (
                  <li key={index}>
                    <p className="flex items-baseline gap-2">
                      <span className="min-w-0 grow">
                        <span className="font-medium">{actor.displayName}</span>{" "}
                        {t(`knowledgeCenter.event.${action}`, { revision })}
                      </span>
                      <RelativeTime value={at} className="shrink-0 text-sm text-muted" />
                    </p>
                    {note && (
                      <p className="mt-1 border-l-2 border-line pl-3 whitespace-pre-wrap text-muted">
                        {note}
                      </p>
                    )}
                  </li>
                ))}
              </ol>
            </Section>
          </div>
        )}
      </AsyncView>
    </Sheet>
  );
}
