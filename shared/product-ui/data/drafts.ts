import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import * as z from "zod/mini";
import { knownFiles } from "../attachments/keptFiles.ts";
import { createSignal, onWindowEvent } from "./signal.ts";

/**
 * What was typed and not sent yet. All places that show it share it, and this machine keeps it until then, so
 * nobody has to be asked before a page closes.
 */

const PREFIX = "cvn.draft.v1:";

const drafts = new Map<string, unknown>();
const { emit, subscribe } = createSignal();

// Another window has changed it.
onWindowEvent("storage")((event) => {
  const { key } = event as StorageEvent;
  if (key?.startsWith(PREFIX) && drafts.delete(key.slice(PREFIX.length))) emit();
});

export type DraftSchema<Draft> = z.ZodMiniType<Draft>;

export function readDraft<Draft>(key: string, schema: DraftSchema<Draft>): Draft | undefined {
  if (!drafts.has(key)) {
    const stored = parseJson(localStorage.getItem(PREFIX + key) ?? "");
    drafts.set(key, stored === undefined ? undefined : tryParse(schema, stored));
  }
  return drafts.get(key) as Draft | undefined;
}

/** The keys of what the browser's storage had no room for. It lasts only as long as its window. */
const unkept = new Set<string>();

/** A full storage must not stop the user from typing, but they are asked before the window goes. */
export function keepText(key: string, text: string | undefined): void {
  const before = unkept.size;
  try {
    unkept.delete(key);
    if (text === undefined) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
  } catch {
    unkept.add(key);
  }
  if (unkept.size !== before) emit();
}

export const useHasUnkeptDrafts = (): boolean => useSyncExternalStore(subscribe, () => unkept.size > 0);

function store(key: string, draft: object | undefined): void {
  drafts.set(key, draft);
  keepText(PREFIX + key, draft && JSON.stringify(draft));
}

/** Undefined removes it. What JSON can't hold lasts until the page is reloaded. */
export function writeDraft(key: string, draft: object | undefined): void {
  store(key, draft);
  if (draft) requestSeedOf(key);
  else forgetRequestId(key);
  emit();
}

/** The keys that begin so and have a draft. */
export function draftKeys(prefix: string): readonly string[] {
  const stored = Object.keys(localStorage).flatMap((key) =>
    key.startsWith(PREFIX) ? [key.slice(PREFIX.length)] : [],
  );
  const isKept = (key: string) =>
    key.startsWith(prefix) && (!drafts.has(key) || drafts.get(key) !== undefined);
  return [...new Set([...drafts.keys(), ...stored])].filter(isKept).toSorted();
}

/** For drafts that were kept under keys without their workspace, with which they have to go. */
export function moveDrafts(from: string, to: string): void {
  for (const key of Object.keys(localStorage).filter((each) => each.startsWith(PREFIX + from))) {
    const moved = to + key.slice(PREFIX.length + from.length);
    const draft = localStorage.getItem(key) ?? "";
    // A long one may not fit twice.
    localStorage.removeItem(key);
    try {
      localStorage.setItem(PREFIX + moved, draft);
      drafts.delete(moved);
    } catch {
      localStorage.setItem(key, draft);
    }
  }
}

/** Changes only with the keys, not with each draft. */
export const useDraftKeys = (prefix: string): readonly string[] => {
  const keys = useSyncExternalStore(subscribe, () => draftKeys(prefix).join("\n"));
  return useMemo(() => (keys === "" ? [] : keys.split("\n")), [keys]);
};

/** The key names the account and the workspace. */
export const useDraft = <Draft extends object>(key: string, schema: DraftSchema<Draft>): Draft | undefined =>
  useSyncExternalStore(subscribe, () => readDraft(key, schema));

/** What is being sent now, by the key of its draft. */
const sending = new Map<string, readonly [input: unknown]>();

/**
 * Every draft is sent through here. It stays until it is accepted, so that a failure loses nothing, but whoever comes
 * back to it meanwhile finds it being sent. A second call is ignored then, and resolves to nothing.
 */
export async function sendDraft<Result>(
  key: string,
  send: () => Promise<Result>,
  input?: unknown,
): Promise<Result | undefined> {
  if (sending.has(key)) return undefined;
  sending.set(key, [input]);
  emit();
  try {
    return await send();
  } finally {
    sending.delete(key);
    emit();
  }
}

const requestSchema = z.lazy(() => z.object({ id: z.string() }));
const requestKeyOf = (key: string) => `request:${key}`;

/** Stored with the draft's first letter, since what is stored in the last second before a crash is lost. */
function requestSeedOf(key: string): string {
  const known = readDraft(requestKeyOf(key), requestSchema);
  if (known) return known.id;
  const id = createUuidV7();
  store(requestKeyOf(key), { id });
  return id;
}

/** Tells a draft from the next one under its key. */
export const draftIdOf = (key: string): string | undefined => readDraft(requestKeyOf(key), requestSchema)?.id;

/** How many digits an id ends with. */
const LAST_GROUP = 12;

/**
 * Under which a draft is sent. The same draft has the same id until it has been accepted, also after a restart: what is sent
 * again after a lost response then arrives once.
 */
export function requestIdOf(key: string, input?: unknown): string {
  const files = knownFiles(key).map(({ name, size, lastModified }) => [name, size, lastModified]);
  const fingerprint = todayBriefSourceFingerprint([drafts.get(key), files, input]).slice(-LAST_GROUP);
  return requestSeedOf(key).slice(0, -LAST_GROUP) + fingerprint;
}

export function forgetRequestId(key: string): void {
  if (readDraft(requestKeyOf(key), requestSchema)) store(requestKeyOf(key), undefined);
}

/** The input of the call that is sending the draft, from whichever place. */
export const useSendingDraft = (key: string): readonly [input: unknown] | undefined =>
  useSyncExternalStore(subscribe, () => sending.get(key));

/** What stays of a text once its beginning has been sent. One that was changed elsewhere stays whole. */
export const writtenSince = (sent: string, now: string): string =>
  now.startsWith(sent) ? now.slice(sent.length) : now;

const textSchema = z.lazy(() => z.object({ text: z.string() }));

/** One text, kept until it is sent; undefined while nobody has begun it. */
export function useTextDraft(key: string) {
  const text = useDraft(key, textSchema)?.text;
  const setText = useCallback(
    (next: string | undefined) => writeDraft(key, next === undefined ? undefined : { text: next }),
    [key],
  );
  return [text, setText] as const;
}

/**
 * State of a page that asks before it gives up what was typed: `keep` says what of it outlives a crash, and nothing
 * does once the page is left.
 */
export function useKeptState<State>(
  key: string,
  schema: DraftSchema<State>,
  keep: (state: State | undefined) => object | undefined,
) {
  const [state, setState] = useState(() => readDraft(key, schema));
  useEffect(() => writeDraft(key, keep(state)), [key, keep, state]);
  useEffect(() => () => writeDraft(key, undefined), [key]);
  return [state, setState] as const;
}
