/*
 * Two independent readers turn loosely typed notification data into an authorisation picture or a
 * news link. Each gives undefined as soon as one of its checks fails, so a caller gets a complete
 * value or none.
 */
import {
  isDateString,
  isFilledText,
  isRecord,
  isString,
  parseJson,
  type ValueRecord,
} from "../validation/values.ts";

interface Notification {
  readonly category?: string;
  readonly body?: string | null;
  readonly sourceRef?: Readonly<ValueRecord> | null;
}

/**
 * Counts characters of the whole data URL. Base64 writes three bytes as four characters, so the
 * picture itself stays below about 6 MiB.
 */
const MAX_IMAGE_LENGTH = 8 * 1024 * 1024;

/** The picture that the user scans to authorise automatic approvals, while it is valid. */
export function readAutoApprovalAuthorizationImage(
  { body, sourceRef }: Notification,
  now = Date.now(),
): string | undefined {
  if (sourceRef?.["proactiveKind"] !== "auto-approval" || sourceRef["status"] !== "AWAITING_INPUT")
    return undefined;
  const content = parseJson(
    isString(sourceRef["autoApprovalContent"]) ? sourceRef["autoApprovalContent"] : (body ?? ""),
  );
  if (!isRecord(content)) return undefined;
  const { schema, state, expiresAt, image } = content;
  // An unreadable date parses to NaN, and `NaN > now` is false, so the negated comparison refuses
  // it; `<= now` would let it through.
  if (
    schema !== "autoApproval.authorization" ||
    state !== undefined ||
    !isString(expiresAt) ||
    !(Date.parse(expiresAt) > now)
  )
    return undefined;
  return isString(image) &&
    image.length <= MAX_IMAGE_LENGTH &&
    /^data:image\/png;base64,[A-Za-z0-9+/]+={0,2}$/.test(image)
    ? image
    : undefined;
}

export function readNewsSourceLink({
  category,
  sourceRef,
}: Notification): { publisher: string; url: string; publishedAt: string } | undefined {
  const { publisher, url, publishedAt } = sourceRef ?? {};
  if (category !== "news" || !isFilledText(publisher) || publisher.length > 120 || !isDateString(publishedAt))
    return undefined;
  const parsed = isString(url) ? URL.parse(url) : null;
  // Text that is no URL leaves `parsed` null, whose protocol is undefined and so fails here too.
  if (parsed?.protocol !== "https:" || parsed.username || parsed.password) return undefined;
  return { publisher: publisher.trim(), url: parsed.href, publishedAt };
}
