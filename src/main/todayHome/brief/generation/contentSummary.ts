/*
 * Sends one question to the control plane's summary endpoint and returns the text of the answer.
 * The caller supplies the identity checks, the time limit and the errors, so the same path serves
 * facts, briefs, profiles and the diary.
 */
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { ContentSummaryRequest } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import type { TodayBriefCore } from "../core.ts";
import type { BriefCaller } from "./prepare.ts";

interface SummaryOptions {
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
  readonly fetch?: typeof fetch | undefined;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  /** What a refused request fails with. */
  readonly refused: (response: Response) => Promise<unknown>;
  readonly invalid: string;
  readonly onInvalid?: () => void;
}

/** Asks the workspace's model through the control plane, and returns the JSON that it has written as text. */
export async function requestContentSummary(
  { baseUrl, fetchImpl }: TodayBriefCore,
  { workspace, verify, bearer }: BriefCaller,
  request: ContentSummaryRequest,
  { timeoutMs, signal, fetch: send = fetchImpl, headers, refused, invalid, onInvalid }: SummaryOptions,
): Promise<string> {
  const token = await bearer();
  // The clock starts once the token is there, so a slow token load doesn't use up the model's
  // time. The limit also covers reading the body.
  const limit = AbortSignal.timeout(timeoutMs);
  const scope = `/v1/tenants/${encodeURIComponent(workspace.tenantId)}/workspaces/${encodeURIComponent(workspace.id)}`;
  const response = await send(`${baseUrl}${scope}/content-summaries:generate`, {
    method: "POST",
    headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json", ...headers },
    body: JSON.stringify(request),
    cache: "no-store",
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  if (!response.ok) throw await refused(response);
  const answer = parseJson(await response.text());
  // The identity is checked before the answer is judged: if the account has changed, that failure
  // comes first, even when the answer is invalid too.
  await verify();
  if (!isRecord(answer) || !isString(answer["summary"])) {
    onInvalid?.();
    throw new Error(invalid);
  }
  return answer["summary"];
}
