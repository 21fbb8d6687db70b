/*
 * Draws containers, cards, lists and tables from properties typed by the catalog. The components
 * hold no state and read no context: containers arrange the children they are given, the others go
 * through their items. Choices that are left open get their default where they are used, and an
 * optional text that is missing takes its wrapper with it. Items are keyed by position, as these
 * components never reorder them.
 */
import type { JsonRenderProps } from "@corvane/client-sdk/structuredViews/catalog.ts";
import Check from "lucide-react/icons/check";
import { Children, type PropsWithChildren } from "react";
import { cn } from "../components/cn.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { ViewIcon } from "./icons.tsx";
import { toneInk } from "./tones.ts";

/** The parts of an edited page, such as the daily brief. */

const GAPS = { small: "gap-2", medium: "gap-4", large: "gap-6" };

/**
 * Both null and undefined lead to the caller's fallback: no gap with the fallback "medium" gives
 * "gap-4".
 */
export const gapClass = (gap: JsonRenderProps<"Stack">["gap"], fallback: keyof typeof GAPS): string =>
  GAPS[gap ?? fallback];

/**
 * The background is passed on as a data attribute; none of the classes here depends on it.
 */
export const Page = ({ background, children }: PropsWithChildren<JsonRenderProps<"Page">>) => (
  <div data-background={background ?? "plain"} className="mx-auto flex w-full max-w-[860px] flex-col gap-4">
    {children}
  </div>
);

/**
 * Looked up without a fallback, so a variant the catalog gains needs an entry here. The empty one
 * is meant: a plain card has neither surface nor padding.
 */
const CARD_SURFACES = {
  glass: "rounded-lg border border-line bg-surface/80 p-6",
  soft: "rounded-lg bg-fill/60 p-6",
  outline: "rounded-lg border border-line p-3",
  gradient: "rounded-lg bg-linear-to-b from-accent-soft to-surface p-6",
  plain: "",
};

export function Card({
  title,
  eyebrow,
  description,
  variant,
  layout,
  tone,
  icon,
  children,
}: PropsWithChildren<JsonRenderProps<"Card">>) {
  // Without children the heading would be squeezed into the narrower of two columns, two fifths of
  // the width, beside nothing.
  const isSplit = layout === "split" && Children.count(children) > 0;
  // A card without a variant gets the outline surface, but its title stays at normal size; the
  // large title comes with a variant that is named, "outline" included. The icon row is there for
  // an eyebrow alone too, and ViewIcon then gets no name.
  return (
    <div
      data-variant={variant ?? "outline"}
      className={cn(
        "flex flex-col gap-3",
        CARD_SURFACES[variant ?? "outline"],
        isSplit && "md:grid md:grid-cols-[minmax(0,2fr)_minmax(0,3fr)] md:gap-6",
      )}
    >
      <div className="flex flex-col gap-1.5">
        {(eyebrow || icon) && (
          <span className="flex items-center gap-1.5 text-sm text-muted">
            <ViewIcon {...(icon && { name: icon })} tone={tone ?? "blue"} />
            {eyebrow}
          </span>
        )}
        {title && <strong className={variant ? "text-lg leading-snug font-semibold" : ""}>{title}</strong>}
        {description && <span className="text-sm text-muted">{description}</span>}
      </div>
      {Children.count(children) > 0 && <div className="flex min-w-0 flex-col gap-3">{children}</div>}
    </div>
  );
}

/**
 * Without a variant a panel is soft. The rail has a line at its side in place of a fill, and any
 * other variant has neither. The icon is part of the title line, so it is drawn only together with
 * a title.
 */
export const Panel = ({
  title,
  label,
  description,
  variant,
  tone,
  icon,
  children,
}: PropsWithChildren<JsonRenderProps<"Panel">>) => (
  <div
    className={cn(
      "flex min-w-0 flex-col gap-1.5",
      variant === "rail" && "border-l-2 border-line pl-3",
      (variant ?? "soft") === "soft" && "rounded-md bg-fill/60 p-3",
    )}
  >
    {label && <span className="text-xs text-muted">{label}</span>}
    {title && (
      <strong className="flex items-center gap-1.5 font-medium">
        <ViewIcon {...(icon && { name: icon })} tone={tone} />
        {title}
      </strong>
    )}
    {description && <p className="whitespace-pre-wrap">{description}</p>}
    {children}
  </div>
);

