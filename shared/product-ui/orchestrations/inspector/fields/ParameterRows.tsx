/*
 * Edits the HTTP parameters of one location inside a table that may hold other locations as well.
 * Rows are flat and point to their parents by id; they are put in tree order only for display, and
 * each edit hands a complete new flat table to onRowsChange. Body rows get a type, a menu and
 * children, while rows of other locations are plain pairs of name and value. The only state kept
 * here is the id of a row that was just added.
 */
import {
  HTTP_PARAMETER_TYPES,
  newHttpParameterRow,
  parameterType,
  withDescendants,
  type HttpParameterLocation,
  type HttpParameterNameIssue,
  type HttpParameterRow,
  type HttpParameterType,
} from "@corvane/client-sdk/orchestrations/http/rows.ts";
import Asterisk from "lucide-react/icons/asterisk";
import Plus from "lucide-react/icons/plus";
import Trash from "lucide-react/icons/trash-2";
import { useState } from "react";
import { FieldContext, FieldMessage } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { ActionMenu } from "../../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { VariableText } from "../text/VariableText.tsx";
import { AddRowButton, RemoveRowButton } from "./rows.tsx";
import { useShownSecret } from "./shownSecret.ts";

/**
 * Holds no state: the type comes from the caller, and a choice goes back through onTypeChange. The
 * labels are looked up by type, so a type added to HTTP_PARAMETER_TYPES also needs a translation
 * under apiConfig.type.
 */
export function ApiParameterTypeSelect({
  disabled,
  type,
  onTypeChange,
}: {
  readonly disabled: boolean;
  readonly type: HttpParameterType;
  readonly onTypeChange: (type: HttpParameterType) => void;
}) {
  const t = useTranslate();
  return (
    <Select
      aria-label={t("orchestration.apiConfig.parameterType")}
      disabled={disabled}
      value={type}
      choices={HTTP_PARAMETER_TYPES.map((value) => ({
        value,
        label: t(`orchestration.apiConfig.type.${value}`),
      }))}
      onValueChange={onTypeChange}
    />
  );
}

