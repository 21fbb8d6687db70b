/*
 * Keeps the binding of one host context as a JSON file in that context's directory. The same
 * schema checks it when saving and when loading, with a different failure code for each direction.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type { HostBinding } from "../../../main/hostProgram/snapshot.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../files/readText.ts";

/**
 * One to 200 characters, the first a letter or digit: `a:b` passes, `-a` does not.
 */
const identifier = z.string().check(z.regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,199}$/));
const hostBinding = z.object({ actorId: identifier, workspaceId: identifier });

/** Lives from binding to disconnect, across stops and launches. */
export class BindingFile {
  readonly #file: string;

  constructor(contextRoot: string) {
    this.#file = path.join(contextRoot, "desktop-binding.json");
  }

  async load(): Promise<HostBinding | undefined> {
    const text = await readTextIfPresent(this.#file);
    return text === undefined
      ? undefined
      : parse(hostBinding, parseJson(text), "DESKTOP_HOST_BINDING_INVALID");
  }

  async save(binding: HostBinding): Promise<void> {
    // Checked before the write, so that a refused binding leaves the earlier file as it was.
    const checked = parse(hostBinding, binding, "DESKTOP_RUNTIME_HANDOFF_BINDING_INVALID");
    await writeFileAtomically(this.#file, JSON.stringify(checked));
  }

  remove(): Promise<void> {
    return rm(this.#file, { force: true });
  }
}
