/** What the workbench sends to the model with every request, before anybody has written a word. */
import { isDeepStrictEqual } from "node:util";
import { tokensOfText } from "../platform/agent-runtime/loop/tokens.ts";
import {
  startScriptedProvider,
  type ChatRequest,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder } from "../tests/support/workbench.ts";
import { report } from "./report.ts";

const MAX_TOKENS = 5000;

/**
 * The first message and the tool list, the two parts that must not differ between requests if a
 * provider's cache is to keep them.
 */
const fixedPart = ({ messages, tools }: ChatRequest) => [messages[0]?.content, tools];

using provider = await startScriptedProvider(() => "Good.");
await using app = await startSignedInApplication();
await connectProvider(app, provider);
const { run, untilState } = await openWorkbenchFolder(app);
const { id } = await run("Hello");
await untilState(id, "completed");
// Resuming the same session makes the second request carry the first conversation, which the
// comparison below relies on.
await run("List my to-dos, and what is in my wiki", { resumeSessionId: id });
await untilState(id, "completed");
const [first, second] = provider.requests;
if (!first || !second) throw new Error("The model was not asked");
report("the fixed part of a request", tokensOfText(JSON.stringify(fixedPart(first))), "tokens", MAX_TOKENS);
/**
 * The second request may only add messages at its end. With 2 messages in the first and 4 in the
 * second, messages 0 and 1 have to be deeply equal; a second request that is shorter than the
 * first fails too.
 */
const isSame =
  isDeepStrictEqual(fixedPart(first), fixedPart(second)) &&
  isDeepStrictEqual(first.messages, second.messages.slice(0, first.messages.length));
// The result is a count with a limit of zero, so a single difference is reported as 1.
report("changes at the beginning of a conversation", isSame ? 0 : 1, "", 0);
