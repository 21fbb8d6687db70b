import type { ComponentProps } from "react";

const tones = {
  primary: "bg-accent text-on-accent hover:bg-accent-strong",
  secondary: "border border-edge/60 bg-surface text-ink shadow-raised hover:bg-fill",
};

export interface ButtonProps extends ComponentProps<"button"> {
  readonly tone?: keyof typeof tones;
}

export function Button({ tone = "secondary", className = "", ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      data-slot="button"
      data-tone={tone}
      className={`inline-flex min-h-9 items-center justify-center gap-2 rounded-md px-4 py-1.5 font-medium transition-colors disabled:opacity-45 ${tones[tone]} ${className}`}
      {...rest}
    />
  );
}
