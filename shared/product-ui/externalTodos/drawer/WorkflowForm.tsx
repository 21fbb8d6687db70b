/*
 * Lays out a workflow form as a list of labelled fields followed by its tables. WorkflowFormView
 * merges the member's edits over the original values and decides per field whether it can be
 * changed. That decision travels down as the presence of onChange: FormField and FieldInput show a
 * control when it is there and plain content when it is not. No edits are stored here; changes go
 * up through onEdit with the field's key.
 */
import type {
  WorkflowForm,
  WorkflowFormField,
  WorkflowFormTable,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { useId } from "react";
import { cn } from "../../components/cn.ts";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { VisibleText } from "../../components/text/decidedText.ts";
import { TableFrame } from "../../components/text/TableFrame.tsx";
import { WorkflowImageView } from "./WorkflowImageView.tsx";

/**
 * Tells which fields get a full row. A text of 40 characters still shares a row, one of 41 does
 * not. It measures the field's original value, not the edited one, so the layout does not jump
 * while someone types.
 */
const isWide = ({ type, value }: WorkflowFormField) =>
  type === "MULTILINE" || type === "IMAGES" || value.length > 40;

interface FieldProps {
  readonly field: WorkflowFormField;
  readonly value: string;
  /** Absent while the field can only be read. */
  readonly onChange?: ((value: string) => void) | undefined;
}

/**
 * Picks the control by field type, with a single-line input for any type not named here. Values
 * stay strings throughout: a NUMBER is a text input that merely asks for a decimal keyboard, and
 * an OPTION holds the option's id while showing its name. A browser's date input displays a value
 * only in the form yyyy-mm-dd.
 */
function FieldInput({ field, value, onChange, id }: FieldProps & { readonly id: string }) {
  const { type, options = [], required = false } = field;
  if (!onChange) return undefined;
  if (type === "OPTION")
    return (
      <Select
        aria-label={field.label}
        value={value}
        onValueChange={onChange}
        choices={options.map((option) => ({ value: option.id, label: option.name }))}
      />
    );
  if (type === "MULTILINE")
    return <Textarea id={id} autoGrow required={required} value={value} onValueChange={onChange} />;
  return (
    <Input
      id={id}
      type={type === "DATE" ? "date" : "text"}
      inputMode={type === "NUMBER" ? "decimal" : undefined}
      required={required}
      value={value}
      onValueChange={onChange}
    />
  );
}

/**
 * Takes two columns of the parent grid through subgrid, so that labels and values line up across
 * fields; a wide field spans the full row. When read only, an option's id is shown as its name, or
 * as it stands if no option matches. An empty value renders nothing, which leaves the dd empty and
 * lets its CSS draw the dash.
 */
function FormField(props: FieldProps) {
  const { field, value, onChange } = props;
  const id = useId();
  const { label, images, options } = field;
  return (
    <div
      className={cn(
        "col-span-2 grid grid-cols-subgrid",
        images ? "items-start" : "items-baseline",
        isWide(field) && "col-span-full",
      )}
    >
      <dt className="text-muted">{onChange ? <label htmlFor={id}>{label}</label> : label}</dt>
      <dd
        className={cn(
          "min-w-0 wrap-anywhere whitespace-pre-wrap empty:text-muted empty:after:content-['—']",
          isWide(field) && "@lg/drawer:col-span-3",
        )}
      >
        {onChange ? (
          <FieldInput {...props} id={id} />
        ) : images ? (
          <span className="flex flex-wrap gap-2">
            {images.map((image, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- Two pictures may be equal.
              <WorkflowImageView key={index} image={image} />
            ))}
          </span>
        ) : (
          value !== "" && <VisibleText text={options?.find((option) => option.id === value)?.name ?? value} />
        )}
      </dd>
    </div>
  );
}

/**
 * Accepts up to three leading characters that are neither digits nor letters, then digits with
 * commas, an optional fraction and an optional percent sign. "-$1,200.50" and "15%" pass; "12 kg",
 * "2024-01-31" and an empty text do not.
 */
const isNumeric = (text: string) => /^[^\d\p{L}]{0,3}\d[\d,]*(?:\.\d+)?%?$/u.test(text.trim());

function FormTable({ table: { label, columns, rows } }: { readonly table: WorkflowFormTable }) {
  // A column is aligned as numbers only if all its cells pass, so one blank or missing cell makes
  // it text. Rows of "Paper", "1,200.50" and "Pens", "80" give false, true. Without rows, each
  // column counts as numeric, which then affects just the headings.
  const isAmount = columns.map((_, index) => rows.every((row) => isNumeric(row[index] ?? "")));
  return (
    <section className="min-w-0">
      <h4 className="mb-1 text-sm text-muted">{label}</h4>
      <TableFrame role="region" aria-label={label} tabIndex={0}>
        <table className="w-full">
          <thead>
            <tr className="border-b border-line text-sm text-muted">
              {columns.map((column, index) => (
                <th
                  key={column.key}
                  scope="col"
                  className={cn("h-9 px-2.5 font-normal", isAmount[index] ? "text-right" : "text-left")}
                >
                  {column.label}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row, rowIndex) => (
              // oxlint-disable-next-line react/no-array-index-key -- The platform's rows have no ids.
              <tr key={rowIndex} className="border-b border-line last:border-0">
                {columns.map((column, index) => (
                  <td
                    key={column.key}
                    className={cn(
                      "px-2.5 py-2 wrap-anywhere",
                      isAmount[index] && "text-right tabular-nums in-data-row-by-row:text-left",
                    )}
                  >
                    <VisibleText text={row[index] ?? ""} />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </TableFrame>
    </section>
  );
}

interface WorkflowFormViewProps {
  readonly form: WorkflowForm;
  /** What the member has changed, by key. */
  readonly edits: Readonly<Record<string, string>>;
  /** Absent where nothing can be done with the form. */
  readonly onEdit?: ((key: string, value: string) => void) | undefined;
}

/**
 * An edit replaces the original value even when it is an empty string, since ?? gives way only to
 * null and undefined: clearing "12" shows an empty field, not "12" again. A field is editable only
 * if it says so itself and the caller passed onEdit.
 */
export const WorkflowFormView = ({ form: { fields, tables }, edits, onEdit }: WorkflowFormViewProps) => (
  <div className="grid gap-5">
    <dl className="grid grid-cols-[fit-content(9rem)_minmax(0,1fr)] gap-x-5 gap-y-2.5 @lg/drawer:grid-cols-[fit-content(9rem)_minmax(0,1fr)_fit-content(9rem)_minmax(0,1fr)]">
      {fields.map((field) => (
        <FormField
          key={field.key}
          field={field}
          value={ownValue(edits, field.key) ?? field.value}
          onChange={field.editable && onEdit ? (value) => onEdit(field.key, value) : undefined}
        />
      ))}
    </dl>
    {tables.map((table) => (
      <FormTable key={table.key} table={table} />
    ))}
  </div>
);
