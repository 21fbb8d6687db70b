/*
 * Runs every tool against the host's own rules and fails if a tool has asked for permission and
 * one of its calls is then refused. Each request passes through the host's table of reverse
 * requests, and a refusal found there is thrown back at the tool. The messages thrown are
 * collected, then looked for in the results of the calls.
 */
import { CHECK_REQUEST_METHOD } from "@corvane/client-sdk/toolCalls/checkRequest.ts";
import { isRecord, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import type { ConversationReaders } from "../../../src/main/agentRuntime/executionHost.ts";
import type { ToolCall } from "../../../src/host/acp/reverseRequests/request.ts";
import { reverseRequests } from "../../../src/host/acp/reverseRequests/table.ts";
import { refuseUsersOwn } from "../../../src/host/acp/reverseRequests/usersOwn.ts";
import { INTERNAL_ERROR, RequestFailure } from "../protocol/connection.ts";
import { callEveryTool } from "../testing/everyTool.ts";

/** As the host refuses a request where others read, or on a phone. */
function refusalOf(readers: ConversationReaders, method: string, params: ValueRecord): object | undefined {
  const usersOwn = reverseRequests.get(method)?.usersOwn;
  if (!usersOwn) return undefined;
  const own = typeof usersOwn === "function" ? usersOwn(params) : usersOwn;
  // The caller reads the error at once, so a rule that answers with a promise counts as no
  // refusal.
  if (own instanceof Promise) return undefined;
  const place = { session: { agentExecutionHost: { readers } }, turn: { context: {} } };
  return refuseUsersOwn(own, place as unknown as ToolCall);
}

test.each(["room", "phone"] as const)(
  "in a %s, nobody is asked to allow what is then refused",
  async (readers) => {
    const refused = new Set<string>();
    const { requests, calls } = await callEveryTool({
      context: { approval: "on-request" },
      answer(method, params) {
        // A check carries the request it is about in its params, so that one is judged: its
        // `method` and `params`, not the check's own.
        const asked = method === CHECK_REQUEST_METHOD ? params : { method, params };
        const own = isRecord(asked.params) ? asked.params : {};
        const error = valueAt(refusalOf(readers, String(asked.method), own), "error");
        if (!error) return undefined;
        refused.add(String(valueAt(error, "message")));
        throw new RequestFailure(INTERNAL_ERROR, String(valueAt(error, "message")), valueAt(error, "data"));
      },
    });
    const asking = new Set(
      requests
        .filter(({ method }) => method === "session/request_permission")
        .map(({ params }) => valueAt(params, "toolCall", "_meta", "corvane", "toolName")),
    );
    const isRefused = ({ result }: { result: string }) => [...refused].some((code) => result.includes(code));
    // With nothing refused, the list below would be empty and pass; at least four refused calls
    // are needed.
    expect(calls.filter(isRefused).length).toBeGreaterThan(3);
    // Matched by tool name, so asking in one call and being refused in another fails too.
    expect(calls.filter((call) => isRefused(call) && asking.has(call.tool)).map(({ tool }) => tool)).toEqual(
      [],
    );
  },
);
