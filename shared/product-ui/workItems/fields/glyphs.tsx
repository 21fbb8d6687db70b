/*
 * Draws the small icons for status, priority and label colour. Status icons come from a table that
 * pairs a colour with a shape built from a ring or a solid disc, while priority icons are drawn
 * from a level. Values that are not known get a neutral icon instead of an error, so a new status
 * or priority doesn't break a list.
 */
import type { ReactNode } from "react";
import { cn } from "../../components/cn.ts";

/** Decorative: the shape distinguishes them without colour, and a name stands beside them. */
const Glyph = ({ className, children }: { readonly className: string; readonly children: ReactNode }) => (
  <svg
    aria-hidden="true"
    viewBox="0 0 16 16"
    fill="none"
    strokeWidth="1.5"
    strokeLinecap="round"
    strokeLinejoin="round"
    className={cn("size-4 shrink-0", className)}
  >
    {children}
  </svg>
);

/**
 * Radius 6.25 plus half the stroke of 1.5 reaches 7, the radius of the solid disc below, so both
 * kinds look equally large.
 */
const ring = <circle cx="8" cy="8" r="6.25" stroke="currentColor" />;
const filled = (path: string) => (
  <>
    {ring}
    <path d={path} fill="currentColor" />
  </>
);
/**
 * The mark is drawn after the disc and in the surface colour, so it looks cut out. In the other
 * order the disc would cover it.
 */
const marked = (path: string) => (
  <>
    <circle cx="8" cy="8" r="7" fill="currentColor" />
    <path d={path} className="stroke-surface" />
  </>
);

const STATUS_GLYPHS = new Map<string, readonly [colour: string, shape: ReactNode]>([
  ["BACKLOG", ["text-edge [stroke-dasharray:1.4_3.5]", ring]],
  ["IN_PROGRESS", ["text-warning-ink", filled("M8 4a4 4 0 0 1 0 8z")]],
  ["IN_REVIEW", ["text-accent-ink", filled("M8 4a4 4 0 1 1-4 4h4z")]],
  ["DONE", ["text-success-ink", marked("m5 8.2 2 2 4-4.2")]],
  ["BLOCKED", ["text-danger-ink", marked("M5 8h6")]],
  ["CANCELLED", ["text-edge", marked("m5.7 5.7 4.6 4.6m0-4.6-4.6 4.6")]],
]);

export function WorkStatusIcon({
  status,
  className,
}: {
  readonly status: string;
  readonly className?: string;
}) {
  // An unknown status gets a plain ring, set apart from BACKLOG by its unbroken line.
  const [colour, shape] = STATUS_GLYPHS.get(status) ?? ["text-edge", ring];
  return <Glyph className={cn(colour, className)}>{shape}</Glyph>;
}

export function WorkPriorityIcon({
  priority,
  className,
}: {
  readonly priority: string;
  readonly className?: string;
}) {
  // Handled apart because it is a filled square with an exclamation mark, not a step on the bar
  // scale.
  if (priority === "URGENT") {
    return (
      <Glyph className={cn("text-danger-ink", className)}>
        <rect x="1.5" y="1.5" width="13" height="13" rx="3" fill="currentColor" />
        <path d="M8 4.6v4M8 11.3v.1" className="stroke-surface" />
      </Glyph>
    );
  }
  // Any other value gives -1 and is drawn as three dashes. For MEDIUM the level is 1, so bars 0
  // and 1 are solid and bar 2 is faded to 0.25. Each y is 13.5 less the height, which stands all
  // bars on the same baseline.
  const level = ["LOW", "MEDIUM", "HIGH"].indexOf(priority);
  return (
    <Glyph className={cn("text-muted", className)}>
      {level < 0 ? (
        <path d="M2.5 8h1.5M7.25 8h1.5M12 8h1.5" className="stroke-edge" />
      ) : (
        [5, 8, 11].map((height, bar) => (
          <rect
            key={height}
            x={2 + bar * 4.5}
            y={13.5 - height}
            width="3"
            height={height}
            rx="1"
            fill="currentColor"
            opacity={bar > level ? 0.25 : 1}
          />
        ))
      )}
    </Glyph>
  );
}

/**
 * Takes any CSS colour as an inline style, since label colours are data and can't be known as
 * class names. It is hidden from screen readers, so a name must stand beside it.
 */
export const WorkLabelDot = ({ color }: { readonly color: string }) => (
  <span aria-hidden="true" className="size-2 shrink-0 rounded-full" style={{ background: color }} />
);
