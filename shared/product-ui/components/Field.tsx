import { createContext, use, useId, type ReactNode } from "react";

interface FieldControl {
  readonly id: string;
  readonly "aria-describedby": string;
  readonly "aria-invalid": boolean;
}

const FieldContext = createContext<FieldControl | undefined>(undefined);

/** What ties a control to the label and the texts of the field that it stands in. */
export const useFieldControl = () => use(FieldContext);

interface FieldProps {
  readonly label: string;
  /** Beside the label, like a link for those who forgot what belongs here. */
  readonly aside?: ReactNode;
  readonly description?: ReactNode;
  /** Takes the description's place. */
  readonly error?: string | undefined;
  readonly className?: string;
  readonly children: ReactNode;
}

/**
 * A control with its label, and a line below for its description or error. The line is there also when
 * empty: it is the room between two fields, and nothing moves when an error comes.
 */
export function Field({ label, aside, description, error, className = "", children }: FieldProps) {
  const id = useId();
  const control = { id, "aria-describedby": `${id}-text`, "aria-invalid": error !== undefined };
  return (
    <div data-slot="field" data-invalid={error !== undefined || undefined} className={className}>
      <div className="mb-1.5 flex items-baseline justify-between gap-4">
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {aside}
      </div>
      <FieldContext value={control}>{children}</FieldContext>
      <p
        id={`${id}-text`}
        aria-live="polite"
        className={`mt-1 mb-1.5 min-h-5 text-sm ${error === undefined ? "text-muted" : "text-danger-ink"}`}
      >
        {error ?? description}
      </p>
    </div>
  );
}
