import CircleAlert from "lucide-react/icons/circle-alert";
import { cn } from "../cn.ts";

interface FormErrorProps {
  readonly text?: string | undefined;
  /** Of the text; without one there is nothing to see. */
  readonly className?: string;
}

/** What went wrong with a form as a whole. Its place is always there, so that the text is read out. */
export function FormError({ text, className }: FormErrorProps) {
  return (
    <div role="alert" data-slot="form-error" className="text-sm text-danger-ink">
      {text !== undefined && (
        <p className={cn("flex gap-2 animate-appear", className)}>
          <CircleAlert aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
          {/* It may tell a long text that somebody else has written. */}
          <span className="max-h-48 min-w-0 overflow-y-auto wrap-anywhere whitespace-pre-wrap">{text}</span>
        </p>
      )}
    </div>
  );
}
