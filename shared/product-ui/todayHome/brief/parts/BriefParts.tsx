/*
 * Draws the content of a brief card from a flat table of elements that name one another by id. The
 * walk starts at the root, finds the component for each element's type and hands it the element's
 * props together with its children, already drawn. Props arrive as untyped values, so the parts
 * narrow them where they use them, and leave out most of what isn't usable text. Apart from the
 * translations and number formats that a few parts fetch through hooks, what is drawn depends on
 * the props alone.
 */
import { isString, ownValue, recordsIn, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import CalendarClock from "lucide-react/icons/calendar-clock";
import Circle from "lucide-react/icons/circle";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleDashed from "lucide-react/icons/circle-dashed";
import CircleDot from "lucide-react/icons/circle-dot";
import GitCompareArrows from "lucide-react/icons/git-compare-arrows";
import Scale from "lucide-react/icons/scale";
import Signpost from "lucide-react/icons/signpost";
import type { ReactNode } from "react";
import { cn } from "../../../components/cn.ts";
import { Badge, type BadgeTone } from "../../../components/feedback/Badge.tsx";
import { decorativeIcon, type Icon } from "../../../components/icon.tsx";
import { useFormat, useTranslate } from "../../../i18n/useTranslate.ts";
import { BarChart, MetricStrip } from "../../../structuredViews/figures.tsx";
import { briefMetricPresentation, type BriefCardSpec, type BriefPartComponent } from "./presentation.ts";
import { workStatusLabel, type WorkStatusKind } from "./status.ts";

/**
 * Only Group and BriefCard place the children; the other parts ignore them, so elements nested
 * under those don't show.
 */
interface PartProps {
  readonly props: ValueRecord;
  readonly children?: ReactNode;
}

/**
 * An empty string counts as no text, which lets callers write `textOf(x) && …` and get no empty
 * element. A string of spaces still passes.
 */
const textOf = (value: unknown) => (isString(value) && value !== "" ? value : undefined);
const rowsOf = ({ rows }: ValueRecord) => recordsIn(rows);

/**
 * Takes the raw prop value, so callers can pass a label without checking it first.
 */
function Label({ children }: { readonly children: unknown }) {
  const text = textOf(children);
  return text && <strong className="block font-semibold">{text}</strong>;
}

function Body({ props: { text } }: PartProps) {
  return textOf(text) && <p className="whitespace-pre-wrap">{textOf(text)}</p>;
}

/**
 * Icon, badge tone and icon colour for each kind. The Record type makes a new kind a compile error
 * until it has its entry here.
 */
const STATUS: Readonly<Record<WorkStatusKind, readonly [Icon, BadgeTone, string]>> = {
  done: [CircleCheck, "success", "text-success-ink"],
  blocked: [CircleAlert, "danger", "text-danger-ink"],
  active: [CircleDot, "accent", "text-accent-ink"],
  pending: [CircleDashed, "neutral", "text-muted"],
};

function Status({ props }: PartProps) {
  const t = useTranslate();
  const { kind, label, status, statusKind } = props;
  // A missing kind turns into the key "undefined", which has no entry, and so gets the plain
  // circle. The kind decides only the looks; the wording of the badge comes from `status`, and
  // without that there is no badge.
  const [icon, tone, ink] = ownValue(STATUS, String(statusKind)) ?? [Circle, "neutral", "text-muted"];
  return (
    <div className="today-brief-part-status grid gap-1" data-kind={kind} data-status={statusKind}>
      <div className="flex min-w-0 items-center gap-2">
        {decorativeIcon(icon, ink)}
        <Label>{label}</Label>
        {textOf(status) && <Badge tone={tone}>{workStatusLabel(String(status), t)}</Badge>}
      </div>
      <Body props={props} />
    </div>
  );
}

function Step({ props }: PartProps) {
  const format = useFormat();
  const { kind, label, ordinal } = props;
  // Group makes an `ol` for the same kind, "list". Both conditions must change together, since an
  // `li` belongs directly inside a list.
  const Element = kind === "list" ? "li" : "div";
  // A timeline shows the calendar icon even if it has an ordinal. Otherwise the ordinal 3 gives
  // the marker "3", while the string "3" or no ordinal gives the circle. The test is for the type,
  // so 0 is still shown as a number.
  const marker = kind === "timeline" || typeof ordinal !== "number" ? undefined : format.number(ordinal);
  return (
    <Element className="today-brief-part-step flex gap-2.5" data-kind={kind}>
      {marker === undefined ? (
        decorativeIcon(kind === "timeline" ? CalendarClock : Circle, "mt-0.5 text-accent-ink")
      ) : (
        <span className="min-w-4 font-semibold text-accent-ink tabular-nums">{marker}</span>
      )}
      <div className="min-w-0">
        <Label>{label}</Label>
        <Body props={props} />
      </div>
    </Element>
  );
}

/**
 * Call it at module level only, as PARTS does. A call during rendering would make a new component
 * type each time, and React would remount the part. As a const it must also stand above PARTS.
 */
const withIcon = (name: string, icon: Icon, look = "") =>
  function Part({ props }: PartProps) {
    return (
      <div className={cn(name, "flex gap-2.5", look)} data-kind={props["kind"]}>
        {decorativeIcon(icon, "mt-0.5 text-accent-ink")}
        <div className="min-w-0">
          <Label>{props["label"]}</Label>
          <Body props={props} />
        </div>
      </div>
    );
  };

function Prose({ props }: PartProps) {
  return (
    <div data-kind={props["kind"]}>
      <Label>{props["label"]}</Label>
      <Body props={props} />
    </div>
  );
}

/** Where a value lies between two others. */
function Range({ rows }: { readonly rows: readonly ValueRecord[] }) {
  const format = useFormat();
  // The order of the rows carries the meaning: lower end, marked value, upper end. Nothing is
  // sorted here. With 10, 15 and 30 the dot sits at (15 − 10) / (30 − 10) = 25% of the bar, and
  // the second row is the one set in bold below.
  const [low = 0, middle = 0, high = 0] = rows.map(({ value }) => Number(value));
  return (
    <div className="grid gap-1 text-sm">
      <span className="relative h-2 rounded-full bg-fill">
        <span
          className="absolute top-1/2 size-3 -translate-1/2 rounded-full bg-accent"
          style={{ left: `${((middle - low) / (high - low)) * 100}%` }}
        />
      </span>
      <span className="flex justify-between gap-3 tabular-nums">
        {rows.map(({ label, value, unit }, index) => (
          <span key={index} className={index === 1 ? "font-semibold" : "text-muted"}>
            {textOf(label)} {format.exactNumber(Number(value))}
            {textOf(unit)}
          </span>
        ))}
      </span>
    </div>
  );
}

function Metric({ props }: PartProps) {
  const { kind, label, text } = props;
  const rows = rowsOf(props);
  // The result picks the figure to draw and is also set as a class name. With any value other than
  // the three below, only the label and the text appear.
  const look = briefMetricPresentation(props);
  // The bar chart takes one unit for the whole chart, so the first row's speaks for all; "kg" is
  // passed on as " kg". Each figure also carries its own row's unit as a suffix.
  const unit = textOf(rows[0]?.["unit"]);
  const figures = rows.map((row) => ({
    label: textOf(row["label"]) ?? "",
    value: Number(row["value"]),
    suffix: textOf(row["unit"]) ?? "",
  }));
  return (
    <div className={cn("today-brief-part-metric grid gap-1.5", look)} data-kind={kind}>
      {textOf(label) && <h4 className="text-sm font-medium">{textOf(label)}</h4>}
      {look === "range" && <Range rows={rows} />}
      {look === "bars" && <BarChart title="" items={figures} unit={unit && ` ${unit}`} />}
      {look === "metrics" && <MetricStrip items={figures} />}
      {textOf(text) && <p>{textOf(text)}</p>}
    </div>
  );
}

/**
 * Shows the `display` text of a row, not its `value`, so numbers must be formatted before they get
 * here.
 */
const valueRows = (appearance: "rows" | "inline") =>
  function ValueRows({ props }: PartProps) {
    const isInline = appearance === "inline";
    return (
      <dl className={cn(appearance, "grid gap-x-4 gap-y-1.5", isInline && "grid-cols-2")}>
        {rowsOf(props).map(({ label, display }, index) => (
          <div key={index} className={isInline ? "min-w-0" : "flex min-w-0 justify-between gap-4"}>
            <dt className="text-sm text-muted">{textOf(label)}</dt>
            <dd className={cn("min-w-0", !isInline && "text-right")}>
              <strong className={cn("font-medium", isInline && "text-lg")}>{textOf(display)}</strong>
            </dd>
          </div>
        ))}
      </dl>
    );
  };

function Group({ props, children }: PartProps) {
  // Only a real `true` hides the label; the string "true" doesn't.
  const { kind, label, hideLabel, count, emphasis, width, reading } = props;
  const Element = kind === "list" ? "ol" : "div";
  return (
    <section
      className="today-brief-json-group"
      data-layout={kind}
      data-count={count}
      data-emphasis={emphasis}
      data-width={width}
      data-reading={reading}
    >
      {textOf(label) && hideLabel !== true && <h4 className="mb-1.5 font-medium">{textOf(label)}</h4>}
      <Element className="grid gap-3">{children}</Element>
    </section>
  );
}

function Takeaway({ props: { text, treatment } }: PartProps) {
  const look = treatment === "rail" && "border-l-2 border-accent pl-3";
  return <p className={cn("whitespace-pre-wrap", look)}>{textOf(text)}</p>;
}

/**
 * The type demands an entry for every component a spec can name. Step and Event share one
 * implementation, as do Prose and Detail; within these, `kind` makes the difference.
 */
const PARTS: Readonly<
  Record<BriefPartComponent | "BriefCard" | "Group" | "Takeaway", (props: PartProps) => ReactNode>
> = {
  BriefCard: ({ children }) => children,
  Group,
  Takeaway,
  Status,
  Step,
  Event: Step,
  Compare: withIcon("today-brief-part-compare", GitCompareArrows),
  OptionBlock: withIcon("option", Signpost, "rounded-md bg-fill/60 p-2.5"),
  Decision: withIcon("today-brief-part-decision", Scale),
  GateBlock: withIcon("gate", Signpost, "border-l-2 border-accent pl-3"),
  Prose,
  Detail: Prose,
  Metric,
  ValueRows: valueRows("rows"),
  InlineRows: valueRows("inline"),
};

/** A card's content, drawn with the brief's own parts. */
export function BriefParts({ root, elements }: BriefCardSpec) {
  // Passed straight to `map`, which also hands over the index; a second parameter added here would
  // receive it. No visited ids are remembered, so the elements have to form a tree.
  const draw = (id: string): ReactNode => {
    const part = ownValue(elements, id);
    // An unknown id or type draws nothing, and its children go with it, while its siblings still
    // appear. The own-key check keeps a type such as "constructor" from matching an inherited
    // property, and it is what justifies the cast below.
    if (!part || !Object.hasOwn(PARTS, part.type)) return undefined;
    const Part = PARTS[part.type as keyof typeof PARTS];
    return (
      <Part key={id} props={part.props}>
        {part.children?.map(draw)}
      </Part>
    );
  };
  return draw(root);
}
