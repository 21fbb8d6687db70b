import type { Operation, OwnValues } from "../controlPlane/operation.ts";
import { knowledgeOperations } from "../controlPlane/operations/knowledge.ts";
import { buildRequest } from "../controlPlane/request.ts";
import { createKnowledgeQueries, type KnowledgeQueries } from "./queries.ts";
import type { KnowledgeSourceRecord } from "./records.ts";
import { knowledgeCenterBase } from "./resources.ts";
import { withKnowledgeSearchSession } from "./searchSession.ts";

export interface KnowledgeScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

/** How a file is redacted before it leaves this computer, and what it was made of. */
export interface KnowledgeUploadPrivacy {
  /** "draft:knowledge-" and up to 60 letters, digits, "_" and "-". */
  readonly desensitizationContextId: string;
  readonly desensitizationEnabled: boolean;
  readonly source?: "local" | "blank" | undefined;
  /** Of a captured web page. */
  readonly sourceToken?: string | undefined;
  readonly contextVersion?: number | undefined;
  readonly tenantVersion?: number | undefined;
}

/** Sends a resource's GET, or its POST when there is a body. */
export type KnowledgeTransport = (path: string, body?: unknown, signal?: AbortSignal) => Promise<unknown>;

export interface KnowledgeClientOptions {
  readonly scope: KnowledgeScope;
  readonly transport: KnowledgeTransport;
  readonly upload: (
    file: File,
    libraryId: string,
    maintenance: boolean,
    signal: AbortSignal | undefined,
    privacy?: KnowledgeUploadPrivacy,
  ) => Promise<unknown>;
}

type Operations = typeof knowledgeOperations;

/** The resources as methods, without tenant, workspace and token. */
export type KnowledgeApi = {
  readonly [Name in keyof Operations]: Operations[Name] extends Operation<
    infer Route,
    infer List,
    infer Result
  >
    ? (...values: OwnValues<List, Route>) => Promise<Result>
    : never;
};

export interface KnowledgeCenterClient {
  readonly scope: KnowledgeScope;
  /** For a resource by its path, such as one that a component is given. */
  request<Result>(path: string, body?: unknown, signal?: AbortSignal): Promise<Result>;
  readonly api: KnowledgeApi;
  readonly queries: KnowledgeQueries;
  /** The file is a document only once `api.importKnowledgeSources` has said where it goes. */
  upload(
    file: File,
    libraryId: string,
    maintenance: boolean,
    signal?: AbortSignal,
    privacy?: KnowledgeUploadPrivacy,
  ): Promise<KnowledgeSourceRecord>;
}

const SCOPE_ARGUMENTS = 2;

/** Anything else that is asked between two pages of a search would end its session. */
function keepSearchSession(send: KnowledgeTransport): KnowledgeTransport {
  const search = withKnowledgeSearchSession(send);
  return (path, ...rest) => (path.startsWith("search?") ? search : send)(path, ...rest);
}

function apiOf({ tenantId, workspaceId }: KnowledgeScope, transport: KnowledgeTransport): KnowledgeApi {
  const base = `${knowledgeCenterBase(tenantId, workspaceId)}/`;
  const method = (operation: Operation) => {
    const bodyIndex = operation.arguments.findIndex(
      (argument) => typeof argument === "object" && argument.in === "body",
    );
    return (...own: readonly unknown[]) => {
      const values = [tenantId, workspaceId, ...own];
      const path = buildRequest(operation, values).path.slice(base.length);
      if (operation.method === "GET") return transport(path);
      return transport(path, bodyIndex < SCOPE_ARGUMENTS ? {} : (values[bodyIndex] ?? {}));
    };
  };
  return Object.fromEntries(
    Object.entries<Operation>(knowledgeOperations).map(([name, operation]) => [name, method(operation)]),
  ) as unknown as KnowledgeApi;
}

/** For those who only choose from what is there. */
export const createKnowledgeApi = (scope: KnowledgeScope, transport: KnowledgeTransport): KnowledgeApi =>
  apiOf(scope, keepSearchSession(transport));

export function createKnowledgeCenterClient({
  scope,
  transport: send,
  upload,
}: KnowledgeClientOptions): KnowledgeCenterClient {
  const transport = keepSearchSession(send);
  return {
    scope,
    request: <Result>(path: string, body?: unknown, signal?: AbortSignal) =>
      transport(path, body, signal) as Promise<Result>,
    api: apiOf(scope, transport),
    queries: createKnowledgeQueries((operation, body, signal) =>
      transport(`query/${operation}`, body, signal),
    ),
    upload: (file, libraryId, maintenance, signal, privacy) =>
      upload(file, libraryId, maintenance, signal, privacy) as Promise<KnowledgeSourceRecord>,
  };
}
