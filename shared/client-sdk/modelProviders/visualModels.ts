import { parseJson, valueAt } from "../validation/values.ts";

export const VISUAL_KINDS = ["IMAGE", "VIDEO"] as const;
export type VisualKind = (typeof VISUAL_KINDS)[number];

const KINDS_BY_NAME = [
  ["VIDEO", /video|\b(?:sora|veo|t2v)|seedance|hailuo|minimax-h\d|gemini-omni/i],
  ["IMAGE", /image|dall-e|seedream|diffusion|\b(?:flux|t2i)/i],
] as const;

const kindByName = (model: string) => KINDS_BY_NAME.find(([, names]) => names.test(model))?.[0];

/** What a model generates, given its provider's `visualGenerationCapabilities` setting. */
export const visualKindOf = (model: string, capabilities = "{}"): VisualKind =>
  VISUAL_KINDS.find((kind) => kind === valueAt(parseJson(capabilities), model)) ??
  kindByName(model) ??
  "IMAGE";

/** That setting for a save. Where a name says nothing, the default model is for images and any other for video. */
export const visualGenerationCapabilities = (models: readonly string[], defaultModel: string): string =>
  JSON.stringify(
    Object.fromEntries(
      models.map((model) => [model, kindByName(model) ?? (model === defaultModel ? "IMAGE" : "VIDEO")]),
    ),
  );
