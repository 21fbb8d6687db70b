import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type { ProjectDirectoryGrant, ProjectGrantStore } from "../../main/directories/ports.ts";
import { workbenchOwnerDirectory } from "../../main/identity/ownerAccess.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256Bytes } from "../files/digests.ts";
import { readTextIfPresent } from "../files/readText.ts";

const grantSchema = z.lazy(() => {
  const notBlank = z.string().check(z.regex(/\S/));
  return z.object({ bookmark: notBlank, realRoot: notBlank });
});

/** One small file for each owner and project folder. */
export class ProjectDirectoryGrants implements ProjectGrantStore {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  file(owner: WorkbenchOwnerScope, pathKey: string): string {
    return path.join(workbenchOwnerDirectory(this.#root, owner), `${sha256Bytes(pathKey)}.json`);
  }

  /** A damaged record counts as a revocation, so that only a new pick replaces it. */
  async load(owner: WorkbenchOwnerScope, pathKey: string): Promise<ProjectDirectoryGrant | null | undefined> {
    const text = await readTextIfPresent(this.file(owner, pathKey));
    return text === undefined ? undefined : (tryParse(grantSchema, parseJson(text)) ?? null);
  }

  save(owner: WorkbenchOwnerScope, pathKey: string, grant: ProjectDirectoryGrant | null): Promise<void> {
    const record = grant && { bookmark: grant.bookmark, realRoot: grant.realRoot };
    return writeFileAtomically(this.file(owner, pathKey), JSON.stringify(record));
  }
}
