import {
  assertExactKeys,
  assertRequiredAndOptionalKeys,
  readBoolean,
  readNumber,
  readRecord,
  readString,
  requireNoPayload,
} from "../payload.ts";

/**
 * A request channel is told once, here, as data: how its arguments become the payload (the bridge
 * reads that) and how the payload becomes arguments again (the host reads that).
 */

type Reader<Value> = (payload: unknown, key: string) => Value;

/** One argument of a request, which travels under `key`; without a key it is the whole payload. */
export interface Argument<Value> {
  readonly key: string | undefined;
  readonly read: Reader<Value>;
  readonly optional: boolean;
}

export const argument = <Value>(key: string, read: Reader<Value>): Argument<Value> => ({
  key,
  read,
  optional: false,
});

/** Left out of the payload when the page gives no value. */
export const optional = <Value>({ key, read }: Argument<Value>): Argument<Value | undefined> => ({
  key,
  read: (payload, name) => (Object.hasOwn(readRecord(payload), name) ? read(payload, name) : undefined),
  optional: true,
});

/** The request's only argument is its payload. */
export const whole = <Value>(read: (payload: unknown) => Value): Argument<Value> => ({
  key: undefined,
  read,
  optional: false,
});

export const text = (key: string) => argument(key, readString);
export const integer = (key: string) => argument(key, readNumber);
export const flag = (key: string) => argument(key, readBoolean);

type Values<List extends readonly Argument<unknown>[]> = {
  [Index in keyof List]: List[Index] extends Argument<infer Value> ? Value : never;
};

/** The arguments as a page gives them: optional ones at the end may be left out. */
type Parameters<List extends readonly Argument<unknown>[]> = List extends readonly [
  ...infer Rest extends readonly Argument<unknown>[],
  Argument<infer Last>,
]
  ? undefined extends Last
    ? [...Parameters<Rest>, Last?]
    : [...Values<List>]
  : [];

export interface Request<Arguments extends readonly unknown[] = never, Result = unknown> {
  readonly arguments: readonly Argument<unknown>[];
  /** The channel's action where it is not the method's name in kebab case. */
  readonly action: string | undefined;
  /** Where the page's arguments and the payload differ: builds the payload in the bridge. */
  readonly build: ((...values: Arguments) => unknown) | undefined;
  /** Never set: carries the result's type. */
  readonly result?: Result;
}

class RequestBuilder<Arguments extends readonly unknown[], Result> implements Request<Arguments, Result> {
  readonly arguments: readonly Argument<unknown>[];
  readonly action: string | undefined;
  readonly build: ((...values: Arguments) => unknown) | undefined;
  declare readonly result?: Result;

  constructor(
    list: readonly Argument<unknown>[],
    action?: string,
    build?: (...values: Arguments) => unknown,
  ) {
    this.arguments = list;
    this.action = action;
    this.build = build;
  }

  gives<Next>(): RequestBuilder<Arguments, Next> {
    return new RequestBuilder<Arguments, Next>(this.arguments, this.action, this.build);
  }

  as(action: string): RequestBuilder<Arguments, Result> {
    return new RequestBuilder<Arguments, Result>(this.arguments, action, this.build);
  }
}

/** A request whose method takes these arguments, in this order, and by default answers nothing. */
export function request<const List extends readonly Argument<unknown>[]>(
  ...list: List
): RequestBuilder<Parameters<List>, void> {
  return new RequestBuilder(list);
}

export type RequestMap = Readonly<Record<string, Request>>;

export interface RequestGroup<Requests = RequestMap> {
  readonly name: string;
  readonly requests: Requests;
  channel(method: keyof Requests & string): string;
}

export function requestGroup<const Requests>(name: string, requests: Requests): RequestGroup<Requests> {
  return {
    name,
    requests,
    channel: (method) => {
      const action = (requests[method] as Request).action;
      return `${name}:${action ?? method.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;
    },
  };
}

/** The page's side of a group: one method a request. */
export type GroupMethods<Group> =
  Group extends RequestGroup<infer Requests>
    ? {
        readonly [Method in keyof Requests]: Requests[Method] extends Request<infer Arguments, infer Result>
          ? (...values: Arguments) => Promise<Result>
          : never;
      }
    : never;

/** The payload that a request's arguments make. */
export function buildPayload(spec: Request, values: readonly unknown[]): unknown {
  if (spec.build) return (spec.build as (...given: readonly unknown[]) => unknown)(...values);
  if (spec.arguments.length === 0) return undefined;
  if (spec.arguments[0]?.key === undefined) return values[0];
  const payload: Record<string, unknown> = {};
  spec.arguments.forEach(({ key, optional: mayMiss }, index) => {
    if (!mayMiss || values[index] !== undefined) payload[key as string] = values[index];
  });
  return payload;
}

/** Tests the payload's shape; the fields are read afterwards, so that a missing service shows first. */
export function checkPayload({ arguments: list }: Request, payload: unknown): void {
  if (list.length === 0) return requireNoPayload(payload);
  if (list[0]?.key === undefined) return;
  const keys = (mayMiss: boolean) =>
    list.filter((entry) => entry.optional === mayMiss).map((entry) => entry.key as string);
  const record = readRecord(payload);
  const optionalKeys = keys(true);
  if (optionalKeys.length === 0) assertExactKeys(record, keys(false));
  else assertRequiredAndOptionalKeys(record, keys(false), optionalKeys);
}

export function readArguments({ arguments: list }: Request, payload: unknown): unknown[] {
  return list.map(({ key, read }) => read(payload, key ?? ""));
}
