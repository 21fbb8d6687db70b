/*
 * Wraps `Input` with a button on its right edge that switches the type between "password" and
 * "text". Only the type and the icon depend on the state here; the text passes through `Input`
 * with the other props.
 */
import Eye from "lucide-react/icons/eye";
import EyeOff from "lucide-react/icons/eye-off";
import { useState, type ComponentProps } from "react";
import { cn } from "../cn.ts";
import { Input } from "./Input.tsx";

interface PasswordInputProps extends Omit<ComponentProps<"input">, "type"> {
  /**
   * Required because `Input` would otherwise set "off".
   */
  readonly autoComplete: "current-password" | "new-password";
  /** Names the button that shows the password in clear. */
  readonly revealLabel: string;
}

export function PasswordInput({ revealLabel, className, ...rest }: PasswordInputProps) {
  const [revealed, setRevealed] = useState(false);
  // The icon shows what a click will do. The button's name stays the same, and `aria-pressed`
  // tells the state.
  const Icon = revealed ? EyeOff : Eye;
  return (
    <div className="relative">
      <Input
        type={revealed ? "text" : "password"}
        spellCheck={false}
        autoCapitalize="none"
        className={cn("pr-10", className)}
        {...rest}
      />
      <button
        type="button"
        aria-label={revealLabel}
        aria-pressed={revealed}
        disabled={rest.disabled}
        onClick={() => setRevealed(!revealed)}
        className="absolute inset-y-0 right-0 grid w-10 place-items-center rounded-md text-muted hover:text-ink focus-visible:-outline-offset-2"
      >
        <Icon aria-hidden="true" className="size-4.5" />
      </button>
    </div>
  );
}
