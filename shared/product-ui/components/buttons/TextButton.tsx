import type { ComponentProps } from "react";
import { cn } from "../cn.ts";

/** An action inside or beside a text, drawn as the text's own words. */
export function TextButton({ className, ...rest }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      data-slot="text-button"
      className={cn(
        "rounded-sm text-left font-medium text-accent-ink underline-offset-3 hover:underline disabled:text-muted disabled:no-underline",
        className,
      )}
      {...rest}
    />
  );
}
