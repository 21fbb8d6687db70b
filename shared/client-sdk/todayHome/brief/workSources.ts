import type { TodayBriefMaterials } from "./materials.ts";

/** Work items and notices have their own place on the page: the brief doesn't repeat them. */
export function withoutTodayBriefWorkSources({
  notifications: _notifications,
  priorityTopics: _priorityTopics,
  ...materials
}: TodayBriefMaterials): TodayBriefMaterials {
  const isWork = (source: string) => source === "tasks" || source === "notifications";
  const { sourceCoverage, unavailableSources } = materials;
  return {
    ...materials,
    tasks: [],
    pendingTasks: 0,
    unreadNotifications: 0,
    ...(sourceCoverage && { sourceCoverage: sourceCoverage.filter(({ source }) => !isWork(source)) }),
    ...(unavailableSources && {
      unavailableSources: unavailableSources.filter((source) => !isWork(source)),
    }),
  };
}
