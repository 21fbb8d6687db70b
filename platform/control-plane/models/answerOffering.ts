import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { requireModelAllowed } from "./guardedCalls.ts";
import { beginOfferingCall, countTokens, textBytes } from "./metering.ts";
import { upstreamOf, type Offering } from "./offerings.ts";
import { withoutThoughts, type ChatAnswer } from "./upstream/chat/writer.ts";
import { answerChat, requireAnswer } from "./upstream/forwardChat.ts";
import { ProviderFailure } from "./upstream/http.ts";

/**
 * Asks one of the workspace's models a question of the control plane's own, and counts the call. The answer may be
 * refused, empty or cut off: only for whoever judges that.
 */
export async function askOffering(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  offering: Offering,
  content: string | readonly object[],
  signal: AbortSignal = caller.signal,
  /** Further members of the request, such as messages in the place of the content. */
  options?: object,
): Promise<ChatAnswer> {
  const upstream = upstreamOf(plane, offering);
  const names = { provider: offering.configuration.provider, model: offering.name };
  requireModelAllowed(plane, caller, names, () => [{ role: "user", content }]);
  const meter = await beginOfferingCall(plane, caller, offering, { source: "PLATFORM" });
  const answer = await answerChat(upstream, content, signal, options);
  meter(countTokens(answer.usage, () => textBytes(content), Buffer.byteLength(answer.text + answer.thought)));
  return requireAnswer(answer);
}

/** For all who use what the model writes: it is whole, or this throws and says why not. */
export async function answerOffering(
  ...question: Parameters<typeof askOffering>
): Promise<Pick<ChatAnswer, "text" | "usage">> {
  const { text, flaw, usage } = await askOffering(...question);
  if (flaw) throw new ProviderFailure(flaw);
  return { text: withoutThoughts(text), usage };
}
