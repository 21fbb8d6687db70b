import type { Locale } from "@corvane/localization/locales.ts";
import type { TodayBriefBatch, TodayBriefEditionKind } from "../briefBatches.ts";
import type {
  InformationKind,
  TodayBriefPreferences,
  TodayBriefSchedule,
  TodayInformationPreference,
} from "../settings.ts";
import type { TodayBriefEditionPort } from "./editions.ts";
import type { TodayBriefExecutionRef } from "./executionRef.ts";
import type { TodayBriefMaterials } from "./materials.ts";
import type { TodayNewsResult, TodayNewsSearchContext } from "./news.ts";
import type { TodayBriefWeather } from "./weather.ts";

/** What the brief's engine needs of the platform that it runs on, for one member. */
export interface TodayBriefSource {
  /** Of the brief's state in the page's storage; the same in every language. */
  readonly storageKey: string;
  readonly ready: true;
  readonly locale: Locale;
  readonly editions: TodayBriefEditionPort;
  /** Never fails for a source that can't be read. Under an execution, the engine asks for news and weather itself. */
  collect(kind?: TodayBriefEditionKind, execution?: TodayBriefExecutionRef): Promise<TodayBriefMaterials>;
  loadSchedule(): Promise<TodayBriefSchedule>;
  loadPreferences(): Promise<TodayBriefPreferences>;
  savePreferences(preferences: TodayBriefPreferences): Promise<TodayBriefPreferences>;
  loadInformationPreference(kind: InformationKind): Promise<TodayInformationPreference>;
  saveInformationPreference(
    kind: InformationKind,
    value: TodayInformationPreference,
  ): Promise<TodayInformationPreference>;
  searchNews(context: TodayNewsSearchContext): Promise<TodayNewsResult>;
  loadFallbackWeather(): Promise<TodayBriefWeather | undefined>;
  /** One more card. A failure whose details hold the reason "CARD_DEFERRED" means: call again. */
  composeHarness(request: BriefRequest): Promise<unknown>;
  /** The model's answer, as text. */
  extractFacts(request: BriefRequest, content: string): Promise<string>;
  synchronizeMemories(request: BriefRequest): Promise<unknown>;
  /** The editions that the member's computers share, newest first. */
  loadBatches(): Promise<readonly TodayBriefBatch[]>;
  saveBatch(batch: TodayBriefBatch): Promise<unknown>;
}

/** The host checks the rest of it. */
export interface BriefRequest {
  readonly execution?: TodayBriefExecutionRef | undefined;
}
