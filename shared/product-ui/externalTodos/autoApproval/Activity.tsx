/*
 * Shows a searchable, paged record of what automatic approval did with an application's to-dos.
 * Keyword, status, workflow and page live as state in `Activity` and are gathered into one query
 * object, which serves both as cache key and as request. Each returned run goes to `Run`, which
 * picks a badge, a prompt for the member and the judgments from the run's status. Changing a
 * filter must also return to the first page.
 */
import {
  autoApprovalActivityFilters,
  type AutoApprovalRun,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { autoApprovalStage, judgmentView } from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { autoApprovalErrors as errors, decisionErrors } from "./errors.ts";
import { Judgments } from "./Judgments.tsx";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";
import { useWorkflowSearch } from "./useWorkflowSearch.ts";

/**
 * Used for the request and the pager alike, which have to agree. Ten runs show no pager, while
 * eleven give two pages.
 */
const PAGE_SIZE = 10;

/**
 * A run that waits for a person gets a warning badge, the reason if it has a code, and a button
 * that opens the to-do. Other runs show the message of `judgmentView` instead.
 */
function Run({ run, onOpenTodo }: { readonly run: AutoApprovalRun } & Pick<ActivityProps, "onOpenTodo">) {
  const t = useTranslate();
  const format = useFormat();
  const { tone, message } = judgmentView(run);
  const { stage, action } = autoApprovalStage(run.status);
  // The stage alone is not enough: the badge's text is looked up by `action`, so without one the
  // run falls back to its judgment message.
  const needsPerson = stage === "person" && action;
  // An ended run that was left to a person needs no badge any more. The judgment counts first, and
  // the action is consulted only when the judgment is null or undefined.
  const isAnswered = stage === "ended" && (run.judgment ?? run.action) === "HUMAN";
  return (
    <li className="border-b border-line py-2.5 last:border-0">
      <div className="flex items-baseline gap-2">
        <span className="min-w-0 grow truncate font-medium">{run.title}</span>
        {!isAnswered && (
          <Badge tone={needsPerson ? "warning" : tone}>
            {needsPerson ? t(`autoApproval.needs.${action}`) : t(message)}
          </Badge>
        )}
        <span className="shrink-0 text-sm text-muted">
          {run.status === "SUCCEEDED" &&
            `${t(`autoApproval.filter.${run.action === "REJECT" ? "REJECTED" : "APPROVED"}`)} · `}
          {format.relativeTime(run.startedAt)}
        </span>
      </div>
      {needsPerson && (
        <p className="text-sm">
          {run.code && errorMessage(new Error(run.code), decisionErrors, t)}{" "}
          <TextButton onClick={() => onOpenTodo(run.todoId)}>{t("autoApproval.openTodo")}</TextButton>
        </p>
      )}
      <Judgments judgments={run.judgments} />
    </li>
  );
}

/**
 * The starting choice of the workflow filter. `Activity` adds the translated label when it builds
 * the list, because translating needs a hook.
 */
const ANY_KIND = { value: "", label: "" };

interface ActivityProps {
  readonly onOpenTodo: (todoId: string) => void;
  readonly applicationId: string;
  readonly source: AutoApprovalSource;
}

/** What automatic approval has made of the member's to-dos, and why. */
export function Activity({ applicationId, source, onOpenTodo }: ActivityProps) {
  const t = useTranslate();
  // Pages count from 1. Each filter's handler sets this back to 1, because page 4 of all runs may
  // not exist among the fewer runs that match.
  const [page, setPage] = useState(1);
  const [keyword, setKeyword] = useState("");
  const [filter, setFilter] = useState<(typeof autoApprovalActivityFilters)[number]>("ALL");
  // Holds the whole choice and not just its id, so its label is still known once a new search no
  // longer returns that workflow.
  const [kind, setKind] = useState(ANY_KIND);
  const { workflows, picker } = useWorkflowSearch(applicationId, source);
  const query = {
    section: "RUNS",
    page,
    pageSize: PAGE_SIZE,
    keyword,
    filter,
    workflowTypeId: kind.value,
  } as const;
  // The key contains the complete query, so every combination of filters and page is an entry of
  // its own. Keeping the previous result avoids an empty list while the next one loads.
  const runs = useQuery({
    key: [AUTO_APPROVAL_KEY, "activity", applicationId, query],
    keepPrevious: true,
    load: () => source.getAutoApprovalActivity(applicationId, query),
  });
  // Keeps the filter controls on screen when a search finds nothing. Going by the total alone,
  // they would vanish at zero and the member could not undo the filter. It also chooses between
  // the two texts for an empty list.
  const isFiltered = keyword !== "" || filter !== "ALL" || kind.value !== "";
  // Keyed by value, so a workflow that is both chosen and found appears once. A Map keeps the
  // first position but the last value: with 7 chosen and 3 and 7 found, the order is any, 7, 3,
  // and 7 carries the label just found.
  const kinds = new Map(
    [{ ...ANY_KIND, label: t("autoApproval.anyWorkflow") }, ...(kind.value === "" ? [] : [kind])]
      .concat(workflows.map(({ id, name }) => ({ value: id, label: name })))
      .map((choice) => [choice.value, choice]),
  );
  return (
    <Section
      title={t("autoApproval.activity")}
      actions={
        (isFiltered || (runs.data?.total ?? 0) > 0) && (
          <>
            <SearchField
              placeholder={t("externalTodos.search")}
              className="w-44"
              value={keyword}
              onValueChange={(text) => {
                setKeyword(text);
                setPage(1);
              }}
            />
            <Select
              aria-label={t("common.status")}
              className="w-auto"
              value={filter}
              onValueChange={(next) => {
                setFilter(next);
                setPage(1);
              }}
              choices={autoApprovalActivityFilters.map((value) => ({
                value,
                label: t(`autoApproval.filter.${value}`),
              }))}
            />
            <Combobox
              {...picker}
              aria-label={t("autoApproval.workflows")}
              className="w-40"
              value={kind.value}
              choices={[...kinds.values()]}
              onValueChange={(id) => {
                // An id that is not among the choices clears the workflow filter.
                setKind(kinds.get(id) ?? ANY_KIND);
                setPage(1);
              }}
            />
          </>
        )
      }
    >
      <AsyncView
        query={runs}
        errors={errors}
        isEmpty={({ items }) => items.length === 0}
        empty={<p className="text-muted">{t(isFiltered ? "common.noResults" : "autoApproval.noActivity")}</p>}
      >
        {({ items, total }) => (
          <>
            <ul>
              {items.map((run) => (
                <Run key={run.id} run={run} onOpenTodo={onOpenTodo} />
              ))}
            </ul>
            {total > PAGE_SIZE && (
              <NumberedPagination
                page={page}
                pageSize={PAGE_SIZE}
                pageSizes={[]}
                total={total}
                onChange={(paging) => setPage(paging.page)}
              />
            )}
          </>
        )}
      </AsyncView>
    </Section>
  );
}
