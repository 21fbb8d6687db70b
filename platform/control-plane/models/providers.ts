import { chmodSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { isFilledText, isRecord, isTextList, textOf } from "@corvane/client-sdk/validation/values.ts";

/** Somebody who answers chat-completion requests, and which of their models may be used here. */
export interface ModelProvider {
  /** Tells clients how to speak to it, such as DEEPSEEK; CUSTOM for any other. */
  readonly provider: string;
  readonly name?: string;
  readonly baseUrl: string;
  readonly apiKey?: string;
  readonly models: readonly string[];
  readonly visionModels?: readonly string[];
}

export interface ModelProviders {
  readonly providers: readonly ModelProvider[];
  /** Where the file is wrong. Never what stands there, which may be a key. */
  readonly fault?: string;
}

export const modelProvidersFile = (dataRoot: string): string => path.join(dataRoot, "model-providers.json");

/** What stands in it; `"provider": "DEEPSEEK"` and the like tell how a known provider wants to be spoken to. */
export const modelProvidersExample = `[
  {
    "baseUrl": "https://api.example.com/v1",
    "apiKey": "…",
    "models": ["model-name"]
  }
]`;

export const modelProvidersHelp = `Models: agents are answered by a small model made of rules until <folder>/model-providers.json
names a provider that speaks the chat-completions protocol:

${modelProvidersExample}

"name" is what people see. "provider" is one of OPENAI, ANTHROPIC, GOOGLE, DEEPSEEK, KIMI, QWEN, GLM
and so on, where it isn't CUSTOM. "visionModels" names those models that take pictures. The first
model of the first provider is the usual one. Changes count from the next conversation on.`;

/** What a request's header can carry; the "…" of the example is no key. */
const isKey = textOf(/^[\x21-\x7e]+$/);
const isAddress = (value: unknown) =>
  typeof value === "string" && /^https?:$/.test(URL.parse(value)?.protocol ?? "");

const fields: Readonly<Record<string, (value: unknown) => boolean>> = {
  provider: (value) => value === undefined || isWorkspaceModelProvider(value),
  name: (value) => value === undefined || isFilledText(value),
  baseUrl: isAddress,
  apiKey: (value) => value === undefined || isKey(value),
  models: (value) => isTextList(value) && value.length > 0,
  visionModels: (value) => value === undefined || isTextList(value),
};

function parseProviders(text: string): ModelProviders {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (failure) {
    const [place = "JSON"] = /line \d+/.exec((failure as Error).message) ?? [];
    return { providers: [], fault: place };
  }
  const entries: readonly unknown[] = Array.isArray(value) ? value : [value];
  for (const entry of entries) {
    const wrong = Object.keys(fields).find((name) => !isRecord(entry) || !fields[name]?.(entry[name]));
    if (wrong !== undefined) return { providers: [], fault: `"${wrong}"` };
  }
  const providers = entries as (Omit<ModelProvider, "provider"> & { provider?: string })[];
  return { providers: providers.map((entry) => ({ ...entry, provider: entry.provider ?? "CUSTOM" })) };
}

/** What the file says now. A change counts from the next request on. */
export function readModelProviders(dataRoot: string): ModelProviders {
  const file = modelProvidersFile(dataRoot);
  try {
    // People write it with an editor, which lets others read it.
    if (process.platform !== "win32" && statSync(file).mode & 0o077) chmodSync(file, 0o600);
    // Some editors begin a file with a mark, which the decoder drops.
    return parseProviders(new TextDecoder().decode(readFileSync(file)));
  } catch (failure) {
    const { code } = failure as NodeJS.ErrnoException;
    return { providers: [], ...(code !== "ENOENT" && { fault: String(code) }) };
  }
}
