/*
 * Works out which components the palette offers and in what order. Each registered component
 * passes through three filters: what the catalogue says of it, whether it fits the open ends, and
 * whether its words match the query. What remains is translated and sorted, first by how the name
 * begins and then by category. The table of categories supplies both their order and their message
 * keys.
 */
import type { OrchestrationComponent } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { orchestrationComponents } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import {
  componentDescriptionKey,
  componentNameKey,
} from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type { OrchestrationComponentCatalog } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { nameMatchesQuery } from "@corvane/localization";
import type { Translate } from "@corvane/localization/translator.ts";
import { componentFits, type OpenEnd } from "../connections.ts";

export interface PaletteChoice {
  readonly key: string;
  readonly name: string;
  readonly description: string;
  readonly category: OrchestrationComponent["category"];
  /**
   * False keeps the choice in the list but disabled, with the catalogue's reason as its
   * description if there is one.
   */
  readonly isAvailable: boolean;
}

/** In the order in which a flow is made, with their message keys. */
const categories = {
  流程入口: "entry",
  "AI 与协作": "collaboration",
  流程控制: "flow",
  数据获取: "source",
  数据处理: "data",
  文件与知识: "files",
  工具与画布: "canvas",
} as const satisfies Record<OrchestrationComponent["category"], string>;

/**
 * Keys keep the order in which the table is written, so moving a line there reorders the palette.
 */
export const CATEGORIES = Object.keys(categories) as readonly OrchestrationComponent["category"][];

export const categoryName = (category: OrchestrationComponent["category"], t: Translate): string =>
  t(`orchestration.category.${categories[category]}`);

/** What can be added at the place, by the words that somebody types. Before the catalogue is loaded, everything. */
export function paletteChoices(
  catalog: OrchestrationComponentCatalog | undefined,
  ends: readonly OpenEnd[],
  query: string,
  t: Translate,
): PaletteChoice[] {
  const wanted = query.toLowerCase();
  const known = new Map(catalog?.map((component) => [component.key as string, component]));
  const choices = orchestrationComponents.flatMap((component): PaletteChoice[] => {
    const listed = known.get(component.key);
    // Once the catalogue is loaded, a component that it doesn't list counts as hidden.
    const availability = catalog ? (listed?.availability ?? "HIDDEN") : "AVAILABLE";
    if (availability === "HIDDEN" || !ends.every((end) => componentFits(component, end))) return [];
    const name = t(componentNameKey(component));
    const description = t(componentDescriptionKey(component));
    // Whoever looks for a message finds the step that tells members.
    const others = component.key === "native.member" ? t("orchestration.palette.memberWords") : "";
    // The translated name and the registry's own both count. The slice drops the seven characters
    // of "native.", so "native.squad" adds "squad".
    const words = `${name} ${component.name} ${description} ${component.key.slice(7)} ${others}`;
    if (!nameMatchesQuery(words.toLowerCase(), wanted)) return [];
    const isAvailable = availability === "AVAILABLE";
    return [
      {
        key: component.key,
        name,
        description: (!isAvailable && listed?.reason) || description,
        category: component.category,
        isAvailable,
      },
    ];
  });
  const place = ({ category }: PaletteChoice) => CATEGORIES.indexOf(category);
  const begins = ({ name }: PaletteChoice) => (wanted && name.toLowerCase().startsWith(wanted) ? 0 : 1);
  // Names that begin with the query come before those that merely contain it, whatever their
  // category. An empty query gives all of them 1, so the category alone decides, and equals keep
  // the registry's order.
  return choices.toSorted((one, other) => begins(one) - begins(other) || place(one) - place(other));
}
