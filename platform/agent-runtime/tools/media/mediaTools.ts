/*
 * Gives the model tools that transcribe or examine an attachment and tools that generate images
 * and videos, with the host doing the work. Requests go through callMedia, which turns some host
 * codes into advice for the model. A generation first passes the checks on extension and consent
 * in generationTools; then the path is authorized, makeMedia runs the job, and saveMedia copies
 * the result out of the host's cache. That order matters, since starting a job costs money. The
 * number of unasked images is kept in the session's consent, which the calls share.
 */
import { constants, copyFile, mkdir } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import * as z from "zod/mini";
import { awakeMs } from "@corvane/client-sdk/async/sleep.ts";
import {
  IMAGE_ASPECT_RATIOS,
  VIDEO_ASPECT_RATIOS,
} from "@corvane/client-sdk/controlPlane/operations/media.ts";
import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import { isOneOf, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { callHost } from "../callHost.ts";
import { authorizePath, changedFile, previewOf, type Place } from "../files/places.ts";
import { choice, count, flag, optional, text } from "../input.ts";
import {
  defineTool,
  describeTool,
  ToolFailure,
  type Tool,
  type ToolContext,
  type ToolResult,
} from "../tool.ts";

/**
 * Waits double from here up to MAX_POLL_MS: 100, 200, 400, 800, 1600, then 2000 ms each time.
 */
const FIRST_POLL_MS = 100;
const MAX_POLL_MS = 2000;
/** As long as a connection may be away while a result is waited for. */
const MAX_SILENCE_MS = 5 * 60_000;
/**
 * The media type that the host reports decides the extension, not the path that was asked for. A
 * type that isn't listed falls back to the first extension of its kind in MEDIA.
 */
const EXTENSIONS = new Map<string, string>([
  ["image/png", ".png"],
  ["image/jpeg", ".jpg"],
  ["image/webp", ".webp"],
  ["video/mp4", ".mp4"],
  ["video/webm", ".webm"],
]);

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

/**
 * Gives undefined for a code it has no advice on, which tells callMedia to pass the failure on as
 * it came.
 */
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
    // What explain doesn't know is rethrown unchanged, so isPassing can still read its hostCode.
    throw (failure instanceof ToolFailure && explain(failure.hostCode)) || failure;
  });

const attachmentId = text("The attachmentId that came with the user's message.");

export const transcribeAudio = defineTool({
  name: "transcribe_audio",
  kind: "read",
  isReadOnly: true,
  description: "Writes down what is said in a recording that the user attached.",
  fields: { attachmentId, retry: optional(flag("Starts anew after a transcription has failed.")) },
  title: (_, translate) => translate("transcribe"),
  async run(input, context) {
    const result = await callMedia(context, "transcribe_audio", input, textResult);
    // An empty transcript is a valid answer, so the model is told in words instead of getting
    // nothing.
    return { text: result.text || "No speech was recognized." };
  },
});

export const analyzeMedia = defineTool({
  name: "analyze_media",
  kind: "read",
  isReadOnly: true,
  description:
    "Has a model that sees or hears answer a question about an image, a video or a recording that the user attached. For the words alone, transcribe a recording instead.",
  fields: { attachmentId, question: text("What to find out, in the user's language.") },
  title: (_, translate) => translate("analyzeMedia"),
  // The fields go under an input key here, while transcribe_audio sends its own at the top level.
  run: async (input, context) => ({
    text: (await callMedia(context, "analyze_media", { input }, textResult)).text,
  }),
});

/** For each answer, whoever works on it. What costs more than that needs a click: a misled model could run up a bill. */
const UNASKED_IMAGES = 4;

/**
 * The extensions are those a requested path may end in. Their order counts: the first is the
 * fallback for an unknown media type.
 */
const MEDIA = {
  IMAGE: { noun: "image", verb: "generateImage", extensions: [".png", ".jpg", ".jpeg", ".webp"] },
  VIDEO: { noun: "video", verb: "generateVideo", extensions: [".mp4", ".webm"] },
} as const;

export interface Generation {
  readonly kind: keyof typeof MEDIA;
  readonly path: string;
}

/**
 * Replaces a known media extension and numbers the copies from the second on: cat.png as .webp
 * gives cat.webp, then cat-2.webp. Any other ending is kept, so notes.txt would become
 * notes.txt.png.
 */
export const mediaName = (name: string, copy: number, extension: string): string =>
  `${name.replace(/\.(?:png|jpe?g|webp|mp4|webm)$/i, "")}${copy > 1 ? `-${copy}` : ""}${extension}`;

export const savedText = ({ kind }: Generation, name: string): string =>
  `The ${MEDIA[kind].noun} is saved as ${name}.`;

/** Saves under the real extension, and beside a file of that name instead of over it. */
async function saveMedia(source: string, place: Place, extension: string): Promise<Place> {
  await mkdir(path.dirname(place.path), { recursive: true });
  // COPYFILE_EXCL checks and creates in one step, so a file that appears meanwhile isn't
  // overwritten. Only EEXIST leads to the next number; any other failure, such as a full disk,
  // ends the loop.
  for (let copy = 1; ; copy += 1) {
    const rename = (name: string) => mediaName(name, copy, extension);
    try {
      await copyFile(source, rename(place.path), constants.COPYFILE_EXCL);
      // Path and name are changed alike, so the name that is reported matches the file on disk.
      return { ...place, path: rename(place.path), name: rename(place.name) };
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
    }
  }
}

/** What the host says of a connection that is away, and of a login that was renewed meanwhile. */
const isPassing = (failure: unknown) =>
  failure instanceof ToolFailure &&
  isOneOf(failure.hostCode, ["MEDIA_GENERATION_FAILED", "MEDIA_GENERATION_ACCESS_DENIED"]);

