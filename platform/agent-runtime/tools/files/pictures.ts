import type { FileHandle } from "node:fs/promises";
import { shownPicture } from "@corvane/office/shownPicture.ts";
import { requestCompletion } from "../../model/completion.ts";
import { ModelFailure } from "../../model/failure.ts";
import { wholeText } from "../../model/response.ts";
import { waitOut } from "../../loop/waiting.ts";
import { ToolFailure, toToolFailure, type ToolContext, type ToolResult } from "../tool.ts";

export const PICTURE_TYPES: ReadonlyMap<string, string> = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".avif", "image/avif"],
  [".bmp", "image/bmp"],
  [".heic", "image/heic"],
  [".heif", "image/heif"],
]);

const MAX_BYTES = 100 << 20;
/** The gateway puts the workspace's own vision model in this name's place. */
const VISION_MODEL = "__workspace_vision__";
/** What it says where the workspace has none. */
const NO_VISION_MODEL = "WORKBENCH_VISION_MODEL_UNAVAILABLE";
const QUESTION =
  "Describe this picture for somebody who can't see it. Give all text in it word for word, and tables as tables.";

/** The model that looks at pictures, if there is one. */
export function findVision({ turn: { session } }: ToolContext) {
  const { settings, modelLimits } = session;
  const vision = settings.model?.vision === true && !modelLimits.isBlind;
  return settings.model && (vision || settings.model.visionProxy) ? { ...settings.model, vision } : undefined;
}

const unseen = (name: string): ToolFailure =>
  new ToolFailure("TOOL_VISION_UNAVAILABLE", `${name} must be looked at, and no model here can see.`);

export function requireVision(context: ToolContext, name: string) {
  const model = findVision(context);
  if (model) return model;
  throw unseen(name);
}

/** Shows pictures, given as data URLs, to a model that sees, and has them described to one that doesn't. */
export async function showPictures(
  images: readonly string[],
  name: string,
  context: ToolContext,
): Promise<ToolResult> {
  const model = requireVision(context, name);
  if (model.vision) return { text: `${name} is shown in the next message.`, images };
  const content = [
    { type: "text", text: QUESTION },
    ...images.map((url) => ({ type: "image_url", image_url: { url } })),
  ];
  const body = { model: VISION_MODEL, stream: true, messages: [{ role: "user", content }] };
  const response = await waitOut(context.turn, (onAnswer) =>
    requestCompletion(
      model,
      "/vision/chat/completions",
      body,
      { onText: onAnswer, onThought: onAnswer },
      context.signal,
    ),
  ).catch((failure: unknown) => {
    const isMissing = failure instanceof ModelFailure && failure.message.includes(NO_VISION_MODEL);
    throw isMissing ? unseen(name) : failure;
  });
  return { text: wholeText(response) };
}

export async function lookAt(
  file: FileHandle,
  name: string,
  type: string,
  context: ToolContext,
): Promise<ToolResult> {
  requireVision(context, name);
  const { size } = await file.stat();
  if (size > MAX_BYTES)
    throw new ToolFailure("TOOL_FILE_TOO_LARGE", `${name} is too big to look at: ${size} bytes.`);
  const url = await pictureUrl(await file.readFile(), name, type, context);
  return showPictures([url], name, context);
}

async function pictureUrl(
  content: Buffer,
  name: string,
  type: string,
  { signal }: ToolContext,
): Promise<string> {
  return shownPicture(content, type, signal).catch(() => {
    signal.throwIfAborted();
    throw new ToolFailure("TOOL_FILE_TOO_LARGE", `${name} can't be shown: it is damaged or too large.`);
  });
}

/** Adds the pictures that came with a result. The step has acted, so none of them makes it fail. */
export async function withPictures(
  text: string,
  pictures: readonly { readonly data: string; readonly type: string }[],
  context: ToolContext,
): Promise<ToolResult> {
  const model = findVision(context);
  if (!pictures.length || !model) return { text };
  try {
    const images = await Promise.all(
      pictures.map(({ data, type }) => pictureUrl(Buffer.from(data, "base64"), "The picture", type, context)),
    );
    if (model.vision) return { text, images };
    const described = await showPictures(images, "The picture", context);
    return { text: `${text}\n\n[What the pictures show, as another model describes it:]\n${described.text}` };
  } catch (failure) {
    context.signal.throwIfAborted();
    return { text: `${text}\n\n[The pictures can't be seen: ${toToolFailure(failure).message}]` };
  }
}
