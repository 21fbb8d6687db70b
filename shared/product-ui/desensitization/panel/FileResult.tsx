/*
 * Shows one dealt-with file as a row that unfolds step by step: the row opens its replacements and
 * checks, and a replacement opens the places where it was found. Most parts mount only when their
 * parent is opened, and their data is asked for at that point. The open flags are local state, so
 * folding a row discards what was open inside it. Every query takes the job together with the file
 * id.
 */
import type { DesensitizationFileJob } from "@corvane/client-sdk/desensitization/jobs.ts";
import type { ResultFileSummary, ResultReplacement } from "@corvane/client-sdk/desensitization/results.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import ChevronRight from "lucide-react/icons/chevron-right";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationPort } from "../port.ts";
import { DesensitizationResultStatus, useDesensitizationResults } from "../results.tsx";
import { locationText, outcomeText } from "./texts.ts";

/**
 * Rows shown when a file is first unfolded, so that a long list doesn't fill the panel.
 */
const FIRST_ROWS = 10;
/**
 * The most rows a list asks for. There is no second page; what lies beyond is given as a number.
 */
const ALL_ROWS = 100;

/**
 * The file is kept with its job because its details are requested by both.
 */
export interface FinishedFile {
  readonly job: DesensitizationFileJob;
  readonly file: ResultFileSummary;
}

interface ResultProps extends FinishedFile {
  readonly api: DesensitizationPort["api"];
}

/** Ends a list that isn't all. */
function Hidden({ total, shown }: { readonly total: number; readonly shown: number }) {
  const t = useTranslate();
  // With 120 in total and 100 shown it says that 20 more exist. When all are shown the result is
  // false, which React renders as nothing.
  return total > shown && <li className="text-muted">{t("common.moreItems", { count: total - shown })}</li>;
}

/**
 * Mounted only while its replacement is open, so places are not requested for entries nobody
 * unfolds.
 */
function Places({ api, job, file, replacementId }: ResultProps & { readonly replacementId: string }) {
  const t = useTranslate();
  // `status` is what the hook returns besides the data. It is passed on whole and stands in for
  // the list until there is data.
  const { data, ...status } = useDesensitizationResults(
    { controller: api, job },
    { section: "locations", fileId: file.id, replacementId, page: 1, pageSize: ALL_ROWS },
  );
  if (!data) return <DesensitizationResultStatus {...status} />;
  return (
    <ul className="pb-1.5 text-xs text-muted">
      {data.locations.map((location, index) => (
        <li key={index}>{locationText(location, t)}</li>
      ))}
      <Hidden total={data.total} shown={data.locations.length} />
    </ul>
  );
}

/**
 * `entry` is split off so that the rest can be handed to Places unchanged. The button's label
 * includes the original text and the count, because the visible columns may be cut off.
 */
function Replacement({ entry, ...result }: ResultProps & { readonly entry: ResultReplacement }) {
  const t = useTranslate();
  const format = useFormat();
  const [isOpen, setOpen] = useState(false);
  const { original, replacement, count } = entry;
  return (
    <li className="border-t border-line">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-label={t("desensitization.file.places", { text: original, count })}
        className="grid h-7.5 w-full grid-cols-[1fr_1fr_auto] items-center gap-2 rounded-sm text-left text-sm -outline-offset-2 hover:bg-fill"
        onClick={() => setOpen(!isOpen)}
      >
        <span title={original} className="truncate">
          {original}
        </span>
        <span title={replacement} className="truncate text-muted">
          {replacement}
        </span>
        <span className="text-muted tabular-nums">{format.number(count)}</span>
      </button>
      {isOpen && <Places {...result} replacementId={entry.id} />}
    </li>
  );
}

/**
 * The heading takes its number from the file summary, so it shows before any check is loaded. An
 * entry reads "original → replacement", or the original alone if there is no replacement; without
 * an original the translated reason is shown.
 */
