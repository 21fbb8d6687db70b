import { useId, type ReactNode } from "react";
import { cn } from "../cn.ts";
import { FieldContext, FieldMessage } from "../forms/Field.tsx";
import { RowNameContext } from "../lists/rowName.ts";
import { Section, type SectionProps } from "./Section.tsx";

/** A section of `SettingsRow`s. */
export function SettingsSection({ children, ...section }: SectionProps) {
  return (
    <Section {...section}>
      <div className="divide-y divide-line rounded-lg border border-line bg-surface">{children}</div>
    </Section>
  );
}

interface SettingsRowProps {
  readonly label: string;
  readonly description?: ReactNode;
  readonly error?: string | undefined;
  /** Puts the control below the label at full width, as a text area needs. */
  readonly stacked?: boolean;
  /** An input, select, combobox or switch takes the row's label by itself. */
  readonly children?: ReactNode;
}

export function SettingsRow({ label, description, error, stacked = false, children }: SettingsRowProps) {
  const id = useId();
  const control = { id, "aria-describedby": `${id}-text`, "aria-invalid": error !== undefined };
  return (
    <div
      data-slot="settings-row"
      className={cn(
        "flex min-h-14 gap-x-8 gap-y-2 px-4 py-3",
        stacked ? "flex-col" : "flex-wrap items-center",
      )}
    >
      {/* In large type the control goes below its label. */}
      <div className={cn("min-w-0 grow", !stacked && "basis-36")}>
        <label id={`${id}-label`} htmlFor={id} className="font-medium">
          {label}
        </label>
        <FieldMessage id={`${id}-text`} invalid={error !== undefined}>
          {error ?? description}
        </FieldMessage>
      </div>
      <div
        className={cn(
          !stacked &&
            "ml-auto flex max-w-[max(60%,min(100%,20rem))] shrink-0 items-center justify-end gap-2 [:where(&>input,&>[role=combobox])]:min-w-56",
        )}
      >
        <RowNameContext value={`${id}-label`}>
          <FieldContext value={control}>{children}</FieldContext>
        </RowNameContext>
      </div>
    </div>
  );
}
