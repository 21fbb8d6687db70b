import {
  classifyJsonRenderBlock,
  readJsonRenderBlockHeading,
  VISUALIZATION_LANGUAGE,
} from "@corvane/client-sdk/structuredViews/blocks.ts";
import type { Translate } from "@corvane/localization";
import { lazy, Suspense, type ReactNode } from "react";
import { RenderBoundary } from "../components/feedback/RenderBoundary.tsx";
import { Unavailable, ViewFrame } from "./ViewFrame.tsx";

const SnapshotView = lazy(() => import("./SnapshotView.tsx"));
const ChartView = lazy(() => import("./ChartView.tsx"));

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
  if (kind === "reference") return <Unavailable>{t("jsonRender.unavailable")}</Unavailable>;
  if (language?.toLowerCase() === "cvn-chart") return <Unavailable>{t("chart.unavailable")}</Unavailable>;
  const heading = kind || isOpen ? readJsonRenderBlockHeading(code, language) : undefined;
  if (!isChart && !heading) return undefined;
  const placeholder = <ViewFrame title={heading?.title} />;
  if (isOpen) return placeholder;
  return (
    <RenderBoundary
      fallback={<Unavailable>{t(isChart ? "chart.unavailable" : "jsonRender.unavailable")}</Unavailable>}
    >
      <Suspense fallback={placeholder}>
        {isChart ? <ChartView code={code} /> : <SnapshotView code={code} readOnly={readOnly} />}
      </Suspense>
    </RenderBoundary>
  );
}
