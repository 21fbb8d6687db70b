/*
 * Works out which speech models a workspace offers and how to reach them. The settings of a
 * configuration yield endpoints, which are joined with its offerings by model id; a chosen
 * offering is then turned into what the recogniser needs to connect.
 */
import {
  parseSpeechMode,
  parseSpeechModeConfigurations,
  parseSpeechPurposeSelection,
  SPEECH_MODES,
  type SpeechMode,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import type { Configuration } from "./configurations.ts";
import { listOfferings, upstreamOf, type Offering } from "./offerings.ts";
import type { SpeechUpstream } from "./upstream/speech/recognizer.ts";

export interface SpeechEndpoint {
  readonly mode: SpeechMode;
  readonly modelId: string;
  readonly baseUrl: string;
  readonly language: string;
}

export type SpeechOffering = Offering & SpeechEndpoint;

/** The mode that the settings themselves describe. */
export const currentSpeechEndpoint = ({
  settings,
  connections: [connection],
}: Configuration): SpeechEndpoint => ({
  mode: parseSpeechMode(settings["speechMode"]),
  modelId: connection?.modelId ?? "",
  baseUrl: connection?.baseUrl ?? "",
  language: settings["speechLanguage"] ?? "",
});

/** The enabled modes, the one chosen for dictation first. */
export function speechEndpoints(configuration: Configuration): SpeechEndpoint[] {
  const { settings } = configuration;
  const modes = parseSpeechModeConfigurations(settings["speechModeConfigurations"]);
  // Without stored modes the plain settings describe the one endpoint. Modes that are stored but
  // all disabled give an empty list instead.
  if (Object.keys(modes).length === 0) return [currentSpeechEndpoint(configuration)];
  const preferred =
    parseSpeechPurposeSelection(settings["speechPurposeSelection"] ?? "null")?.mode ?? "STREAMING";
  // The preferred mode compares as -1 against another and so moves to the front. Sorting is
  // stable, so the rest keep the order of SPEECH_MODES.
  return SPEECH_MODES.flatMap((mode) => (modes[mode]?.enabled ? [{ ...modes[mode], mode }] : [])).toSorted(
    (one, other) => Number(other.mode === preferred) - Number(one.mode === preferred),
  );
}

/**
 * Configurations are grouped by object identity. An endpoint whose model matches no offering drops
 * out, and where both have a field, the endpoint's value wins.
 */
export const listSpeechOfferings = (plane: ControlPlane, scope: WorkspaceScope): SpeechOffering[] =>
  [...Map.groupBy(listOfferings(plane, scope, "SPEECH"), ({ configuration }) => configuration)].flatMap(
    ([configuration, offerings]) =>
      speechEndpoints(configuration).flatMap((endpoint) =>
        offerings
          .filter(({ model }) => model === endpoint.modelId)
          .map((offering) => ({ ...offering, ...endpoint })),
      ),
  );

/** A language that the administrator has set outranks the speaker's guess. */
export function speechUpstreamOf(
  plane: ControlPlane,
  offering: Omit<SpeechOffering, "name">,
  spokenLanguage = "",
): SpeechUpstream {
  const { mode, baseUrl, modelId: model } = offering;
  // An empty string and "auto" both count as no choice: "auto" in the settings and "ja" from the
  // speaker give "ja".
  const language = [offering.language, spokenLanguage].find((each) => each !== "" && each !== "auto") ?? "";
  const { speechWorkspaceId: appId = "", speechResourceId: keyId = "" } = offering.configuration.settings;
  return { ...upstreamOf(plane, offering), mode, baseUrl, model, language, appId, keyId };
}
