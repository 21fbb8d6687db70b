import type { ComponentProps } from "react";
import { cn } from "../components/cn.ts";

/** The sheet for the first steps, as tall as what is on it. */
export function StartPanel({ className, ...rest }: ComponentProps<"section">) {
  return (
    <section
      data-slot="start-panel"
      className={cn(
        "flex w-full flex-col rounded-xl border border-line bg-surface p-7 text-pretty shadow-overlay beside:w-96 **:data-[slot=input]:min-h-9 **:data-[slot=field-message]:my-1",
        className,
      )}
      {...rest}
    />
  );
}
