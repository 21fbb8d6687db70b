import type { ScopedWikiRepository } from "../../../main/personalWiki/ports.ts";
import type {
  PersonalWikiIndexQuery,
  PersonalWikiIndexResult,
} from "../../../shared/personalWiki/wikiIndex.ts";
import { withWorkbenchDirectoryAccess } from "../../workbench/files/directoryAccess.ts";
import { PersonalWikiIndexHost } from "./indexHost.ts";

const MAX_THREADS = 2;

/** Names a repository's index. */
export const indexKey = ({ indexScope, id, path }: ScopedWikiRepository): string =>
  `${indexScope}:${id}:${path}`;

/** At most two indexes at a time, all of the member and workspace that are signed in. */
export class PersonalWikiIndexes {
  readonly #databaseFolder: string;
  readonly #checkRoot: (folder: string) => Promise<string>;
  readonly #hosts = new Map<string, PersonalWikiIndexHost>();
  readonly #starting = new Map<string, Promise<PersonalWikiIndexHost>>();
  #scope: string | undefined;
  /** Rises with the scope, so that a start under way notices the change. */
  #epoch = 0;

  constructor(databaseFolder: string, checkRoot: (folder: string) => Promise<string>) {
    this.#databaseFolder = databaseFolder;
    this.#checkRoot = checkRoot;
  }

  async query(
    repository: ScopedWikiRepository,
    query: PersonalWikiIndexQuery,
  ): Promise<PersonalWikiIndexResult> {
    const key = indexKey(repository);
    const running = this.#hosts.get(key);
    const host = running?.available ? running : await this.#startOnce(key, repository);
    return host.query(query);
  }

  release(repository: ScopedWikiRepository): void {
    this.#close(indexKey(repository));
  }

  /** Nobody is signed in without a scope. */
  retainScope(scope: string | undefined): void {
    if (scope === this.#scope) return;
    this.#scope = scope;
    this.#epoch += 1;
    for (const key of this.#hosts.keys())
      if (scope === undefined || !key.startsWith(`${scope}:`)) this.#close(key);
  }

  close(): void {
    this.#epoch += 1;
    for (const key of this.#hosts.keys()) this.#close(key);
  }

  #close(key: string): void {
    this.#hosts.get(key)?.close();
    this.#hosts.delete(key);
  }

  /** Two threads on one database would both list the folder. */
  #startOnce(key: string, repository: ScopedWikiRepository): Promise<PersonalWikiIndexHost> {
    let starting = this.#starting.get(key);
    if (!starting) {
      starting = this.#start(key, repository).finally(() => this.#starting.delete(key));
      this.#starting.set(key, starting);
    }
    return starting;
  }

  async #start(key: string, { bookmark, path }: ScopedWikiRepository): Promise<PersonalWikiIndexHost> {
    const epoch = this.#epoch;
    const started = Promise.withResolvers<PersonalWikiIndexHost>();
    const ended = Promise.withResolvers<void>();
    // The access to the folder lasts as long as its thread.
    withWorkbenchDirectoryAccess(bookmark, async () => {
      const root = await this.#checkRoot(path);
      if (epoch !== this.#epoch) throw new Error("DESKTOP_PERSONAL_WIKI_INDEX_SCOPE_CHANGED");
      this.#hosts.delete(key);
      const [oldest] = this.#hosts.keys();
      if (oldest !== undefined && this.#hosts.size >= MAX_THREADS) this.#close(oldest);
      const host = new PersonalWikiIndexHost(root, this.#databaseFolder, key, ended.resolve);
      this.#hosts.set(key, host);
      started.resolve(host);
      await ended.promise;
    }).catch(started.reject);
    return started.promise;
  }
}
