import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { requireNoPayload } from "./payload.ts";
import {
  keyCheck,
  type AnyField,
  type Argument,
  type Field,
  type InputOf,
  type ParsedOf,
  type ParsedRecord,
} from "./fields.ts";

export * from "./fields.ts";

/**
 * Each request is declared once, as data. The bridge method, the host's payload parsing and the types on
 * both sides derive from the declaration.
 *
 *     export const notesRequests = requestGroup("notes", {
 *       load: request(text("workspaceId")).returns<readonly Note[]>(),
 *       rename: request(text("workspaceId"), text("noteId"), text("title")),
 *     });
 */
export interface Request<
  Input extends readonly unknown[] = readonly unknown[],
  Result = unknown,
  Parsed extends readonly unknown[] = readonly unknown[],
  FirstKey = unknown,
> {
  readonly arguments: readonly Argument<unknown>[];
  /** The channel's action where it is not the method's name in kebab case. */
  readonly action?: string;
  /** No payload is sent when the first argument is omitted. */
  readonly bare?: boolean;
  /** Its handler takes one object of the arguments, by their keys. */
  readonly isNamed?: boolean;
  /** Never set; only carries the types. */
  readonly types?: {
    readonly input: Input;
    readonly result: Result;
    readonly parsed: Parsed;
    readonly firstKey: FirstKey;
  };
}

interface RequestBuilder<
  Input extends readonly unknown[],
  Result,
  Parsed extends readonly unknown[],
  FirstKey,
> extends Request<Input, Result, Parsed, FirstKey> {
  returns<Next>(): RequestBuilder<Input, Next, Parsed, FirstKey>;
  as(action: string): RequestBuilder<Input, Result, Parsed, FirstKey>;
  optionalPayload(): RequestBuilder<
    Partial<Input>,
    Result,
    { [Index in keyof Parsed]: Parsed[Index] | undefined },
    FirstKey
  >;
}

type Arguments = readonly Argument<unknown>[];
type Parsed<List extends Arguments> = { -readonly [Index in keyof List]: ParsedOf<List[Index]> };

/** The arguments as a page passes them; trailing ones that accept `undefined` are optional. */
type Input<List extends Arguments> = List extends readonly [...infer Rest extends Arguments, infer Last]
  ? undefined extends InputOf<Last>
    ? [...Input<Rest>, InputOf<Last>?]
    : { -readonly [Index in keyof List]: InputOf<List[Index]> }
  : [];

type FirstKey<List extends Arguments> = List extends readonly [Field<infer Key, never, unknown>, ...unknown[]]
  ? Key
  : undefined;

/** A request whose method takes these arguments, in this order, and by default returns nothing. */
export function request<const List extends Arguments>(
  ...list: List
): RequestBuilder<Input<List>, void, Parsed<List>, FirstKey<List>> {
  return build({ arguments: list });
}

/** For long lists: pages call it the same way, but its handler takes one object of the arguments. */
export function namedRequest<const List extends readonly AnyField[]>(
  ...list: List
): RequestBuilder<Input<List>, void, [ParsedRecord<List>], FirstKey<List>> {
  return build({ arguments: list, isNamed: true });
}

const build = (parts: Request): RequestBuilder<never, never, never, never> => ({
  ...(parts as Request<never, never, never, never>),
  returns: () => build(parts),
  as: (action) => build({ ...parts, action }),
  optionalPayload: () => build({ ...parts, bare: true }),
});

/** The requests that one service handles. Groups that share a name are merged in the bridge. */
export interface RequestGroup<Requests = Readonly<Record<string, Request>>, Name extends string = string> {
  /** The group's property on the bridge object. */
  readonly name: Name;
  readonly derived?: boolean;
  readonly requests: Requests;
  channel(method: keyof Requests & string): string;
}