function Checks({ api, job, file }: ResultProps) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  // This component is mounted before it is unfolded, unlike Places, so `isOpen` goes to the hook
  // as well.
  const { data, ...status } = useDesensitizationResults(
    { controller: api, job },
    { section: "checks", fileId: file.id, page: 1, pageSize: ALL_ROWS },
    isOpen,
  );
  // Must stay below the hooks: React needs the same hooks in the same order on each render, even
  // if the count changes.
  if (file.checkCount === 0) return undefined;
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-7.5 w-full items-center gap-1.5 rounded-sm text-left text-sm text-warning-ink -outline-offset-2 hover:bg-fill"
        onClick={() => setOpen(!isOpen)}
      >
        <TriangleAlert aria-hidden="true" className="size-3.5 shrink-0" />
        <span className="grow truncate">{t("desensitization.file.checks", { count: file.checkCount })}</span>
        <Chevron aria-hidden="true" className="size-3.5 shrink-0" />
      </button>
      {isOpen &&
        (data ? (
          <ul className="grid gap-1 pb-1.5 text-xs">
            {data.checks.map(({ id, reason, location, original, replacement }) => (
              <li key={id} className="flex justify-between gap-2">
                <span className="min-w-0 truncate">
                  {original
                    ? [original, replacement].filter(Boolean).join(" → ")
                    : t(`desensitization.file.check.${reason}`)}
                </span>
                <span className="shrink-0 text-muted">{locationText(location, t)}</span>
              </li>
            ))}
            <Hidden total={data.total} shown={data.checks.length} />
          </ul>
        ) : (
          <DesensitizationResultStatus {...status} />
        ))}
    </div>
  );
}

/**
 * Replacements are loaded first; the checks and the preview link appear once they are there.
 */
function Details({ onPreview, ...result }: ResultProps & { readonly onPreview: () => void }) {
  const { api, job, file } = result;
  const t = useTranslate();
  // Showing more asks for page 1 again with 100 rows instead of 10, so no pages have to be joined.
  const [showsAll, setShowsAll] = useState(false);
  const { data, ...status } = useDesensitizationResults(
    { controller: api, job },
    {
      section: "replacements",
      fileId: file.id,
      page: 1,
      pageSize: showsAll ? ALL_ROWS : FIRST_ROWS,
    },
  );
  if (!data) return <DesensitizationResultStatus {...status} />;
  const { total, replacements } = data;
  // With 130 replacements, 120 are hidden at first and the button offers them. After it is pressed
  // 30 stay hidden, and plain text says so, since pressing again could bring no more.
  const hidden = total - replacements.length;
  return (
    <>
      <Checks {...result} />
      <ul>
        {replacements.map((entry) => (
          <Replacement key={entry.id} {...result} entry={entry} />
        ))}
      </ul>
      {!file.detailsComplete && (
        <p className="pt-1 text-xs text-muted">{t("desensitization.file.detailsIncomplete")}</p>
      )}
      <div className="flex min-h-8 items-center justify-between border-t border-line text-sm">
        {hidden > 0 && !showsAll ? (
          <TextButton onClick={() => setShowsAll(true)}>
            {t("desensitization.file.showMore", { count: hidden })}
          </TextButton>
        ) : (
          <span className="text-muted">{hidden > 0 && t("common.moreItems", { count: hidden })}</span>
        )}
        <TextButton onClick={onPreview}>{t("desensitization.file.preview")}</TextButton>
      </div>
    </>
  );
}

/** A file that has been dealt with; one with replacements unfolds. */
export function FileResult({ onPreview, ...result }: ResultProps & { readonly onPreview: () => void }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  const { file, job } = result;
  // Only a redacted copy has details and a preview; other rows are plain and can't be pressed.
  const unfolds = file.state === "ready";
  // A file still pending when its job failed will not be finished by that job, so it counts as
  // failed too.
  const isFailed = file.state === "failed" || (file.state === "pending" && job.stage === "failed");
  // A failure gets its own line below the name, where a long reason can wrap. Other outcomes stay
  // short at the end of the row.
  const outcome = outcomeText(file, job, t);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  // Shared by both forms of the row, so a file looks the same whether it is a button or plain
  // text.
  const content = (
    <>
      <ProductFileTypeIcon filename={file.fileName} />
      <span title={file.fileName} className="min-w-0 grow truncate">
        {file.fileName}
      </span>
      {!isFailed && <span className="shrink-0 text-xs text-muted">{outcome}</span>}
      {unfolds && <Chevron aria-hidden="true" className="size-3.5 shrink-0 text-muted" />}
    </>
  );
  const rowClass = "flex h-9 w-full items-center gap-2 rounded-md px-1 text-left text-sm";
  return (
    <li>
      {unfolds ? (
        <button
          type="button"
          aria-expanded={isOpen}
          className={cn(rowClass, "-outline-offset-2 hover:bg-fill")}
          onClick={() => setOpen(!isOpen)}
        >
          {content}
        </button>
      ) : (
        <div className={rowClass}>{content}</div>
      )}
      {isFailed && <p className="pr-1 pb-2 pl-7 text-xs text-danger-ink">{outcome}</p>}
      {isOpen && (
        <div className="pr-1 pb-2 pl-7">
          <Details {...result} onPreview={onPreview} />
        </div>
      )}
    </li>
  );
}
