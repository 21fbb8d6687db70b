/*
 * Decides what a fenced block becomes: a chart, a structured view, a notice that it is
 * unavailable, or undefined when it is neither. An open block gets a frame with the title read so
 * far. Once closed, it goes to a lazily loaded view inside an error boundary, and the same frame
 * serves as that view's placeholder.
 */
import {
  classifyJsonRenderBlock,
  readJsonRenderBlockHeading,
  VISUALIZATION_LANGUAGE,
} from "@corvane/client-sdk/structuredViews/blocks.ts";
import type { Translate } from "@corvane/localization";
import type { ReactNode } from "react";
import { RenderBoundary } from "../components/feedback/RenderBoundary.tsx";
import { lazyScreen } from "../start/lazyScreen.tsx";
import { Unavailable, ViewFrame } from "./ViewFrame.tsx";

interface ViewProps {
  readonly code: string;
  readonly readOnly: boolean;
  readonly placeholder: ReactNode;
}

/**
 * Lets `lazyScreen` take the placeholder from the view's own props, so that it can carry the title
 * of the block.
 */
const placeholderOf = ({ placeholder }: ViewProps) => placeholder;
const SnapshotView = lazyScreen<ViewProps>(
  async () => (await import("./SnapshotView.tsx")).SnapshotView,
  placeholderOf,
);
const ChartView = lazyScreen<ViewProps>(
  async () => (await import("./ChartView.tsx")).ChartView,
  placeholderOf,
);

interface Block {
  readonly code: string;
  readonly language?: string | undefined;
  readonly isOpen?: boolean;
}

/** The `renderCodeBlock` hook of `Markdown` for structured views and charts. */
export function renderJsonRenderCodeBlock(
  { code, language, isOpen }: Block,
  t: Translate,
  readOnly = false,
): ReactNode {
  const isChart = language?.toLowerCase() === VISUALIZATION_LANGUAGE;
  const kind = classifyJsonRenderBlock(code, language);
  if (kind === "reference") return <Unavailable code={code}>{t("jsonRender.unavailable")}</Unavailable>;
  if (language?.toLowerCase() === "cvn-chart")
    return <Unavailable code={code}>{t("chart.unavailable")}</Unavailable>;
  // A closed block of unknown kind is not searched for a heading and, unless it is a chart, ends
  // as undefined below.
  const heading = kind || isOpen ? readJsonRenderBlockHeading(code, language) : undefined;
  // A chart goes on without a heading, in a frame without a title.
  if (!isChart && !heading) return undefined;
  const placeholder = <ViewFrame title={heading?.title} />;
  const View = isChart ? ChartView : SnapshotView;
  if (isOpen) return placeholder;
  return (
    <RenderBoundary
      fallback={
        <Unavailable code={code}>{t(isChart ? "chart.unavailable" : "jsonRender.unavailable")}</Unavailable>
      }
    >
      <View code={code} readOnly={readOnly} placeholder={placeholder} />
    </RenderBoundary>
  );
}
