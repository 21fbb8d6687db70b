/*
 * Decides how a result value is displayed and renders it. A value with an embedded review verdict
 * becomes badges and issue lists, JSON becomes a table, cards or plain records, and the rest is
 * read as text. For JSON, buildResultPresentation derives the layout and records from the value
 * and its hints; a few records are shown first, and a button reveals the others. Where the
 * surrounding context says that the text is being decided on, the raw value follows the verdict or
 * structured view.
 */
import {
  buildResultPresentation,
  fieldsBesideList,
  readResultPresentation,
  type ResultRecord,
} from "@corvane/client-sdk/results/presentation.ts";
import {
  parseEmbeddedReviewVerdict,
  type EmbeddedReviewVerdict,
} from "@corvane/client-sdk/results/reviewVerdict.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import ExternalLink from "lucide-react/icons/external-link";
import { memo, use, useState } from "react";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { cn } from "../components/cn.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { CodeBlock } from "../components/text/code/CodeBlock.tsx";
import { DecidedTextContext } from "../components/text/decidedText.ts";
import { useTextKind } from "../components/text/textKinds.ts";
import { WebLink } from "../components/text/WebLink.tsx";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { AgentMarkdown } from "../transcript/AgentMarkdown.tsx";
import { ReadText } from "../transcript/ReadText.tsx";

/** Only a web address becomes a link: the model may have written any. */
export function ResultItemTitle({ item }: { readonly item: Partial<Pick<ResultRecord, "title" | "link">> }) {
  const t = useTranslate();
  // A missing link is tested as an empty string and doesn't match. An address such as "mailto:a"
  // doesn't either, so the title is then shown as plain text.
  const link = /^https?:\/\//i.test(item.link ?? "") ? item.link : undefined;
  // Without a title or a usable link there is no heading at all; a link alone gets a generic text.
  if (!item.title && !link) return undefined;
  return (
    <h3 className="font-medium">
      {link ? (
        <WebLink href={link} className="text-accent-ink hover:underline">
          {item.title || t("orchestration.result.openLink")}
          <ExternalLink aria-hidden="true" className="ml-1 inline size-3.5 align-[-0.125em]" />
        </WebLink>
      ) : (
        item.title
      )}
    </h3>
  );
}

/**
 * The label serves as the React key, so labels should be unique within one list. Values with line
 * breaks go through ReadText, while single-line ones are printed as they are.
 */
function Fields({ fields }: Pick<ResultRecord, "fields">) {
  const kindOf = useTextKind();
  return (
    <dl className="grid w-full grid-cols-[auto_1fr] gap-x-4 gap-y-0.5 text-sm empty:hidden">
      {fields.map(({ label, value }) => (
        <div key={label} className="contents">
          <dt className="text-muted">{label}</dt>
          <dd className="wrap-anywhere">
            {value.includes("\n") ? <ReadText text={value} kind={kindOf(value)} /> : value}
          </dd>
        </div>
      ))}
    </dl>
  );
}

