/*
 * Computes card positions for the structure graph. Ancestors stand in one column with the topmost
 * first, the current item below them, and its descendants in one centred row per level. The order
 * of the result matters, because the dialog links each ancestor and the current item to the node
 * before it.
 */
import type { WorkItemParentRelation } from "@corvane/client-sdk/workItems/records.ts";
import type { Translate } from "@corvane/localization";

type Item = WorkItemParentRelation & { readonly parentId?: string | undefined };

const TOP = 24;
const TOP_WITHOUT_ANCESTORS = 92;
const ANCESTOR_STEP = 152;
const LEVEL_STEP = 168;
const SIBLING_STEP = 268;

export interface StructureNode {
  readonly item: Item;
  readonly x: number;
  readonly y: number;
  readonly caption: string;
  readonly current: boolean;
  readonly ancestor: boolean;
}

/** `ancestors` run from the direct parent upwards. */
export function layoutWorkItemStructure(
  current: Item,
  ancestors: readonly Item[],
  descendants: readonly Item[],
  t: Translate,
): StructureNode[] {
  const plain = { x: 0, current: false, ancestor: false };
  const nodes: StructureNode[] = ancestors.toReversed().map((item, index) => ({
    ...plain,
    item,
    y: TOP + ANCESTOR_STEP * index,
    caption: t("work.detail.parent"),
    ancestor: true,
  }));
  // With two ancestors at 24 and 176, the current item lands at 328.
  let y = ancestors.length === 0 ? TOP_WITHOUT_ANCESTORS : TOP + ANCESTOR_STEP * ancestors.length;
  nodes.push({ ...plain, item: current, y, caption: t("work.structure.current"), current: true });

  // The current item is left out so that it can't be placed twice, or send the walk below round in
  // a circle.
  const byParent = Map.groupBy(
    descendants.filter(({ id }) => id !== current.id),
    ({ parentId }) => parentId,
  );
  const below = (level: readonly Item[]) => level.flatMap(({ id }) => byParent.get(id) ?? []);
  // Each pass places one level and stops when nobody on it has children. Rows are centred on 0:
  // two siblings stand at -134 and 134, three at -268, 0 and 268.
  for (let level = below([current]); level.length > 0; level = below(level)) {
    y += LEVEL_STEP;
    for (const [index, item] of level.entries())
      nodes.push({
        ...plain,
        item,
        y,
        x: SIBLING_STEP * (index - (level.length - 1) / 2),
        caption: t("work.children.one"),
      });
  }
  return nodes;
}
