import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { takeLines } from "../../processes/takeLines.ts";
import { receiveNotification } from "./notifications.ts";
import { PERMISSION_METHOD, receivePermissionRequest } from "../reverseRequests/permissions.ts";
import { METHOD_NOT_FOUND } from "../protocol.ts";
import { readRpcId, refuse } from "../readers.ts";
import { handleRequest } from "../reverseRequests/request.ts";
import { reverseRequests } from "../reverseRequests/table.ts";
import type { AcpSession } from "../state.ts";
import { receiveResponse, writeBestEffort } from "./wire.ts";

/** Takes in all that the agent sends, in its order, until there is no more. */
export async function readStdout(session: AcpSession): Promise<void> {
  const { child, lines, stdoutDecoder } = session;
  // A shared runtime's channel hands over texts, which the decoder leaves as they are.
  for await (const chunk of child.stdout as AsyncIterable<Buffer | string>) {
    lines.append(stdoutDecoder.write(chunk));
    await takeLines(lines, (line) => readLine(session, line));
  }
}

/** A failed connection is still drained so that the agent can exit, but its messages are ignored. */
function readLine(session: AcpSession, line: string): void {
  if (session.ended || session.failing || !/\S/.test(line)) return;
  try {
    receive(session, JSON.parse(line));
  } catch (failure) {
    const isCoded = failure instanceof Error && failure.message.startsWith("WORKBENCH_");
    session.fail(isCoded ? failure : new Error("WORKBENCH_ACP_JSON_INVALID", { cause: failure }));
  }
}

/** Brings a message to where it belongs. What it throws ends the connection. */
function receive(session: AcpSession, message: unknown): void {
  if (!isRecord(message) || message["jsonrpc"] !== "2.0") return refuse("WORKBENCH_ACP_MESSAGE_INVALID");
  const { method } = message;
  if (typeof method !== "string") receiveResponse(session, message);
  else if ("id" in message) receiveRequest(session, method, message["id"], message["params"]);
  else receiveNotification(session, message);
}

/** Requests start in order; responses are sent as they complete. */
function receiveRequest(session: AcpSession, method: string, requestId: unknown, params: unknown): void {
  const id = readRpcId(requestId);
  if (method === PERMISSION_METHOD) return receivePermissionRequest(session, id, params);
  const served = reverseRequests.get(method);
  if (!served) {
    return writeBestEffort(session, {
      id,
      error: { code: METHOD_NOT_FOUND, message: "Desktop 不支持该 ACP 客户端方法" },
    });
  }
  const task = handleRequest(session, served, id, params).catch((failure: unknown) => {
    if (served.unanswered === undefined) return;
    session.fail(failure instanceof Error ? failure : new Error(served.unanswered));
  });
  if (!served.holdsTurn) return;
  session.agentRunTasks.add(task);
  void task.finally(() => session.agentRunTasks.delete(task));
}
