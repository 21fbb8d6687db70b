/*
 * Runs one dialog from opening its window to closing it. showDialog opens a page, sets up a
 * binding through which the page's script sends requests, then evaluates the built script together
 * with the content. Requests come in as JSON with an id, and each answer goes back as an evaluated
 * call with the same id. The result is settled by whichever comes first: the page's finish
 * request, the page's closing, or a failed evaluation.
 */
import { readFile } from "node:fs/promises";
import { builtScript } from "../../builtScripts.ts";
import type { Rectangle, ShellWindow } from "../../interface.ts";
import type { OwnPage } from "../../window/ownPages.ts";
import type { DialogContent, DialogRequests } from "./contract.ts";

/** Opens an empty window over the parent, which takes no input until it is closed. */
export type OpenDialogPage = (parent: ShellWindow | undefined, size: Size) => Promise<OwnPage>;

export type Size = Pick<Rectangle, "width" | "height">;

export type FileRequests = Omit<DialogRequests, "grow" | "finish">;

export interface DialogOptions {
  readonly open: OpenDialogPage;
  /** The file of the application's icon, which the desktop shows for the dialog too. */
  readonly icon: string;
  readonly parent: ShellWindow | undefined;
  readonly size: Size;
  readonly signal?: AbortSignal | undefined;
  readonly requests?: FileRequests;
}

type Result = Parameters<DialogRequests["finish"]>[0];

/** Shows a dialog and returns its result, or undefined when it was closed without one. */
export async function showDialog(
  options: DialogOptions,
  content: DialogContent,
): Promise<Result | undefined> {
  const { open, icon, parent, size, signal, requests } = options;
  if (signal?.aborted) return undefined;
  const page = await open(parent, size);
  const close = () => page.close();
  signal?.addEventListener("abort", close);
  try {
    // Withdrawn while its window opened.
    if (signal?.aborted) return undefined;
    // The first settlement counts, so the closing that follows a finish can't replace its value.
    const { promise: result, resolve: finish, reject } = Promise.withResolvers<Result | undefined>();
    void page.closed.then(() => finish(undefined));
    const listening = serveRequests(page, { ...requests, grow: (by) => page.grow(by), finish });
    // The binding must exist before the script runs, or the script's first request would find no
    // shellRequest. The race keeps a page that closes during the setup from blocking here.
    await Promise.race([listening, page.closed]);
    // An unreadable icon becomes an empty string and doesn't stop the dialog.
    const values = [content, await readFile(icon, "base64").catch(() => "")];
    const list = values.map((value) => JSON.stringify(value)).join(", ");
    page.evaluate(`${builtScript("dialogs")}\nshellDialogs.show(${list})`).catch(reject);
    return await result;
  } catch (error) {
    // An abort closes the page, which can make pending calls fail; that counts as a withdrawal,
    // not as an error.
    if (signal?.aborted) return undefined;
    throw error;
  } finally {
    signal?.removeEventListener("abort", close);
    close();
  }
}

async function serveRequests(page: OwnPage, requests: Partial<DialogRequests>): Promise<void> {
  const respond = async (id: number, name: keyof DialogRequests, values: never[]) => {
    const response: unknown[] = [id];
    try {
      const request = requests[name] as ((...values: never[]) => unknown) | undefined;
      // undefined has no JSON form, so a request without a result, or one that isn't offered, is
      // answered with null.
      response.push((await request?.(...values)) ?? null);
    } catch (error) {
      // A failure is told by a third value, the message; a success sends just the id and the
      // result.
      response.push(null, error instanceof Error ? error.message : String(error));
    }
    const list = response.map((value) => JSON.stringify(value)).join(", ");
    await page.evaluate(`shellDialogs.respond(${list})`);
  };
  page.session.on("Runtime.bindingCalled", ({ payload }) => {
    const { id, name, values } = JSON.parse(payload);
    // The dialog may have been closed meanwhile.
    respond(id, name, values).catch(() => undefined);
  });
  await page.session.send("Runtime.enable");
  await page.session.send("Runtime.addBinding", { name: "shellRequest" });
}
