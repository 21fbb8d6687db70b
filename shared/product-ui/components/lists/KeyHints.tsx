/** A footer that names a list's shortcuts. */
export const KeyHints = ({
  hints,
}: {
  /**
   * Drawn in the given order. The key's text also serves as the React key, so two hints in one
   * list must not share it.
   */
  readonly hints: readonly (readonly [key: string, label: string])[];
}) => (
  <p
    aria-hidden="true"
    className="flex h-8 shrink-0 flex-wrap items-center gap-x-4 overflow-hidden border-t border-line px-6 text-xs text-muted low:hidden"
  >
    {hints.map(([key, label]) => (
      <span key={key} className="flex h-8 items-center gap-1.5">
        <kbd className="rounded-sm border border-line px-1 font-sans">{key}</kbd>
        {label}
      </span>
    ))}
  </p>
);
