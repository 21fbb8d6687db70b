/*
 * Renders the in-place editors for a work item's status, priority, project and labels, and builds
 * option lists that other menus reuse. The single-value pickers turn their vocabulary or records
 * into choices for `FieldPicker`, which finds the current one, draws it in a `FieldButton` and
 * reports a pick to the caller. The label picker goes straight to a multiple `Combobox`, since it
 * reports changes label by label. No picker stores the value: the trigger follows the props, so a
 * pick shows there once the caller passes the new value.
 */
import type { WorkItemLabel } from "@corvane/client-sdk/workItems/records.ts";
import {
  WORK_ITEM_STATUSES,
  WORK_PRIORITIES,
  type WorkItemStatus,
  type WorkPriority,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { Translate } from "@corvane/localization";
import FolderKanban from "lucide-react/icons/folder-kanban";
import Tag from "lucide-react/icons/tag";
import type { ReactNode } from "react";
import { Button, type ButtonProps } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { WorkLabelChip } from "./chips.tsx";
import { WorkLabelDot, WorkPriorityIcon, WorkStatusIcon } from "./glyphs.tsx";
import { workPriorityLabel, workStatusLabel } from "./labels.ts";

/** "property" is a value in an inspector, "pill" a button in a form, "icon" the glyph of a row. */
export type FieldVariant = "property" | "pill" | "icon";

/** The trigger of a field that is edited in place. A disabled one still reads as a value. */
export const FieldButton = ({
  variant = "property",
  className,
  ...rest
}: ButtonProps & { readonly variant?: FieldVariant | undefined }) => (
  <Button
    size="compact"
    tone={variant === "pill" ? "secondary" : "ghost"}
    className={cn(
      "relative max-w-full shrink justify-start gap-2 px-2 font-normal disabled:opacity-100",
      variant === "icon" && "min-h-6 shrink-0 px-1",
      className,
    )}
    {...rest}
  />
);

export const workStatusChoices = (t: Translate): Choice<WorkItemStatus>[] =>
  WORK_ITEM_STATUSES.map((value) => ({
    value,
    label: workStatusLabel(value, t),
    icon: <WorkStatusIcon status={value} />,
  }));

export const workPriorityChoices = (t: Translate): Choice<WorkPriority>[] =>
  WORK_PRIORITIES.map((value) => ({
    value,
    label: workPriorityLabel(value, t),
    icon: <WorkPriorityIcon priority={value} />,
  }));

/**
 * The id is the value, so two labels with the same name stay distinct choices.
 */
export const workLabelChoices = (labels: readonly WorkItemLabel[]): Choice[] =>
  labels.map(({ id, name, color }) => ({ value: id, label: name, icon: <WorkLabelDot color={color} /> }));

interface FieldPickerProps<Value extends string> {
  /**
   * A plain string rather than `Value`, so a value outside the known choices can still be shown.
   */
  readonly value: string;
  /** Not called for the current value. */
  readonly onValueChange: (value: Value) => void;
  readonly variant?: FieldVariant;
  readonly disabled?: boolean;
  /** For the trigger. */
  readonly buttonProps?: ButtonProps & { readonly "data-field"?: string };
}

/** For choices that the server searches. */
interface SearchProps {
  readonly onSearch?: (query: string) => void;
  readonly onOpen?: () => void;
  readonly loading?: boolean;
}

export function FieldPicker<Value extends string>(
  props: FieldPickerProps<Value> &
    SearchProps & {
      readonly name: string;
      readonly choices: readonly Choice<Value>[];
      /** Stands for a value that is not among the choices. */
      readonly fallback?: { readonly label: string; readonly icon?: ReactNode };
    },
) {
  const { name, choices, value, onValueChange, variant, disabled, buttonProps, onSearch, loading } = props;
  const current = choices.find((choice) => choice.value === value);
  // A value outside the choices still gets a label: first the fallback, then the raw value. With
  // choices "a" and "b", value "c" and no fallback, the trigger reads "c" and the combobox has
  // nothing selected.
  const { label, icon } = current ?? props.fallback ?? { label: value };
  // The guard compares with `value`, not `current`, so choosing the present value again sends
  // nothing. In the icon variant the label moves to the `title` and to screen-reader text, but it
  // stays visible when there is no icon, as the trigger would otherwise look blank. `buttonProps`
  // is spread last and can override the variant and the title.
  return (
    <Combobox
      aria-label={name}
      choices={choices}
      value={current?.value}
      onSearch={onSearch}
      onOpen={props.onOpen}
      loading={loading}
      disabled={disabled}
      onValueChange={(next: Value) => next !== value && onValueChange(next)}
      trigger={
        <FieldButton variant={variant} title={variant === "icon" ? label : undefined} {...buttonProps}>
          {icon}
          <span className="sr-only">{name}:</span>{" "}
          <span className={variant === "icon" && icon ? "sr-only" : "truncate"}>{label}</span>
        </FieldButton>
      }
    />
  );
}

export function WorkStatusPicker(props: FieldPickerProps<WorkItemStatus>) {
  const t = useTranslate();
  return <FieldPicker {...props} name={t("workItems.field.status")} choices={workStatusChoices(t)} />;
}

export function WorkPriorityPicker(props: FieldPickerProps<WorkPriority>) {
  const t = useTranslate();
  return <FieldPicker {...props} name={t("workItems.field.priority")} choices={workPriorityChoices(t)} />;
}

/** The empty string stands for no project. */
export function WorkProjectPicker({
  projects,
  currentName,
  clearable = true,
  ...props
}: FieldPickerProps<string> &
  SearchProps & {
    readonly projects: readonly { readonly id: string; readonly name: string }[];
    readonly currentName?: string | undefined;
    /**
     * When false, the choice for no project is left out, though the trigger can still show it
     * through the fallback.
     */
    readonly clearable?: boolean;
  }) {
  const t = useTranslate();
  const icon = <FolderKanban aria-hidden="true" className="size-4 shrink-0 text-muted" />;
  const none = { value: "", label: t("workItems.field.noProject"), icon };
  const choices = projects.map(({ id, name }) => ({ value: id, label: name, icon }));
  // A project that is not in `projects`, such as one a search did not return, is shown under
  // `currentName`. Without that name the trigger reads as no project.
  return (
    <FieldPicker
      {...props}
      name={t("workItems.field.project")}
      choices={clearable ? [none, ...choices] : choices}
      fallback={{ icon, label: currentName ?? none.label }}
    />
  );
}

interface WorkLabelPickerProps extends Pick<FieldPickerProps<string>, "variant" | "disabled"> {
  readonly labels: readonly WorkItemLabel[];
  readonly available: readonly WorkItemLabel[];
  /**
   * Called once for each label that changed, with `true` to attach it and `false` to detach it.
   */
  readonly onToggle: (labelId: string, attached: boolean) => void;
}

export function WorkLabelPicker({ labels, available, onToggle, variant, disabled }: WorkLabelPickerProps) {
  const t = useTranslate();
  const name = t("workItems.field.labels");
  const ids = labels.map(({ id }) => id);
  return (
    <Combobox
      multiple
      aria-label={name}
      choices={workLabelChoices(available)}
      value={ids}
      disabled={disabled}
      onValueChange={(next) => {
        // Compares the old and new selection over the offered labels only. With a, b and c on
        // offer, `ids` a, b and `next` a, c, it calls `onToggle` for b with false and for c with
        // true, and leaves a alone. An attached label missing from `available` is not reported,
        // whatever `next` holds.
        for (const { id } of available)
          if (next.includes(id) !== ids.includes(id)) onToggle(id, next.includes(id));
      }}
      trigger={
        <FieldButton variant={variant} className="flex-wrap gap-1">
          <span className="sr-only">{name}:</span>{" "}
          {labels.map((label) => (
            <WorkLabelChip key={label.id} label={label} />
          ))}
          {labels.length === 0 && (
            <span className="flex items-center gap-2 text-muted">
              <Tag aria-hidden="true" className="size-4" />
              {t(disabled ? "common.none" : "common.add")}
            </span>
          )}
        </FieldButton>
      }
    />
  );
}
