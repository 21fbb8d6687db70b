import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { onTestFinished } from "vitest";

export interface ChatMessage {
  readonly role: string;
  readonly content: string;
  readonly tool_calls?: readonly { readonly id: string }[];
}

export interface ChatRequest {
  readonly model: string;
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly ValueRecord[];
}

/** A text is given as the input as it stands. */
export interface ToolUse {
  readonly tool: string;
  readonly input: object | string;
}

/** An answer in words, the use of tools, or something that the test does with the connection itself. */
export type Reply =
  | string
  | ToolUse
  | readonly ToolUse[]
  | ((response: ServerResponse, request: IncomingMessage) => void);

const chunk = (delta: object, finish_reason: string | null = null): string =>
  `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason }] })}\n\n`;

export const streamHeaders = { "content-type": "text/event-stream" };
export const words = (text: string): string => chunk({ content: text });

function stream(response: ServerResponse, reply: Exclude<Reply, Function>): void {
  response.writeHead(200, streamHeaders);
  if (typeof reply === "string") {
    for (const character of reply) response.write(words(character));
    response.write(chunk({}, "stop"));
  } else {
    const calls = [reply].flat().map(({ tool, input }, index) => ({
      index,
      id: `call_${index}`,
      function: { name: tool, arguments: typeof input === "string" ? input : JSON.stringify(input) },
    }));
    response.write(chunk({ tool_calls: calls }));
    response.write(chunk({}, "tool_calls"));
  }
  response.end("data: [DONE]\n\n");
}

/** A model that answers with the given replies in their order, and remembers what it was asked. */
export async function startModel(replies: readonly Reply[]) {
  const left = [...replies];
  const requests: ChatRequest[] = [];
  const server = createServer((request, response) => {
    void (async () => {
      let body = "";
      for await (const piece of request) body += piece;
      requests.push(JSON.parse(body) as ChatRequest);
      const reply = left.shift() ?? "(nothing more)";
      if (typeof reply === "function") reply(response, request);
      else stream(response, reply);
    })();
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const environment = {
    CORVANE_WORKSPACE_MODEL_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    CORVANE_WORKSPACE_MODEL_API_KEY: "key",
    CORVANE_WORKSPACE_MODEL_ID: "test-model",
  };
  return { requests, environment };
}