/** Runs a generation job to completion. The result is in the host's cache. */
export async function makeMedia(context: ToolContext, { path: _path, ...request }: Generation) {
  // The path stays out of the request: the host only makes the media, and saving is done here.
  const call = <Result>(operation: object, schema: Schema<Result>) =>
    callMedia(context, "generate_media", { operation }, schema);
  /** It is paid for by now, so a hiccup must not lose it. */
  async function persist<Result>(operation: object, schema: Schema<Result>): Promise<Result> {
    // Each call of persist gets its own deadline, so it limits a run of failures and not the
    // length of a job that keeps answering.
    const end = awakeMs() + MAX_SILENCE_MS;
    for (let wait = FIRST_POLL_MS; ; wait = Math.min(wait * 2, MAX_POLL_MS))
      try {
        return await call(operation, schema);
      } catch (failure) {
        // The time is checked only after a failure, so at least one attempt is made. A failure
        // that isn't passing ends the wait at once.
        if (!isPassing(failure) || awakeMs() > end) throw failure;
        // An abort rejects this delay, and as it stands in the catch block, nothing here swallows
        // that.
        await delay(wait, undefined, { signal: context.signal });
      }
  }
  // The start is not repeated when it fails: no job id is known yet, and another start could mean
  // another paid job.
  let job = await call({ action: "start", request }, jobResult);
  for (
    let wait = FIRST_POLL_MS;
    job.status === "QUEUED" || job.status === "RUNNING";
    wait = Math.min(wait * 2, MAX_POLL_MS)
  ) {
    await delay(wait, undefined, { signal: context.signal });
    job = await persist({ action: "read", jobId: job.id }, jobResult);
  }
  // The loop goes on only for QUEUED and RUNNING, so any other status ends up here, and all but
  // SUCCEEDED count as a failure.
  if (job.status !== "SUCCEEDED")
    throw new ToolFailure(
      "TOOL_FAILED",
      `No ${MEDIA[request.kind].noun} was made: ${job.errorCode}`,
      job.errorCode,
    );
  // This goes through persist as well, or a break at this point would lose a finished result.
  const content = await persist({ action: "content", jobId: job.id }, contentResult);
  return {
    path: content.path,
    extension: EXTENSIONS.get(job.mediaType ?? "") ?? MEDIA[request.kind].extensions[0],
  };
}

/**
 * Name, fields and wording stand apart from the run function, so generationTools can join them to
 * whichever generate it is given.
 */
const generateImageHeader = describeTool({
  name: "generate_image",
  kind: "edit",
  isReadOnly: false,
  description: `Generates an image with the workspace's image model and saves it. Each one costs money, so make only what the user asked for; after ${UNASKED_IMAGES} in an answer they are asked first.`,
  fields: {
    prompt: text("A full description of the image."),
    path: text("The file to create, from the working folder, such as cover.png."),
    aspectRatio: optional(choice(IMAGE_ASPECT_RATIOS, "Width to height.")),
  },
  title: ({ path: name }, translate) => translate("generateImage", { name }),
});

const generateVideoHeader = describeTool({
  name: "generate_video",
  kind: "edit",
  isReadOnly: false,
  description:
    "Generates a short video with the workspace's video model and saves it. It takes minutes and costs much more than an image, so make only what the user asked for; they are asked first.",
  fields: {
    prompt: text("A full description of the scene and of what moves in it."),
    path: text("The file to create, from the working folder, such as intro.mp4."),
    aspectRatio: optional(choice(VIDEO_ASPECT_RATIOS, "Width to height.")),
    seconds: optional(count("Only if the user named a length: each model accepts just a few.")),
  },
  title: ({ path: name }, translate) => translate("generateVideo", { name }),
});

/** The tools for images and video, given how a result is generated and saved. */
export function generationTools(
  generate: (generation: Generation, context: ToolContext) => Promise<ToolResult>,
): Tool[] {
  // The extension is checked first, so a path that can't be used neither takes from the allowance
  // nor raises a question.
  const run = (kind: Generation["kind"]) => async (input: Omit<Generation, "kind">, context: ToolContext) => {
    const { extensions } = MEDIA[kind];
    if (!isOneOf(path.extname(input.path).toLowerCase(), extensions))
      throw new ToolFailure("TOOL_INPUT_INVALID", `The path must end in one of ${extensions.join(", ")}.`);
    const { consent } = context.turn.session;
    // "always" asks before the file is written.
    if (consent.approval !== "always") {
      // At 3 an image still passes and makes it 4; the next one needs a permit, as a video does
      // each time. Nothing is awaited between check and increment, so calls that run side by side
      // can't both take the last free place. An image that fails later isn't given back.
      if (kind === "IMAGE" && consent.unaskedImages < UNASKED_IMAGES) consent.unaskedImages += 1;
      else await context.permits.require("action");
    }
    return generate({ ...input, kind }, context);
  };
  return [
    defineTool({ ...generateImageHeader, run: run("IMAGE") }),
    defineTool({ ...generateVideoHeader, run: run("VIDEO") }),
  ];
}

export const localGenerationTools = generationTools(async (generation, context) => {
  // Must come before makeMedia, so that a path that is refused costs nothing.
  const place = await authorizePath(context, generation.path, "change", MEDIA[generation.kind].verb);
  const media = await makeMedia(context, generation);
  const saved = await saveMedia(media.path, place, media.extension);
  // Uses the path after renaming. It is "created" in each case, because saveMedia doesn't
  // overwrite.
  context.turn.changes.set(saved.path, "created");
  return {
    text: savedText(generation, saved.name),
    shown: "",
    output: previewOf(saved),
    resources: changedFile(saved, "generated"),
  };
});
