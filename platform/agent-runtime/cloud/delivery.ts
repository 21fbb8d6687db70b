import { randomUUID } from "node:crypto";
import * as z from "zod/mini";
import { CLOUD_DELIVERY_METHOD, MAX_CLOUD_DELIVERY_PATHS } from "@corvane/client-sdk/cloud/sandbox.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { failureReport } from "../loop/callTool.ts";
import { agentFile, toolCall } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import { createWords } from "../texts/words.ts";
import { callHost } from "../tools/callHost.ts";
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

async function deliver(turn: Turn, names: readonly string[]): Promise<void> {
  const { deliveredFiles } = await callHost(
    { turn },
    CLOUD_DELIVERY_METHOD,
    { paths: names },
    deliverySchema,
  );
  const delivered = deliveries.get(turn) ?? new Map<string, DeliveredFile>();
  deliveries.set(turn, delivered);
  deliveredFiles.forEach((file, index) => delivered.set(names[index] ?? file.uri, file));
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
  title: ({ paths }, words) => words("deliver", { name: paths.join(", ") }),
  async run({ paths }, { turn }) {
    const names = [...new Set(paths.map((path) => Sandbox.of(turn).nameOf(path.trim())))];
    await deliver(turn, names);
    return { text: `Attached to your answer: ${names.join(", ")}`, shown: "" };
  },
});

function reportUndelivered(turn: Turn, name: string, failure: unknown): void {
  turn.signal.throwIfAborted();
  // A later command has removed it, so it was no result.
  if (failureText(failure).endsWith("_READ_FAILED:404")) return;
  const title = createWords(turn.locale)("deliver", { name });
  turn.update(
    toolCall(randomUUID(), {
      title,
      name: deliverFiles.name,
      ...failureReport(turn, toToolFailure(failure)),
    }),
  );
}

/** Attaches the turn's results to its answer: what the agent has handed over, or else what it has written. */
export async function attachResults(turn: Turn): Promise<void> {
  // A sub-agent leaves its files to the agent that called it.
  if (!turn.session.hasCapability("cloudAttachmentDelivery")) return;
  const { changed } = Sandbox.of(turn);
  for (const name of deliveries.has(turn) ? [] : [...changed].slice(-MAX_CLOUD_DELIVERY_PATHS))
    await deliver(turn, [name]).catch((failure: unknown) => reportUndelivered(turn, name, failure));
  changed.clear();
  const messageId = turn.answerId ?? randomUUID();
  for (const file of deliveries.get(turn)?.values() ?? []) turn.update(agentFile(messageId, file));
}
