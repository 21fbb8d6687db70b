/*
 * Checks the records that accompany a message and shapes them for use. Spreadsheet, data source
 * and excerpt records go whole through a schema, so one bad field refuses the record. Member
 * values are instead sifted one by one, and a card is built from typed data by leaving out its
 * blank optional fields.
 */
import * as z from "zod/mini";
import { looksLikeJson } from "../text/embeddedJson.ts";
import { tryParse } from "../validation/parse.ts";
import { count, line, mapped, piped, sha256Hex, timestamp } from "../validation/schemas.ts";
import { isRecord, isString, isUuid, parseJson } from "../validation/values.ts";

/** Records that travel beside a message. A reader that refuses one returns nothing. */

const looseCount = z.lazy(() =>
  z.union([count, piped(mapped(z.string().check(z.regex(/^\d+$/)), Number), count)]),
);

/**
 * Either count may arrive as a string of digits. It is converted before the comparison, so "12"
 * rows with 3 excluded are compared as 12 and 3.
 */
const spreadsheetRef = z.lazy(() =>
  z
    .object({
      name: z.coerce.string(),
      sha256: sha256Hex,
      sheet: line(160),
      range: line(80),
      dataRows: looseCount,
      excludedRows: looseCount,
    })
    .check(z.refine(({ dataRows, excludedRows }) => excludedRows <= dataRows)),
);

const dataSourceRef = z.lazy(() =>
  z
    .object({
      kind: z.enum(["api", "database", "document-extraction", "file", "inline", "mcp", "tool"]),
      name: z.coerce.string(),
      digest: sha256Hex,
      location: line(240),
      recordCount: looseCount,
      excludedRecords: looseCount,
    })
    .check(z.refine(({ recordCount, excludedRecords }) => excludedRecords <= recordCount)),
);

/**
 * The minimum of 20 characters ignores outer white space, while the maximum of 6000 counts it.
 * Control characters below the space are refused, except tab, line feed and carriage return.
 */
const capturedExcerpt = z.lazy(() =>
  z.object({
    text: z.string().check(
      z.maxLength(6000),
      z.refine((text) => text.trim().length >= 20 && !/[^\t\n\r -\uffff]/.test(text)),
    ),
    sha256: sha256Hex,
    capturedAt: timestamp,
  }),
);

export const parseSpreadsheetAttachmentRef = (value: unknown) => tryParse(spreadsheetRef, value);

export const parseDataSourceRef = (value: unknown) => tryParse(dataSourceRef, value);

/**
 * The result is meant for spreading: a refused excerpt gives an empty object, so no `content` key
 * appears at all.
 */
export function readCapturedContent(record: { readonly content?: unknown }) {
  const content = tryParse(capturedExcerpt, record.content);
  return content ? { content } : {};
}

export interface MemberValue {
  readonly memberId: string;
  readonly memberName?: string;
  readonly memberStatus?: string;
}

export function readMemberValues(given: unknown, type: string): MemberValue[] {
  const value = isString(given) && looksLikeJson(given) ? parseJson(given) : given;
  // A single member is wrapped so that both types share the path below. A "members" value that is
  // no array, or another type, yields an empty list.
  const elements: unknown[] =
    type === "member" ? [value] : type === "members" && Array.isArray(value) ? value : [];
  return elements.flatMap((element) => {
    // An element that is no record is taken as the bare id, which then has no name or status.
    const { actorId, displayName, status } = isRecord(element) ? element : { actorId: element };
    if (!isUuid(actorId)) return [];
    return [
      {
        memberId: actorId,
        ...(isString(displayName) && { memberName: displayName }),
        ...(isString(status) && { memberStatus: status }),
      },
    ];
  });
}

type OptionalText = string | null | undefined;

interface CardSource {
  readonly identifier: string;
  readonly title: string;
  readonly status: string;
  readonly priority: string;
  readonly assignee?: {
    readonly id?: OptionalText;
    readonly displayName?: OptionalText;
    readonly memberStatus?: OptionalText;
  } | null;
  readonly projectName?: OptionalText;
  readonly dueDate?: OptionalText;
}

/**
 * Spreading false, null or an empty string adds no key. The assignee's fields are judged
 * separately: an id of null with the name "Ann" still gives `assigneeName`.
 */
export const toWorkItemCard = ({
  identifier,
  title,
  status,
  priority,
  assignee,
  projectName,
  dueDate,
}: CardSource) => ({
  identifier,
  title,
  status,
  priority,
  ...(isUuid(assignee?.id) && { assigneeId: assignee.id }),
  ...(assignee?.displayName && { assigneeName: assignee.displayName }),
  ...(assignee?.memberStatus && { assigneeStatus: assignee.memberStatus }),
  ...(projectName && { projectName }),
  ...(dueDate && { dueDate }),
});
