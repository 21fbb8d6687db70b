/*
 * Works out what the canvas shows besides the nodes themselves: problems, the edges they concern,
 * and the lanes that edges run in. Store changes go through a short quiet time and an idle moment
 * to the pure analysis, whose result is handed to the canvas. The last result is kept with the
 * definition and sizes it came from, so that lanes are computed again only when something drawn
 * has changed.
 */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { Translate } from "@corvane/localization/translator.ts";
import { replaceEqualDeep } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useRef } from "react";
import { whenIdle } from "../../../data/whenIdle.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { computeBranchEdgeRouting } from "../../layout/edgeRouting.ts";
import { layoutEdges } from "../../layout/layoutRequest.ts";
import type { GraphSession } from "../session/session.ts";
import { collectGraphIssues, type NodeValidationContext } from "../validation/nodeIssues.ts";
import { isDrawnAlike } from "./drawnAlike.ts";
import { defaultNodeSize, type MeasuredSizes } from "./geometry.ts";
import type { CanvasModel, GraphAnalysis } from "./model.ts";
import { passNodes } from "./passing.ts";

const QUIET_MS = 120;
const CLEARANCE = 24;

interface EarlierAnalysis {
  readonly definition: OrchestrationDefinition;
  readonly sizes: MeasuredSizes;
  readonly routes: GraphAnalysis["routes"];
}

export function analyseGraph(
  definition: OrchestrationDefinition,
  sizes: MeasuredSizes,
  context: NodeValidationContext,
  t: Translate,
  earlier?: EarlierAnalysis,
): GraphAnalysis {
  const issues = collectGraphIssues(definition, context, t);
  const edgeIssues = new Set(issues.flatMap(({ edgeId }) => edgeId ?? []));
  // Problems are collected anew on each call, as settings affect them; only the lanes are reused.
  // replaceEqualDeep returns its first argument when both are deeply equal, so sizes rebuilt with
  // the same numbers still count as unchanged.
  if (
    earlier &&
    isDrawnAlike(definition, earlier.definition) &&
    replaceEqualDeep(earlier.sizes, sizes) === earlier.sizes
  )
    return { issues, edgeIssues, routes: earlier.routes };
  const positioned = definition.nodes.map((node) => ({
    id: node.id,
    parentId: node.groupId,
    ...node.position,
    ...(sizes[node.id] ?? defaultNodeSize(node)),
  }));
  const direction = definition.viewport.layoutDirection ?? "DOWN";
  const edges = layoutEdges(definition);
  const routes = computeBranchEdgeRouting(positioned, edges, direction, CLEARANCE);
  return {
    issues,
    edgeIssues,
    routes: passNodes(positioned, edges, direction, CLEARANCE, routes),
  };
}

/** Keeps problems and edge lanes current, a moment after the last change. */
export function useGraphAnalysis(
  session: GraphSession,
  canvas: CanvasModel,
  context: NodeValidationContext,
): void {
  const t = useTranslate();
  const earlier = useRef<EarlierAnalysis>(undefined);
  // Reads the definition and sizes when the timer has run out, not those from when it was set.
  const analyse = useEffectEvent(() => {
    const { definition } = session;
    const { sizes } = canvas;
    const analysis = analyseGraph(definition, sizes, context, t, earlier.current);
    earlier.current = { definition, sizes, routes: analysis.routes };
    canvas.showAnalysis(analysis);
  });
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isStopped = false;
    let analysed: OrchestrationDefinition | undefined;
    const schedule = () => {
      const { definition } = session;
      // Changes that leave nodes and edges the same objects, such as panning, don't restart the
      // wait. The first call passes, since nothing has been analysed yet.
      if (analysed?.nodes === definition.nodes && analysed.edges === definition.edges) return;
      analysed = definition;
      clearTimeout(timer);
      timer = setTimeout(() => {
        timer = undefined;
        // The first picture of a large graph comes before what is wrong with it.
        whenIdle(() => isStopped || analyse());
      }, QUIET_MS);
    };
    schedule();
    const stop = session.store.subscribe(schedule);
    return () => {
      stop();
      // Clearing the timer can't recall a callback already waiting for an idle moment; this flag
      // makes it do nothing.
      isStopped = true;
      clearTimeout(timer);
    };
  }, [session, canvas, context.squads, context.called, t]);
}
