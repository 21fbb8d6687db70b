/*
 * Binds the desktop bridge's brief calls to one workspace, member and language, so that a caller
 * needs to name none of them. Calls that take a brief request go through unwrapDesktopBriefResult,
 * while settings, batches and the fallback weather hand on the bridge's promise as it is. The
 * object keeps no state of its own, so another member, workspace or language needs another object.
 */
import { todayBriefEditionPort } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import type { BriefRequest, TodayBriefSource } from "@corvane/client-sdk/todayHome/brief/source.ts";
import { unwrapTodayMomentsActionResult } from "@corvane/client-sdk/todayHome/moments/actionResult.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { collectDesktopTodayBrief, type BriefBridge } from "./collect.ts";

/**
 * Applies to the collection only; the other calls of the source get no limit from here.
 */
const SOURCE_LIMIT_MS = 5000;

/** Under an execution, the host answers with an envelope: a failure's own fields don't survive the bridge. */
async function unwrapDesktopBriefResult<Value>(
  { execution }: BriefRequest,
  result: Promise<unknown>,
): Promise<Value> {
  // A rejected call throws here, before anything is unwrapped. The cast below checks nothing at
  // run time, so Value is only as right as the caller's choice of it.
  const value = await result;
  return (execution ? unwrapTodayMomentsActionResult(value) : value) as Value;
}

/** The brief's way to this desktop's sources, for one member. */
export function createDesktopTodayBriefSource(
  bridge: BriefBridge,
  tenantId: string,
  workspaceId: string,
  actorId: string,
  locale: Locale,
): TodayBriefSource {
  const { productSettings, todayBriefs } = bridge;
  return {
    storageKey: ["today-briefs:v1", tenantId, workspaceId, actorId].join(":"),
    ready: true,
    locale,
    editions: todayBriefEditionPort((call) => productSettings.todayBriefEdition(workspaceId, call), actorId),
    // Without arguments this collects the kind "welcome" with deferNews false. Passing an
    // execution turns deferNews on; nothing else of the execution is used here.
    collect: (kind = "welcome", execution) =>
      collectDesktopTodayBrief(bridge, {
        workspaceId,
        actorId,
        locale,
        kind,
        deferNews: execution !== undefined,
        limitMs: SOURCE_LIMIT_MS,
      }),
    loadSchedule: () => productSettings.getTodayBriefSchedule(workspaceId),
    loadPreferences: () => productSettings.getTodayBriefPreferences(workspaceId),
    savePreferences: (preferences) =>
      productSettings.updateTodayBriefPreferences(workspaceId, preferences, actorId),
    loadInformationPreference: (kind) =>
      productSettings.getTodayInformationPreference(workspaceId, actorId, kind),
    saveInformationPreference: (kind, value) =>
      productSettings.updateTodayInformationPreference(workspaceId, actorId, kind, value),
    searchNews: (context) =>
      unwrapDesktopBriefResult(context, todayBriefs.loadNews(workspaceId, actorId, context)),
    loadFallbackWeather: () => todayBriefs.loadWeather(workspaceId, actorId),
    composeHarness: (request) =>
      unwrapDesktopBriefResult(request, todayBriefs.composeHarness(workspaceId, request, actorId)),
    extractFacts: (request, content) =>
      unwrapDesktopBriefResult(request, todayBriefs.extractFacts(workspaceId, request, content, actorId)),
    synchronizeMemories: (request) =>
      unwrapDesktopBriefResult(request, todayBriefs.synchronizeMemories(workspaceId, request, actorId)),
    // Batches are read and saved under the same workspace and locale, so one saved in a language
    // is asked for in that language again.
    loadBatches: () => productSettings.listTodayBriefBatches(workspaceId, locale),
    saveBatch: (batch) => productSettings.saveTodayBriefBatch(workspaceId, locale, batch),
  };
}
