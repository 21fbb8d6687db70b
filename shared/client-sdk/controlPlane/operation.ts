/**
 * The control plane's operations are told once, as data: the client is made from the tables, and the
 * local control plane routes by them.
 *
 *     renameNoteV1: operation("PATCH /v1/notes/{noteId}", "noteId", entityTag, body<NoteName>()).returns<Note>(),
 *
 * The arguments stand in the order in which callers give them. A name in the path fills it, any other
 * goes into the query. The access token follows them, unless the operation is `open`.
 */

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
type Route = `${Method} /${string}`;

/** The version that the caller has seen, as `"7"` with its quotes: a write on any other is a conflict. */
export const entityTag = Symbol("entity tag");

interface Body<Value> {
  readonly body: true;
  /** Never set: carries the type. */
  readonly type?: Value;
}

export const body = <Value>(): Body<Value> => ({ body: true });

export type OperationArgument = string | typeof entityTag | Body<unknown>;

type ValueOf<Given, Path extends string> =
  Given extends Body<infer Value>
    ? Value
    : Given extends string
      ? Path extends `${string}{${Given}}${string}`
        ? string
        : string | number
      : string;

type ValuesOf<List extends readonly OperationArgument[], Path extends string> = {
  -readonly [Index in keyof List]: ValueOf<List[Index], Path>;
};

export interface Operation<
  Values extends readonly unknown[] = readonly unknown[],
  Answer = unknown,
  Open extends boolean = boolean,
> {
  readonly method: Method;
  readonly path: string;
  readonly arguments: readonly OperationArgument[];
  /** Called without a login. */
  readonly isOpen: Open;
  readonly deadlineMs: number;
  /** As many bytes a request may bring. */
  readonly bodyLimit: number;
  /** Never set: carries the types. */
  readonly types?: { readonly values: Values; readonly answer: Answer };
}

interface OperationBuilder<Values extends readonly unknown[], Answer, Open extends boolean> extends Operation<
  Values,
  Answer,
  Open
> {
  returns<Next>(): OperationBuilder<Values, Next, Open>;
  open(): OperationBuilder<Values, Answer, true>;
  within(deadlineMs: number): OperationBuilder<Values, Answer, Open>;
  upTo(bodyLimit: number): OperationBuilder<Values, Answer, Open>;
}

const DEADLINE_MS = 30_000;
const BODY_LIMIT = 1024 * 1024;

export function operation<const Path extends Route, const List extends readonly OperationArgument[]>(
  route: Path,
  ...list: List
): OperationBuilder<ValuesOf<List, Path>, void, false> {
  const space = route.indexOf(" ");
  const build = (parts: Operation): OperationBuilder<never, never, never> => ({
    ...(parts as Operation<never, never, never>),
    returns: () => build(parts),
    open: () => build({ ...parts, isOpen: true }),
    within: (deadlineMs) => build({ ...parts, deadlineMs }),
    upTo: (bodyLimit) => build({ ...parts, bodyLimit }),
  });
  return build({
    method: route.slice(0, space) as Method,
    path: route.slice(space + 1),
    arguments: list,
    isOpen: false,
    deadlineMs: DEADLINE_MS,
    bodyLimit: BODY_LIMIT,
  });
}

export type OperationTable = Readonly<Record<string, Operation>>;

/** What callers have of a table: its operations as methods. */
export type OperationClient<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Operation<infer Values, infer Answer, infer Open>
    ? (...values: Open extends true ? Values : [...Values, accessToken: string]) => Promise<Answer>
    : never;
};
