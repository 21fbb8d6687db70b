import { useFormat } from "../../i18n/useTranslate.ts";

/** A part of a whole, as a bar and in percent. Takes a ratio. */
export function ShareBar({ value }: { readonly value: number }) {
  const format = useFormat();
  return (
    <span className="flex items-center gap-3">
      <span aria-hidden="true" className="h-1.5 w-21 shrink-0 overflow-hidden rounded-full bg-fill-strong">
        <span className="block h-full bg-accent" style={{ width: `${Math.min(1, value) * 100}%` }} />
      </span>
      <span className="w-10 text-right text-muted tabular-nums">{format.percent(value)}</span>
    </span>
  );
}