/** Channels are `name:action`. The prefix goes before each action, as in `workbench:share-create`. */
export function requestGroup<const Requests, const Name extends string>(
  name: Name,
  requests: Requests,
  prefix = "",
): RequestGroup<Requests, Name> {
  return {
    name,
    requests,
    channel: (method) => {
      const action =
        (requests[method] as Request).action ??
        method.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
      return `${name}:${prefix}${action}`;
    },
  };
}

/** For a group whose property on the bridge object differs from the name in its channels. */
export const exposedAs = <Requests, const Name extends string>(
  name: Name,
  group: RequestGroup<Requests>,
): RequestGroup<Requests, Name> => ({ ...group, name });

/** Approved, but the bridge derives no methods from it: an extension exposes what pages need. */
export const notDerived = <Requests, Name extends string>(group: RequestGroup<Requests, Name>) =>
  ({ ...group, derived: false }) as const;

/** The page's side of a group: one method per request. */
export type GroupMethods<Group> =
  Group extends RequestGroup<infer Requests>
    ? {
        readonly [Method in keyof Requests]: Requests[Method] extends Request<infer Arguments, infer Result>
          ? (...values: Arguments) => Promise<Result>
          : never;
      }
    : never;

type BeginsWithWorkspace = Request<readonly unknown[], unknown, readonly unknown[], "workspaceId">;
type AfterWorkspace<Rest extends readonly unknown[]> = readonly [workspaceId?: string, ...rest: Rest];

/**
 * The requests of a group that begin with `workspaceId`, without that argument. Screens derive their port's
 * type from it: `InWorkspace<typeof notesRequests>`.
 */
export type InWorkspace<Group> =
  Group extends RequestGroup<infer Requests>
    ? {
        readonly [
          Method in keyof Requests as Requests[Method] extends BeginsWithWorkspace ? Method : never
        ]: Requests[Method] extends Request<AfterWorkspace<infer Rest>, infer Result>
          ? (...values: Rest) => Promise<Result>
          : never;
      }
    : never;

/** A request's handler: takes the parsed arguments and returns the result, or a promise of it. */
export type HandlerResult<Spec> =
  Spec extends Request<readonly unknown[], infer Result, infer Parsed>
    ? (...values: Parsed) => Result | Promise<Result>
    : never;

/** A service with exactly one handler for each request of a group. */
export type GroupService<Group> =
  Group extends RequestGroup<infer Requests>
    ? { readonly [Method in keyof Requests]: HandlerResult<Requests[Method]> }
    : never;

/** What the handler of a `namedRequest` takes. */
export type NamedInput<
  Group,
  Method extends keyof GroupService<Group>,
> = GroupService<Group>[Method] extends (input: infer Input) => unknown ? Input : never;

/** Builds the payload from a page's arguments. */
export function buildPayload({ arguments: list, bare }: Request, input: readonly unknown[]): unknown {
  if (list.length === 0 || (bare && input[0] === undefined)) return undefined;
  return list.reduce<unknown>(
    (payload, argument, index) => argument.put(payload as ValueRecord, input[index]),
    {},
  );
}

export interface PayloadReader {
  /** Checks the payload's keys, before any field is parsed. */
  check(payload: unknown): void;
  /** Parses either the arguments marked `first` or all others into `values`. */
  read(payload: unknown, values: unknown[], first: boolean): void;
}

export function payloadReader({ arguments: list, bare, isNamed }: Request): PayloadReader {
  const isRaw = list.some(({ required }) => required === undefined);
  const check = list.length === 0 ? requireNoPayload : isRaw ? () => undefined : keyCheck(list);
  const absent = (payload: unknown) => bare === true && payload === undefined;
  return {
    check: (payload) => {
      if (!absent(payload)) check(payload);
    },
    read: (payload, values, first) => {
      if (absent(payload)) return;
      const named = isNamed ? ((values[0] ??= {}) as ValueRecord) : undefined;
      list.forEach((argument, index) => {
        if ((argument.first ?? false) !== first) return;
        const value = argument.take(payload);
        if (!named) values[index] = value;
        else if (value !== undefined) named[(argument as AnyField).key] = value;
      });
    },
  };
}
