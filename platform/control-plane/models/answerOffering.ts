import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { requireModelAllowed } from "./guardedCalls.ts";
import { beginOfferingCall, countTokens, textBytes } from "./metering.ts";
import { upstreamOf, type Offering } from "./offerings.ts";
import type { ChatAnswer } from "./upstream/chat/writer.ts";
import { answerChat } from "./upstream/forwardChat.ts";

/** Asks one of the workspace's models a question of the control plane's own, and counts the call. */
export async function answerOffering(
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
  meter(countTokens(answer.usage, () => textBytes(content), Buffer.byteLength(answer.text)));
  return answer;
}
