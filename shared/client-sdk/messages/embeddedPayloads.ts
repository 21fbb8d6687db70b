/*
 * Writes edit requests as JSON into a prompt, and finds such JSON, or a view snapshot, in a text
 * again. The two halves depend on each other: the search knows a written request by its first two
 * lines, exactly as buildArtifactEditRequest lays them out.
 */
import { trimText } from "../text/trimText.ts";
import { isJsonRenderSnapshot } from "../structuredViews/blocks.ts";
import { findJsonValueEnd } from "../text/embeddedJson.ts";
import { isRecord, parseJson } from "../validation/values.ts";

const ARTIFACT_EDIT_REQUEST = "artifact-edit-request";

export interface ArtifactEditRequest {
  readonly file: {
    readonly path: string;
    readonly name: string;
    readonly attachment?: { readonly id: string } | undefined;
  };
  readonly annotations: readonly { readonly target: unknown; readonly comment: string }[];
}

export function buildArtifactEditRequest(
  prompt: string,
  { annotations, file }: ArtifactEditRequest,
  instruction: string,
  context = "",
): string {
  const edits = annotations
    .map(({ target, comment }) => ({ target, comment: trimText(comment) }))
    .filter(({ comment }) => comment);
  // Without a single comment that has text, the instruction and context are left out as well.
  if (edits.length === 0) return prompt;
  // The type has to stay the first key and the indent two spaces, or WRITTEN_REQUEST no longer
  // matches.
  const request = {
    type: ARTIFACT_EDIT_REQUEST,
    version: 1,
    file: { path: file.path, name: file.name, attachmentId: file.attachment?.id },
    coordinateSpace: "normalized-preview-top-left",
    pageNumbering: "one-based",
    edits,
  };
  return `${prompt}${prompt.trim() && "\n\n"}${instruction}\n${context && `${context}\n\n`}${JSON.stringify(request, undefined, 2)}`;
}

export interface EmbeddedPayloadRange {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

const isPayload = (value: unknown) =>
  isJsonRenderSnapshot(value) || (isRecord(value) && value["type"] === ARTIFACT_EDIT_REQUEST);

/** As it stands below the description of what is marked. */
const WRITTEN_REQUEST = /^\{\n {2}"type": "artifact-edit-request",$/m;

/** Where a text carries JSON that is meant for programs, with the code fence around it. */
export function findEmbeddedPayloadRanges(text: string): EmbeddedPayloadRange[] {
  const ranges: EmbeddedPayloadRange[] = [];
  const request = text.search(WRITTEN_REQUEST);
  const opener = /[{["]/g;
  for (let match = opener.exec(text); match; match = opener.exec(text)) {
    let start = match.index;
    let end = findJsonValueEnd(text, start);
    // With the request at 40 and an unclosed "[" at 10, the search jumps to 40 and goes on with
    // the request's own brace. Without a request the index is -1 and this never applies.
    if (start < request && (end === undefined || end > request)) {
      // What is quoted there may have lost the end of its own quotes and brackets.
      opener.lastIndex = request;
      continue;
    }
    if (end === undefined) break;
    // Strings, arrays and other objects are passed over whole, so a payload nested in them isn't
    // reported.
    if (match[0] === "{" && isPayload(parseJson(text.slice(start, end)))) {
      const opening = /(?<=^|\n)[ \t]*```(?:json)?[ \t]*\r?\n[ \t]*$/i.exec(text.slice(0, start));
      const closing = /^[ \t]*\r?\n[ \t]*```(?=\s|$)/.exec(text.slice(end));
      // The fence counts only if both of its ends are there; the range's text then includes it and
      // is no longer bare JSON.
      if (opening && closing) [start, end] = [opening.index, end + closing[0].length];
      ranges.push({ start, end, text: text.slice(start, end) });
    }
    opener.lastIndex = end;
  }
  return ranges;
}
