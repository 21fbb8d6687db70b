import type { TodayBriefMaterials } from "./materials.ts";

type Cited = readonly [id: string, fields: readonly (string | undefined)[]];

/** What the member works on, in the order of the lists. Memories and news speak for themselves. */
function citedItems(
  { tasks, notifications = [], externalTodoItems = [], conversations }: TodayBriefMaterials,
  sourceIds: readonly string[],
): readonly Cited[] {
  const items: readonly Cited[] = [
    ...tasks.map(({ id, title, status, recentActivity }): Cited => [
      `task:${id}`,
      [title, status, recentActivity],
    ]),
    ...notifications.map(({ id, title, body }): Cited => [`notification:${id}`, [title, body]]),
    ...externalTodoItems.map(({ id, title, nodeName }): Cited => [`external-todo:${id}`, [title, nodeName]]),
    ...conversations.map(({ id, title, excerpt }): Cited => [`conversation:${id}`, [title, excerpt]]),
  ];
  return items.filter(([id]) => sourceIds.includes(id));
}

const joined = (separator: string) => (item: Cited) => item[1].map((field) => field ?? "").join(separator);

/** The items that a card cites, a line for each. */
export const todayBriefCardSourceText = (
  { sourceIds }: { readonly sourceIds: readonly string[] },
  materials: TodayBriefMaterials,
): string => citedItems(materials, sourceIds).map(joined(" ")).join("\n");

/** The items apart, and after them the memories. */
export const todayBriefSourceTexts = (
  materials: TodayBriefMaterials,
  sourceIds: readonly string[],
): string[] => [
  ...citedItems(materials, sourceIds).map(joined("\n")),
  ...materials.memories.filter(({ id }) => sourceIds.includes(`memory:${id}`)).map(({ summary }) => summary),
];
