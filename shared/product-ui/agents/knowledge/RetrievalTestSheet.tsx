/*
 * Lets someone try out what an employee's knowledge returns for a question, either one typed
 * question or a whole workbook of them. The sheet owns the search settings and wraps them in a
 * single retrieve function, which it hands to whichever of the two modes is showing. Both modes
 * keep their results in their own state and draw them with the same hit list. Switching modes
 * therefore keeps the settings but unmounts the other mode, which loses its question or rows.
 */
import { RETRIEVAL_MODES, type KnowledgeRetrievalResult } from "@corvane/client-sdk/agents/knowledge.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import Download from "lucide-react/icons/download";
import FileSpreadsheet from "lucide-react/icons/file-spreadsheet";
import ScanSearch from "lucide-react/icons/scan-search";
import { useRef, useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { downloadBlob } from "../../components/files/downloadBlob.ts";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { Passage } from "./Passage.tsx";
import { exportBatch, readQuestionWorkbook, type BatchResult } from "./questions.ts";

/**
 * The sheet starts with topK "5" and minimumScore "0", so 5 has to stay in this list and 0 in the
 * next one, or the selects would start on a value that is not among their choices.
 */
const TOP_K_VALUES = [1, 3, 5, 10, 20, 50];
const MINIMUM_SCORES = [0, 0.25, 0.5, 0.75];
/**
 * Looked up by a row's status, so a new batch status needs an entry here as well as a translated
 * label.
 */
const BATCH_TONES = {
  WAITING: "neutral",
  RUNNING: "accent",
  SUCCEEDED: "success",
  FAILED: "danger",
} as const;

/**
 * Takes just the question, because the settings are already bound in by the sheet. The two test
 * modes need not know about them.
 */
type Retrieve = (query: string) => Promise<KnowledgeRetrievalResult>;

/**
 * Serves both a single result and each opened row of a batch. Hits keep the order in which the
 * result lists them, and chunkId is the React key, so it has to be unique within one result.
 */
function Hits({ result: { hits, mode, durationMillis } }: { readonly result: KnowledgeRetrievalResult }) {
  const t = useTranslate();
  const format = useFormat();
  const { passageOpener } = useAgentsScreen();
  return (
    <div className="grid gap-3 *:min-w-0">
      <p role="status" className="text-sm text-muted">
        {[
          t("agents.knowledge.retrievalTest.hits", { count: hits.length }),
          t(`agents.knowledge.retrievalTest.mode.${mode}`),
          format.number(durationMillis, { style: "unit", unit: "millisecond" }),
        ].join(" · ")}
      </p>
      {hits.map((hit) => (
        <Passage
          key={hit.chunkId}
          label={hit.sourceName}
          passage={hit}
          end={<Badge tone="accent">{format.percent(hit.score)}</Badge>}
          onOpen={passageOpener(hit)}
        />
      ))}
    </div>
  );
}

function SingleTest({ retrieve }: { readonly retrieve: Retrieve }) {
  const t = useTranslate();
  const [query, setQuery] = useState("");
  const [isMissing, setMissing] = useState(false);
  const [result, setResult] = useState<KnowledgeRetrievalResult>();
  // The result lives in its own state rather than being read from the mutation, so that submit can
  // clear it before the next search.
  const test = useMutation(retrieve, { errors: KNOWLEDGE_ERRORS, onSuccess: setResult });
  function submit() {
    // Setting state does not change anything readable within this call, so the same check is
    // repeated for the early return. A question of spaces alone counts as missing, and a later
    // valid submit clears the message.
    setMissing(query.trim() === "");
    if (query.trim() === "") return;
    // Drops the old hits first, since the placeholder with its loading text shows only while there
    // is no result. If the search fails, the placeholder stays and no hits of the earlier question
    // remain under the new one.
    setResult(undefined);
    test.mutate(query.trim());
  }
  return (
    <>
      <Field
        label={t("agents.knowledge.retrievalTest.query")}
        error={isMissing ? t("agents.knowledge.retrievalTest.queryRequired") : undefined}
      >
        <div className="flex gap-2">
          <Input autoFocus maxLength={4000} value={query} onValueChange={setQuery} onEnter={submit} />
          <Button tone="primary" busy={test.isPending} onClick={submit}>
            {t("common.search")}
          </Button>
        </div>
      </Field>
      {result ? (
        <Hits result={result} />
      ) : (
        <EmptyState
          role="status"
          icon={ScanSearch}
          title={t(test.isPending ? "common.loading" : "agents.knowledge.retrievalTest.empty")}
        />
      )}
    </>
  );
}

/**
 * Runs a workbook's questions strictly one after another and records each outcome in the row of
 * the same index. A run keeps the retrieve function it started with, so settings changed midway
 * apply to the next run and not to the questions still waiting.
 */
function BatchTest({ retrieve }: { readonly retrieve: Retrieve }) {
  const t = useTranslate();
  const [workbook, setWorkbook] = useState("");
  const [rows, setRows] = useState<readonly BatchResult[]>([]);
  // A ref rather than state: the cancel button reads it at the moment of the click, and replacing
  // the controller needs no render.
  const stop = useRef<AbortController>(undefined);
  const bar = useRef<HTMLDivElement>(null);
  const batch = useMutation(
    async (file: File) => {
      // Taken before the first await, so that the loop keeps asking about this very element,
      // whatever the ref holds by then.
      const shown = bar.current;
      const questions = await readQuestionWorkbook(file);
      // Each run needs a fresh controller, because an aborted signal stays aborted and would end
      // the next run before its first question.
      const { signal } = (stop.current = new AbortController());
      setWorkbook(file.name);
      // All rows appear at once as waiting, in the order of the questions. This also gives the
      // array its full length, which the updates by index below rely on: "with" throws for an
      // index out of range.
      setRows(questions.map((question) => ({ ...question, status: "WAITING" })));
      for (const [index, question] of questions.entries()) {
        // It goes on under another tab, but not once it is closed.
        if (signal.aborted || !shown?.isConnected) break;
        // The updater form is needed because the rows seen by this closure date from before the
        // run. "with" copies the array and replaces one entry, so React sees a new value.
        setRows((current) => current.with(index, { ...question, status: "RUNNING" }));
        // A failed question becomes undefined and then a FAILED row, so one error does not end the
        // batch. Cancelling is noticed only at the top of the loop: the question under way still
        // finishes and gets its outcome, and those after it stay WAITING.
        const result = await retrieve(question.text).catch(() => undefined);
        setRows((current) =>
          current.with(index, { ...question, result, status: result ? "SUCCEEDED" : "FAILED" }),
        );
      }
    },
    { errors: KNOWLEDGE_ERRORS },
  );
  const title = t("agents.knowledge.retrievalTest.title");
  // Swaps the workbook's extension in either case, so "faq.XLSX" is saved as "faq.md". The export
  // receives all rows, including those without a result; the button only requires that at least
  // one row has one.
  const save = () =>
    downloadBlob(
      `${workbook.replace(/\.xlsx$/i, "")}.md`,
      new Blob([exportBatch(title, workbook, rows)], { type: "text/markdown" }),
    );
  // A row is flagged as unexpected when the expectation and the outcome disagree. If an answer was
  // expected and there are 0 hits, the comparison is true === true; if none was expected and there
  // are 3 hits, it is false === false. A value other than true or false matches neither side, so
  // such a row gets no flag.
  return (
    <>
      <div ref={bar} className="mb-3 flex items-center gap-2">
        <Button
          tone="primary"
          icon={FileSpreadsheet}
          busy={batch.isPending}
          onClick={() =>
            void pickFiles({ multiple: false, accept: ".xlsx" }).then(
              (files) => files?.[0] && batch.mutate(files[0]),
            )
          }
        >
          {t("agents.knowledge.retrievalTest.batch.choose")}
        </Button>
        <span className="mr-auto truncate text-sm text-muted">{workbook}</span>
        {batch.isPending ? (
          <Button onClick={() => stop.current?.abort()}>{t("agents.test.cancel")}</Button>
        ) : (
          <Button icon={Download} disabled={!rows.some(({ result }) => result)} onClick={save}>
            {t("agents.knowledge.retrievalTest.batch.export")}
          </Button>
        )}
      </div>
      {rows.length === 0 && (
        <EmptyState
          icon={FileSpreadsheet}
          title={t("agents.knowledge.retrievalTest.batch.title")}
          description={t("agents.knowledge.retrievalTest.batch.hint")}
        />
      )}
      {rows.map(({ sheetName, rowNumber, text, status, result, expectedAnswerable }) => (
        <details key={`${sheetName}:${rowNumber}`} className="border-b border-line">
          <summary className="flex min-h-10 cursor-pointer items-center gap-2">
            <span className="mr-auto truncate">{text}</span>
            {result && expectedAnswerable === (result.hits.length === 0) && (
              <Badge tone="warning">{t("agents.knowledge.retrievalTest.batch.unexpected")}</Badge>
            )}
            {result && (
              <span className="shrink-0 text-sm text-muted">
                {t("agents.knowledge.retrievalTest.hits", { count: result.hits.length })}
              </span>
            )}
            <Badge dot tone={BATCH_TONES[status]}>
              {t(`agents.knowledge.retrievalTest.batch.status.${status}`)}
            </Badge>
          </summary>
          {result && (
            <div className="pb-3">
              <Hits result={result} />
            </div>
          )}
        </details>
      ))}
    </>
  );
}

export function RetrievalTestSheet({
  worker,
  onClose,
}: {
  readonly worker: Agent;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { api } = useAgentsScreen();
  const [isBatch, setBatch] = useState(false);
  // Both numbers are held as strings because the selects compare string values; retrieve turns
  // them back with Number.
  const [topK, setTopK] = useState("5");
  const [minimumScore, setMinimumScore] = useState("0");
  const [mode, setMode] = useState<(typeof RETRIEVAL_MODES)[number]>("HYBRID");
  const [sourceIds, setSourceIds] = useState<readonly string[]>([]);
  // Asks for the first page of up to 100 sources, and these are the ones offered in the picker.
  // Until they load the picker has no choices, but a search already works, as it needs no
  // selection.
  const sources = useQuery({
    key: [AGENTS, "sources", worker.id, "searchable"],
    load: () => api.digitalEmployeeKnowledgeSources(worker.id, { query: "", page: 1, pageSize: 100, locale }),
  });
  // Rebuilt on each render with the current settings. An empty selection is sent as undefined
  // rather than as an empty list, in line with the picker's placeholder, which reads as all
  // sources.
  const retrieve: Retrieve = (query) =>
    api.testKnowledgeRetrieval(worker.id, query, Number(topK), {
      mode,
      minimumScore: Number(minimumScore),
      sourceIds: sourceIds.length > 0 ? sourceIds : undefined,
    });
  const title = t("agents.knowledge.retrievalTest.title");
  return (
    <Sheet
      size="large"
      title={title}
      description={t("agents.knowledge.retrievalTest.hint")}
      onClose={onClose}
    >
      <SegmentedControl
        aria-label={title}
        className="mb-4"
        value={isBatch ? "batch" : "single"}
        onValueChange={(value) => setBatch(value === "batch")}
        choices={[
          { value: "single", label: t("agents.knowledge.retrievalTest.single") },
          { value: "batch", label: t("agents.knowledge.retrievalTest.batch.title") },
        ]}
      />
      <div className="grid grid-cols-4 gap-x-3">
        <Field label={t("agents.knowledge.retrievalTest.sources")}>
          <Combobox
            multiple
            placeholder={t("common.all")}
            value={sourceIds}
            onValueChange={setSourceIds}
            choices={(sources.data?.items ?? []).map(({ id, displayName }) => ({
              value: id,
              label: displayName,
            }))}
          />
        </Field>
        <Field label={t("agents.knowledge.retrievalTest.mode")}>
          <Select
            value={mode}
            onValueChange={setMode}
            choices={RETRIEVAL_MODES.map((value) => ({
              value,
              label: t(`agents.knowledge.retrievalTest.mode.${value}`),
            }))}
          />
        </Field>
        <Field label={t("agents.knowledge.retrievalTest.topK")}>
          <Select
            value={topK}
            onValueChange={setTopK}
            choices={TOP_K_VALUES.map((value) => ({ value: String(value), label: format.number(value) }))}
          />
        </Field>
        <Field label={t("agents.knowledge.retrievalTest.minimumScore")}>
          <Select
            value={minimumScore}
            onValueChange={setMinimumScore}
            choices={MINIMUM_SCORES.map((value) => ({ value: String(value), label: format.percent(value) }))}
          />
        </Field>
      </div>
      {isBatch ? <BatchTest retrieve={retrieve} /> : <SingleTest retrieve={retrieve} />}
    </Sheet>
  );
}
