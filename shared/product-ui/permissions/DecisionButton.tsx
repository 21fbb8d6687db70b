import type { KeyboardEvent } from "react";
import { Button, type ButtonProps } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { ReadingLabel } from "./ReadingLabel.tsx";
import type { Reading } from "./useReading.ts";

interface DecisionButtonProps extends Omit<ButtonProps, "asChild" | "onClick"> {
  readonly reading: Reading;
  readonly onClick: () => void;
}

/** Decides on what has been read. Before that a click goes on to the rest of it. */
export function DecisionButton({ reading, onClick, className, children, ...props }: DecisionButtonProps) {
  const { isLong, isRead, isRested, readOn } = reading;
  const isResting = !isRested && !isLong;
  return (
    <Button
      {...props}
      aria-disabled={isResting || props["aria-disabled"]}
      className={cn(
        className,
        isLong && "bg-accent-soft text-accent-ink hover:bg-accent-soft",
        isResting && "opacity-45",
      )}
      // A held key is no decision.
      onKeyDown={(event: KeyboardEvent) => event.repeat && event.preventDefault()}
      onClick={() => {
        if (isRested) onClick();
        else if (!isRead) readOn();
      }}
    >
      <ReadingLabel reading={reading}>{children}</ReadingLabel>
    </Button>
  );
}