function RowValue({
  value,
  onValueChange,
}: {
  readonly value: string;
  readonly onValueChange: (value: string) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  // The hook decides what the editor shows and takes the edits in place of onValueChange. Its
  // leave handler sits on the wrapping div because blur events bubble in React; it therefore also
  // runs when focus moves between controls inside the div.
  const { shown, type, leave } = useShownSecret(value, onValueChange);
  return (
    <div onBlur={leave}>
      <VariableText
        aria-label={t("orchestration.value.placeholder")}
        placeholder={t("orchestration.value.placeholder")}
        disabled={disabled}
        {...shown}
        onValueChange={type}
      />
    </div>
  );
}

interface ParameterRowsProps {
  /**
   * The whole table, not just the rows of this location. Rows of other locations are passed back
   * untouched with each change.
   */
  readonly rows: readonly HttpParameterRow[];
  readonly location: HttpParameterLocation;
  /** Values of a request, or descriptions of what a result holds. */
  readonly holds: "values" | "descriptions";
  /**
   * Keyed by row id. Without the map, no row is marked.
   */
  readonly issues?: ReadonlyMap<string, HttpParameterNameIssue>;
  readonly onRowsChange: (rows: readonly HttpParameterRow[]) => void;
}

/** One row after its parent, each with its depth. A damaged table's loose rows stand at the end. */
function inTreeOrder(rows: readonly HttpParameterRow[]) {
  // A missing and an empty parentId both mean a root, so they have to fall into the same group.
  const children = Map.groupBy(rows, ({ parentId }) => parentId || undefined);
  const ordered = new Map<HttpParameterRow, number>();
  const visit = (row: HttpParameterRow, depth: number) => {
    // Ends a cycle. If two rows name each other as parent, neither is reached from a root; the
    // loop over all rows shows the first at depth 0 and the second at depth 1, and this check
    // stops the way back to the first.
    if (ordered.has(row)) return;
    ordered.set(row, depth);
    for (const child of children.get(row.id) ?? []) visit(child, depth + 1);
  };
  // For the rows A, B and C, where C has A as its parent, this gives A at 0, C at 1 and B at 0.
  for (const row of children.get(undefined) ?? []) visit(row, 0);
  // Rows already placed are skipped, so this adds only those whose chain of parents leads to no
  // root. Without it they would be in the table but nowhere on screen.
  for (const row of rows) visit(row, 0);
  return [...ordered];
}

/**
 * A row at depth 2 is moved in by 24 pixels.
 */
const INDENT_PX = 12;

/** The parameters of one place, as a tree where they can nest. */
export function ParameterRows({ rows, location, holds, issues, onRowsChange }: ParameterRowsProps) {
  const t = useTranslate();
  const { disabled } = useInspector();
  const own = rows.filter((row) => row.location === location);
  const isTyped = location === "body";
  // Finds the row by identity, not by id. It works because filtering and ordering pass on the very
  // objects of rows; a copy made on the way would match nothing, and the edit would be lost.
  const change = (changed: HttpParameterRow, fields: Partial<HttpParameterRow>) =>
    onRowsChange(rows.map((row) => (row === changed ? { ...row, ...fields } : row)));
  const remove = (row: HttpParameterRow) => {
    // The descendants are looked up in the whole table before anything is removed. Left behind,
    // they would point to a parent that is gone and turn up as loose rows at the end.
    const gone = withDescendants(rows, row.id);
    onRowsChange(rows.filter((each) => each !== row && !gone.has(each.id)));
  };
  /** The row that is being filled in for the first time. */
  const [newId, setNewId] = useState<string>();
  // Without fields the row is added at the top level; the menu of an object or array passes its id
  // as parentId to add a child.
  const add = (fields: Partial<HttpParameterRow> = {}) => {
    const row = newHttpParameterRow(location, fields);
    setNewId(row.id);
    onRowsChange([...rows, row]);
  };

  return (
    <FieldContext value={undefined}>
      <div className="grid gap-1.5">
        {inTreeOrder(own).map(([row, depth]) => {
          const isNew = row.id === newId;
          // A row just added has no name yet, so its issue is held back until the name input loses
          // focus and newId is cleared.
          const issue = isNew ? undefined : issues?.get(row.id);
          const isNested = row.type === "object" || row.type === "array";
          // In a table of values, a body row with children shows no value input, as the values are
          // entered in the children.
          const hasChildren = own.some(({ parentId }) => parentId === row.id);
          // The path follows the name as long as the two are equal. With name and path both "id",
          // typing "ids" changes both; with the path "user.id" only the name changes.
          const name = (
            <Input
              autoFocus={isNew}
              onBlur={() => isNew && setNewId(undefined)}
              aria-label={t("common.name")}
              placeholder={t("common.name")}
              aria-invalid={issue !== undefined}
              disabled={disabled}
              value={row.name}
              onValueChange={(next) =>
                change(row, { name: next, ...(row.path === row.name && { path: next }) })
              }
            />
          );
          const value = <RowValue value={row.value} onValueChange={(next) => change(row, { value: next })} />;
          return (
            <div key={row.id} style={{ paddingLeft: depth * INDENT_PX }}>
              {isTyped ? (
                <div className="grid grid-cols-[1fr_7rem_auto] items-center gap-1">
                  {name}
                  <ApiParameterTypeSelect
                    disabled={disabled}
                    type={row.type}
                    onTypeChange={(type) => change(row, { type: parameterType(type) })}
                  />
                  <ActionMenu name={row.name} disabled={disabled}>
                    {isNested && (
                      <DropdownMenuItem icon={Plus} onSelect={() => add({ parentId: row.id })}>
                        {t("orchestration.apiConfig.addChild")}
                      </DropdownMenuItem>
                    )}
                    {holds === "descriptions" && (
                      <DropdownMenuItem
                        icon={Asterisk}
                        onSelect={() => change(row, { required: row.required !== true })}
                      >
                        {`${t("orchestration.schemaTree.required")}${row.required ? " ✓" : ""}`}
                      </DropdownMenuItem>
                    )}
                    <DropdownMenuItem dangerous icon={Trash} onSelect={() => remove(row)}>
                      {t("common.remove")}
                    </DropdownMenuItem>
                  </ActionMenu>
                  {holds === "values" && !hasChildren && <div className="col-span-2">{value}</div>}
                  {holds === "descriptions" && (
                    <Input
                      aria-label={t("common.description")}
                      placeholder={t("common.description")}
                      disabled={disabled}
                      className="col-span-2 text-sm"
                      value={row.description ?? ""}
                      onValueChange={(description) => change(row, { description })}
                    />
                  )}
                </div>
              ) : (
                <div className="grid grid-cols-[2fr_3fr_auto] items-start gap-1">
                  {name}
                  {value}
                  <RemoveRowButton onClick={() => remove(row)} />
                </div>
              )}
              {issue && <FieldMessage invalid>{t(`orchestration.apiConfig.${issue}`)}</FieldMessage>}
            </div>
          );
        })}
        <div>
          <AddRowButton onClick={() => add()} />
        </div>
      </div>
    </FieldContext>
  );
}
