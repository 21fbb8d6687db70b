import { isRecord, parseJson } from "../validation/values.ts";
import type { StructuredHistoryEntry } from "../workbench/history.ts";
import type { CloudTranscriptEntry } from "./sessionRecords.ts";

export const CLOUD_CONTEXT_MARKER = "cvn-workbench-context:v1:";
export const CLOUD_ORCHESTRATION_MARKER = "cvn-workbench-orchestration:v1:";

const MESSAGE_KINDS = new Map<string, string>([
  ["USER", "user-message"],
  ["ASSISTANT", "agent-message"],
]);

/** Only events carry markers: a message that begins like one is still a message. */
export const hasTranscriptMarker = ({ role, text }: CloudTranscriptEntry, marker: string): boolean =>
  role === "EVENT" && text.startsWith(marker);

export const isDedicatedWorkbenchOrchestrationTranscript = (entries: readonly CloudTranscriptEntry[]) =>
  entries.some((entry) => hasTranscriptMarker(entry, CLOUD_ORCHESTRATION_MARKER));

/** History entries never change in place, so each is serialised once however often its session is uploaded. */
const converted = new WeakMap<StructuredHistoryEntry, CloudTranscriptEntry>();

function toTranscriptEntry(entry: StructuredHistoryEntry): CloudTranscriptEntry {
  const { sequence, at, ...rest } = entry;
  const place = { sequence, at: Math.round(at) };
  if (rest.kind !== "user-message" && rest.kind !== "agent-message")
    return { ...place, role: "EVENT", text: "", details: JSON.stringify(rest) };
  const { kind, text, ...details } = rest;
  const role = kind === "user-message" ? "USER" : "ASSISTANT";
  return { ...place, role, text, details: JSON.stringify(details) };
}

export const cloudTranscriptFromHistory = (
  history: readonly StructuredHistoryEntry[],
): CloudTranscriptEntry[] =>
  history.map((entry) => {
    const result = converted.get(entry) ?? toTranscriptEntry(entry);
    converted.set(entry, result);
    return result;
  });

/** Leaves markers out. The entries come from another machine: the caller validates them. */
export const cloudHistoryFromTranscript = (entries: readonly CloudTranscriptEntry[]): unknown[] =>
  entries.flatMap(({ sequence, at, role, text, details }) => {
    const rest = parseJson(details ?? "");
    const kind = MESSAGE_KINDS.get(role);
    if (kind) return [{ ...(isRecord(rest) && rest), sequence, at, kind, text }];
    return isRecord(rest) ? [{ ...rest, sequence, at }] : [];
  });

/** What the cloud holds of a transcript at one revision, so that a write need send only what differs. */
export class CloudWorkbenchTranscriptSync {
  readonly revision: number;
  readonly entries: ReadonlyMap<number, CloudTranscriptEntry>;

  constructor(revision: number, transcript: readonly CloudTranscriptEntry[]) {
    this.revision = revision;
    this.entries = new Map(transcript.map((entry) => [entry.sequence, entry]));
  }

  changesTo(transcript: readonly CloudTranscriptEntry[]) {
    const removed = new Set(this.entries.keys());
    const changed = transcript.filter(({ sequence, at, role, text, details }) => {
      removed.delete(sequence);
      const held = this.entries.get(sequence);
      return held?.at !== at || held.role !== role || held.text !== text || held.details !== details;
    });
    return { changed, removed: [...removed] };
  }
}
