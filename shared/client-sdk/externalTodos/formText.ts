import { toPlainText } from "../validation/values.ts";
import type { WorkflowForm, WorkflowFormField } from "./workflow.ts";

/** Characters that people don't see and models read. */
const INVISIBLE = /[\u00ad\u061c\u180e\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff\u{e0000}-\u{e007f}]/gu;

/** A text as people see it. Whoever filled in a form may have written to a model too. */
export const visibleText = (text: string): string => toPlainText(text).replace(INVISIBLE, "");

/** Labels under which forms state the sum that they are about. */
const SUM = /金额|总额|总计|合计|金額|合計|금액|합계|총액|\b(?:amount|total|sum)\b/i;

const NUMBER = /^\d[\d.,]{0,24}$/;

const MAX_LABEL_LENGTH = 30;
const truncateLabel = (label: string) => visibleText(label).trim().slice(0, MAX_LABEL_LENGTH).toWellFormed();

/**
 * The sum as it stands in the form. Several, such as the claimed and the granted one, come with their labels;
 * none if the applicant wrote something else there.
 */
export function formAmount(
  fields: readonly Pick<WorkflowFormField, "type" | "label" | "value">[],
): string | undefined {
  const sums = fields.filter(
    ({ type, label, value }) => type === "NUMBER" && value !== "" && SUM.test(label),
  );
  if (sums.length === 0 || !sums.every(({ value }) => NUMBER.test(value))) return undefined;
  const [amount, ...others] = new Set(sums.map(({ value }) => value));
  if (others.length === 0) return amount;
  const labelled = sums.map(({ label, value }) => `${truncateLabel(label)} ${value}`);
  return [...new Set(labelled)].join(", ");
}

const MAX_LENGTH = 12_000;

/** What a conversation about a to-do knows of its form; of a long one, the beginning. */
export function formSnapshot({ fields, tables }: WorkflowForm): {
  readonly form: readonly string[];
  readonly isFormCut?: true;
} {
  const lines = [
    ...fields.map(({ label, value, images = [] }) => {
      const text = value || images.map(({ alt }) => alt).join(", ");
      return text && `${label}: ${text}`;
    }),
    ...tables.flatMap(({ label, columns, rows }) =>
      rows.map((row, at) => {
        const cells = columns.map((column, index) => `${column.label} ${row[index] ?? ""}`);
        return `${label} ${at + 1}: ${cells.join(", ")}`;
      }),
    ),
  ]
    .filter(Boolean)
    .map((line) => visibleText(line));
  const form: string[] = [];
  let left = MAX_LENGTH;
  for (const line of lines) {
    if (line.length > left) return { form, isFormCut: true };
    form.push(line);
    left -= line.length;
  }
  return { form };
}

/** The last line of a form's text that is too long for a model. Other lines are JSON. */
export const PARTIAL_CONTEXT = "[cut]";

/** How a form's text names attached files. No applicant's words can read so, since their quotes are escaped. */
export const ATTACHED = '{"attached":[';
