import * as Slot from "radix-ui/slot";
import { useEffect, useRef, type ComponentProps, type KeyboardEvent, type MouseEvent } from "react";
import { isCopyingFiles } from "../../attachments/copying.ts";
import { cn } from "../cn.ts";
import { Spinner } from "../feedback/Spinner.tsx";
import { decorativeIcon, type Icon } from "../icon.tsx";

const tones = {
  primary: "bg-accent text-on-accent hover:bg-accent-strong",
  secondary: "border border-edge/50 bg-surface text-ink shadow-raised hover:bg-fill",
  ghost: "text-ink hover:bg-fill aria-expanded:bg-fill aria-pressed:bg-fill",
  danger: "border border-danger-ink/50 bg-surface text-danger-ink shadow-raised hover:bg-danger-soft",
};

const sizes = {
  compact: "min-h-7 px-2.5 py-0.5 text-sm",
  default: "min-h-8 px-3 py-1",
  large: "min-h-10 gap-2 px-5 py-2",
};

const iconOnlySizes = { compact: "size-7", default: "size-8", large: "size-10" };

export interface ButtonProps extends ComponentProps<"button"> {
  readonly tone?: keyof typeof tones;
  readonly size?: keyof typeof sizes;
  readonly icon?: Icon;
  /** Stands after the text, and belongs to the button's description instead of its name. */
  readonly count?: number | undefined;
  /** A square for one icon. Prefer `IconButton`, which adds the name and tooltip. */
  readonly iconOnly?: boolean;
  /** The action is running: the button keeps its width and the focus, and ignores clicks. */
  readonly busy?: boolean;
  /**
   * It saves or sends the texts beside it, and so waits while one is too long. By default, whatever is primary or can be
   * busy does, unless it is dangerous.
   */
  readonly sends?: boolean;
  /** Draws the only child, such as a link, as the button. */
  readonly asChild?: boolean;
}

export function Button({
  tone = "secondary",
  size = "default",
  icon,
  count,
  iconOnly = false,
  busy,
  sends = tone !== "danger" && (tone === "primary" || busy !== undefined),
  asChild = false,
  className,
  onClick,
  onKeyDown,
  children,
  ...rest
}: ButtonProps) {
  const hasBegun = useRef(false);
  useEffect(() => {
    if (busy) hasBegun.current = true;
  }, [busy]);
  function press(event: MouseEvent<HTMLButtonElement>): void {
    // Many people click everything twice. The action may be over by then, and would be done again.
    const isRepeated = busy || (hasBegun.current && event.detail > 1);
    if (isRepeated || (shared["data-sends"] && isCopyingFiles())) return event.preventDefault();
    hasBegun.current = false;
    onClick?.(event);
  }
  function pressKey(event: KeyboardEvent<HTMLButtonElement>): void {
    // A held key presses it once.
    if (event.repeat && event.key === "Enter" && (sends || busy !== undefined)) event.preventDefault();
    onKeyDown?.(event);
  }
  const shared = {
    "data-slot": "button",
    "data-tone": tone,
    "data-sends": sends || rest.type === "submit" || undefined,
    className: cn(
      "inline-flex shrink-0 items-center justify-center gap-1.5 rounded-md font-medium transition-colors disabled:pointer-events-none disabled:opacity-45",
      tones[tone],
      iconOnly ? iconOnlySizes[size] : sizes[size],
      className,
    ),
    ...rest,
  };
  if (asChild) {
    return (
      <Slot.Root onClick={onClick} onKeyDown={onKeyDown} {...shared}>
        {children}
      </Slot.Root>
    );
  }
  const content = (
    <>
      {decorativeIcon(icon)}
      {children}
      {Boolean(count) && (
        <span aria-hidden="true" className="text-accent-ink tabular-nums">
          {count}
        </span>
      )}
    </>
  );
  return (
    <button
      type="button"
      aria-description={count ? String(count) : undefined}
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={press}
      onKeyDown={pressKey}
      {...shared}
    >
      {busy ? (
        <span className="relative inline-flex items-center gap-[inherit]">
          <Spinner className="absolute inset-0 m-auto" />
          <span className="inline-flex items-center gap-[inherit] opacity-0">{content}</span>
        </span>
      ) : (
        content
      )}
    </button>
  );
}
