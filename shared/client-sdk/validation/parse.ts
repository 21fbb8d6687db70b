import * as z from "zod/mini";

/**
 * Validates data from outside: responses, request bodies, stored records and tool inputs. Wrap a
 * module's schemas in `z.lazy`, so that they are built on first use and cost nothing at start-up.
 *
 *     const noteSchema = z.lazy(() => z.strictObject({ id: uuid, title: line(200), version: count }));
 *     type Note = z.infer<typeof noteSchema>;
 *     const note = parse(noteSchema, response, "DESKTOP_NOTE_RESPONSE_INVALID");
 */
export type Schema<Value = unknown> = z.ZodMiniType<Value>;

function ownCode(issue: z.core.$ZodIssue | undefined): string | undefined {
  const code: unknown = issue?.code === "custom" ? issue.params?.["code"] : undefined;
  return typeof code === "string" ? code : undefined;
}

/** Returns the parsed value, or throws `code`. The cause names the first bad field, never its value. */
export function parse<Value>(schema: Schema<Value>, value: unknown, code: string): Value {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const [issue] = result.error.issues;
  throw new Error(ownCode(issue) ?? code, { cause: `${issue?.code} at "${issue?.path.join(".")}"` });
}

/** Returns the parsed value, or `undefined` when it is invalid. */
export function tryParse<Value>(schema: Schema<Value>, value: unknown): Value | undefined {
  return schema.safeParse(value).data;
}

/** A type guard, for schemas that do not transform their input. */
export const guard =
  <Value>(schema: Schema<Value>) =>
  (value: unknown): value is Value =>
    schema.safeParse(value).success;

/** A field with an error code of its own, which `parse` throws when this is the first bad field. */
export const withCode = <Value>(schema: Schema<Value>, code: string): Schema<Value> =>
  z.transform((value: unknown, context) => {
    const result = schema.safeParse(value);
    if (result.success) return result.data;
    const params = { code: ownCode(result.error.issues[0]) ?? code };
    context.issues.push({ code: "custom", input: value, params });
    return z.NEVER;
  });
