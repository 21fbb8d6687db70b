/*
 * Renders a published proposal as read-only text: title and description, then the numbered steps,
 * then the prerequisites and success criteria.
 */
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import { PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** What was published. From then on the skill itself is edited. */
export function PublishedProposal({ analysis }: { readonly analysis: WorkflowRecorderAnalysis }) {
  const t = useTranslate();
  // Both lists share one layout below, where an empty one is left out together with its heading.
  // The translated title also serves as the React key, so the two titles must differ.
  const lists = [
    [t("workflowRecorder.review.prerequisites"), analysis.prerequisites],
    [t("workflowRecorder.review.successCriteria"), analysis.successCriteria],
  ] as const;
  // An instruction equal to its title is not repeated. Indexes will do as keys for steps and
  // texts, since nothing here reorders them or holds state.
  return (
    <PageBody narrow>
      <Section title={analysis.title}>
        <p className="whitespace-pre-wrap">{analysis.description}</p>
      </Section>
      <Section title={t("workflowRecorder.review.steps")}>
        <ol className="flex list-decimal flex-col gap-2.5 pl-6 marker:text-muted">
          {analysis.steps.map(({ title, instruction }, index) => (
            <li key={index}>
              <p className="font-medium">{title}</p>
              {instruction !== title && <p className="whitespace-pre-wrap text-muted">{instruction}</p>}
            </li>
          ))}
        </ol>
      </Section>
      {lists.map(
        ([title, texts]) =>
          texts.length > 0 && (
            <Section key={title} title={title}>
              <ul className="list-disc pl-6 marker:text-muted">
                {texts.map((text, index) => (
                  <li key={index}>{text}</li>
                ))}
              </ul>
            </Section>
          ),
      )}
    </PageBody>
  );
}
