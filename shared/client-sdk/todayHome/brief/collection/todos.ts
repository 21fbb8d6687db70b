import type { ExternalTodo } from "../../../externalTodos/records.ts";
import type { ExternalTodoWorkflowDetail } from "../../../externalTodos/workflow.ts";
import { localTime } from "../../../schedules/day.ts";
import { partNote, previewText } from "../../../text/shorten.ts";
import { present } from "../../../validation/values.ts";
import type { TodayBriefTodoSource } from "../materials.ts";

const MAX_SUMMARY = 1200;
const MAX_VALUE = 160;
const MAX_ROWS = 5;

/** With its "…", half an amount or reason doesn't pass for a whole one. */
const oneLine = (text: string) => previewText(text.replace(/\s+/g, " ").trim(), MAX_VALUE);

/** The filled fields of a to-do's form, one a line. Pictures and files say nothing without being opened. */
export function todayBriefTodoFormSummary({ form }: Pick<ExternalTodoWorkflowDetail, "form">): string {
  if (!form) return "";
  const fields = form.fields
    .filter(({ type, value }) => type !== "IMAGES" && type !== "FILES" && value.trim() !== "")
    .map(({ label, value }) => `${oneLine(label)}: ${oneLine(value)}`);
  const tables = form.tables.flatMap(({ label, columns, rows }) => [
    ...rows.slice(0, MAX_ROWS).map((row) => {
      const cells = columns.flatMap((column, index) =>
        row[index]?.trim() ? `${oneLine(column.label)} ${oneLine(row[index])}` : [],
      );
      return `${oneLine(label)}: ${cells.join(", ")}`;
    }),
    ...(rows.length > MAX_ROWS
      ? [`${oneLine(label)}: ${partNote(MAX_ROWS, rows.length, "rows", { locale: "en-US" })}`]
      : []),
  ]);
  return previewText([...fields, ...tables].join("\n"), MAX_SUMMARY);
}

/** A to-do as briefs read it. */
export const todayBriefTodoSource = ({
  id,
  title,
  nodeName,
  receivedAt,
  dueAt,
  briefFormSummary,
}: ExternalTodo & { readonly briefFormSummary?: string }): TodayBriefTodoSource =>
  present({
    id,
    title,
    nodeName,
    summary: briefFormSummary || undefined,
    createdAt: receivedAt,
    // By the member's clock, as it is told. A bare date stays one.
    dueAt: dueAt?.includes("T") ? localTime(new Date(dueAt)) : dueAt,
  }) as TodayBriefTodoSource;
