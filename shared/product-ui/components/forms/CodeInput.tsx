/*
 * Lays one transparent input over six decorative cells and spaces its characters so that each
 * falls into a cell. Typed text is reduced to digits before it reaches the parent, which owns the
 * value. During an input method's composition it passes unfiltered, and the end of the composition
 * filters it.
 */
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { useFieldControl } from "./Field.tsx";
import { useLineGuard } from "./Input.tsx";

/**
 * The pitch in the class below divides by a literal 6, so the two must change together. With 16px
 * to the rem and the full width of 352px, a pitch is (352 + 8) / 6 = 60px: a 52px cell and an 8px
 * gap.
 */
const LENGTH = 6;

/** The digits of whatever was typed or pasted, full-width ones too. */
const digitsOf = (text: string) => text.normalize("NFKC").replace(/\D/g, "").slice(0, LENGTH);

interface CodeInputProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  readonly value: string;
  /**
   * May get other characters while a composition is under way, so a caller can't take every value
   * for digits.
   */
  readonly onValueChange: (digits: string) => void;
}

/**
 * The six digits of a code. It is one input, so pasting, selecting, password managers and screen readers
 * work as anywhere; only its digits stand in cells.
 */
export function CodeInput({ value, onValueChange, className, ...rest }: CodeInputProps) {
  const field = useFieldControl();
  return (
    <div
      className={cn(
        "group @container relative max-w-88 font-mono text-xl [--pitch:calc((100cqw+0.5rem)/6)]",
        className,
      )}
    >
      <div aria-hidden="true" className="flex gap-2">
        {Array.from({ length: LENGTH }, (_, index) => (
          <span
            key={index}
            className="h-11 grow rounded-md border border-edge bg-surface transition-colors group-has-focus-visible:border-accent-ink group-has-aria-invalid:border-danger-ink"
          />
        ))}
      </div>
      <div className="absolute inset-0 overflow-clip">
        <input
          data-slot="code-input"
          inputMode="numeric"
          autoComplete="one-time-code"
          spellCheck={false}
          {...field}
          {...useLineGuard({})}
          className="h-full w-[calc(100%+var(--pitch))] bg-transparent pl-[calc((var(--pitch)-0.5rem-1ch)/2)] tracking-[calc(var(--pitch)-1ch)] outline-none"
          value={value}
          onChange={(event) => {
            // Changing a controlled input's text in mid-composition would disturb the input
            // method, so the raw text goes back as it is.
            const composing = (event.nativeEvent as InputEvent).isComposing;
            onValueChange(composing ? event.target.value : digitsOf(event.target.value));
          }}
          onCompositionEnd={(event) => onValueChange(digitsOf(event.currentTarget.value))}
          {...rest}
        />
      </div>
    </div>
  );
}