/**
 * Connectors are drawn unless they are "none". With a root size of 16px the dot is 8px wide, so
 * the line, 1px wide and 3.5px from the left, runs through its middle. It begins at 14px, inside
 * the dot that ends at 16px, which leaves no gap between them. The last item has none, as nothing
 * follows it.
 */
export const Timeline = ({ connectors, children }: PropsWithChildren<JsonRenderProps<"Timeline">>) => (
  <ol className="flex flex-col">
    {Children.map(children, (child) => (
      <li
        className={cn(
          "relative pb-4 pl-5 last:pb-0",
          connectors !== "none" &&
            "before:absolute before:top-3.5 before:bottom-0 before:left-[3.5px] before:w-px before:bg-line last:before:hidden",
        )}
      >
        <span aria-hidden="true" className="absolute top-2 left-0 size-2 rounded-full bg-accent" />
        {child}
      </li>
    ))}
  </ol>
);

export function BentoGrid({ sidebar, children }: PropsWithChildren<JsonRenderProps<"BentoGrid">>) {
  // toArray leaves out null, undefined and booleans, so that a child that renders nothing can't be
  // taken for the side part.
  const parts = Children.toArray(children);
  // pop also takes the side part out of parts, which is rendered further down. Of three children,
  // the first two are stacked in the wide column and the third stands beside them. A single child
  // stays in the main column and has the full width.
  const side = parts.length > 1 ? parts.pop() : undefined;
  // On the left, the side part is moved by order alone: in the document it still follows the main
  // one, and in a narrow window it stands below it.
  return (
    <div
      className={cn(
        "grid gap-4",
        side && (sidebar === "left" ? "md:grid-cols-[1fr_2fr]" : "md:grid-cols-[2fr_1fr]"),
      )}
    >
      <div className={cn("flex min-w-0 flex-col gap-4", sidebar === "left" && "md:order-last")}>{parts}</div>
      {side && <div className="min-w-0">{side}</div>}
    </div>
  );
}

export const IconLabel = ({ text, icon, tone }: JsonRenderProps<"IconLabel">) => (
  <span className="flex items-center gap-1.5 text-sm font-medium">
    <ViewIcon {...(icon && { name: icon })} tone={tone} />
    {text}
  </span>
);

/**
 * Teal and green share an edge. Without a tone a callout is blue.
 */
const ALERT_EDGES = {
  neutral: "border-line",
  blue: "border-accent-ink",
  teal: "border-success-ink",
  green: "border-success-ink",
  amber: "border-warning-ink",
  red: "border-danger-ink",
};

/** No live region: it is part of a text that was written earlier. */
export const Callout = ({ title, text, tone }: JsonRenderProps<"Alert">) => (
  <div className={cn("border-l-2 py-0.5 pl-3", ALERT_EDGES[tone ?? "blue"])}>
    {title && <strong className="block font-medium">{title}</strong>}
    <p className="whitespace-pre-wrap">{text}</p>
  </div>
);

/**
 * The date has a fixed width and doesn't shrink, so the titles of events below one another line
 * up. Without a date the title begins at the edge.
 */
export const Event = ({ title, date, place, detail, tone }: JsonRenderProps<"Event">) => (
  <div className="flex min-w-0 gap-3">
    {date && <span className={cn("w-24 shrink-0 text-sm tabular-nums", toneInk(tone))}>{date}</span>}
    <div className="min-w-0">
      <strong className="font-medium">{title}</strong>
      {place && <span className="ml-2 text-sm text-muted">{place}</span>}
      {detail && <p className="whitespace-pre-wrap text-muted">{detail}</p>}
    </div>
  </div>
);

/**
 * The colour of the edge isn't the only sign of a state: the current stage has aria-current, and a
 * complete one a check mark. Any other state gets the plain line. A stage is at least 5.5rem wide,
 * so with a root size of 16px, 388px hold four: 4 × 88 plus 3 gaps of 12. What doesn't fit goes to
 * the next row.
 */
