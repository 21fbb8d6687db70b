import type { ComponentProps } from "react";
import { useFieldControl } from "./Field.tsx";

/** How everything looks that takes text or a choice. */
const controlClass =
  "w-full min-h-9 rounded-md border border-edge bg-surface px-3 py-1.5 text-ink transition-colors placeholder:text-muted/80 hover:border-ink/60 not-aria-invalid:focus-visible:border-accent-ink focus-visible:outline-1 focus-visible:outline-offset-0 aria-invalid:border-danger-ink aria-invalid:outline-danger-ink disabled:opacity-45";

/** More than any line holds: a whole document that is pasted by mistake would stop the page. */
const LONGEST_LINE = 1000;

/** A line of text. Inside a `Field` it has that field's label and error. */
export function Input({ className = "", ...rest }: ComponentProps<"input">) {
  return (
    <input
      data-slot="input"
      maxLength={LONGEST_LINE}
      {...useFieldControl()}
      className={`${controlClass} ${className}`}
      {...rest}
    />
  );
}

export function Textarea({ className = "", ...rest }: ComponentProps<"textarea">) {
  return (
    <textarea
      data-slot="textarea"
      rows={3}
      {...useFieldControl()}
      className={`block resize-y ${controlClass} ${className}`}
      {...rest}
    />
  );
}