function Table({ records }: { readonly records: readonly ResultRecord[] }) {
  const t = useTranslate();
  // The columns are the union of all labels in order of first appearance: records with a, b and b,
  // c give a, b, c. A record that lacks a label leaves its cell empty.
  const labels = [...new Set(records.flatMap(({ fields }) => fields.map(({ label }) => label)))];
  const hasTitles = records.some(({ title, link }) => title ?? link);
  return (
    <div className="cvn-markdown overflow-x-auto">
      <table>
        <thead>
          <tr>
            {hasTitles && <th>{t("common.name")}</th>}
            {labels.map((label) => (
              <th key={label}>{label}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {records.map((record, index) => (
            <tr key={index}>
              {hasTitles && (
                <td>
                  <ResultItemTitle item={record} />
                </td>
              )}
              {labels.map((label) => (
                <td key={label}>{record.fields.find((field) => field.label === label)?.value}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

interface ResultValueViewProps {
  readonly value: string;
  readonly mode?: "text" | "json";
  /** The hints of whatever produced the value. */
  readonly presentation?: unknown;
  readonly truncated?: boolean;
}

function StructuredResult({ value, presentation, truncated }: ResultValueViewProps) {
  const t = useTranslate();
  const [showsAll, setShowsAll] = useState(false);
  const kindOf = useTextKind();
  const locale = useLocale();
  const built = buildResultPresentation(value, presentation, locale);
  const { layout, records, summary, count, previewLimited } = built;
  // The hints set how many records come first, and the button then shows all that were built. Of
  // 45 invoices only 30 become records: the notice reads 3 of 45 at first and 30 of 45 afterwards,
  // since count covers the whole list.
  const shown = showsAll ? records : records.slice(0, readResultPresentation(presentation).initialCount);
  // The notice about a truncated value waits until no built record is hidden, as it shares its
  // place with the button. When the preview is limited the button says "load more" instead of
  // "show all", because it can't reveal everything.
  return (
    <div className="flex flex-col items-start gap-2 *:max-w-full">
      {summary && <AgentMarkdown readOnly text={summary} />}
      {layout === "table" ? (
        <Table records={shown} />
      ) : (
        shown.map((record, index) => (
          <div
            key={index}
            className={cn("w-full", layout === "cards" && "rounded-lg border border-line px-3 py-2")}
          >
            <ResultItemTitle item={record} />
            <ReadText text={record.body} kind={kindOf(record.body)} />
            <Fields fields={record.fields} />
          </div>
        ))
      )}
      {previewLimited && (
        <p className="text-sm text-muted">
          {t("work.execution.result.shown", { shown: shown.length, count })}
        </p>
      )}
      {shown.length < records.length ? (
        <TextButton className="text-sm" onClick={() => setShowsAll(true)}>
          {previewLimited
            ? t("common.loadMore")
            : t("work.execution.result.showAll", { count: records.length })}
        </TextButton>
      ) : (
        truncated && <p className="text-sm text-muted">{t("work.execution.result.partial")}</p>
      )}
      <Fields fields={fieldsBesideList(value, presentation, built, locale)} />
    </div>
  );
}

/**
 * Joins the string values of a record: { level: "high", text: "No tests", line: 4 } gives "high ·
 * No tests". If no text results, as with { line: 4 }, the issue is printed as JSON so that it
 * doesn't vanish.
 */
const issueText = (issue: unknown): string =>
  (isRecord(issue) ? Object.values(issue) : [issue]).filter(isString).join(" · ") || JSON.stringify(issue);

function Verdict({ verdict }: { readonly verdict: EmbeddedReviewVerdict }) {
  const t = useTranslate();
  // Used for the overall decision and for each role. A decision other than PASS, FAIL or REJECT
  // gets the warning tone.
  const badge = (decision: EmbeddedReviewVerdict["overallDecision"]) => (
    <Badge
      tone={
        decision === "PASS" ? "success" : decision === "FAIL" || decision === "REJECT" ? "danger" : "warning"
      }
    >
      {t(`work.execution.verdict.${decision}`)}
    </Badge>
  );
  // The verdict may have stood in a code fence, whose opening is then at the end of the prefix and
  // whose closing starts the suffix. Both are cut off, as each half is rendered on its own and a
  // lone fence would turn what follows into code.
  return (
    <div className="grid gap-2">
      <AgentMarkdown readOnly text={verdict.prefix.replace(/```(?:json)?\s*$/i, "")} />
      {badge(verdict.overallDecision)}
      {verdict.reviews.map(({ role, decision, issues }) => (
        <div key={role} className="rounded-lg border border-line px-3 py-2">
          <p className="flex items-center justify-between gap-2 font-medium">
            {role}
            {badge(decision)}
          </p>
          <ul className="list-disc pl-5 text-sm">
            {issues.map((issue, index) => (
              <li key={index}>{issueText(issue)}</li>
            ))}
          </ul>
        </div>
      ))}
      <AgentMarkdown readOnly text={verdict.suffix.replace(/^\s*```/, "")} />
    </div>
  );
}

/** A result as what it is: a review verdict, data or prose. */
export const ResultValueView = memo(function ResultValueView(props: ResultValueViewProps) {
  const { value, mode, truncated = false } = props;
  const isDecided = use(DecidedTextContext);
  const kindOf = useTextKind();
  // A truncated value may lack its end, so no verdict is read from it.
  const verdict = truncated ? undefined : parseEmbeddedReviewVerdict(value);
  // The first character is tested before the costlier parse. Prose such as "[1] see below" passes
  // that test but doesn't parse, so it stays prose; a bare 42 counts as data only in json mode.
  const isStructured = mode === "json" || (/^\s*[[{]/.test(value) && parseJson(value) !== undefined);
  // Either finding is enough to leave the prose path, and a verdict takes precedence over
  // structured data below.
  if (!verdict && !isStructured) return <ReadText text={value} kind={kindOf(value)} />;
  return (
    <>
      {verdict ? <Verdict verdict={verdict} /> : <StructuredResult {...props} />}
      {/* Neither shows all of the data. */}
      {isDecided && <CodeBlock code={value} language="json" />}
    </>
  );
});
