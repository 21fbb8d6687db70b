import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";

export interface ChatMessage {
  readonly role: string;
  readonly content: string;
  readonly tool_calls?: readonly { readonly id: string }[];
}

export interface ChatRequest {
  readonly model: string;
  readonly stream?: boolean;
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly ValueRecord[];
}

/** A string is used as the input verbatim. */
export interface ToolUse {
  readonly tool: string;
  readonly input: object | string;
  /** Before it, in the same answer. */
  readonly said?: string;
}

/** A text answer, tool calls, or a function that handles the connection itself. */
export type Reply =
  | string
  | ToolUse
  | readonly ToolUse[]
  | ((response: ServerResponse, request: IncomingMessage, chat: ChatRequest) => unknown);

const chunk = (delta: object, finish_reason: string | null = null): string =>
  `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason }] })}\n\n`;

export const streamHeaders = { "content-type": "text/event-stream" };
export const words = (text: string): string => chunk({ content: text });

export const END_OF_ANSWER = `${chunk({}, "stop")}data: [DONE]\n\n`;

export function streamReply(response: ServerResponse, reply: Exclude<Reply, Function>): void {
  response.writeHead(200, streamHeaders);
  if (typeof reply === "string") {
    for (const character of reply) response.write(words(character));
    response.write(chunk({}, "stop"));
  } else {
    for (const { said } of [reply].flat()) if (said) response.write(words(said));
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

type Script = (request: ChatRequest) => Reply | Promise<Reply>;

/** Requests that the application makes on its own, at times that no test controls; keyed by prompt prefix. */
const BACKGROUND_PROMPTS = {
  learning: "You keep the long-term memory of a personal work partner",
  moment: "You are a member's work partner and post short updates",
  title: "Write a title for the task",
  suggestion: "Below is a conversation between a user and an agent",
} as const;

type BackgroundKind = keyof typeof BACKGROUND_PROMPTS;

const backgroundKind = ({ stream, messages }: ChatRequest) =>
  (Object.keys(BACKGROUND_PROMPTS) as BackgroundKind[]).find(
    (kind) => stream === false && String(messages[0]?.content).startsWith(BACKGROUND_PROMPTS[kind]),
  );

/**
 * A chat-completions server that replies from a script and records its requests. Requests for a title, a
 * suggestion, a moment or what the companion may learn race with the turns, so they have their own scripts and
 * are not recorded.
 */
export async function startScriptedProvider(
  script: Script,
  {
    learning = () => '{"facts": []}',
    moment = () => "",
    title = () => "",
    suggestion = () => "NONE",
  }: Partial<Record<BackgroundKind, Script>> = {},
) {
  const requests: ChatRequest[] = [];
  async function respond(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const chat = (await json(request)) as ChatRequest;
    const kind = backgroundKind(chat);
    if (!kind) requests.push(chat);
    const reply = await (kind ? { learning, moment, title, suggestion }[kind] : script)(chat);
    if (typeof reply === "function") return reply(response, request, chat);
    if (chat.stream !== false) return streamReply(response, reply);
    const choices = [{ message: { role: "assistant", content: reply }, finish_reason: "stop" }];
    return response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify({ choices }));
  }
  // A program that still looks for an ended server finds this one, once it has been given the same port.
  const ownPath = `/${randomUUID()}`;
  const server = createServer((request, response) => {
    if (!request.url?.startsWith(ownPath)) return void response.destroy();
    respond(request, response).catch(() => response.destroy());
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}${ownPath}`,
    requests,
    /** Breaks every open response, as a crash would. */
    dropConnections: () => server.closeAllConnections(),
    [Symbol.dispose]() {
      server.close();
      server.closeAllConnections();
    },
  };
}
