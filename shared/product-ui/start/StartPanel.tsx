import type { ComponentProps } from "react";

/** The sheet for the first steps. It keeps its size from step to step, so that nothing jumps. */
export function StartPanel({ className = "", ...rest }: ComponentProps<"section">) {
  return (
    <section
      data-slot="start-panel"
      className={`flex w-full flex-col rounded-xl border border-line bg-surface p-7 text-pretty shadow-overlay beside:min-h-120 beside:w-96 ${className}`}
      {...rest}
    />
  );
}
