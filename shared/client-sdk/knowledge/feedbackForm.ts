import { isRecord, isString } from "../validation/values.ts";

/** Takes a search's rating with `files`, which are `FeedbackPicture`s. */
export const FEEDBACK_FORM_RESOURCE = "search/feedback-form";

export const MAX_FEEDBACK_PICTURES = 3;
export const MAX_FEEDBACK_PICTURE_BYTES = 5 * 1024 * 1024;

/** A picture that a member adds to the rating of a search. */
export interface FeedbackPicture {
  readonly name: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

function isPicture(value: unknown): value is FeedbackPicture {
  if (!isRecord(value)) return false;
  const { name, mediaType, bytes } = value;
  return (
    isString(name) &&
    isString(mediaType) &&
    /^image\/(?:png|jpeg|webp)$/.test(mediaType) &&
    bytes instanceof Uint8Array &&
    bytes.length > 0 &&
    bytes.length <= MAX_FEEDBACK_PICTURE_BYTES
  );
}

/** The form of a search rating with pictures; nothing for any other request, which is sent as JSON. */
export function knowledgeFeedbackFormData(path: string, body: unknown): FormData | undefined {
  if (path !== FEEDBACK_FORM_RESOURCE || !isRecord(body)) return undefined;
  const { files, ...rating } = body;
  if (!Array.isArray(files) || files.length > MAX_FEEDBACK_PICTURES || !files.every(isPicture))
    throw new Error("invalidInput");
  const form = new FormData();
  form.set("feedback", JSON.stringify(rating));
  for (const { name, mediaType, bytes } of files)
    form.append("file", new Blob([bytes], { type: mediaType }), name);
  return form;
}
