import { constants, copyFile, mkdir } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import * as z from "zod/mini";
import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { callHost } from "../callHost.ts";
import { authorizePath, changedFile, previewOf, type Place } from "../files/places.ts";
import { choice, flag, optional, text } from "../input.ts";
import { defineTool, describeTool, ToolFailure, type ToolContext } from "../tool.ts";

const FIRST_POLL_MS = 100;
const MAX_POLL_MS = 2000;
const EXTENSIONS: Readonly<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/webp": ".webp",
};

const textResult = z.lazy(() => z.object({ text: z.string() }));
const contentResult = z.lazy(() => z.object({ path: z.string() }));
const jobResult = z.lazy(() =>
  z.object({
    id: z.string(),
    status: z.string(),
    errorCode: z.optional(z.string()),
    mediaType: z.optional(z.string()),
  }),
);

function explain(code: string | undefined): ToolFailure | undefined {
  if (code === "MODEL_PROVIDER_NOT_CONFIGURED" || code === "SPEECH_FILE_PROVIDER_UNSUPPORTED") {
    const advice =
      "The workspace has no model for this. Tell the user that an administrator can add one under Settings → AI models. Don't make up a result.";
    return new ToolFailure("TOOL_MODEL_NOT_CONFIGURED", advice, code);
  }
  return code === "MODEL_USAGE_DENIED"
    ? new ToolFailure("TOOL_MODEL_DENIED", "The user may not use the workspace's model for this.", code)
    : undefined;
}

const callMedia = <Result>(
  context: ToolContext,
  method: string,
  params: ValueRecord,
  schema: Schema<Result>,
) =>
  callHost(context, `corvane/session/${method}`, params, schema).catch((failure: unknown) => {
    throw (failure instanceof ToolFailure && explain(failure.hostCode)) || failure;
  });

const attachmentId = text("The attachmentId that came with the user's message.");

export const transcribeAudio = defineTool({
  name: "transcribe_audio",
  kind: "read",
  isReadOnly: true,
  description: "Writes down what is said in a recording that the user attached.",
  fields: { attachmentId, retry: optional(flag("Starts anew after a transcription has failed.")) },
  title: (_, words) => words("transcribe"),
  async run(input, context) {
    const result = await callMedia(context, "transcribe_audio", input, textResult);
    return { text: result.text || "No speech was recognised." };
  },
});

export const analyzeMedia = defineTool({
  name: "analyze_media",
  kind: "read",
  isReadOnly: true,
  description: "Has a model with vision answer a question about a video or an image that the user attached.",
  fields: { attachmentId, question: text("What to find out, in the user's language.") },
  title: (_, words) => words("analyzeMedia"),
  run: async (input, context) => ({
    text: (await callMedia(context, "analyze_media", { input }, textResult)).text,
  }),
});

export const imageName = (name: string, copy: number, extension: string): string =>
  `${name.replace(/\.(?:png|jpe?g|webp)$/i, "")}${copy > 1 ? `-${copy}` : ""}${extension}`;

/** Saves under the image's real extension, and beside a file of that name instead of over it. */
async function saveImage(source: string, place: Place, extension: string): Promise<Place> {
  await mkdir(path.dirname(place.path), { recursive: true });
  for (let copy = 1; ; copy += 1) {
    const rename = (name: string) => imageName(name, copy, extension);
    try {
      await copyFile(source, rename(place.path), constants.COPYFILE_EXCL);
      return { ...place, path: rename(place.path), name: rename(place.name) };
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
    }
  }
}

export function requireImagePath(given: string): string {
  if (!/[^/\\]\.(?:png|jpe?g|webp)$/i.test(given))
    throw new ToolFailure("TOOL_INPUT_INVALID", "The path must end in .png, .jpg or .webp.");
  return given;
}

/** Runs a generation job to its end. The image lies in the host's cache. */
export async function makeImage(context: ToolContext, request: object) {
  const call = <Result>(operation: object, schema: Schema<Result>) =>
    callMedia(context, "generate_media", { operation }, schema);
  let job = await call({ action: "start", request }, jobResult);
  for (
    let wait = FIRST_POLL_MS;
    job.status === "QUEUED" || job.status === "RUNNING";
    wait = Math.min(wait * 2, MAX_POLL_MS)
  ) {
    await delay(wait, undefined, { signal: context.signal });
    job = await call({ action: "read", jobId: job.id }, jobResult);
  }
  if (job.status !== "SUCCEEDED")
    throw new ToolFailure("TOOL_FAILED", `No image was made: ${job.errorCode}`, job.errorCode);
  const content = await call({ action: "content", jobId: job.id }, contentResult);
  return { path: content.path, extension: EXTENSIONS[job.mediaType ?? ""] ?? ".png" };
}

export const generateImageHeader = describeTool({
  name: "generate_image",
  kind: "edit",
  isReadOnly: false,
  description:
    "Generates an image with the workspace's image model and saves it. Each one costs money, so make only what the user asked for.",
  fields: {
    prompt: text("A full description of the image."),
    path: text("The file to create, from the working folder, such as cover.png."),
    aspectRatio: optional(choice(["1:1", "3:2", "2:3"], "Width to height.")),
  },
  title: ({ path: name }, words) => words("generateImage", { name }),
});

export const generateImage = defineTool({
  ...generateImageHeader,
  async run({ path: given, ...request }, context) {
    const place = await authorizePath(context, requireImagePath(given), "change", "generateImage");
    const image = await makeImage(context, request);
    const saved = await saveImage(image.path, place, image.extension);
    return {
      text: `The image is saved as ${saved.name}.`,
      shown: "",
      output: previewOf(saved),
      resources: changedFile(saved, "generated"),
    };
  },
});
