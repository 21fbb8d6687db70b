import { randomUUID } from "node:crypto";
import { realpath } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import path from "node:path";
import * as z from "zod/mini";
import {
  CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD,
  MAX_CLOUD_DELIVERY_PATHS,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import { failureReport } from "../tools/failureReport.ts";
import { agentFile, agentText, toolCall, type ResourceDelta, type ToolReport } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import { createTranslator } from "../texts/messages.ts";
import { callHost } from "../tools/callHost.ts";
import { resourceEntry } from "../tools/files/places.ts";
import { list } from "../tools/input.ts";
import { defineTool, toToolFailure } from "../tools/tool.ts";
import { Sandbox } from "./sandbox.ts";

const deliverySchema = z.lazy(() =>
  z.object({
    deliveredFiles: z.array(
      z.object({ uri: z.string(), name: z.string(), mediaType: z.string(), size: z.int() }),
    ),
  }),
);
type DeliveredFile = z.infer<typeof deliverySchema>["deliveredFiles"][number];

/** By their path in the sandbox, so that a file delivered twice is attached in its last version. */
const deliveries = new WeakMap<Turn, Map<string, DeliveredFile>>();

/** Returns the copies as outputs of the session, where a file's new version replaces the one before. */
async function deliver(turn: Turn, names: readonly string[]): Promise<ResourceDelta> {
  const { deliveredFiles } = await callHost(
    { turn },
    CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD,
    { paths: names },
    deliverySchema,
  );
  const delivered = deliveries.get(turn) ?? new Map<string, DeliveredFile>();
  deliveries.set(turn, delivered);
  const root = await realpath(turn.session.cwd);
  const files = deliveredFiles.flatMap((file, index) => {
    const name = names[index] ?? file.uri;
    delivered.set(name, file);
    const copy = path.relative(root, fileURLToPath(file.uri)).replaceAll(path.sep, "/");
    return resourceEntry("file", name, { path: copy, change: "generated" }) ?? [];
  });
  return { files };
}

export const deliverFiles = defineTool({
  name: "deliver_files",
  kind: "other",
  isReadOnly: true,
  description:
    "Hands finished files to the user, as attachments of your answer. The user can't open files in the working folder.",
  fields: {
    paths: list(
      z.string(),
      "The files, from the working folder.",
      z.minLength(1),
      z.maxLength(MAX_CLOUD_DELIVERY_PATHS),
    ),
  },
  title: ({ paths }, translate) => translate("deliver", { name: paths.join(", ") }),
  async run({ paths }, { turn }) {
    const names = [...new Set(paths.map((given) => Sandbox.of(turn).nameOf(given.trim())))];
    const resources = await deliver(turn, names);
    return { text: `Attached to your answer: ${names.join(", ")}`, shown: "", resources };
  },
});

/** Trying again would not help. */
const UNDELIVERABLE = /_(?:READ_FAILED:4(?:0[04]|13|22)|TOO_LARGE|INVALID)$/;

/**
 * Delivers what the agent has written but not handed over, and reports that as the calls it didn't make.
 * Returns the files that an outage has kept in the sandbox.
 */
async function deliverWritten(turn: Turn, written: readonly string[]): Promise<string[]> {
  const report = (name: string, outcome: ToolReport) => {
    const title = createTranslator(turn.locale)("deliver", { name });
    turn.update(toolCall(randomUUID(), { title, name: deliverFiles.name, ...outcome }));
  };
  const names: string[] = [];
  const files: object[] = [];
  const postponed: string[] = [];
  for (const name of written) {
    try {
      files.push(...((await deliver(turn, [name])).files ?? []));
      names.push(name);
    } catch (failure) {
      turn.signal.throwIfAborted();
      if (!UNDELIVERABLE.test(failureText(failure))) postponed.push(name);
      // A file that a later command has removed was no result.
      if (!failureText(failure).endsWith("_READ_FAILED:404"))
        report(name, failureReport(turn, toToolFailure(failure)));
    }
  }
  if (names.length > 0) report(names.join(", "), { status: "completed", resources: { files } });
  return postponed;
}

/** A build can write thousands. */
const MAX_ATTACHED = 100;

/** Attaches the turn's results to its answer: what the agent has handed over, or else what it has written. */
export async function attachResults(turn: Turn): Promise<void> {
  // A sub-agent leaves its files to the agent that called it.
  if (!turn.session.hasCapability("cloudAttachmentDelivery")) return;
  const { changed } = Sandbox.of(turn);
  const written = deliveries.has(turn) ? [] : [...changed];
  const latest = written.slice(-MAX_ATTACHED);
  const postponed = await deliverWritten(turn, latest);
  changed.clear();
  for (const name of postponed) changed.add(name);
  const messageId = turn.answerId ?? randomUUID();
  const delivered = [...(deliveries.get(turn)?.values() ?? [])];
  const attached = delivered.slice(-MAX_ATTACHED);
  for (const file of attached) turn.update(agentFile(messageId, file));
  const all = delivered.length + written.length - latest.length;
  if (all === attached.length) return;
  const note = partNote(attached.length, all, "files", { locale: turn.locale });
  turn.update(agentText(messageId, `\n\n${note}`, "final_answer"));
}
