import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import { MAX_EMPLOYEE_CONTEXT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import type { Readers } from "../../audiences/services.ts";
import type { ControlPlane } from "../../module.ts";
import { employeeContextSections } from "../services.ts";
import type { Worker } from "../store.ts";

/** In place of a member: what is for some members only is for none of them. */
const EVERYBODY = "";

/**
 * What the employee remembers and knows, for a task of this member whose answer these read. Empty when there is
 * nothing.
 */
export function recallFor(
  plane: ControlPlane,
  employee: Worker,
  actorId: string,
  readers: Readers,
  brief: string,
): string {
  const others =
    readers === "member"
      ? []
      : readers === "everybody"
        ? [EVERYBODY]
        : readers.map((reader) => reader.actorId);
  return plane
    .services(employeeContextSections)
    .map((render) => render(employee, employee.id, [actorId, ...others], brief))
    .filter(Boolean)
    .join("\n\n");
}

export const limitContext = (context: string): string =>
  shortenText(context, MAX_EMPLOYEE_CONTEXT_LENGTH, { locale: "en-US" });