export const StageStrip = ({ items }: JsonRenderProps<"StageStrip">) => (
  <ol className="grid grid-cols-[repeat(auto-fit,minmax(5.5rem,1fr))] gap-3">
    {items.map(({ label, detail, state }, index) => (
      <li
        key={index}
        aria-current={state === "current" ? "step" : undefined}
        className={cn(
          "border-t-2 pt-2",
          state === "current" ? "border-accent" : state === "complete" ? "border-success-ink" : "border-line",
        )}
      >
        <span className="flex items-center gap-1 text-sm font-medium">
          {state === "complete" && decorativeIcon(Check, "size-3.5 text-success-ink")}
          {label}
        </span>
        {detail && <span className="text-sm text-muted">{detail}</span>}
      </li>
    ))}
  </ol>
);

/**
 * Columns and values belong together by position alone. The empty cell in the head stands above
 * the row labels; without it each heading would be one column too far to the left. Without columns
 * the whole head is left out.
 */
export const ComparisonRows = ({ columns, items }: JsonRenderProps<"ComparisonRows">) => (
  <table className="w-full text-sm">
    {columns && columns.length > 0 && (
      <thead>
        <tr>
          <td />
          {columns.map((column, index) => (
            <th key={index} scope="col" className="px-2 py-1.5 text-left font-medium">
              {column}
            </th>
          ))}
        </tr>
      </thead>
    )}
    <tbody>
      {items.map(({ label, values }, row) => (
        <tr key={row} className="border-t border-line align-top first:border-t-0">
          <th scope="row" className="w-1/4 py-1.5 pr-2 text-left font-normal text-muted">
            {label}
          </th>
          {values.map((value, index) => (
            <td key={index} className="px-2 py-1.5">
              {value}
            </td>
          ))}
        </tr>
      ))}
    </tbody>
  </table>
);

/**
 * Amber and red have a badge tone of their own; every other tone, or none, is neutral.
 */
export const TagGroup = ({ items, tone }: JsonRenderProps<"TagGroup">) => (
  <div className="flex flex-wrap gap-1.5">
    {items.map((item, index) => (
      <Badge key={index} tone={tone === "amber" ? "warning" : tone === "red" ? "danger" : "neutral"}>
        {item}
      </Badge>
    ))}
  </div>
);

/**
 * The div around each pair makes it one cell of the grid. Without it, a label and its text would
 * be placed as two separate cells.
 */
export const FactPanel = ({ title, items }: JsonRenderProps<"FactPanel">) => (
  <div className="flex flex-col gap-2">
    {title && <strong className="font-medium">{title}</strong>}
    <dl className="grid grid-cols-[repeat(auto-fit,minmax(12rem,1fr))] gap-x-6 gap-y-2">
      {items.map(({ label, text }, index) => (
        <div key={index} className="min-w-0">
          <dt className="text-sm text-muted">{label}</dt>
          <dd>{text}</dd>
        </div>
      ))}
    </dl>
  </div>
);

/**
 * The numbers come from the list itself, so the order of the items is the order of the steps. An
 * item's title is renamed because the plan's own title has the same name.
 */
export const ActionPlan = ({ title, items }: JsonRenderProps<"ActionPlan">) => (
  <div className="flex flex-col gap-2">
    {title && <strong className="font-medium">{title}</strong>}
    <ol className="flex list-decimal flex-col gap-1.5 pl-5 marker:text-muted">
      {items.map(({ title: step, detail }, index) => (
        <li key={index}>
          {step}
          {detail && <span className="block text-sm text-muted">{detail}</span>}
        </li>
      ))}
    </ol>
  </div>
);

/**
 * A missing state counts as unknown, and so looks neutral and not like a lost connection.
 */
const CONNECTION_TONES = { connected: "success", disconnected: "warning", unknown: "neutral" } as const;

export const ConnectionStatus = ({ label, state }: JsonRenderProps<"ConnectionStatus">) => (
  <Badge dot tone={CONNECTION_TONES[state ?? "unknown"]}>
    {label}
  </Badge>
);
