import CircleAlert from "lucide-react/icons/circle-alert";

/** What went wrong with a form as a whole, below its button. Its place is always there to be read out. */
export function FormError({
  text,
  className = "",
}: {
  readonly text?: string | undefined;
  readonly className?: string;
}) {
  return (
    <div role="alert" data-slot="form-error" className={`text-sm text-danger-ink ${className}`}>
      {text !== undefined && (
        <p className="flex gap-2 animate-appear">
          <CircleAlert aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
          {text}
        </p>
      )}
    </div>
  );
}
