/*
 * Shared parts for settings that are edited row by row: a header for the grid, buttons for adding,
 * copying and removing, and two functions that build the changed list. The buttons change nothing
 * themselves; they call back to the owner of the list, which can use `replaceAt` or `removeAt` to
 * get its next value.
 */
import Copy from "lucide-react/icons/copy";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { cn } from "../../../components/cn.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";

/** Of a table of rows. `template` is that of the grid, with underscores for its blanks. */
export function SchemaGridHeader({
  labels,
  template,
  isSticky = false,
}: {
  /**
   * The labels are also the React keys of their cells, so they have to differ from one another.
   */
  readonly labels: readonly string[];
  /**
   * "1fr_auto" becomes "1fr auto". As each underscore turns into a blank, a named grid line can't
   * contain one.
   */
  readonly template: string;
  readonly isSticky?: boolean;
}) {
  return (
    <div
      className={cn("grid gap-1.5 pb-1 text-xs text-muted", isSticky && "sticky top-0 z-1 bg-surface")}
      style={{ gridTemplateColumns: template.replaceAll("_", " ") }}
    >
      {labels.map((label) => (
        <span key={label} className="truncate">
          {label}
        </span>
      ))}
    </div>
  );
}

export function RemoveRowButton({
  label,
  onClick,
}: {
  readonly label?: string;
  readonly onClick: () => void;
}) {
  const t = useTranslate();
  // Taken from the inspector, so the owner of a list needn't pass it on.
  const { disabled } = useInspector();
  return (
    <IconButton
      size="compact"
      icon={X}
      label={label ?? t("common.remove")}
      disabled={disabled}
      onClick={onClick}
    />
  );
}

export function AddRowButton({
  children,
  onClick,
}: {
  readonly children?: ReactNode;
  readonly onClick: () => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  return (
    <Button size="compact" tone="ghost" icon={Plus} className="-ml-2" disabled={disabled} onClick={onClick}>
      {children ?? t("common.add")}
    </Button>
  );
}

export function MockRowActions({
  disabled,
  removeLabel,
  onCopy,
  onRemove,
}: {
  /**
   * Given by the caller, unlike in the two buttons above, which ask the inspector.
   */
  readonly disabled: boolean;
  readonly removeLabel: string;
  readonly onCopy: () => void;
  readonly onRemove: () => void;
}) {
  const t = useTranslate();
  return (
    <span className="flex">
      <IconButton
        size="compact"
        icon={Copy}
        label={t("orchestration.configuration.mock.copyRow")}
        disabled={disabled}
        onClick={onCopy}
      />
      <IconButton size="compact" icon={X} label={removeLabel} disabled={disabled} onClick={onRemove} />
    </span>
  );
}

/** A list with one of its members replaced, or left out. */
export const replaceAt = <Item,>(list: readonly Item[], index: number, item: Item): Item[] =>
  list.map((each, at) => (at === index ? item : each));
/**
 * Both functions return a new array and leave the given one as it is, which may be the stored
 * value. An index outside the list changes nothing: removeAt(["a", "b"], 1) gives ["a"], and with
 * 5 it gives both.
 */
export const removeAt = <Item,>(list: readonly Item[], index: number): Item[] =>
  list.filter((_each, at) => at !== index);
