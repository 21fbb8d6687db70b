/*
 * Turns a platform form into lines of JSON, one for each field or table row, and hands them out in
 * two shapes. agentDetail splits them into numbered pages and adds the state and the actions on
 * offer; workflowContextText joins them with the history into one text of limited length. Both
 * build on formLines, so a change there alters both.
 */
import { PARTIAL_CONTEXT, visibleText } from "@corvane/client-sdk/externalTodos/formText.ts";
import type { AgentWorkflowDetail } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { createTranslator, defaultLocale } from "@corvane/localization";
import type { OstrelTodo, WorkflowEvidence } from "./engine.ts";
import { actionOptions, formVersionOf } from "./ostrelKeltWorkflowCapabilities.ts";
import type { PlatformDetail, PlatformField } from "./protocol.ts";
import type { WorkflowLogPage } from "@corvane/client-sdk/externalTodos/workflow.ts";

/** Forms as text for models. Whoever filled them in may have written to the model too. */

const PAGE_LENGTH = 8000;
const MAX_CONTEXT_LENGTH = 60_000;

/** JSON, so that no text can leave its field. */
const lineOf = (label: string, value: string) => JSON.stringify({ [visibleText(label)]: visibleText(value) });

/**
 * A value wins over files. An attachment reads {"Receipts":{"attached":["taxi.png"]}}, an object,
 * whereas typed text is a string and can't pass for one.
 */
const fieldLine = ({ label, value, files = [] }: PlatformField): string =>
  value || files.length === 0
    ? lineOf(label, value)
    : JSON.stringify({ [visibleText(label)]: { attached: files.map(({ name }) => visibleText(name)) } });

export function formLines(detail: PlatformDetail): readonly string[] {
  const fields = detail.fields.map(fieldLine);
  const tables = detail.tables.flatMap(({ label, columns, rows }) =>
    rows.map((row, index) => {
      // A row shorter than the columns gets empty cells.
      const cells = columns.map((column, at) => [visibleText(column.label), visibleText(row[at] ?? "")]);
      return JSON.stringify({ [`${visibleText(label)} ${index + 1}`]: Object.fromEntries(cells) as unknown });
    }),
  );
  const about = { title: detail.requestName, workflow: detail.workflowName, step: detail.nodeName };
  const head = Object.entries(about).flatMap(([name, value]) => (value ? [lineOf(name, value)] : []));
  return [
    ...head,
    ...(detail.creatorName ? [lineOf("initiator", detail.creatorName)] : []),
    ...fields,
    ...tables,
  ];
}

function pagesOf(lines: readonly string[]): readonly string[] {
  const pages: string[] = [];
  let page = "";
  for (const line of lines) {
    // Lines are kept whole. Lines of 5,000, 2,000 and 4,000 give two pages, as the third would
    // bring the first to 11,002. A single line above the limit gets a page of its own, and the
    // test for page avoids an empty one before it.
    if (page && page.length + line.length > PAGE_LENGTH) {
      pages.push(page);
      page = "";
    }
    page += `${line}\n`;
  }
  // A form without lines still has one empty page, so page 1 exists.
  return page || pages.length === 0 ? [...pages, page] : pages;
}

export function agentDetail(
  todo: OstrelTodo,
  detail: PlatformDetail,
  isUncertain: boolean,
  page: number,
): AgentWorkflowDetail {
  const pages = pagesOf(formLines(detail));
  // Pages count from 1; 0 or a number past the last gives undefined. An empty page is valid, hence
  // no test for truthiness.
  const content = pages[page - 1];
  if (content === undefined) throw new Error("OSTREL_KELT_DETAIL_PAGE_INVALID");
  return {
    todoId: todo.id,
    version: todo.version ?? 0,
    formVersion: formVersionOf(detail),
    page,
    pageCount: pages.length,
    notice: createTranslator(defaultLocale)("runtime.kelt.formNotice"),
    content,
    handlingState: isUncertain ? "UNKNOWN" : detail.isremark === undefined ? "HANDLED" : "PENDING",
    actions: isUncertain ? [] : actionOptions(detail),
  };
}

/** The form, then what was said about it. What is too long loses its end, and says so. */
export function workflowContextText(
  detail: PlatformDetail,
  { items, hasMore }: Pick<WorkflowLogPage, "items" | "hasMore">,
): Pick<WorkflowEvidence, "context" | "isPartial"> {
  const history = items.map((item) => JSON.stringify({ ...item, opinion: visibleText(item.opinion) }));
  const lines = [...formLines(detail), ...(history.length > 0 ? ["History:", ...history] : [])];
  const text = lines.join("\n");
  // Entries left out of the history make a short text partial too; it then stays whole and just
  // gets the closing note.
  const isPartial = hasMore || text.length > MAX_CONTEXT_LENGTH;
  return {
    context: isPartial ? `${text.slice(0, MAX_CONTEXT_LENGTH)}\n${PARTIAL_CONTEXT}` : text,
    isPartial,
  };
}
