import {
  isFilledText,
  isString,
  parseJson,
  isRecord,
  valueAt,
  type ValueRecord,
} from "../validation/values.ts";

/** What a call names as its one file or link: a picked file, a path or an address. */
export interface FileSource {
  readonly upload?: unknown;
  readonly file?: unknown;
  readonly url?: unknown;
}

const lastSegment = (path: string, separator: RegExp) => path.split(separator).at(-1) || undefined;

function linkLabel(link: string): string | undefined {
  const url = URL.parse(link);
  if (!url || !["http:", "https:"].includes(url.protocol)) return undefined;
  const segment = url.pathname.split("/").findLast((each) => each !== "");
  try {
    return segment && `${url.host} / ${decodeURIComponent(segment)}`;
  } catch {
    return undefined;
  }
}

/** Undefined unless there is exactly one. */
export function fileSourceLabel({ upload, file, url }: FileSource): string | undefined {
  if ([upload, file, url].filter((source) => source !== undefined).length !== 1) return undefined;
  const fileName = valueAt(upload, "fileName");
  if (isFilledText(fileName)) return fileName;
  if (isString(file)) return lastSegment(file, /[\\/]/);
  return isString(url) ? linkLabel(url) : undefined;
}

const FIELDS = /"fields"\s*:\s*\[/;
const TOKEN = /"(?:[^"\\]|\\.)*"|[{}[\]]|\s+|[^]/gy;
const CLOSERS: Readonly<Record<string, string>> = { "{": "}", "[": "]" };

/** A form while an agent is still writing the call that creates it: with the fields that are complete. */
export function parseStreamingCreateFormArguments(text: string): ValueRecord | undefined {
  const start = FIELDS.exec(text);
  if (!start) return undefined;
  let end = start.index + start[0].length;
  const open: string[] = [];
  TOKEN.lastIndex = end;
  for (let match = TOKEN.exec(text); match; match = TOKEN.exec(text)) {
    const [token] = match;
    const closer = CLOSERS[token];
    if (closer) open.push(closer);
    else if (token === "}" || token === "]") {
      if (open.pop() !== token) break;
      if (open.length === 0) end = TOKEN.lastIndex;
    } else if (token === '"') break;
  }
  const call = parseJson(`${text.slice(0, end)}]}}`);
  return isRecord(call) && call["operation"] === "workflow.createForm" ? call : undefined;
}
